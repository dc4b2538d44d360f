// A station whose database is a copy of this one's has files that have to go with ours.

#include <gmock/gmock.h>

#include "tests/services/storage/volumes_test.h"

namespace station {
namespace {

using ReplicaStationsTest = VolumesTest;

TEST_F(ReplicaStationsTest, ADeletionWaitsForAReplicaThatIsAway) {
  Execute(
      "INSERT INTO SERVICELIST (SERVICEID, SERVICENAME, AETITLE, URL, USEREPLICATION)"
      " VALUES (7, 'Other', 'OTHER', '127.0.0.1:1', 'Y')");
  Execute("INSERT INTO SENDSERVICE (SERVICEID) VALUES (7)");
  Execute(
      "INSERT INTO CONFIG (USERNAME, ITEM, BLOBSTRING) VALUES ('SYSTEM', 'Replica Station Names',"
      " 'Other')");
  Store(1, 1);
  EXPECT_TRUE(CoObjectStorageService(admin_).DeleteObject(CTImage{}.SOPInstanceUID(), ""));
  DeleteOldFiles();
  EXPECT_EQ(CountFiles("OLD"), 0);
  // A station that makes room by deleting the study needn't wait for it.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FILEDELETEQUEUE WHERE STUDYINSTANCEUID IS NULL"
                   " AND FAILURES = 1 AND FAILUREMESSAGE STARTING WITH 'Replica OTHER'"),
            1);
  Execute("UPDATE CONFIG SET BLOBSTRING = '' WHERE ITEM = 'Replica Station Names'");
  DeleteOldFiles();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM FILEDELETEQUEUE"), 0);
}

}  // namespace
}  // namespace station
