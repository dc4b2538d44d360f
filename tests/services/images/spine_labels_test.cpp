/*
 * Checks that labels of vertebrae, which are stored as reports apart from the images, are found
 * and drawn where they belong. Label stores such a report for a place given in pixels. The render
 * service, the replication service or a TZRPicture then draws the image, and tests mostly compare
 * pixels with those of a picture without labels. Reports belong to images by their frame of
 * reference, and of several that fit, the newest counts.
 */
#include <gmock/gmock.h>

#include "contract/object_storage_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/replication_service.h"
#include "dicom/documents/spine.h"
#include "foundation/config/config_main.h"
#include "foundation/config/drawing_settings.h"
#include "foundation/singleton_logger.h"
#include "host/server_connection.h"
#include "imaging/picture/picture.h"
#include "tests/services/images/render_test.h"
#include "tests/support/documents.h"
#include "tests/support/rows.h"

namespace station {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

class SpineLabelsTest : public RenderTest {
 protected:
  // Puts the image upright into space: x of the picture runs along the second axis, y down the
  // third, and the first pixel lies at the origin. Label and the vertebrae in the tests are
  // computed for this position, so they have to change with it.
  SpineLabelsTest() {
    const auto object = image_.Make();
    object->DicomInfo().SetTagStr({0x0020, 0x0052}, "1.2.3.7");
    object->DicomInfo().SetTagFloatArray({0x0020, 0x0037}, {0, 1, 0, 0, 0, -1});
    object->DicomInfo().SetTagFloatArray({0x0020, 0x0032}, {0, 0, 0});
    ProcessObject(*object);
  }

  // Marks a place of the image that is given in pixels. With an end, it gets its name, too.
  void Label(const std::string& uid, const std::string& time, TFloat64Point pixel,
             const std::string& frame_of_reference = "1.2.3.7",
             std::optional<Float64Triple> end = {}) const {
    const auto labels =
        Identify(CreateNewSpineLabeling({.StudyInstanceUID = "1.2.3.1"}, frame_of_reference), uid);
    // A series for each report, named after it, so that tests can tell the reports apart by series
    // as well.
    labels->SeriesAttribute.SeriesInstanceUID = "1.2.3.1." + uid;
    // Date and time of the content decide which report is the newest, whatever the order in which
    // they are stored.
    labels->DicomInfo().SetTagStr({0x0008, 0x0023}, "20240201");
    labels->DicomInfo().SetTagStr({0x0008, 0x0033}, time);
    // Pixels are 0.7 mm wide, so (20, 30) becomes (0, 14, -21).
    labels->SetVertebrae({{{"L4", Float64Triple{0, pixel.X * 0.7, -pixel.Y * 0.7}, end}}});
    ProcessObject(*labels);
  }

  // As another station gets the image.
  NativePicture Send(bool burns) const {
    Binary sent;
    EXPECT_TRUE(CoReplicationService(ServerConnection())
                    .GetReplicationObject(image_.SOPInstanceUID(), burns, "", sent));
    return std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(std::span(sent)))
        ->ReadPicture(0);
  }

  const CTImage image_;
};

TEST_F(SpineLabelsTest, AreDrawnWhereTheRequestWantsAnnotations) {
  TImageRequestInfo request = Request(image_);
  request.Invert = true;  // a dark body
  const Answer plain = GetImage(request);
  request.ShowAnnotations = true;
  EXPECT_EQ(GetImage(request).Pixels, plain.Pixels) << "nobody has labeled it";

  // Asks for a new picture each time and sees later changes of the request. A mark has to be 60
  // levels brighter than the plain picture, far more than JPEG alters nearby.
  const auto is_marked = [&](int x, int y) {
    return GetImage(request).Gray(x, y) > plain.Gray(x, y) + 60;
  };
  Label("1.9.1", "120000", {20, 30}, "1.2.3.8");
  EXPECT_FALSE(is_marked(20, 30)) << "of other images";
  Label("1.9.2", "110000", {20, 30});
  // The report for the other frame of reference is an hour newer, but doesn't hide this one.
  EXPECT_TRUE(is_marked(20, 30));
  Label("1.9.3", "130000", {45, 30});
  EXPECT_TRUE(is_marked(45, 30));
  EXPECT_FALSE(is_marked(20, 30)) << "labeled anew";
  // The time is that of 1.9.3. The one that wins has the higher UID and was also stored last.
  Label("1.9.4", "130000", {20, 30});
  EXPECT_TRUE(is_marked(20, 30)) << "and again in the same second";
  request.ShowAnnotations = false;
  EXPECT_EQ(GetImage(request).Pixels, plain.Pixels);

  request.ShowAnnotations = true;
  // UIDs compare as text, so this hits 1.9.3 and 1.9.4, while the image itself, which starts with
  // 1.2, stays readable. The labels then come from 1.9.2, the newest report that can still be
  // read, and the call reports no error.
  Execute("UPDATE SERIESOBJECTS SET LOCALFILEID = 'lost' WHERE SOPINSTANCEUID > '1.9.2'");
  const Answer without = GetImage(request);
  EXPECT_EQ(without.error.ErrorString, "");
  EXPECT_TRUE(is_marked(20, 30));
}

