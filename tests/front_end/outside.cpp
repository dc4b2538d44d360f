// The station as others build on it: installed, and as part of their own project.

#include <cstdlib>
#include <filesystem>
#include <string>

#include "database/connection/db_statement.h"
#include "dicom/documents/audio.h"
#include "dicom/documents/spine.h"
#include "foundation/wave_file.h"
#include "gmock/gmock.h"
#include "tests/front_end/run_program.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

// Installs the build into a folder of its own for each test, then uses it from there as a stranger
// would: through its programs, its Python examples, or sources compiled against its headers and
// pkg-config files. Each step is a separate process, so a test learns of it through exit codes,
// printed text, written files and rows in the database.
class InstalledTest : public ::testing::Test {
 protected:
  InstalledTest() {
    // The programs started below inherit both variables. They keep to a registry in the test's
    // folder and get the password without its appearing on a command line.
    setenv("STATION_REGISTRY", folder_.Path().c_str(), 1);
    setenv("STATION_PASSWORD", TestDatabase::kPassword, 1);
    std::filesystem::remove(STATION_BUILD "/install_manifest.txt");  // may be an administrator's
    const Outcome install =
        RunProgram("cmake --install " STATION_BUILD " --prefix " + prefix_ + " >/dev/null");
    // A constructor can't use the ASSERT macros, which return from the function, so a failed
    // installation is noted and the test goes on.
    EXPECT_EQ(install.exit_code, 0) << install.output;
  }

  // As an administrator does it.
  void Import(const CTImage& image, const TestDatabase& database) const {
    const auto file = image.Make()->ToBytes();
    WriteWholeFile(folder_ / "disc/ct.dcm",
                   {reinterpret_cast<const char*>(file.data()), file.size()});
    std::filesystem::create_directories(folder_ / "images");
    const std::string front_end = prefix_ + "/bin/front_end --database " + database.Name();
    // Registers the folder for images, logs in, and imports the disc in that session. The
    // assignment has the exit status of the login inside it, so the chain stops if any of the
    // three commands fails.
    const Outcome import = RunProgram(
        front_end + " call VolumeProviderService.Add ID=IMAGES BasePath=" +
        (folder_ / "images").string() + " && session=$(" + front_end + " login admin) && " +
        front_end + " --session $session import " + (folder_ / "disc").string());
    // This leaves Import but not the test that called it; the failure is recorded all the same.
    ASSERT_EQ(import.exit_code, 0) << import.output;
  }

  // Compiles a source against what is installed, and runs the program.
  Outcome Build(const std::string& source, const std::string& packages,
                const std::string& arguments) const {
    // Works in the test's folder, so sources and arguments may be relative to it. The installed
    // packages come first in the search path, ahead of others of the same name. A failed
    // compilation skips the run and gives its own exit code. The program stays in the folder and
    // can be run again without building it.
    return RunProgram("cd " + folder_.Path().string() + " && export PKG_CONFIG_PATH=" + prefix_ +
                      "/lib/pkgconfig:$PKG_CONFIG_PATH && c++ -std=c++20 -fPIC " + source +
                      " $(pkg-config --cflags --libs " + packages + ") -o program" +
                      " && QT_QPA_PLATFORM=offscreen ./program " + arguments);
  }

  // Must stay before the prefix, which is made from it.
  const TempFolder folder_;
  const std::string prefix_ = folder_ / "prefix";
};

