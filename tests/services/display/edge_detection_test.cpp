/*
 * Checks that the service finds the rectangle that a breast fills in a mammogram, remembers it,
 * and looks again when it must. Import stores pictures whose edges are known beforehand, and Ask
 * reads the edges back through admin_. In between, the tests change rows and stored files
 * directly, which tells a remembered answer from a new look at the pixels. The last tests let
 * ProcessEdgeDetection work off EDGEDETECTIONQUEUE instead of only asking for a study.
 */
#include "contract/edge_detection_service.h"

#include "dicom/image/image.h"
#include "host/server_connection.h"
#include "tests/services/during_change.h"
#include "tests/services/images/render_test.h"

namespace station {
namespace {

constexpr const char* kMammogram = "1.2.840.10008.5.1.4.1.1.1.2";

class EdgeDetectionTest : public RenderTest {
 protected:
  // 40 by 50 pixels, with a breast in the columns up to 24 of all rows but the first three.
  static void Import(const std::string& uid, const char* sop_class = kMammogram, int left = 5,
                     const std::string& date = "20240201", const std::string& study = "1.2.3.1") {
    NativePicture picture;
    picture.Columns = 40;
    picture.Rows = 50;
    picture.BitsAllocated = 16;
    picture.BitsStored = 12;
    picture.HighBit = 11;
    for (int y = 0; y < picture.Rows; ++y) {
      for (int x = 0; x < picture.Columns; ++x) {
        const bool is_breast = y >= 3 && x >= left && x <= 24;
        // Two bytes make a pixel, the low one first: 100 + 2 * 256 = 612 in the breast, which fits
        // the 12 stored bits, and 0 around it.
        picture.Pixels.push_back(std::byte(is_breast ? 100 : 0));
        picture.Pixels.push_back(std::byte(is_breast ? 2 : 0));
      }
    }
    const auto image = CreateNewImage({.PatientID = "P1",
                                       .IssuerOfPatientID = "A",
                                       .StudyInstanceUID = study,
                                       .SeriesInstanceUID = study + ".1"});
    image->WriteFrame(0, picture, {});
    image->SeriesObjectAttribute.SOPClassUID = sop_class;
    image->SeriesObjectAttribute.SetSOPInstanceUID(uid);
    image->SeriesAttribute.Modality = "MG";
    image->DicomInfo().SetTagFloatArray({0x0018, 0x1164}, {0.07, 0.08});
    image->DicomInfo().SetTagStr({0x0008, 0x0012}, date);
    ProcessObject(*image);
  }

