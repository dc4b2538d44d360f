/*
 * Checks which sets of images the query service lists for an exam, in which order, and which
 * presentation state, frame and thumbnail they name. The fixture writes a small exam straight into
 * the database, without files. Tests then change rights or rows by SQL, ask as the user smith, and
 * compare the nested arrays that GetFrameSetsForExam fills. The changes have to come before the
 * question, since the answer is a snapshot. The lookup of presentation states is also tested
 * directly, through the procedure GETLATESTPS.
 */
#include "contract/wadolibrary.h"
#include "database/connection/pools.h"
#include "gmock/gmock.h"
#include "tests/services/service_test.h"
#include "tests/support/rows.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;

// Exam 1.1 of patient P has an MR series with two single images and one of three frames, and an
// HC, a KO and an SR series with one object each. Series and objects are numbered apart: object
// 1.2.1 lies in series 1.1.2, while 1.1.2 is also the UID of an object in the first series.
class ImageQueryServiceTest : public ServiceTest {
 protected:
  ImageQueryServiceTest() {
    Execute(R"(INSERT INTO PATIENTMODULE (INTERNALPATIENTID, PATIENTID) VALUES (1, 'P'))");
    Execute(R"(INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, INTERNALPATIENTID, STUDYINSTANCEUID)
               VALUES (1, 1, '1.1'))");
    AddSeries(1, "MR");
    AddSeries(2, "HC");
    AddSeries(3, "KO");
    AddSeries(4, "SR");
    AddObject("1.1.1", 1, 0);
    AddObject("1.1.2", 1, 0);
    AddObject("1.1.3", 1, 3);
    AddObject("1.2.1", 2, 0);
    AddObject("1.3.1", 3, 0);
    AddObject("1.4.1", 4, 0);
    Execute("INSERT INTO SROBJECTS (SOPINSTANCEUID, TITLE) VALUES ('1.3.1', 'For surgery')");
    // The key object refers to a real image and to 9.9.9, which is nowhere in the exam and must
    // not show up in a set. Frame 99 lies beyond the three frames of 1.1.3. NODEID counts the rows
    // so far, which gives 0 and then 1.
    for (const char* image : {"1.1.3", "9.9.9"}) {
      Execute(R"(INSERT INTO KEYOBJECTSMAPPING (SOPINSTANCEUID, REFSOPINSTANCEUID, REFFRAMENUMBER,
                 NODEID) VALUES ('1.3.1', :REFSOPINSTANCEUID, 99, (SELECT COUNT(*) FROM KEYOBJECTSMAPPING)))",
              {{"REFSOPINSTANCEUID", image}});
    }
    AddUser("smith");
  }

  // The id serves as internal ID, series number and end of the UID, so 2 becomes series 1.1.2 with
  // number 2.
  static void AddSeries(int id, const std::string& modality) {
    Execute(
        R"(INSERT INTO GENERALSERIES (SERIESINSTANCEUID, STUDYINSTANCEUID, INTERNALSTUDYID,
               INTERNALSERIESID, SERIESNUMBER, MODALITY)
               VALUES (:UID, '1.1', 1, :ID, :NUMBER, :MODALITY))",
        {{"UID", "1.1." + std::to_string(id)}, {"ID", id}, {"NUMBER", id}, {"MODALITY", modality}});
  }

  // The object number is the last character of the UID, which therefore has to be a digit: 1.1.3
  // gets 3. With 0 frames it is a single image. Objects of KO and SR series carry the SOP class of
  // MR images, too.
  static void AddObject(const std::string& uid, int series, int frames) {
    Execute(R"(INSERT INTO SERIESOBJECTS (SOPINSTANCEUID, SERIESINSTANCEUID, SOPCLASSUID,
               OBJECTNUMBER, NUMBEROFFRAMES, "ROWS", COLS, FILEEXISTS)
               VALUES (:UID, :SERIES, '1.2.840.10008.5.1.4.1.1.4', :NUMBER, :FRAMES, 8, 8, 'Y'))",
            {{"UID", uid},
             {"SERIES", "1.1." + std::to_string(series)},
             {"NUMBER", uid.back() - '0'},
             {"FRAMES", frames}});
  }

  // Logs in anew at each call, after the test has set the rights. An error fails the test but
  // still returns what there is.
  static TFramesetInfoArray Ask(const std::string& user, const std::string& patient = "P") {
    TFramesetInfoArray sets;
    const TReturnError error =
        CoImageQueryService(LogIn(user)).GetFrameSetsForExam(patient, "1.1", false, sets);
    EXPECT_EQ(error.ErrorCode, 0) << error.ErrorString;
    return sets;
  }

  // Modality and images of each set.
  static std::vector<std::string> Seen(const TFramesetInfoArray& sets) {
    std::vector<std::string> seen;
    for (const TFramesetInfoItem& set : sets) {
      // Gives texts such as "MR 1.1.1 1.1.2". Sets and images stay in the order of the service, so
      // ElementsAre checks that order, too.
      std::string& text = seen.emplace_back(set.SeriesInfo->Modality);
      for (const TImageInfoItem& image : set.SeriesInfo->ImageInfoArray) {
        text += ' ' + image.ImageSOPInstanceUID;
      }
    }
    return seen;
  }
};