TEST_F(InstalledTest, TheExamplesShowAnImageInTheWindowAskedFor) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const TestDatabase database;
  const CTImage image;
  Import(image, database);

  // The same example in Python and in C++. The script takes the library as its first argument;
  // after that both are called with the same database, patient and window.
  const std::string viewers[] = {
      prefix_ + "/share/tolvane-station/examples/viewer.py " + prefix_ + "/lib/libVexdra.so",
      STATION_BUILD "/bin/example_viewer",
  };
  const std::string picture = image.SOPInstanceUID() + ".jpg";
  for (const std::string& viewer : viewers) {
    // Holds the picture of the previous window. The first pass has nothing to compare with; the
    // second must give another picture, or the window asked for had no effect. It starts afresh
    // for each viewer.
    std::string soft_tissue;
    for (const char* window : {"40 400", "1000 2000"}) {
      const Outcome outcome = RunProgram("cd " + folder_.Path().string() + " && " + viewer + " " +
                                         database.Name() + " doe " + window);
      EXPECT_EQ(outcome.exit_code, 0);
      EXPECT_THAT(outcome.output, StartsWith("DOE^JANE: Chest\n")) << viewer;
      EXPECT_THAT(outcome.output, HasSubstr(picture));
      const std::string jpeg = ReadWholeFile(folder_ / picture);
      EXPECT_THAT(jpeg, StartsWith("\xFF\xD8"));
      EXPECT_NE(jpeg, soft_tissue);
      soft_tissue = jpeg;
    }
  }
  {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    DbStatement seen(connection,
                     "SELECT COUNT(*) FROM STUDYACCESS WHERE ACCESSTYPE = 'VIEW IMAGES'");
    seen.Open();
    // Two viewers with two windows each make 2 * 2 = 4 views, and each one has to be recorded.
    EXPECT_TRUE(seen.Fetch() && seen[0].AsInteger() == 4) << "The audit doesn't know of it";
  }

  // A crash there would have the pool start others for ever.
  WriteWholeFile(folder_ / "pool.py", R"(
import multiprocessing, sys
sys.path.insert(0, sys.argv[1] + "/share/tolvane-station/examples")
from station import Fault, Station

def log_in():
    station.log_in()

station = Station(sys.argv[1] + "/lib/libVexdra.so", sys.argv[2])
try:
    with multiprocessing.get_context("fork").Pool(1) as pool:
        pool.apply(log_in)
except Fault as fault:
    print(fault)
station.close()
)");
  // The pool's worker is a fork of a process with a running station, and it inherits that station
  // object. Its login must raise a Fault, which the pool carries back to the parent to be printed.
  // The time limit ends the script if the worker dies instead, since the pool would then never get
  // its result.
  const Outcome pool = RunProgram("timeout 30 python3 " + (folder_ / "pool.py").string() + " " +
                                  prefix_ + " " + database.Name());
  EXPECT_THAT(pool.output, HasSubstr("use threads"));
}

TEST_F(InstalledTest, CopiesForADiscSayWhatUsersHaveCorrectedAndSigned) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const TestDatabase database;
  const CTImage image;
  std::filesystem::create_directories(folder_ / "disc");
  // Both documents lie on the disc next to the image that Import adds, so one import brings in
  // everything, including the second study.
  MakeReport("1.2.3.9.1", QUENNIC_REPORT_COMPREHENSIVE)->SaveToFile(folder_ / "disc/draft.dcm");
  const auto report = MakePDF("1.2.3.9.2");
  report->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.8";
  report->SaveToFile(folder_ / "disc/report.dcm");
  const CTImage other{.StudyInstanceUID = "1.2.3.2", .SeriesInstanceUID = "1.2.3.2.1"};
  other.Make()->SaveToFile(folder_ / "disc/other.dcm");
  Import(image, database);
  {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    // Corrects the name in the database after the import. The imported file still has the old one,
    // so finding the new name in the copy shows that copies are written with the data of the
    // database.
    DbStatement(connection, "UPDATE PATIENTMODULE SET FAMILYNAME = 'ROE'").Execute();
  }
  // Ends with the target folder, so that a digit appended below makes it a different one: jane,
  // jane2 and jane3. No run can then profit from the files of an earlier one.
  const std::string copy = prefix_ + "/share/tolvane-station/examples/copy_studies.py " + prefix_ +
                           "/lib/libVexdra.so " + database.Name() + " " +
                           (folder_ / "jane").string();
  const Outcome outcome = RunProgram(copy + " " + image.StudyInstanceUID);
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  EXPECT_THAT(ReadWholeFile(folder_ / "jane" / (image.SOPInstanceUID() + ".dcm")),
              HasSubstr("ROE^JANE"));
  // The study holds the image, the draft and the PDF, but just the image is copied.
  EXPECT_THAT(outcome.output, HasSubstr(": 1 files\n")) << "nobody has signed the report";

  // A study that can't be copied makes the exit code 1 but must not keep the next one from being
  // copied.
  const Outcome partly = RunProgram(copy + "2 9.9 " + image.StudyInstanceUID);
  EXPECT_EQ(partly.exit_code, 1) << "one has nothing for a disc";
  EXPECT_THAT(partly.output, HasSubstr(": 1 files\n"));

  {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    DbStatement copied(connection, "SELECT COUNT(*) FROM STUDYACCESS WHERE USERNAME = 'admin'");
    copied.Open();
    // One row from each of the two runs. The study that had nothing to copy leaves none.
    EXPECT_TRUE(copied.Fetch() && copied[0].AsInteger() == 2) << "The audit doesn't know of it";
    for (const char* const sql :
         {"UPDATE PDFOBJECTS SET TITLE = 'FINAL', DOCTYPEID = 1",
          "INSERT INTO STUDYGROUP (INTERNALSTUDYID, PRIMARYINTERNALSTUDYID)"
          " SELECT S.INTERNALSTUDYID, G.INTERNALSTUDYID FROM PATIENTSTUDY S, PATIENTSTUDY G"
          " WHERE G.STUDYINSTANCEUID = '1.2.3.1'"}) {
      DbStatement(connection, sql).Execute();
    }
  }
  // Asks for the other study alone. The two files are its own image and the PDF, which belongs to
  // the first study of the group and comes along now that it is final.
  const Outcome grouped = RunProgram(copy + "3 " + other.StudyInstanceUID);
  EXPECT_THAT(grouped.output, HasSubstr(": 2 files\n")) << "with the report of both";
}