  TEdgeROIInfoLIst Ask() const {
    return CoEdgeDetectionService(admin_).GetEdgeROIInfoList("1.2.3.1", 0, 0);
  }
};

TEST_F(EdgeDetectionTest, TellsWhereTheBreastIs) {
  EXPECT_EQ(Ask().size(), 0u);
  Import("1.2.3.1.1.1");
  // A secondary capture, with the modality MG all the same, so the SOP class has to keep it out of
  // the list.
  Import("1.2.3.1.1.2", "1.2.840.10008.5.1.4.1.1.7");
  // The second round runs after a stored file was removed, so the edges must come from what the
  // first round left behind.
  for (const char* time : {"first", "again"}) {
    SCOPED_TRACE(time);
    const TEdgeROIInfoLIst found = Ask();
    ASSERT_EQ(found.size(), 1u) << "other images have no breast";
    const TEdgeROIInfo& image = found[0];
    EXPECT_EQ(image.SOPInstanceUID, "1.2.3.1.1.1");
    EXPECT_EQ(image.SeriesInstanceUID, "1.2.3.1.1");
    EXPECT_EQ(std::pair(image.Columns, image.Rows), std::pair(40, 50));
    // The edges include the last column and row of the breast: 24, and 49 as the last of 50 rows
    // counted from 0.
    EXPECT_EQ(std::tuple(image.Left, image.Top, image.Right, image.Bottom),
              std::tuple(5, 3, 24, 49));
    EXPECT_EQ(std::pair(image.PixelSpacingX, image.PixelSpacingY), std::pair(0.07, 0.08));
    std::filesystem::remove(StoredFile());  // known by now
  }
}

TEST_F(EdgeDetectionTest, LooksAgainWhereAnImageWasStoredAnew) {
  Import("1.2.3.1.1.1");
  EXPECT_EQ(Ask()[0].Left, 5);
  // Same UID, other pixels: had the edges of the first import been kept, Left would still be 5.
  Import("1.2.3.1.1.1", kMammogram, 10, "20240202");
  EXPECT_EQ(Ask()[0].Left, 10);
}

TEST_F(EdgeDetectionTest, LooksOnceMoreWhereAnImageIsStoredAnewMeanwhile) {
  Import("1.2.3.1.1.1");
  const auto waiting = [] { return Number("SELECT COUNT(*) FROM EDGEDETECTIONQUEUE"); };
  // Each try raises FILEVERSION once more, so a question that missed one change can still meet the
  // next. Once a change falls into the look at the image, the image waits in the queue and the
  // loop ends.
  for (int tries = 0; tries < 10 && waiting() == 0; ++tries) {  // a busy machine asks too late
    DuringChange("UPDATE SERIESOBJECTS SET FILEVERSION = FILEVERSION + 1", [this] { Ask(); });
  }
  EXPECT_EQ(waiting(), 1);
  Ask();
  EXPECT_EQ(waiting(), 0);
}

TEST_F(EdgeDetectionTest, TellsNothingOfStudiesThatTheUserDoesNotSee) {
  Import("1.2.3.1.1.1");
  AddUser("smith");
  const auto count = [this] {
    return CoEdgeDetectionService(LogIn("smith")).GetEdgeROIInfoList("1.2.3.1", 0, 0).size();
  };
  EXPECT_EQ(count(), 1u);
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'smith'");  // to own studies
  EXPECT_EQ(count(), 0u);
}

TEST_F(EdgeDetectionTest, FindsThePriorsOfAnExamThatHasJoinedAnotherOne) {
  Import("1.2.3.1.1.1");
  Import("1.2.3.2.1.1", kMammogram, 5, "20230201", "1.2.3.2");
  // The exam keeps its internal key and gets 9.9 as a further UID, so both UIDs must lead to the
  // exam and its prior: two images each time.
  Execute(
      "INSERT INTO STUDYUIDHISTORY (INTERNALSTUDYID, STUDYINSTANCEUID)"
      " SELECT INTERNALSTUDYID, '9.9' FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.2.3.1'");
  const int model = Number("SELECT MAX(MODELID) FROM QUERYMODELDEFS");
  for (const char* const uid : {"1.2.3.1", "9.9"}) {
    EXPECT_EQ(CoEdgeDetectionService(admin_).GetEdgeROIInfoList(uid, model, 0).size(), 2u) << uid;
  }
}

TEST_F(EdgeDetectionTest, CountsAnImageWithoutAFileAsAWhole) {
  Import("1.2.3.1.1.1");
  std::filesystem::remove(StoredFile());
  const TEdgeROIInfoLIst found = Ask();
  ASSERT_EQ(found.size(), 1u);
  // Without pixels to look at, the edges are the size itself, 40 and 50, not the last column and
  // row, 39 and 49.
  EXPECT_EQ(std::pair(found[0].Right, found[0].Bottom), std::pair(40, 50));
}

TEST_F(EdgeDetectionTest, WorksOffItsQueueWhateverComesOfIt) {
  Import("1.2.3.1.1.1");
  for (int i = 0; i < 12; ++i) {
    Import("1.2.3.1.1." + std::to_string(i + 2));
  }
  Execute(
      "INSERT INTO EDGEDETECTIONQUEUE (SOPINSTANCEUID) SELECT SOPINSTANCEUID FROM SERIESOBJECTS");
  std::filesystem::remove(StoredFile());
  CoEdgeDetectionService(TZRServerConnectionImpl(ServerConnection())).ProcessEdgeDetection();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM EDGEDETECTIONQUEUE"), 0);
  // Of 13 images, the one without its file gets no left edge of 5, but leaves the queue like the
  // others.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM IMAGEDISPLAYOBJECTS WHERE EDGELEFT = 5"), 12);
  Execute("DELETE FROM SERIESOBJECTS");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM IMAGEDISPLAYOBJECTS"), 0);
}

// One is out of reach, and another one names edges that no image has.
TEST_F(EdgeDetectionTest, NoImageKeepsOthersFromTheirEdges) {
  Import("1.2.3.1.1.1");
  // Taken while there is just one image, so this is the file of 1.2.3.1.1.1.
  const std::string file = StoredFile();
  const auto odd = ReadDicomObject(file);
  odd->DicomInfo().SetTagFloatArray({0x3121, 0x1010}, {0, 1e12, 0, 1e12});
  odd->SaveToFile(file);
  for (const char* uid : {"1.2.3.1.1.2", "1.2.3.1.1.3", "1.2.3.1.1.4"}) Import(uid);
  Execute(
      "UPDATE SERIESOBJECTS SET LOCALFILEID = '../elsewhere.dcm'"
      " WHERE SOPINSTANCEUID = '1.2.3.1.1.2'");
  CoEdgeDetectionService(TZRServerConnectionImpl(ServerConnection())).ProcessEdgeDetection();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM EDGEDETECTIONQUEUE"), 0);
  // Four images less the one out of reach: the image with the impossible edges gets its 5 from the
  // pixels.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM IMAGEDISPLAYOBJECTS WHERE EDGELEFT = 5"), 3);
  EXPECT_EQ(Ask().size(), 4u);
}

}  // namespace
}  // namespace station