// Each correction leaves another report, maybe in the cloud, and a user goes through many images.
TEST_F(SpineLabelsTest, ComeFromTheNewestReportAlone) {
  Label("1.9.1", "110000", {20, 30});
  Label("1.9.2", "130000", {45, 30});
  Label("1.9.3", "140000", {45, 30}, "1.2.3.8");  // of other images
  // Neither the older report nor the newer one of other images can be read now. An attempt to do
  // so would leave the name of the file in the log.
  Execute(
      "UPDATE SERIESOBJECTS SET LOCALFILEID = 'lost' WHERE SOPINSTANCEUID IN ('1.9.1', '1.9.3')");
  TImageRequestInfo request = Request(image_);
  request.ShowAnnotations = true;
  const TempFolder folder;
  InitializeLogging();
  TZRSingletonLogger::GetInstance().SetFileName(folder / "station.log");
  GetImage(request);
  // Ends logging before the file is read, so that the log is complete.
  FinalizeLogging();
  // The first condition shows that the call was logged at all; without it, an empty log would
  // pass.
  EXPECT_THAT(ReadWholeFile(folder / "station.log"),
              AllOf(HasSubstr("GetImage End"), Not(HasSubstr("lost"))));
}

TEST_F(SpineLabelsTest, StayLegibleWhereFrontEndsEnlargeThePicture) {
  // The label starts in the top row and ends 16 rows below, right where the letter for the head
  // would stand.
  Label("1.9.1", "110000", {32, 0}, "1.2.3.7", Float64Triple{0, 32 * 0.7, -16 * 0.7});
  TImageRequestInfo request = Request(image_);
  request.ShowAnnotations = request.GenerateAnnotationList = true;
  request.AnnotationWidth = request.AnnotationHeight = 4 * image_.Size;
  const Answer shown = GetImage(request);
  const auto head = std::ranges::find(shown.Annotations, "H", &TZRAnnotationCalcInfo::Text);
  ASSERT_NE(head, shown.Annotations.end());
  // Annotations are laid out at four times the size of the image, so 48 there is 12 rows of the
  // image.
  EXPECT_GE(head->Rect->Top, 4 * 12) << "below the label";
}

TEST_F(SpineLabelsTest, CanBeCorrected) {
  Label("1.9.1", "110000", {20, 30});
  CoObjectStorageService storage(admin_);
  TEnhancedSeriesObjectDescriptor stored;
  stored.SOPInstanceUID = "1.9.1";
  const Binary fetched = storage.GetObjectByEnhancedDescriptor(stored);
  TZRDicomSpineLabeling report(ReadDicomObject(std::span(fetched))->File());
  TZRSpineLabelingModel labels("1.2.3.7", "1.2.3.1");
  LoadSpineLabelingModel(labels, report);
  // Moves the only vertebra from pixel (20, 30) to (45, 30), that is to (0, 31.5, -21). The report
  // keeps its UID when it is stored again.
  labels.SetVertebra(0, {"L5", Float64Triple{0, 45 * 0.7, -30 * 0.7}, {}});
  SaveSpineLabelingModel(labels, report);
  storage.StoreObject(report.ToBytes(), "admin");

  TImageRequestInfo request = Request(image_);
  const Answer plain = GetImage(request);
  request.ShowAnnotations = true;
  const Answer labeled = GetImage(request);
  EXPECT_NE(labeled.Gray(45, 30), plain.Gray(45, 30));
  // Exact equality works although the picture is a JPEG, because the old place lies in another
  // block than the new mark.
  EXPECT_EQ(labeled.Gray(20, 30), plain.Gray(20, 30));
}