TEST_F(InstalledTest, AListMayHoldPictures) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const TestDatabase database;
  {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    // Four bytes that are no valid text, as the first is above 0x7F. The script must pass them on
    // as bytes, and Python prints them as b'\x89PNG'; the doubled backslash below stands for the
    // single one in that output.
    DbStatement(connection, "UPDATE USERLIST SET SIGNATURE = x'89504E47'").Execute();
  }
  const Outcome outcome = RunProgram(prefix_ + "/share/tolvane-station/examples/lists.py " +
                                     prefix_ + "/lib/libVexdra.so " + database.Name() +
                                     " AdminProviderService UserListDisplayProvider");
  EXPECT_THAT(outcome.output, HasSubstr("'SIGNATURE': b'\\x89PNG'"));
}

TEST_F(InstalledTest, PicturesOfAFrontEndSayWhoseTheyAre) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const TestDatabase database;
  Import({}, database);
  const std::string arguments = database.Name() + " admin reader.png";
  const Outcome outcome = Build(STATION_SOURCES "/examples/reader.cpp",
                                "vexdra-client vexdra-pictures Qt6Widgets", arguments);
  // Stops here on failure, because the rest of the test runs the program built by this call.
  ASSERT_EQ(outcome.exit_code, 0) << outcome.output;
  const std::string shown = ReadWholeFile(folder_ / "reader.png");
  // The escape ends before the P, which is no hexadecimal digit, so this is one byte followed by
  // three letters.
  EXPECT_THAT(shown, StartsWith("\x89PNG"));
  {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    DbStatement seen(connection,
                     "SELECT USERNAME FROM STUDYACCESS WHERE ACCESSTYPE = 'VIEW IMAGES'");
    seen.Open();
    // The audit must name the user who logged in through the front end.
    EXPECT_TRUE(seen.Fetch() && seen[0].AsString() == "admin") << "The audit doesn't know of it";
  }

  // Changes the database, runs the program again without building it, and returns the new picture.
  // The connection is closed before the program starts.
  const auto show_again = [&](const std::string& sql) {
    {
      DbConnection connection({.login = database.Login()});
      connection.Open();
      DbStatement(connection, sql).Execute();
    }
    const Outcome again = RunProgram("cd " + folder_.Path().string() +
                                     " && QT_QPA_PLATFORM=offscreen ./program " + arguments);
    // A failed run could leave the previous picture in place, which would then be compared as if
    // it were new.
    EXPECT_EQ(again.exit_code, 0) << again.output;
    return ReadWholeFile(folder_ / "reader.png");
  };
  const std::string without_ruler = show_again(
      "INSERT INTO CONFIG (USERNAME, ITEM, BOOLVALUE) VALUES ('admin', 'Display Ruler', 'N')");
  EXPECT_NE(without_ruler, shown) << "The user's settings don't reach the picture";
  // Compared with the picture without a ruler and not with the first one: the ruler stays off, so
  // a difference can come only from the deleted texts.
  EXPECT_NE(show_again("DELETE FROM VIEWPORTANNOTATIONS"), without_ruler)
      << "The station's texts don't reach the picture";
}

