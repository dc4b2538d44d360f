// The smallest front end: loads the service library, starts the station on a database and calls one
// operation.

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <nlohmann/json.hpp>
#include <optional>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "contract/json.h"
#include "contract/login.h"
#include "contract/volume_provider_service.h"
#include "foundation/process.h"
#include "host/channels/dll_channel.h"
#include "host/exceptions.h"
#include "platform/rpc/bin_message.h"
#include "platform/rpc/exceptions.h"
#include "tools/front_end/definitions.h"
#include "tools/front_end/disc_page.h"
#include "tools/front_end/kept_session.h"
#include "tools/front_end/receive.h"
#include "tools/front_end/show.h"
#include "tools/read_password.h"

namespace station {
namespace {

constexpr std::string_view kUsage = R"(front_end --database DATABASE [OPTION…] COMMAND
  login USER                            prints the session; the password comes from the terminal
                                        or from STATION_PASSWORD
  call SERVICE.OPERATION [NAME=VALUE…]  prints the result and what the operation gives back;
                                        records and arrays are JSON, what is binary is Base64;
                                        NAME@FILE takes the value from a file, NAME@- from standard
                                        input
  describe NAME                         prints what the contract says about a service, a
                                        SERVICE.OPERATION or the type of a parameter
  import FOLDER                         takes in the DICOM files of a folder
  receive FOLDER                        takes in what a DICOM receiver has written to a folder, by
                                        the settings of the stations that have sent it
  regenerate                            records all objects whose files lie on the volumes, for a
                                        database that doesn't know them
  services                              lists what the station serves
  show FOLDER PICTURES                  imports a folder of DICOM files, lists the patients and
                                        studies, and writes every image as JPEG
  show_disc IMAGES FOLDER               makes a page of all images and reports in FOLDER, for a
                                        database whose images lie in IMAGES now
Options:
  --session GUID  calls on behalf of the user who logged in; otherwise STATION_SESSION does
  --authenticate  has the station refuse calls without a session
  --library FILE  the service library; otherwise the one beside this program
  --log FILE      the station's log

Every user of this machine can see what is written behind the name of a program: hand sessions over
by STATION_SESSION, passwords by NAME@FILE.
)";

// For mistakes in the command line: main points to --help after these, but not after failures of
// the work itself.
struct UsageError : std::runtime_error {
  using runtime_error::runtime_error;
};

// The options to start a station with, and what to do there. The session stays null if none was
// given. The command has at least one word once ReadArguments has returned, so command[0] needs no
// check.
struct Arguments : StartOptions {
  Guid session;
  std::vector<std::string> command;
};

// An empty text is told apart from a malformed one. It comes about when a script puts the output
// of a login into STATION_SESSION and the login has printed nothing.
Guid ReadSession(const std::string& text) {
  if (text.empty()) throw UsageError("There is no session: the login before has failed");
  const std::optional<Guid> session = Guid::FromText(text);
  if (!session) throw UsageError(text + " is no session");
  return *session;
}

Arguments ReadArguments(std::vector<std::string> words) {
  Arguments arguments;
  // Holds no value when nothing was given, which is allowed, and an empty text when something
  // empty was given, which ReadSession refuses. The environment is read first, so that --session
  // replaces it.
  std::optional<std::string> session;
  if (const char* given = std::getenv("STATION_SESSION")) session = given;
  std::size_t i = 0;
  // Steps on to the value and leaves i there, and the loop then goes past it. For "--log a.txt
  // call" i goes from 0 to 1 here and to 2 in the loop.
  const auto value = [&] {
    if (i + 1 >= words.size()) throw UsageError(words[i] + " needs a value");
    return words[++i];
  };
  // Options end at the first word without "--". All words from there on belong to the command,
  // even if they begin with dashes.
  for (; i < words.size() && words[i].starts_with("--"); ++i) {
    if (words[i] == "--database") {
      arguments.database = value();
    } else if (words[i] == "--session") {
      session = value();
    } else if (words[i] == "--library") {
      arguments.library = value();
    } else if (words[i] == "--log") {
      arguments.log = std::filesystem::absolute(value());
    } else if (words[i] == "--authenticate") {
      arguments.authenticate = true;
    } else {
      throw UsageError("Unknown option " + words[i]);
    }
  }
  arguments.command.assign(words.begin() + i, words.end());
  if (arguments.command.empty()) throw UsageError("What to do?");
  // Describing reads only the contract inside this program and starts no station.
  const bool needs_station = arguments.command[0] != "describe";
  if (needs_station && arguments.database.empty()) throw UsageError("Which database?");
  // A login doesn't look at the session, so a stale or empty STATION_SESSION can't keep anybody
  // from getting a new one.
  if (session && arguments.command[0] != "login") arguments.session = ReadSession(*session);
  return arguments;
}

void Login(const Arguments& arguments) {
  // Asked before the station starts, so none is running while somebody types.
  const std::string password = ReadPassword("Password: ");
  const Station station(arguments);
  std::cout << LogIn(station, arguments.command[1], password).Text() << '\n';
}

// The content of a file, or for "-" of the standard input, without the last line's end.
std::string ReadValue(const std::string& file) {
  std::ostringstream text;
  if (file == "-") {
    text << std::cin.rdbuf();
  } else {
    std::ifstream input(file, std::ios::binary);
    if (!input) throw std::runtime_error(file + " can't be read");
    text << input.rdbuf();
  }
  std::string value = std::move(text).str();
  // Only one line end goes: "a\n\n" becomes "a\n". A carriage return before it stays in the value.
  if (value.ends_with('\n')) value.pop_back();
  return value;
}

// NAME=VALUE… as JSON. Values are JSON, too, but texts and names stand for themselves.
nlohmann::json ReadParameters(const Operation& operation, std::span<const std::string> pairs) {
  std::string known;
  for (const Member& member : operation.in) known.append(" ").append(member.name);
  // What isn't given counts as 0 or empty. Where an operation only does something, nobody means
  // that: it could delete every study.
  if (pairs.empty() && !known.empty() && operation.out.empty()) {
    throw UsageError(std::string(operation.name) + " needs NAME=VALUE for one of:" + known);
  }
  nlohmann::json values = nlohmann::json::object();
  for (const std::string& pair : pairs) {
    // The first of the two signs decides: "Name=a@b" has the value "a@b", while "Name@a=b.txt"
    // reads the file "a=b.txt".
    const std::size_t end = std::min(pair.find_first_of("=@"), pair.size());
    const std::string name = pair.substr(0, end);
    const auto parameter = std::ranges::find(operation.in, name, &Member::name);
    // A word with neither sign has its end at pair.size(). It must be refused here, since the sign
    // at that place is looked at next.
    if (parameter == operation.in.end() || end == pair.size()) {
      throw UsageError(pair + " is not NAME=VALUE for one of:" + known);
    }
    const std::string text =
        pair[end] == '@' ? ReadValue(pair.substr(end + 1)) : pair.substr(end + 1);
    const bool is_text =
        parameter->kind == ValueKind::Text || parameter->kind == ValueKind::AnsiText;
    // Relies on the order of ValueKind, where records and arrays come after the simple kinds. A
    // simple kind added behind Record would be taken for JSON.
    const bool is_json = parameter->kind >= ValueKind::Record;  // or an array
    try {
      // The last argument says whether bad JSON throws. For a record it does, and the user is told
      // where it breaks. For a simple kind the result is only marked as discarded, and the text is
      // used as it stands below.
      if (!is_text) values[name] = nlohmann::json::parse(text, nullptr, is_json);
    } catch (const nlohmann::json::parse_error& e) {
      throw std::runtime_error(name + " isn't valid JSON: " + e.what());
    }
    // A number such as 5 has become a JSON number by now, while a bare name is no JSON and ends up
    // as a string. Parameters that are texts never get parsed, so "007" keeps its zeros. If a name
    // is given twice, the last value stays.
    if (is_text || values[name].is_discarded()) values[name] = text;
  }
  return values;
}

void Call(const Arguments& arguments) {
  const std::string& target = arguments.command[1];
  // Without a dot the whole target is the service and the operation is empty: for "Login" dot is
  // 5, and the second substr starts at the end instead of beyond it.
  const std::size_t dot = std::min(target.find('.'), target.size());
  const std::string service = target.substr(0, dot);
  const std::string name = target.substr(std::min(dot + 1, target.size()));
  const ServiceType* type = FindServiceType(service);
  const Operation* operation = type ? type->Find(name) : nullptr;
  // Names and parameters are checked before the station starts, so a typing mistake is answered
  // without opening the database. If the service itself exists, the message shows its definition
  // with the operations it has.
  if (!operation) {
    const std::string known = FindDefinition(service).value_or("");
    throw UsageError("There is no operation " + target + "\n" + known);
  }
  // Leaves out "call" and the target. Run has made sure that both are there.
  const nlohmann::json parameters =
      ReadParameters(*operation, std::span(arguments.command).subspan(2));

  const Station station(arguments);
  std::cout << CallByName(station.Connect(arguments.session), service, name, parameters,
                          Secrets::Show)
                   .dump(2)
            << '\n';
}

// A service that is there complains about an operation that nobody has; of one that is not, the
// station says so.
void ListServices(const Arguments& arguments) {
  // An operation that no service has, so that asking has no effect beyond the answer.
  static constexpr Operation kNone{.name = "?"};
  const Station station(arguments);
  for (const ServiceType* service : AllServiceTypes()) {
    const ServiceConnection connection = station.Connect(arguments.session);
    // The request is put together by hand, as CallByName wants an operation that the service type
    // knows.
    connection.message->InterfaceName = service->name;
    LocalBuffer request;
    connection.message->WriteRequest(kNone, {}, request);
    try {
      connection.channel->Dispatch({request.data(), request.size()},
                                   [&](std::span<const std::byte> response) {
                                     // Reading the response is what turns an error in it into an
                                     // exception.
                                     connection.message->ReadResponse(kNone, {}, response);
                                   });
    } catch (const EROException& answer) {
      // Goes by the beginning of the station's message, so a change of its wording would have
      // every service listed. Any other EROException comes from a service that is there and counts
      // as a yes, as does a normal answer.
      if (std::string_view(answer.what()).starts_with("Class factory")) continue;
    }
    std::cout << service->name << '\n';
  }
}

void Describe(const std::string& name) {
  const auto definition = FindDefinition(name);
  if (!definition) throw UsageError("The contract has no " + name);
  std::cout << *definition << '\n';
}

// For what takes in images, and may take longer than a session lasts without a sign of life.
template <class Work>
void TakeIn(const Arguments& arguments, Work&& work) {
  const Station station(arguments);
  // Declared after the station, so that its thread, which calls through the station, ends first,
  // also when the work throws.
  const KeptSession kept(station, arguments.session);
  const bool is_known = !arguments.session.IsNull();  // others hear first that they have to log in
  // The volumes are looked at before the work begins, so a station without one is reported once
  // and up front. Without a session this is left out, and the calls of the work itself bring the
  // answer.
  if (is_known &&
      CoVolumeProviderService(station.Connect(arguments.session)).GetVolumes().empty()) {
    throw std::runtime_error(
        "The station has no volume, the folder for its images. VolumeProviderService.Update sets "
        "one up");
  }
  // Hands over the station and not a connection, since ReceiveFolder makes its own connections
  // while the other two need just one.
  work(station);
}

// The counts include the command itself, so "show FOLDER PICTURES" has 3. A known command with the
// wrong number of words matches no branch and ends at the last one, whose message covers both
// cases. Only "call" takes any number of words after its target.
void Run(const Arguments& arguments) {
  const std::string& command = arguments.command[0];
  const std::size_t count = arguments.command.size();
  if (command == "login" && count == 2) {
    Login(arguments);
  } else if (command == "call" && count >= 2) {
    Call(arguments);
  } else if (command == "describe" && count == 2) {
    Describe(arguments.command[1]);
  } else if (command == "import" && count == 2) {
    TakeIn(arguments, [&](const Station& station) {
      ImportFolder(station.Connect(arguments.session), arguments.command[1]);
    });
  } else if (command == "receive" && count == 2) {
    TakeIn(arguments, [&](const Station& station) {
      ReceiveFolder(station, arguments.session, arguments.command[1]);
    });
  } else if (command == "regenerate" && count == 1) {
    TakeIn(arguments,
           [&](const Station& station) { Regenerate(station.Connect(arguments.session)); });
  } else if (command == "services" && count == 1) {
    ListServices(arguments);
  } else if (command == "show" && count == 3) {
    Show(arguments, arguments.command[1], arguments.command[2]);
  } else if (command == "show_disc" && count == 3) {
    // Hands over only the options to start with: ShowDisc logs in by itself and doesn't use the
    // session given here.
    ShowDisc(arguments, arguments.command[1], arguments.command[2]);
  } else {
    throw UsageError("Unknown command " + command + ", or one that takes other arguments");
  }
}

}  // namespace
}  // namespace station

int main(int argc, char** argv) {
  const std::vector<std::string> words(argv + 1, argv + argc);
  // Looked for among all words and before they are read, so help comes even without a database or
  // in the middle of a command.
  if (std::ranges::find(words, "--help") != words.end()) {
    std::cout << station::kUsage;
    return EXIT_SUCCESS;
  }
  // The first handler that fits is taken, so the particular errors have to stand before
  // std::exception, which would catch them all. Messages go to the error output, which keeps the
  // standard output clear for results that scripts read.
  try {
    station::Run(station::ReadArguments(words));
    return EXIT_SUCCESS;
  } catch (const station::UsageError& error) {
    std::cerr << error.what() << "\n\nfront_end --help tells more\n";
  } catch (const station::EZRSessionNotFound& error) {
    std::cerr << error.what()
              << "\n\"front_end … login USER\" prints a session, for STATION_SESSION\n";
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
  }
  // Reached only after one of the handlers, as success has returned already.
  return EXIT_FAILURE;
}