TEST_F(ImageQueryServiceTest, AnExamIsShownAsFarAsTheUserMaySeeIt) {
  Execute("UPDATE ROLELIST SET CANVIEWKEY = 'Y' WHERE ROLENAME = 'smith'");
  Execute("UPDATE SERIESOBJECTS SET SOPCLASSUID = NULL WHERE SOPINSTANCEUID = '1.1.2'");
  // The key set comes first and lists the image referred to, not the key object 1.3.1. The MR
  // series falls into two sets because 1.1.3 has frames of its own. 1.1.2 is listed even without a
  // SOP class, and the HC series is left out.
  EXPECT_THAT(Seen(Ask("smith")), ElementsAre("KO 1.1.3", "MR 1.1.1 1.1.2", "MR 1.1.3"));
  // The exam exists, but under P. Asking for it with a different patient gives an empty list and
  // no error.
  EXPECT_THAT(Ask("smith", "another patient"), IsEmpty());

  Execute(
      "UPDATE ROLELIST SET CANVIEWHC = 'Y', CANVIEWIMAGES = 'N', CANVIEWKEY = 'N'"
      " WHERE ROLENAME = 'smith'");
  // HC hangs on a right of its own, so it shows even where CANVIEWIMAGES hides the MR sets.
  EXPECT_THAT(Seen(Ask("smith")), ElementsAre("HC 1.2.1"));
}

TEST_F(ImageQueryServiceTest, ImagesAreHungByTheSideThatAUserHasCorrected) {
  // 1.1.2 is left without a side, to tell a side that is replaced from one that was never there.
  Execute("UPDATE SERIESOBJECTS SET IMAGELATERALITY = 'L' WHERE SOPINSTANCEUID <> '1.1.2'");
  Execute("UPDATE GENERALSERIES SET LATERALITY = 'R', ISCORRECTED = 'Y'");
  std::vector<std::string> sides;
  for (const TFramesetInfoItem& set : Ask("smith")) {
    for (const TImageInfoItem& image : set.SeriesInfo->ImageInfoArray) {
      sides.push_back(image.ImageLaterality);
    }
  }
  // The corrected R of the series wins over the L of 1.1.1 and 1.1.3, but doesn't give a side to
  // 1.1.2.
  EXPECT_THAT(sides, ElementsAre("R", "", "R"));
}

