// Two stations keep copies for each other, while they are killed and the link between them is cut.

#include <atomic>
#include <random>
#include <thread>

#include "contract/object_storage_service.h"
#include "contract/replication_service.h"
#include "gmock/gmock.h"
#include "host/config_viewer.h"
#include "tests/services/served_station.h"
#include "tests/support/ct_image.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

class TwoStationsTest : public ::testing::Test {
 protected:
  TwoStationsTest() {
    setenv("STATION_REGISTRY", (folder_ / "registry").c_str(), 1);
    ViewerConfiguration().TrustedClientID.SetValue("{0C9E1E5B-3B7C-4B0C-9C38-6A5E3D0D7B11}");
    first_.KeepCopiesAt(second_);
    second_.KeepCopiesAt(first_);
  }

  static void Store(ServedStation& station, const CTImage& image) {
    const Binary bytes = image.Make()->ToBytes();
    EXPECT_TRUE(station.Ask<CoObjectStorageService>([&](CoObjectStorageService& storage) {
      return storage.StoreObject(bytes, "").StoreStatus == TStoreStatus::ssSuccess;
    }));
  }

  // Until nothing waits to be sent. What was queued last shows after the next interval.
  static void Settle(ServedStation& station) {
    std::this_thread::sleep_for(seconds(6));
    EXPECT_TRUE(station.Ask<CoReplicationService>(
        [](CoReplicationService& queue) { return queue.GetReplicationList(true, 0, 10).empty(); }));
  }

  const TempFolder folder_;
  ServedStation first_{"FIRST", folder_}, second_{"SECOND", folder_};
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
      ServedStation& victim = round % 2 == 0 ? first_ : second_;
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
  for (ServedStation* station : {&first_, &second_}) {
    EXPECT_EQ(station->Read("SELECT SOPINSTANCEUID FROM REPLICATIONOBJECTQUEUE"), "");
  }
}

}  // namespace
}  // namespace station
