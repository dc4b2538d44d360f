// Two stations keep copies for each other, while they are killed and the link between them is cut.

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <functional>
#include <list>
#include <mutex>
#include <random>
#include <thread>

#include "contract/login.h"
#include "contract/object_storage_service.h"
#include "contract/replication_service.h"
#include "foundation/process.h"
#include "gmock/gmock.h"
#include "host/config_viewer.h"
#include "host/server_connection.h"
#include "platform/stream_socket.h"
#include "tests/support/ct_image.h"
#include "tests/support/rows.h"
#include "tests/support/temp_folder.h"
#include "tests/support/test_database.h"

namespace station {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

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
          to->WriteMessage({message.data(), message.size()});
        }
      }
    } catch (const std::exception&) {  // one side is gone, and so goes the other
      pair.caller.Shutdown();
      pair.station.Shutdown();
    }
  }

  const int station_port_;
  SocketListener listener_;
  std::mutex mutex_;  // guards:
  std::list<Pair> pairs_;
  std::jthread accepting_;
};

int FreePort() {
  return SocketListener::OnTCP(0, true).Port();
}

class Station {
 public:
  Station(const std::string& title, const TempFolder& folder)
      : title_(title), port_(FreePort()), link_(port_) {
    const std::string volume = folder / title;
    std::filesystem::create_directories(volume);
    Change("INSERT INTO VOLUMES (VOLUMEID, BASEPATH) VALUES ('V1', '" + volume + "')");
    Change(
        "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, STRVALUE) VALUES ('SYSTEM',"
        " 'DICOM AE Title', '" +
        title + "') MATCHING (USERNAME, ITEM)");
    Change(
        "UPDATE OR INSERT INTO CONFIG (USERNAME, ITEM, INTVALUE) VALUES ('SYSTEM',"
        " 'Replication Service Interval', 5000) MATCHING (USERNAME, ITEM)");
  }
  ~Station() { Stop(SIGKILL); }

  void KeepCopiesAt(const Station& other) {
    Change(
        "INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE, URL, USEREPLICATION) VALUES"
        " (7, 'Other', '" +
        other.title_ + "', '127.0.0.1:" + std::to_string(other.link_.Port()) + "', 'Y')");
    Change("INSERT INTO SENDSERVICE (SERVICEID) VALUES (7)");
    Change("INSERT INTO RECEIVESERVICE (SERVICEID) VALUES (7)");
  }

  // While the station is down.
  void Change(const std::string& sql) {
    DbConnection connection({.login = database_.Login()});
    connection.Open();
    DbStatement(connection, sql).Execute();
  }
  std::string Read(const std::string& sql) {
    DbConnection connection({.login = database_.Login()});
    connection.Open();
    return ReadRows(connection, sql);
  }

  void Start() {
    const std::string program = GetProcessModuleFileName().parent_path() / "station_server";
    const std::string port = std::to_string(port_);
    process_ = fork();
    if (process_ == 0) {
      if (!std::freopen("/dev/null", "w", stdout)) _exit(127);  // it prints its port
      execl(program.c_str(), program.c_str(), database_.Name().c_str(), port.c_str(), nullptr);
      _exit(127);
    }
  }
  void Stop(int signal) {
    if (process_ <= 0) return;
    kill(process_, signal);
    waitpid(process_, nullptr, 0);
    process_ = 0;
  }
  void CutLink() { link_.Cut(); }

  // Does something as an administrator, again until the station is up for it.
  template <class Service>
  auto Ask(const std::function<bool(Service&)>& ask) {
    const auto end = std::chrono::steady_clock::now() + seconds(200);
    for (;; std::this_thread::sleep_for(milliseconds(200))) {
      try {
        TZRServerConnectionImpl connection("127.0.0.1:" + std::to_string(port_));
        bool existing, locked_out, deactivated, expired;
        const std::string session =
            CoLogin(connection)
                .Login(TestDatabase::kAdministrator, TestDatabase::kPassword, true, existing,
                       locked_out, title_, deactivated, expired);
        connection.SetClientID(Guid::FromText(session).value());
        Service service(connection);
        if (ask(service)) return true;
      } catch (const std::exception&) {  // not up
      }
      if (std::chrono::steady_clock::now() > end) return false;
    }
  }

