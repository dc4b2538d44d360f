#pragma once

#include <fcntl.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <thread>

#include "contract/login.h"
#include "data/access/client_dataset.h"
#include "foundation/process.h"
#include "host/config_viewer.h"
#include "host/server_connection.h"
#include "platform/file_handle.h"
#include "platform/stream_socket.h"
#include "tests/support/own_registry.h"
#include "tests/support/reserved_port.h"
#include "tests/support/rows.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {

// Passes calls on to a station, until it is cut.
class Link {
 public:
  explicit Link(int station_port)
      : station_port_(station_port), listener_(SocketListener::OnTCP(0, true)) {
    accepting_ = std::jthread([this] {
      while (StreamSocket caller = listener_.Accept()) {
        const std::lock_guard lock(mutex_);
        Pair& pair = pairs_.emplace_back();
        pair.caller = std::move(caller);
        pair.passing = std::jthread([this, &pair] { Pass(pair); });
      }
    });
  }
  ~Link() {
    listener_.Shutdown();
    accepting_.join();
    Cut();
  }

  int Port() const { return listener_.Port(); }
  // Messages to the station that are large enough for an image.
  int Images() const { return images_; }
  void Cut() {
    const std::lock_guard lock(mutex_);
    for (Pair& pair : pairs_) {
      pair.caller.Shutdown();
      pair.station.Shutdown();
    }
  }

 private:
  struct Pair {
    StreamSocket caller, station;
    std::jthread passing;
  };

  void Pass(Pair& pair) {
    try {
      StreamSocket station = StreamSocket::Connect("127.0.0.1", station_port_, true);
      {
        const std::lock_guard lock(mutex_);
        pair.station = std::move(station);
      }
      for (;;) {
        for (const auto& [from, to] :
             {std::pair(&pair.caller, &pair.station), std::pair(&pair.station, &pair.caller)}) {
          LocalBuffer message;
          from->ReadMessage(message);
          if (from == &pair.caller && message.size() > kImage) ++images_;
          to->WriteMessage({message.data(), message.size()});
        }
      }
    } catch (const std::exception&) {  // one side is gone, and so goes the other
      pair.caller.Shutdown();
      pair.station.Shutdown();
    }
  }

  static constexpr std::size_t kImage = 50'000;

  const int station_port_;
  SocketListener listener_;
  std::atomic<int> images_ = 0;
  std::mutex mutex_;  // guards:
  std::list<Pair> pairs_;
  std::jthread accepting_;
};

// A station_server that others reach by a link.
class ServedStation {
 public:
  // With a database and a volume of its own.
  ServedStation(const std::string& title, const TempFolder& folder)
      : title_(title), database_(std::make_shared<TestDatabase>()) {
    ShareKey();
    const std::string volume = folder / title;
    std::filesystem::create_directories(volume);
    Change("INSERT INTO VOLUMES (VOLUMEID, BASEPATH) VALUES ('V1', '" + volume + "')");
    Set("STRVALUE", "DICOM AE Title", "' " + title + " '");  // pasted with blanks around it
    Set("INTVALUE", "Replication Service Interval", "5000");
    // On a slow machine, a station that is down can fail ten times. Its copies would then rest for
    // five minutes, which is longer than tests wait.
    Set("INTVALUE", "Reset Interval for Too Many Failed Transaction", "1");
  }
  // A second one on the same database, which has to lie on a server.
  explicit ServedStation(const ServedStation& first)
      : title_(first.title_), database_(first.database_) {}
  ~ServedStation() { Stop(SIGKILL); }

  // By an address that was pasted with the blanks around it.
  void KeepCopiesAt(const ServedStation& other) {
    Change(
        "INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE, URL, USEREPLICATION) VALUES"
        " (7, 'Other', '" +
        other.title_ + "', ' 127.0.0.1:" + std::to_string(other.link_.Port()) + " ', 'Y')");
    Change("INSERT INTO SENDSERVICE (SERVICEID) VALUES (7)");
    Change("INSERT INTO RECEIVESERVICE (SERVICEID) VALUES (7)");
  }

  // While the station is down.
  void Change(const std::string& sql) { DbStatement(Database(), sql).Execute(); }
  std::string Read(const std::string& sql) { return ReadRows(Database(), sql); }