TEST_F(ImageQueryServiceTest, FramesTakeTheirOwnPresentationStateOrThatOfTheImage) {
  // Frame 0 in the mapping means the whole image, so three states compete for all of 1.1.3 and
  // 1.8.7 is for frame 2 alone. 1.8.6 and 1.8.4 are equally new; 1.8.4 is stored later, so the
  // order of arrival would choose wrongly.
  for (const auto& [state, frame, created] : {std::tuple{"1.8.5", 0, "2020-01-01"},
                                              {"1.8.6", 0, "2021-01-01"},
                                              {"1.8.4", 0, "2021-01-01"},  // in the same second
                                              {"1.8.7", 2, "2019-01-01"}}) {
    AddObject(state, 4, 0);
    Execute("INSERT INTO PSOBJECTS (SOPINSTANCEUID, CREATIONDATETIME) VALUES (:STATE, :CREATED)",
            {{"STATE", state}, {"CREATED", created}});
    Execute(R"(INSERT INTO REFSERIESOBJECTSMAPPING (SOPINSTANCEUID, REFSOPINSTANCEUID,
               REFFRAMENUMBER) VALUES (:STATE, '1.1.3', :FRAME))",
            {{"STATE", state}, {"FRAME", frame}});
  }
  // The same revision date everywhere, so that it can't tell the states apart.
  Execute("UPDATE SERIESOBJECTS SET LASTREVISEDDATE = '2100-01-01'");
  std::vector<std::string> states;
  for (const TFramesetInfoItem& set : Ask("smith")) {
    for (const TImageInfoItem& image : set.SeriesInfo->ImageInfoArray) {
      for (const TFrameInfoItem& each : image.FramesList) states.push_back(each.PSSOPInstanceUID);
    }
  }
  // Frames 0 and 1 fall back to the newest state of the image, with the higher UID where the times
  // are equal. Frame 2 takes its own state, although that is the oldest. The single images add
  // nothing, as they have no frames to list.
  EXPECT_THAT(states, ElementsAre("1.8.6", "1.8.6", "1.8.7"));
  EXPECT_EQ(Number("SELECT COUNT(*) FROM GETLATESTPS('1.1.3', 0) WHERE PSSOPINSTANCEUID = '1.8.6'"),
            1);
}

// Exams have thousands of images and frames, and each is looked up.
TEST_F(ImageQueryServiceTest, AStateIsFoundWithoutReadingAllOfThem) {
  // Adds objects 1.8.1 to 1.8.300 with the numbers 101 to 400. RDB$FIELDS is a system table of
  // Firebird and serves only as a source of rows.
  Execute(
      "INSERT INTO SERIESOBJECTS (SOPINSTANCEUID, SERIESINSTANCEUID, OBJECTNUMBER, FILEEXISTS)"
      " SELECT '1.8.' || N, '1.1.4', 100 + N, 'Y'"
      " FROM (SELECT FIRST 300 ROW_NUMBER() OVER () AS N FROM RDB$FIELDS)");
  Execute(
      "INSERT INTO PSOBJECTS (SOPINSTANCEUID)"
      " SELECT SOPINSTANCEUID FROM SERIESOBJECTS WHERE OBJECTNUMBER BETWEEN 101 AND 120");
  // The first 20 of them become states, and each refers to all 300, which makes 6000 rows to
  // search.
  Execute(
      "INSERT INTO REFSERIESOBJECTSMAPPING (SOPINSTANCEUID, REFSOPINSTANCEUID, REFFRAMENUMBER)"
      " SELECT S.SOPINSTANCEUID, O.SOPINSTANCEUID, 0 FROM SERIESOBJECTS S, SERIESOBJECTS O"
      " WHERE S.OBJECTNUMBER BETWEEN 101 AND 120 AND O.OBJECTNUMBER > 100");
  // The counters belong to one attachment, so the lookup and the question about it have to share a
  // connection.
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  ReadRows(*connection, "SELECT PSSOPINSTANCEUID FROM GETLATESTPS('1.1.1', 0)");
  // Sequential reads are rows met while going through a whole table. 0 means that the states were
  // reached by an index alone, or not at all.
  EXPECT_EQ(ReadRows(*connection,
                     "SELECT R.MON$RECORD_SEQ_READS FROM MON$TABLE_STATS T"
                     " JOIN MON$RECORD_STATS R ON R.MON$STAT_ID = T.MON$RECORD_STAT_ID"
                     " JOIN MON$ATTACHMENTS A ON A.MON$STAT_ID = T.MON$STAT_ID"
                     " WHERE A.MON$ATTACHMENT_ID = CURRENT_CONNECTION"
                     " AND T.MON$TABLE_NAME = 'PSOBJECTS'"),
            "0");
}