 private:
  const std::string title_;
  const int port_;
  const TestDatabase database_;
  Link link_;
  pid_t process_ = 0;
};

class TwoStationsTest : public ::testing::Test {
 protected:
  TwoStationsTest() {
    setenv("STATION_REGISTRY", (folder_ / "registry").c_str(), 1);
    ViewerConfiguration().TrustedClientID.SetValue("{0C9E1E5B-3B7C-4B0C-9C38-6A5E3D0D7B11}");
    first_.KeepCopiesAt(second_);
    second_.KeepCopiesAt(first_);
  }

  static void Store(Station& station, const CTImage& image) {
    const Binary bytes = image.Make()->ToBytes();
    EXPECT_TRUE(station.Ask<CoObjectStorageService>([&](CoObjectStorageService& storage) {
      return storage.StoreObject(bytes, "").StoreStatus == TStoreStatus::ssSuccess;
    }));
  }

  // Until nothing waits to be sent. What was queued last shows after the next interval.
  static void Settle(Station& station) {
    std::this_thread::sleep_for(seconds(6));
    EXPECT_TRUE(station.Ask<CoReplicationService>(
        [](CoReplicationService& queue) { return queue.GetReplicationList(true, 0, 10).empty(); }));
  }

  const TempFolder folder_;
  Station first_{"FIRST", folder_}, second_{"SECOND", folder_};
};

TEST_F(TwoStationsTest, HoldEverythingOnceInTheEnd) {
  constexpr int kImages = 30;
  first_.Start();
  second_.Start();
  std::minstd_rand random(std::random_device{}());
  std::atomic<bool> ends = false;
  std::jthread trouble([&] {
    for (int round = 0; round < 5; ++round) {
      std::this_thread::sleep_for(milliseconds(300 + random() % 1500));
      Station& victim = round % 2 == 0 ? first_ : second_;
      if (round % 3 == 2) {
        victim.CutLink();
      } else {
        victim.Stop(SIGKILL);
        victim.Start();
      }
    }
    ends = true;
  });
  for (int number = 1; number <= kImages; ++number) {
    Store(first_, {.InstanceNumber = number});
    Store(second_, {.PatientID = "P2",
                    .StudyInstanceUID = "1.2.3.2",
                    .SeriesInstanceUID = "1.2.3.2.1",
                    .InstanceNumber = number});
  }
  trouble.join();
  Settle(first_);
  Settle(second_);
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);

  const std::string objects =
      "SELECT S.STUDYINSTANCEUID, P.PATIENTID, P.FAMILYNAME, COUNT(*) FROM SERIESOBJECTS O"
      " JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID"
      " JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID"
      " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
      " WHERE O.FILEEXISTS = 'Y' GROUP BY 1, 2, 3 ORDER BY 1";
  EXPECT_EQ(first_.Read(objects), "1.2.3.1 P1 DOE 30; 1.2.3.2 P2 DOE 30");
  EXPECT_EQ(second_.Read(objects), first_.Read(objects));

  // Corrections made here reach the other one.
  first_.Change("UPDATE PATIENTMODULE SET FAMILYNAME = 'SMITH' WHERE PATIENTID = 'P1'");
  second_.Change("UPDATE PATIENTMODULE SET PATIENTID = 'P9' WHERE PATIENTID = 'P2'");
  first_.Start();
  second_.Start();
  Settle(first_);
  Settle(second_);
  first_.Stop(SIGTERM);
  second_.Stop(SIGTERM);
  EXPECT_EQ(first_.Read(objects), "1.2.3.1 P1 SMITH 30; 1.2.3.2 P9 DOE 30");
  EXPECT_EQ(second_.Read(objects), first_.Read(objects));
  for (Station* station : {&first_, &second_}) {
    EXPECT_EQ(station->Read("SELECT SOPINSTANCEUID FROM REPLICATIONOBJECTQUEUE"), "");
  }
}

}  // namespace
}  // namespace station