TEST_F(InstalledTest, AFrontEndKnowsAnEndedSessionFromOtherFailuresAndAnExpiredPassword) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  // The program opens a station for writing discs in a block of its own, as a process can have one
  // station at a time; the refused second one proves that. It then logs in, saves a worklist, logs
  // out, and repeats two calls whose session is gone. Each step prints a word, so the output shows
  // how far it came and in which order.
  WriteWholeFile(folder_ / "program.cpp", R"(
#include <cstdlib>
#include <iostream>

#include "client/station.h"
#include "contract/login.h"
#include "contract/priority.h"
#include "contract/vodedero.h"
#include "contract/worklist_query_service.h"
#include "data/access/client_dataset.h"
#include "data/access/field_objects.h"
#include "data/access/post_result_model.h"
#include "data/access/row_set_codec.h"
#include "foundation/date_groups.h"
#include "host/command_dispatcher.h"
#include "host/exceptions.h"

using namespace station;

int main(int, char** arguments) {
  {
    const Station disc(
        {.database = arguments[1], .library = arguments[2], .disc_writing = true});
    TCDGeneralSeriesInfo series;
    CoVODederoService(disc.Connect()).GetSeriesInfo("1.2", series);
    try {
      CoPriorityService(disc.Connect()).GetPriorities();
    } catch (const EStationError&) {
      std::cout << "for a disc, ";
    }
  }
  const Station station(
      {.database = arguments[1], .library = arguments[2], .authenticate = true});
  std::filesystem::current_path("/");  // as services do
  bool has_expired = false;
  const Guid session = LogIn(station, "admin", std::getenv("STATION_PASSWORD"), has_expired);
  if (has_expired) std::cout << "expired, ";
  const auto priorities = [&] { CoPriorityService(station.Connect(session)).GetPriorities(); };
  const auto annotations = [&] {
    TZRCDSModule display(station.Connect(session), "DisplayProviderService");
    if (!TZRClientDataSet(&display, "AnnotationsProvider").Open()) throw EStationError("No rows");
  };
  try {
    const Station second({.database = arguments[1]});
  } catch (const EStationError&) {
    std::cout << "one station\n";
  }
  priorities();
  annotations();
  CoWorklistQueryService worklists(station.Connect(session));
  TWorklistUpdateRequest made;
  made.MyWorklistDef = worklists.GetWorklistEditorInfo({}).MyWorklistDef;
  RowSet rows = DecodeVariant(made.MyWorklistDef->Data);
  rows.rows.emplace_back(rows.columns).Set("WORKLISTNAME", "CT of today");
  const TZRGWLFObjectBO modalities[] = {{1, "CT"}, {2, "MR"}};
  rows.rows.back().Set("MODALITY", WriteGWLFObjects(1, modalities));
  made.MyWorklistDef->Data = EncodeAsVariant(rows.Changes());
  worklists.UpdateWorklistDef(made);
  std::cout << worklists.OpenWorklist({}).AllWorklists[0] << '\n';
  TZRCDSModule lists(station.Connect(session), "PushProviderService");
  TZRClientDataSet users(&lists, "LoginUserProvider");
  if (users.Open() && !users->AsString("CLIENTMACHINENAME").empty()) std::cout << "here\n";
  CoLogin(station.Connect()).Logout(session.Text());
  for (const std::function<void()>& call : {std::function<void()>(priorities), {annotations}}) {
    try {
      call();
    } catch (const EZRSessionNotFound&) {
      std::cout << "ended\n";
    }
  }
  TZRBaseEventDispatcher commands;
  commands.KickOffUser = [] { std::cout << "kicked off\n"; };
  const Subscription listener =
      commands.AddListener({{{"List", [&](const CommandArguments&) { priorities(); }}}, {}});
  commands.DispatchCommand("List");
  std::cout << TZRDateGroup(TZRDateGroup::Ranges::New).QueryGroupTitle(Now()) << '\n';
  const TDateTime typed = ZRStrToDateTimeWithLocale("1961-04-12 08:30");
  std::cout << YearsBetweenDates(typed, EncodeDate(2024, 4, 11)) << " years, "
            << ZRDateTimeToFormatStr("hh:nn", GetTimeOfDay(typed)) << '\n';
  TDBPostResultModel saved;
  DBPostResultInfoToModel({}, saved);
  return static_cast<int>(saved.Status);
}
)");
  const TestDatabase database;
  {
    DbConnection connection({.login = database.Login()});
    connection.Open();
    // Sets the password's date back by 100, so that the login succeeds but reports the password as
    // expired.
    DbStatement(connection, "UPDATE USERLIST SET PASSWORDTIMESTAMP = LOCALTIMESTAMP - 100")
        .Execute();
  }
  // The path of the library is relative to the test's folder. The program moves to the root folder
  // after opening the station, so the station must not need that relative path later.
  const Outcome outcome = Build("program.cpp", "vexdra-client vexdra-forms",
                                database.Name() + " prefix/lib/libVexdra.so");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  // "for a disc" means that a station for discs refused the priorities after it had served the
  // series. "ended" comes twice, once from a service call and once from a data set, both with the
  // exception for a missing session; the same exception inside a command leads to "kicked off".
  // From 1961-04-12 to 2024-04-11 it is 62 years, as the 63rd is complete a day later.
  EXPECT_THAT(outcome.output,
              HasSubstr("for a disc, expired, one station\nCT of today\nhere\nended\nended\nkicked "
                        "off\nToday\n62 years, 08:30\n"));
}