TEST_F(ImageQueryServiceTest, KeyImagesAndThumbnailsNameTheirFrame) {
  Execute("UPDATE ROLELIST SET CANVIEWKEY = 'Y' WHERE ROLENAME = 'smith'");
  const TFramesetInfoArray sets = Ask("smith");
  ASSERT_EQ(sets.size(), 3u);
  EXPECT_EQ(sets[0].SeriesInfo->KOTitle, "For surgery");
  EXPECT_TRUE(sets[0].ThumbnailInfo->IsKey);
  // The reference says 99, and frames count from 0, so the last of three is 2.
  EXPECT_EQ(sets[0].ThumbnailInfo->ImageInfo->ImageFrameNumber, 2) << "the last that there is";
  EXPECT_EQ(sets[1].FrameSetID, "1.1");
  // The thumbnail comes from the middle of a set: of two images the second, and of three frames
  // number 1.
  EXPECT_EQ(sets[1].ThumbnailInfo->ImageInfo->ImageSOPInstanceUID, "1.1.2");
  EXPECT_EQ(sets[2].FrameSetID, "1.2");
  EXPECT_EQ(sets[2].ThumbnailInfo->ImageInfo->ImageFrameNumber, 1) << "the middle one";
}

// Different echo times, here 0, 10 and 20, split the three frames into sets of one. A thumbnail
// must then name its frame within the image; its place in the set would be 0 for all of them.
TEST_F(ImageQueryServiceTest, AFrameAloneInItsSetIsItsThumbnail) {
  for (const int frame : {0, 1, 2}) {
    Execute(R"(INSERT INTO SERIESOBJECTSFRAMES (SOPINSTANCEUID, FRAMENUMBER, EFFECTIVEECHOTIME)
               VALUES ('1.1.3', :FRAME, :ECHO))",
            {{"FRAME", frame}, {"ECHO", 10.0 * frame}});
  }
  std::vector<int> shown;
  for (const TFramesetInfoItem& set : Ask("smith")) {
    const TImageInfoItem& image = *set.ThumbnailInfo->ImageInfo;
    if (image.ImageSOPInstanceUID == "1.1.3") shown.push_back(image.ImageFrameNumber);
  }
  EXPECT_THAT(shown, ElementsAre(0, 1, 2));
}

TEST_F(ImageQueryServiceTest, AKeyImageOfAVideoIsTheFrameThatWasChosen) {
  Execute("UPDATE ROLELIST SET CANVIEWKEY = 'Y' WHERE ROLENAME = 'smith'");
  Execute(
      "UPDATE SERIESOBJECTS SET TRANSFERSYNTAXUID = '1.2.840.10008.1.2.4.102'"
      " WHERE SOPINSTANCEUID = '1.1.3'");
  // Both references now name frame 1, which is neither the first nor the last of the three.
  Execute("UPDATE KEYOBJECTSMAPPING SET REFFRAMENUMBER = 1");
  AddObject("1.8.7", 4, 0);
  Execute("INSERT INTO PSOBJECTS (SOPINSTANCEUID) VALUES ('1.8.7')");
  Execute(
      "INSERT INTO REFSERIESOBJECTSMAPPING (SOPINSTANCEUID, REFSOPINSTANCEUID, REFFRAMENUMBER)"
      " VALUES ('1.8.7', '1.1.3', 1)");
  // The sets have to outlive the reference to the chosen image below. The key set comes first, as
  // in the other tests.
  const TFramesetInfoArray sets = Ask("smith");
  const TImageInfoItem& chosen = sets[0].SeriesInfo->ImageInfoArray[0];
  EXPECT_EQ(chosen.ImageFrameNumber, 1);
  EXPECT_EQ(chosen.PSSOPInstanceUID, "1.8.7");
}

}  // namespace
}  // namespace station