  void Start() {
    while_down_.reset();
    const std::string program = GetProcessModuleFileName().parent_path() / "station_server";
    const std::string port = std::to_string(port_.Number());
    int ends[2];
    ASSERT_EQ(pipe2(ends, O_CLOEXEC), 0);
    FileHandle until_executed(ends[0]), held(ends[1]);
    process_ = fork();
    if (process_ == 0) {
      if (!std::freopen("/dev/null", "w", stdout)) _exit(127);  // it prints its port
      setenv("STATION_TASK_SPEED", "5", 0);
      // Killed while it holds a lock of the engine, it would leave those hanging who share it.
      setenv("FIREBIRD_LOCK", locks_.Path().c_str(), 1);
      execl(program.c_str(), program.c_str(), database_->Name().c_str(), port.c_str(), nullptr);
      _exit(127);
    }
    // Until then, it would keep another station from starting whose database is open here.
    held.Close();
    char none;
    EXPECT_EQ(read(until_executed.Get(), &none, 1), 0);
  }
  void Stop(int signal) {
    if (process_ <= 0) return;
    kill(process_, signal);
    waitpid(process_, nullptr, 0);
    process_ = 0;
  }
  // While it is down. A database server notices only after a while that a station is gone, and
  // writes what it had changed after that.
  void BackUp(const std::filesystem::path& file) {
    while (Read("SELECT COUNT(*) FROM MON$ATTACHMENTS WHERE MON$SYSTEM_FLAG = 0") != "1") {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    while_down_.reset();
    std::filesystem::copy_file(database_->File(), file);
  }
  void Restore(const std::filesystem::path& copy) {
    while_down_.reset();
    database_->Restore(copy);
  }
  void CutLink() { link_.Cut(); }
  int ImagesFromOthers() const { return link_.Images(); }

  // Of a user with the administrator's password.
  TZRServerConnectionImpl LogIn(const std::string& user) const {
    TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(port_.Number()));
    bool existing, locked_out, deactivated, expired;
    const std::string session = CoLogin(connection)
                                    .Login(user, TestDatabase::kPassword, true, existing,
                                           locked_out, title_, deactivated, expired);
    connection.SetClientID(Guid::FromText(session).value());
    return connection;
  }

  // Waits until the others have all that they are to have, whether it is queued by now or not.
  void Settle() {
    EXPECT_TRUE(Ask<ServiceConnection>([](const ServiceConnection& administrator) {
      // One of the lists that answer the caller's own query.
      TZRCDSModule module(administrator, "ColorMappingProviderService");
      TZRClientDataSet waiting(&module, "ColorPaletteDisplayProvider");
      waiting.CommandText =
          "SELECT 1 AS ONE FROM REPLICATIONOBJECTQUEUE UNION ALL"
          " SELECT 1 FROM REPLICATIONSTUDYQUEUE UNION ALL"
          " SELECT 1 FROM ROUTINGOBJECTQUEUE UNION ALL"
          " SELECT 1 FROM REBUILTSERIES R JOIN SENDSERVICE S"
          " ON R.ENTRYID > COALESCE(S.LASTREBUILTENTRY, 0)";
      return !waiting.Open();
    }));
  }

  // Does something as an administrator, again until the station is up for it.
  template <class Service>
  bool Ask(const std::function<bool(Service&)>& ask) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(200);
    for (;; std::this_thread::sleep_for(std::chrono::milliseconds(200))) {
      try {
        Service service(LogIn(TestDatabase::kAdministrator));
        if (ask(service)) return true;
      } catch (const std::exception&) {  // not up
      }
      if (std::chrono::steady_clock::now() > end) return false;
    }
  }

 private:
  // By which the stations of a test trust each other.
  static void ShareKey() {
    UseOwnRegistry();
    ViewerConfiguration().TrustedClientID.SetValue("{0C9E1E5B-3B7C-4B0C-9C38-6A5E3D0D7B11}");
  }

  void Set(const std::string& column, const std::string& item, const std::string& value) {
    Change("UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, " + column + ") VALUES ('SYSTEM', '" +
           item + "', " + value + ") MATCHING (USERNAME, ITEM)");
  }

  // To open and close one takes longer than most of what is done with it.
  DbConnection& Database() {
    if (!while_down_) {
      while_down_ =
          std::make_unique<DbConnection>(DbConnectionOptions{.login = database_->Login()});
      while_down_->Open();
    }
    return *while_down_;
  }

  const std::string title_;
  const TempFolder locks_;
  const std::shared_ptr<TestDatabase> database_;
  std::unique_ptr<DbConnection> while_down_;
  const ReservedPort port_;
  Link link_{port_.Number()};
  pid_t process_ = 0;
};

}  // namespace station