TEST_F(InstalledTest, ProgramsFindTheDicomLibraryWhereItWasInstalled) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  // Compiled as C, so both headers must do without C++ and must themselves provide uint32_t. The
  // call gets no data at all, and its result becomes the exit code, which has to be 0.
  WriteWholeFile(folder_ / "program.c",
                 "#include <quennic.h>\n#include <vexdra.h>\n"
                 "int main(void) {\n"
                 "  uint32_t count;\n"
                 "  return DCMGetLengthAndOffsetPixelsData(\"\", 0, 0, 0, &count);\n"
                 "}\n");
  // The search path holds the installed packages and nothing else, so a quennic from elsewhere on
  // that path can't stand in for the installed one. The loader is told where the libraries are,
  // which Build leaves out.
  const Outcome outcome =
      RunProgram("cd " + folder_.Path().string() + " && export PKG_CONFIG_PATH=" + prefix_ +
                 "/lib/pkgconfig && cc program.c $(pkg-config --cflags --libs quennic)" +
                 " -o program && LD_LIBRARY_PATH=" + prefix_ + "/lib ./program");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
}

TEST_F(InstalledTest, FormsAreBuiltAgainstTheirHeadersAlone) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  // Writes a source that includes every header one folder below the root of the forms: a line such
  // as a/b.h becomes #include "a/b.h".
  RunProgram("cd " + prefix_ + "/include/vexdra-forms && ls */*.h |" +
             " sed 's/.*/#include \"&\"/' >" + (folder_ / "every_header.cpp").string());
  // Two sources go into one program: the list of headers and the example, which has the main
  // function. Only the flags of vexdra-forms are given, so a header that needs something outside
  // that package breaks the build.
  const Outcome outcome =
      Build("every_header.cpp " STATION_SOURCES "/examples/form.cpp", "vexdra-forms", "form.png");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  EXPECT_THAT(ReadWholeFile(folder_ / "form.png"), StartsWith("\x89PNG"));
}

TEST_F(InstalledTest, PicturesAreBuiltAgainstTheirHeadersAlone) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  // Saved straight to the folder, as this example reads a file and needs neither a station nor a
  // database.
  CTImage().Make()->SaveToFile(folder_ / "ct.dcm");
  const Outcome outcome =
      Build(STATION_SOURCES "/examples/picture.cpp", "vexdra-pictures Qt6Widgets", "ct.dcm ct.png");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  EXPECT_THAT(ReadWholeFile(folder_ / "ct.png"), StartsWith("\x89PNG"));
  const auto state = ReadDicomObject(folder_ / "ct.dcm.state");
  // The example leaves its state next to the image. Of two additions one was taken back, so one
  // item must be left in the file.
  EXPECT_EQ(state->DicomInfo().ListTagSQ({0x0070, 0x0001}).size(), 1u) << "the second was undone";
}