TEST_F(SpineLabelsTest, FollowTheirImagesToAnotherExam) {
  Label("1.9.1", "110000", {20, 30});
  // This frame of reference begins like that of the image but is another one, so the report has to
  // stay behind.
  Label("1.9.2", "110000", {20, 30}, "1.2.3.70");
  // The exam that the series moves to has to exist first.
  ProcessObject(*CTImage{.StudyInstanceUID = "1.2.4", .SeriesInstanceUID = "1.2.4.1"}.Make());
  CoPatientStudySeriesRecordService records(admin_);
  TSeriesRecord series = *records.GetSeriesRecordWithSeriesUID(image_.SeriesInstanceUID);
  series.InternalStudyID = records.GetDetailedStudyRecordWithStudyUID("1.2.4")->InternalStudyID;
  records.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  // In order of the UIDs, the first series is that of 1.9.1, which moved along, and the second
  // that of 1.9.2.
  EXPECT_EQ(ReadRows(*BorrowConnection(*GetADODBPool()),
                     "SELECT STUDYINSTANCEUID FROM GENERALSERIES WHERE MODALITY = 'SPL' ORDER BY"
                     " SERIESINSTANCEUID"),
            "1.2.4; 1.2.3.1");
  // The burnt picture still differs from the plain one, so the labels are found in the new exam.
  EXPECT_NE(Send(true).Pixels, Send(false).Pixels);
  TEnhancedSeriesObjectDescriptor report;
  report.SOPInstanceUID = "1.9.1";
  const Binary fetched = CoObjectStorageService(admin_).GetObjectByEnhancedDescriptor(report);
  // Not just the database but the report as it is handed out names the new study.
  EXPECT_EQ(TZRDicomSpineLabeling(ReadDicomObject(std::span(fetched))->File()).StudyInstanceUID(),
            "1.2.4");
}

TEST_F(SpineLabelsTest, GoOutAsTheyWereCorrected) {
  Label("1.9.1", "110000", {20, 30});
  Label("1.9.2", "130000", {45, 30});
  const NativePicture plain = Send(false), burnt = Send(true);
  // Compares the bytes of one pixel. With 16 bits, pixel 45 starts 90 bytes into its row. These
  // are native pixels without JPEG, so any difference is a mark.
  const auto is_marked = [&](std::size_t x, std::size_t y) {
    const std::size_t at = y * plain.RowBytes() + x * plain.BitsAllocated / 8;
    return !std::equal(&plain.Pixels[at], &plain.Pixels[at + plain.BitsAllocated / 8],
                       &burnt.Pixels[at]);
  };
  EXPECT_TRUE(is_marked(45, 30));
  EXPECT_FALSE(is_marked(20, 30));
}

TEST_F(SpineLabelsTest, GoWithAllElseThatPeopleDrew) {
  const auto image =
      std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(StoredFile().string()));
  const auto model = std::make_shared<TZRSpineLabelingModel>("1.2.3.7", image_.StudyInstanceUID);
  model->AddVertebra({"L4", Float64Triple{0, 7, -7}, {}});
  TZRSpineLabelingRepository labels;
  labels.AddSpineLabelingMap({model, nullptr});
  TZRPicture picture(nullptr, image, 0);
  picture.Show.DrawTexts = false;
  // 7 mm are 10 pixels of 0.7 mm. Enlarged ten times, the middle of pixel 10 is at 105. Invalidate
  // goes first, so that a change of settings or labels shows in the next drawing.
  const auto middle_of_cross = [&] {
    picture.Invalidate();
    return picture.Draw({640, 640}).Pixel(105, 105);
  };
  const std::uint32_t plain = middle_of_cross();
  picture.Show.Painters = SpineLabelPainters(labels, *image, 0);
  EXPECT_NE(middle_of_cross(), plain);
  auto& drawing = Configuration().Drawing();
  // Either setting alone hides the labels. Each is switched on again before the next one is tried,
  // or the second round would prove nothing.
  for (IZRBoolean* wanted : {&drawing.DisplayOverlays, &drawing.DisplayUserAnnotations}) {
    wanted->SetValue(false);
    EXPECT_EQ(middle_of_cross(), plain);
    wanted->SetValue(true);
  }
  // Nine pixels from the middle, which an ordinary cross doesn't reach. This one doesn't
  // invalidate, so that has to happen before it is asked again.
  const auto end_of_large_cross = [&] { return picture.Draw({640, 640}).Pixel(114, 114); };
  const std::uint32_t beside_cross = end_of_large_cross();
  picture.Show.FontSizeFactor = 4;
  picture.Invalidate();
  EXPECT_NE(end_of_large_cross(), beside_cross) << "crosses grow with the fonts";
  picture.Show.FontSizeFactor = 1;

  // Users may want crosses where the station shows none.
  model->SetVertebra(0, {"L4", Float64Triple{0, 7, -7}, Float64Triple{0, 7, -35}});
  // A vertebra with an end gets no cross by default. The change reaches the painters because the
  // repository holds the same model.
  EXPECT_EQ(middle_of_cross(), plain);
  IZRBoolean* const own[] = {&drawing.OverrideGlobalSpineLabelingLook,
                             &drawing.UserShowSpineLabelingXMark};
  // It takes both: one lets the user's look replace that of the station, the other asks for the
  // cross.
  for (IZRBoolean* setting : own) setting->SetValue(true);
  picture.Show.Painters = SpineLabelPainters(labels, *image, 0);
  EXPECT_NE(middle_of_cross(), plain);
  // The configuration outlives this test, so the settings go back for those that follow.
  for (IZRBoolean* setting : own) setting->SetValue(false);
}

}  // namespace
}  // namespace station
