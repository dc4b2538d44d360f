/*
 * Queues fax control commands from a front end and reads the table back: long fields arrive uncut,
 * and a fax's posted file wins over the one the caller names.
 */
#include "contract/active_fax_service.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

class FaxTest : public ServiceTest {};

TEST_F(FaxTest, CommandsReachTheFaxServerWhole) {
  CoActiveFaxService fax(FrontEnd());
  EXPECT_TRUE(fax.IssueControlCommand(0, std::string(128, 't'), std::string(255, 'f'),
                                      std::string(510, 'c')));
  Execute("INSERT INTO FAXPOSTQUEUE (DISTRIBUTIONID, TEMPFAXFILE) VALUES (7, 'seven.fax')");
  EXPECT_TRUE(fax.IssueControlCommand(7, "", "another.fax", "RESEND"));
  EXPECT_TRUE(fax.IssueControlCommand(8, "", "", "RESEND"));

  // 128 + 255 + 510 = 893, so one lost character changes the sum.
  EXPECT_EQ(
      Number("SELECT CHAR_LENGTH(COMMAND) + CHAR_LENGTH(TEMPFILENAME)"
             " + CHAR_LENGTH(TRANSACTIONID) FROM ACTFAXCONTROLQUEUE WHERE DISTRIBUTIONID = 0"),
      893);
  // Fax 8 was not posted and names no file, so nothing is queued.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ACTFAXCONTROLQUEUE"), 2);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM ACTFAXCONTROLQUEUE WHERE TEMPFILENAME = 'seven.fax'"), 1);
}

}  // namespace
}  // namespace station