TEST_F(InstalledTest, AFrontEndDrawsLayersAndPaintersOfItsOwn) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  CTImage().Make()->SaveToFile(folder_ / "ct.dcm");
  // The program derives a layer from the library's class and adds a plain function as painter,
  // then draws into 200 by 200 pixels and counts colors. Red can come only from the layer's line
  // and green from the painter's text, whose softened edges are why darker greens count too. The
  // rest calls further classes that front ends use, so that their headers and symbols are proved
  // to be installed.
  WriteWholeFile(folder_ / "program.cpp", R"(
#include <iostream>

#include "dicom/app_event_dispatcher.h"
#include "dicom/factory.h"
#include "dicom/image/mammography.h"
#include "dicom/image/ultrasound.h"
#include "dicom/parent_info_object.h"
#include "foundation/monitor_layout.h"
#include "imaging/picture/picture.h"

using namespace station;

class Cross : public TZRCustomLayer {
 public:
  void Draw(Canvas& canvas, const Viewport& where) const override {
    const TFloat64Point middle = where.ToPicture({1, 1}, false);
    const TFloat64Point line[] = {middle - TFloat64Point(9, 0), middle + TFloat64Point(9, 0)};
    canvas.Polyline(line, {.Color = 0xFF0000});
  }
  void Delete() override {}

 protected:
  TFloat64PointArray Points(const Viewport&) const override { return {}; }
  void SetPoints(const Viewport&, const TFloat64PointArray&) override {}
  TZRHitInfo HitShape(const Viewport&, const TFloat64PointArray&, TFloat64Point) const override {
    return {};
  }
};

void Paint(Canvas& canvas, const Viewport& where, TAnnotationCalc& texts) {
  const TPoint size = texts.Measure("Left");
  const TFloat64Point place = where.Coordinator.ImageToControl({0.5, 0.5});
  if (!texts.DoesTextCollide({0, 0, size.X, size.Y}))
    canvas.Text("Left", place, TextAlignment::Left, where.Font, 0x00FF00);
}

int main() {
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject("ct.dcm"));
  TZRPicture picture(nullptr, image, 0);
  picture.CustomOverlayLayers("Cross").push_back(std::make_unique<Cross>());
  picture.Show.Painters.push_back(Paint);
  const ConstImageView drawn = picture.Draw({200, 200}).View();
  int red = 0, green = 0;
  for (int i = 0; i < 200 * 200; ++i) {
    const auto color = drawn.Row<std::uint32_t>(i / 200)[i % 200] & 0xFFFFFF;
    red += color == 0xFF0000;
    green += color && !(color & 0xFF00FF);  // the edges of letters are darker
  }
  picture.Add("Line", [](TZRPSAttribute& state) { state.AddFigure(0, {.Points = {{0, 0}, {1, 1}}}); });
  const TFloat64Rect& shown = picture.DestImageRect();
  std::cout << (red > 0) << (green > 0) << (picture.QueryGraphicObject(0, 0) != nullptr)
            << (picture.QueryGraphicObject(0, 1) != nullptr) << (shown.Right > shown.Left)
            << (picture.DicomImage() == image) << (picture.DicomPS() != nullptr) << '\n';

  // Others that front ends need.
  const auto corrections = CreateEmptyDicomObject(TZRDicomParentInfo::kSOPClassUID);
  const auto made = CreateNewImage({.PatientID = "P1"});
  made->PatientAttribute.SetPatientsPersonalEmail("jane@doe.example");
  TZRDicomMGImage mammogram(made->File());
  const std::vector<TMonitor> desktop{{{0, 0, 1920, 1080}, {0, 0, 1920, 1040}}};
  const MonitorLayout monitors(desktop);
  const TZRFormLocationCalculator places(monitors.PartBounds());
  bool was_told = false;
  TAppEventDispatcher& events = TAppEventDispatcher::GetInstance();
  const Subscription listener =
      events.AddListener({{{"Open", [&](const CommandArguments&) { was_told = true; }}}, {}});
  events.DispatchCommand("Open");
  std::cout << made->PatientAttribute.PatientsPersonalEmail() << ' ' << made->Overlays().size()
            << TZRDicomUSImage(made->File()).Regions().size()
            << made->StudyAttribute.ProcedureCodeSeq.Items().size()
            << mammogram.ViewCode().Code.size() << was_told
            << (dynamic_cast<TZRDicomParentInfo*>(corrections.get()) != nullptr)
            << places.IsRectPartlyOnMonitor({0, 0, 10, 10}, 0).value() << '\n';
}
)");
  const Outcome outcome = Build("program.cpp", "vexdra-pictures vexdra-forms", "");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
  // In the first line the digits stand for the checks in order. The single 0 is the query for a
  // second figure, which must find nothing because one was added. In the second line four empty
  // lists give 0000, the event and the cast give 11, and the rectangle, which lies wholly on the
  // monitor, gives 100.
  EXPECT_THAT(outcome.output, HasSubstr("1110111\njane@doe.example 000011100\n"));
}

TEST_F(InstalledTest, WhatUsersAddToAStudyIsMadeWithThoseHeaders) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "Programs without the sanitizers can't load libraries with them";
#endif
  const auto image = CTImage().Make();
  image->DicomInfo().SetTagStr({0x0020, 0x0052}, "1.2.3.7");  // where spines are labeled
  image->SaveToFile(folder_ / "ct.dcm");
  // The bytes aren't zero, so that samples lost or blanked on the way would show in the comparison
  // below.
  const std::vector<std::byte> samples(4000, std::byte{7});
  const std::vector<std::byte> sound = MakeWaveFile({{1, 8000, 16}, samples});
  WriteWholeFile(folder_ / "sound.wav",
                 {reinterpret_cast<const char*>(sound.data()), sound.size()});
  // The last argument is the folder for the results, here the test's own. The three files read
  // below are written by this run.
  const Outcome outcome =
      Build(STATION_SOURCES "/examples/findings.cpp", "vexdra-pictures", "ct.dcm sound.wav .");
  ASSERT_EQ(outcome.exit_code, 0) << outcome.output;

  const auto dictation =
      std::dynamic_pointer_cast<TZRDicomAU>(ReadDicomObject(folder_ / "dictation.dcm"));
  // The cast gives null when the file was read as another kind of object, so this checks what the
  // example made before anything in it is used.
  ASSERT_TRUE(dictation);
  // The sound must come back byte for byte, header included.
  EXPECT_EQ(dictation->WaveformAttribute.ToWaveFile(), sound);
  const auto selection =
      std::dynamic_pointer_cast<TZRDicomKO>(ReadDicomObject(folder_ / "key_images.dcm"));
  ASSERT_TRUE(selection);
  const auto evidence =
      selection->SRAttribute.References(ReferenceList::CurrentRequestedProcedureEvidence);
  // Checked with ASSERT, as the next line takes the first element, which an empty list doesn't
  // have.
  ASSERT_EQ(evidence.size(), 1u);
  // The selection must refer to the image that the example was given.
  EXPECT_EQ(evidence[0].SOPInstanceUID, image->SeriesObjectAttribute.SOPInstanceUID());
  const TZRDicomSpineLabeling spine(ReadDicomObject(folder_ / "spine.dcm")->File());
  ASSERT_EQ(spine.Vertebrae().size(), 1u);
  EXPECT_EQ(spine.Vertebrae()[0].VertebraID, "C2");
}

// Needs no installation and so doesn't use the fixture: the examples are configured as a project
// that takes in the station's sources. Ninja's -n only plans the build. That proves that the
// target exists and that its dependencies can be resolved, without the time it takes to compile
// the whole station.
TEST(SubprojectTest, AFrontEndCanHaveTheStationInItsOwnProject) {
  const TempFolder build;
  const Outcome outcome =
      RunProgram("cmake -G Ninja -S " STATION_SOURCES "/examples -B " + build.Path().string() +
                 " && ninja -n -C " + build.Path().string() + " example_viewer");
  EXPECT_EQ(outcome.exit_code, 0) << outcome.output;
}

}  // namespace
}  // namespace station
