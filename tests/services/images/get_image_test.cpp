/*
 * Runs the image service from end to end: a test stores a small synthetic object, asks for a
 * picture of it, and looks at single grays, sizes, texts and error codes in the answer. Import
 * changes the tags or pixels before the object is stored, so each test starts from its own
 * variant. Presentation states are stored the same way and then named in the request by UID.
 * Several tests hand the pixels and headers of one answer back in with the next request, some of
 * them after the stored file was overwritten, which shows what the service took from where. The
 * tests at the end build kept frames directly, without the service.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <set>

#include "contract/object_storage_service.h"
#include "contract/patient_merge_service.h"
#include "foundation/config/compression_settings.h"
#include "foundation/config/config_main.h"
#include "imaging/layers/annotation_layout.h"
#include "imaging/layers/annotation_text.h"
#include "imaging/pixel_probe.h"
#include "imaging/read_frame.h"
#include "platform/local_memory.h"
#include "services/images/kept_image.h"
#include "services/images/render_image.h"
#include "tests/services/images/render_test.h"
#include "tests/support/documents.h"

namespace station {
namespace {

using testing::HasSubstr;
using testing::IsSupersetOf;

// Keeps one synthetic CT as the common subject. It is const, so a test that needs other pixels or
// tags changes the object made from it, and Request(image_) still names the same study, series and
// instance.
class GetImageTest : public RenderTest {
 protected:
  // Sets Window Center 40 and Window Width 400 first and calls the change afterwards, so a test
  // can replace or remove them. Stores the object by ProcessObject; a second Import in one test
  // stores the same instance UID again.
  void Import(const std::function<void(TZRDicomObject&)>& change = {}) const {
    const auto object = image_.Make();
    object->DicomInfo().SetTagFloatArray({0x0028, 0x1050}, {40});
    object->DicomInfo().SetTagFloatArray({0x0028, 0x1051}, {400});
    if (change) change(*object);
    ProcessObject(*object);
  }

  // Turns a window that an answer has offered into a request for just that window. The default has
  // to be switched off along with setting the numbers.
  TImageRequestInfo InWindow(const TVOILUTInfo& window) const {
    TImageRequestInfo request = Request(image_);
    request.UseDefaultWindowLevelValues = false;
    request.WindowCenter = window.WindowCenter;
    request.WindowWidth = window.WindowWidth;
    return request;
  }

  const CTImage image_;
  // The last column and row, 63 for an image of 64. A mirrored position is edge_ minus the old
  // one, as 63 - 3 = 60.
  const int edge_ = image_.Size - 1;
};

TEST_F(GetImageTest, ShowsAStoredImageInTheWindowAskedFor) {
  Import();
  const Answer first = GetImage(Request(image_));
  EXPECT_EQ(first.error.ErrorString, "");
  EXPECT_EQ(first.error.ErrorCode, 0);
  EXPECT_EQ(std::pair(first.Width, first.Height), std::pair(image_.Size, image_.Size));
  EXPECT_EQ(std::pair(first.WindowCenter, first.WindowWidth), std::pair(40.0, 400.0));
  EXPECT_LT(first.Gray(0, 0), 5) << "air";
  // The stored 1070 less 1024 is 46. The window 40/400 begins at 40 - 200 = -160, so 46 lies 206
  // into it, and 206 * 256 / 400 gives gray 131. The tolerance leaves room for rounding and for
  // the coding of the picture.
  EXPECT_NEAR(first.Gray(32, 32), (1070 - 1024 + 160) * 256 / 400, 12) << "tissue";
  EXPECT_EQ(first.SpacingX, 0.7);
  ASSERT_EQ(first.Windows.size(), 1);
  EXPECT_EQ(first.Windows[0].DisplayName, "Default Window");

  TImageRequestInfo request = Request(image_);
  request.UseDefaultWindowLevelValues = false;
  // This window begins at 1000 - 200 = 800, far above the 46 of the tissue, so the tissue turns
  // black, and white once the request inverts it.
  request.WindowCenter = 1000;
  request.WindowWidth = 400;
  EXPECT_LT(GetImage(request).Gray(32, 32), 5) << "a window for bones";
  request.Invert = true;
  EXPECT_GT(GetImage(request).Gray(32, 32), 250);
  request.WindowWidth = 0;
  EXPECT_EQ(GetImage(request).WindowWidth, 2) << "the narrowest";

  request = Request(image_);
  request.UseDefaultWindowLevelValues = false;
  request.ApplyDefaultPreset = true;
  request.DefaultPresetName = "AUTO";
  const Answer automatic = GetImage(request);
  // The window is computed here, so the test doesn't fix its numbers. It only rules out the stored
  // width of 400 and an empty width.
  EXPECT_NE(automatic.WindowWidth, 400);
  EXPECT_GT(automatic.WindowWidth, 0);
}

TEST_F(GetImageTest, AnImageThatWasReplacedWhileSomebodyOpenedItIsShownAsItIsNow) {
  Import();
  const StoredObject stored{"V1", std::filesystem::relative(StoredFile(), folder_.Path()), "",
                            image_.SOPInstanceUID()};
  // The order matters: load, replace, render what was loaded, then ask anew. Were the old pixels
  // kept as those of the new file while they are rendered, the last request would get tissue of
  // gray 131 instead of black.
  const LoadedImage old = LoadImage(stored, {});
  Import([](TZRDicomObject& object) {
    object.SeriesObjectAttribute.InstanceCreationDate = "20240202";
    auto& image = dynamic_cast<TZRDicomImage&>(object);
    NativePicture air = image.ReadPicture(0);
    // Zero in every pixel lies below the window 40/400, so a gray below 5 in the middle of the
    // picture can come only from the new content.
    std::ranges::fill(air.Pixels, std::byte(0));
    image.WriteFrame(0, air, {});
  });
  RenderedImage seen;
  RenderImage(old, Request(image_), seen);
  EXPECT_LT(GetImage(Request(image_)).Gray(32, 32), 5);
}

TEST_F(GetImageTest, TakesAllBitsOfAnImageThatDoesNotTellHowManyCount) {
  Import([](TZRDicomObject& object) {
    // Removes Bits Stored and High Bit. Air and tissue must have the same grays as in the complete
    // image, so the values may neither be shifted nor cut.
    object.DicomInfo().RemoveTag({0x0028, 0x0101});
    object.DicomInfo().RemoveTag({0x0028, 0x0102});
  });
  const Answer answer = GetImage(Request(image_));
  EXPECT_LT(answer.Gray(0, 0), 5) << "air";
  EXPECT_NEAR(answer.Gray(32, 32), (1070 - 1024 + 160) * 256 / 400, 12) << "tissue";
}

TEST_F(GetImageTest, NamesTheWindowsThatHaveNoName) {
  Import([](TZRDicomObject& object) {
    object.DicomInfo().SetTagFloatArray({0x0028, 0x1050}, {40, 500, 60});
    object.DicomInfo().SetTagFloatArray({0x0028, 0x1051}, {400, 2000, 100});
    // The backslash separates values, so the first name is empty, the second is BONE and the third
    // isn't there at all. Both kinds of gap get a default name, and the number counts only the
    // unnamed windows: 1 and 2, not 1 and 3. A single unnamed window has no number, as the first
    // test shows.
    object.DicomInfo().SetTagStr({0x0028, 0x1055}, "\\BONE");
  });
  const Answer answer = GetImage(Request(image_));
  ASSERT_EQ(answer.Windows.size(), 3);
  EXPECT_EQ(answer.Windows[0].DisplayName, "Default Window1");
  EXPECT_EQ(answer.Windows[1].DisplayName, "BONE");
  EXPECT_EQ(answer.Windows[2].DisplayName, "Default Window2");
}

TEST_F(GetImageTest, OffersAWindowThatSuitsAnImageWithoutOne) {
  Import([](TZRDicomObject& object) {
    object.DicomInfo().RemoveTag({0x0028, 0x1050});
    object.DicomInfo().RemoveTag({0x0028, 0x1051});
  });
  const Answer answer = GetImage(Request(image_));
  ASSERT_EQ(answer.Windows.size(), 1);
  // Asking for the offered window by its numbers must give the gray of the first answer, which
  // came without asking for any. Otherwise the picture would jump as soon as a user picks the
  // window that is already shown.
  TImageRequestInfo request = InWindow(answer.Windows[0]);
  request.ApplyWLPreset = true;
  EXPECT_EQ(GetImage(request).Gray(32, 32), answer.Gray(32, 32));
  EXPECT_GT(request.WindowWidth, 1000);
}

TEST_F(GetImageTest, TheWindowThatIsOfferedLeavesColorsAsTheyAre) {
  Import([this](TZRDicomObject& object) {
    // Three samples of 8 bits for each pixel, all 90. A window that shifted or stretched the
    // colors would move the gray away from 90 when it is asked for by its numbers.
    std::vector<std::uint8_t> pixels(3 * image_.Size * image_.Size, 90);
    DCMSetImagePixel(object.Handle(), 1, 3, "RGB", image_.Size, image_.Size, 8, 8, 7, 0, 1, 0,
                     pixels.data(), pixels.size(), nullptr, 75, 30, false);
    object.DicomInfo().RemoveTag({0x0028, 0x1050});
    object.DicomInfo().RemoveTag({0x0028, 0x1051});
  });
  const Answer answer = GetImage(Request(image_));
  ASSERT_EQ(answer.Windows.size(), 1);
  EXPECT_EQ(GetImage(InWindow(answer.Windows[0])).Gray(32, 32), 90);
}

TEST_F(GetImageTest, KnowsWindowsBesideTheFunctionalGroups) {
  Import([](TZRDicomObject& object) {
    // This is the class of Enhanced CT, whose windows normally stand in the functional groups.
    // Here the window and its name stay at the top of the dataset and must be found there.
    object.SeriesObjectAttribute.SOPClassUID = "1.2.840.10008.5.1.4.1.1.2.1";
    object.DicomInfo().SetTagStr({0x0028, 0x1055}, "LUNG");
  });
  const Answer answer = GetImage(Request(image_));
  ASSERT_EQ(answer.Windows.size(), 1);
  EXPECT_EQ(answer.Windows[0].DisplayName, "LUNG");
}

TEST_F(GetImageTest, TellsWhyThereIsNoPicture) {
  // Four outcomes are told apart below: 404 when the database knows no such image, 0 when there is
  // a picture, 202 when the image is known but its file isn't there, and -1 when the file is there
  // but can't be read in full.
  EXPECT_EQ(GetImage(Request(image_)).error.ErrorCode, 404);

  Import();
  const std::filesystem::path file = StoredFile();
  // The column alone doesn't decide. The file still lies in its place, so the picture comes.
  Execute("UPDATE SERIESOBJECTS SET FILEEXISTS = 'N'");
  EXPECT_EQ(GetImage(Request(image_)).error.ErrorCode, 0) << "it is there all the same";

  std::filesystem::rename(file, folder_ / "elsewhere");
  const Answer expected_later = GetImage(Request(image_));
  EXPECT_EQ(expected_later.error.ErrorCode, 202);
  EXPECT_TRUE(expected_later.ImageData.empty());

  // Half of the pixels are lost.
  const std::string content = ReadWholeFile(folder_ / "elsewhere");
  // The tags come first in the file and the pixels last, so two thirds of it still tell which
  // image it is while the cut runs through the pixels.
  WriteWholeFile(file, std::string_view(content).substr(0, content.size() * 2 / 3));
  const Answer damaged = GetImage(Request(image_));
  EXPECT_EQ(damaged.error.ErrorCode, -1);
  EXPECT_NE(damaged.error.ErrorString, "");
  EXPECT_TRUE(damaged.ImageData.empty()) << "no black picture";
  // Asks a second time because a half-read frame, once kept, would be served as a good picture
  // from then on.
  EXPECT_EQ(GetImage(Request(image_)).error.ErrorCode, -1) << "nor later";
}

// Whoever reads it goes on with the UID that it had.
TEST_F(GetImageTest, ShowsTheImagesOfAnExamThatHasJoinedAnotherOne) {
  Import();
  // Both exams have one series of their own, so after a merge the series can be counted to see
  // whether both exams are found together.
  const CTImage other{.StudyInstanceUID = "1.2.3.2", .SeriesInstanceUID = "1.2.3.2.1"};
  const CTImage last{.StudyInstanceUID = "1.2.3.4", .SeriesInstanceUID = "1.2.3.4.1"};
  ProcessObject(*other.Make());
  ProcessObject(*last.Make());
  // The first exam goes into the second: its UID is the old one and the UID of the second remains.
  const auto merge = [&](const CTImage& from, const CTImage& into) {
    TMergeStudyOperationInfo merge;
    merge.OldStudyInstanceUID = from.StudyInstanceUID;
    merge.NewStudyInstanceUID = into.StudyInstanceUID;
    CoPatientMergeService(admin_).MergeTwoStudies(merge);
  };
  merge(image_, other);
  EXPECT_EQ(GetImage(Request(image_)).error.ErrorCode, 0);
  EXPECT_EQ(GetImage(Request(other)).error.ErrorCode, 0);
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P9'");
  TFramesetInfoArray sets;
  // Asks with the patient ID and the study UID from before the merge and the renaming. Two sets
  // come back, one from the series of each of the two exams that are now one.
  CoImageQueryService(admin_).GetFrameSetsForExam("P1", image_.StudyInstanceUID, false, sets);
  EXPECT_EQ(sets.size(), 2u) << "also under the patient's former ID";
  CoObjectStorageService storage(admin_);
  EXPECT_EQ(storage.GetStudyDescription(image_.StudyInstanceUID, "admin", 0).SeriesList.size(), 2u);
  TImageRequestInfo request = Request(image_);
  // This request names the series and instance of the first image under the UID of the second
  // exam, as somebody would who opened it after the first merge. The second merge then takes that
  // UID away as well, so it must be followed one step and the very first UID two steps.
  request.StudyInstanceUID = other.StudyInstanceUID;
  merge(other, last);
  // The two exams that were merged have left no rows. The INSERT below relies on this: it selects
  // from the whole table, and with more than one row it would insert the number 98 several times.
  ASSERT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 1);
  EXPECT_EQ(GetImage(request).error.ErrorCode, 0) << "it was opened between the two";
  EXPECT_EQ(GetImage(Request(image_)).error.ErrorCode, 0);

  // An exam without any image, entered as a bare row. After its merge there is no series that once
  // belonged to it, so its old UID can't be found by looking at where a series came from.
  const CTImage order{.StudyInstanceUID = "1.2.3.5"};
  Execute(
      "INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, INTERNALPATIENTID, STUDYINSTANCEUID)"
      " SELECT 98, INTERNALPATIENTID, '1.2.3.5' FROM PATIENTSTUDY");
  merge(order, last);
  ASSERT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 1);
  request.StudyInstanceUID = order.StudyInstanceUID;
  EXPECT_EQ(GetImage(request).error.ErrorCode, 0) << "it had none when it was opened";

  // One that was moved out of an exam isn't shown there any more.
  Execute("UPDATE GENERALSERIES SET FIRSTSTUDYINSTANCEUID = '1.2.3.3'");
  // Gives the UID from which the series is said to come a row of its own. With an exam of that UID
  // present, the request means this exam, and the series is no longer in it.
  Execute(
      "INSERT INTO PATIENTSTUDY (INTERNALSTUDYID, INTERNALPATIENTID, STUDYINSTANCEUID)"
      " SELECT 99, INTERNALPATIENTID, '1.2.3.3' FROM PATIENTSTUDY");
  request.StudyInstanceUID = "1.2.3.3";
  EXPECT_EQ(GetImage(request).error.ErrorCode, 404);
}

// Nothing is wrong with the file.
TEST_F(GetImageTest, SaysThatNobodyCanShowAnImageOfThisForm) {
  const TempFolder arrived;
  // Both UIDs have 22 characters, so exchanging one for the other moves nothing in the file and
  // the lengths stored in its header stay true.
  const std::string known = "1.2.840.10008.1.2.4.90", unknown = "1.2.840.10008.1.2.4.98";
  const auto object = image_.Make();
  object->Compress({.TransferSyntaxUID = known});
  object->SaveToFile((arrived / "image.dcm").string());
  std::string content = ReadWholeFile(arrived / "image.dcm");
  // Only the first occurrence is replaced. It stands in the header at the start of the file, which
  // tells how the pixels are coded; the pixels themselves stay as they were.
  content.replace(content.find(known), known.size(), unknown);
  WriteWholeFile(arrived / "image.dcm", content);
  ProcessObject(*ReadArrivingObject(arrived / "image.dcm"));
  const TReturnError error = GetImage(Request(image_)).error;
  EXPECT_EQ(error.ErrorCode, -1);
  EXPECT_NE(error.ErrorString.find("can't be shown"), std::string::npos) << error.ErrorString;
  EXPECT_NE(error.ErrorString.find(unknown), std::string::npos) << error.ErrorString;
}

TEST_F(GetImageTest, SizesZoomsAndTurns) {
  // Bright to the right, brighter at the top.
  Import([this](TZRDicomObject& object) {
    std::vector<std::uint16_t> pixels;
    for (int i = 0; i < image_.Size * image_.Size; ++i) {
      // Column i holds i * 40, and the upper half 1000 more, so each half and each side can be
      // told apart after a turn. The largest value is 63 * 40 + 1000 = 3520, which fits into 12
      // bits and into the window from 0 to 4096 set below.
      pixels.push_back(i % image_.Size * 40 + (i < image_.Size * image_.Size / 2 ? 1000 : 0));
    }
    DCMSetImagePixel(object.Handle(), 1, 1, "MONOCHROME2", image_.Size, image_.Size, 16, 12, 11, 0,
                     1, 0, pixels.data(), pixels.size() * 2, nullptr, 75, 30, false);
    object.DicomInfo().SetTagFloatArray({0x0028, 0x1050}, {2048});
    object.DicomInfo().SetTagFloatArray({0x0028, 0x1051}, {4096});
  });
  const Answer upright = GetImage(Request(image_));

  // The size asked for is a box into which the picture must fit with its proportions kept: 32 x 20
  // gives 20 x 20 for a square image. It isn't enlarged beyond 64, a width of 0 leaves only the
  // height to count, and with a negative width the height of 5 is ignored too.
  const struct {
    int width, height, angle;
    int expected_width, expected_height;
  } sizes[] = {{32, 20, 0, 20, 20}, {500, 500, 0, 64, 64}, {0, 16, 0, 16, 16}, {-1, 5, 0, 64, 64}};
  for (const auto& s : sizes) {
    TImageRequestInfo request = Request(image_);
    request.ImageWidth = s.width;
    request.ImageHeight = s.height;
    const Answer answer = GetImage(request);
    EXPECT_EQ(std::pair(answer.Width, answer.Height),
              std::pair(s.expected_width, s.expected_height));
    EXPECT_EQ(answer.Facts.ImageWidth, s.expected_width);
  }

  TImageRequestInfo request = Request(image_);
  request.IsThumbnail = true;
  request.ImageWidth = 48;
  request.ImageHeight = 24;
  request.RotationAngle = 90;
  const Answer thumbnail = GetImage(request);
  // A thumbnail fills the whole box, unlike the pictures above. The square image takes 24 x 24 in
  // the middle of 48 x 24, which leaves 12 columns free on each side.
  EXPECT_EQ(std::pair(thumbnail.Width, thumbnail.Height), std::pair(48, 24));
  EXPECT_LT(thumbnail.Gray(2, 12), 5) << "room on both sides";
  // Column 33 is the 21st of the 24 that the image takes, about column 56 of 64: 56 * 40 + 1000 =
  // 3240 of 4096, or gray 202. Had the angle of the request been applied, the dark left side would
  // lie here.
  EXPECT_GT(thumbnail.Gray(33, 2), 180) << "upright";
  request.ImageWidth = request.ImageHeight = 0;
  EXPECT_EQ(GetImage(request).Width, image_.Size) << "nobody has asked for a size";

  request = Request(image_);
  request.RotationAngle = 90;
  // A quarter turn clockwise brings the upper left corner to the upper right: (3, 3) goes to (60,
  // 3).
  EXPECT_NEAR(GetImage(request).Gray(edge_ - 3, 3), upright.Gray(3, 3), 6);
  request.RotationAngle = 0;
  request.HFlip = true;
  EXPECT_NEAR(GetImage(request).Gray(3, 3), upright.Gray(edge_ - 3, 3), 6);

  request = Request(image_);
  // The edges are fractions of the image, so this is its lower right quarter, shown at twice the
  // scale.
  request.ZoomRect->Left = request.ZoomRect->Top = 0.5;
  request.ZoomRect->Right = request.ZoomRect->Bottom = 1;
  const Answer zoomed = GetImage(request);
  // Pixel 3 of the zoomed picture is 32 + 3 / 2, about column 33. The row is compared at 40
  // instead of 33: the lower half has the same gray in all its rows, and 40 keeps away from the
  // step in the middle.
  EXPECT_NEAR(zoomed.Gray(3, 3), upright.Gray(33, 40), 8);
  EXPECT_NEAR(zoomed.ScaleX, 2, 0.1);
  // From 0.5 to 0.51 is 0.64 of a pixel in an image of 64. Such a rectangle is ignored and the
  // whole image is shown at scale 1.
  request.ZoomRect->Right = 0.51;
  EXPECT_NEAR(GetImage(request).ScaleX, 1, 0.1) << "too small to be meant";
}

TEST_F(GetImageTest, AThumbnailLiesAsTheImageWasTurned) {
  Import([this](TZRDicomObject& object) {
    std::vector<std::uint16_t> pixels(image_.Size * image_.Size);
    // The upper half is bright and the lower half stays 0, so half a turn shows as an exchange of
    // the two.
    std::fill_n(pixels.begin(), pixels.size() / 2, 4000);
    DCMSetImagePixel(object.Handle(), 1, 1, "MONOCHROME2", image_.Size, image_.Size, 16, 12, 11, 0,
                     1, 0, pixels.data(), pixels.size() * 2, nullptr, 75, 30, false);
  });
  const auto state = MakePresentationState("1.9.1", {{image_.SOPInstanceUID(), ""}});
  // Image Rotation of 180 in the stored state. A thumbnail follows this one, although it ignores
  // the angle in the request itself, as the test before shows.
  state->DicomInfo().SetTagUint16({0x0070, 0x0042}, 180);
  ProcessObject(*state);
  TImageRequestInfo request = Request(image_);
  request.PSSOPInstanceUID = "1.9.1";
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  request.IsThumbnail = true;
  request.ImageWidth = request.ImageHeight = 32;
  const Answer thumbnail = GetImage(request);
  EXPECT_LT(thumbnail.Gray(16, 4), 150);
  EXPECT_GT(thumbnail.Gray(16, 28), 200);
}

TEST_F(GetImageTest, ATurnedImageIsAsLargeAsItWas) {
  Import([this](TZRDicomObject& object) {
    // Four times as high as wide, since a square image couldn't show whether width and height are
    // exchanged.
    std::vector<std::uint16_t> pixels(16 * 64, 1000);
    DCMSetImagePixel(object.Handle(), 1, 1, "MONOCHROME2", 16, 64, 16, 12, 11, 0, 1, 0,
                     pixels.data(), pixels.size() * 2, nullptr, 75, 30, false);
  });
  TImageRequestInfo request = Request(image_);
  request.RotationAngle = 90;
  const Answer turned = GetImage(request);
  // The picture keeps its 16 x 64 although the content lies across. Scale 1 says that the content
  // wasn't shrunk to a quarter to get its 64 pixels into 16 columns.
  EXPECT_EQ(std::pair(turned.Width, turned.Height), std::pair(16, 64));
  EXPECT_NEAR(turned.ScaleX, 1, 0.1);
}

// Front ends find lengths by the spacing and the scale.
TEST_F(GetImageTest, AllLengthsOfATurnedImageHaveOneScale) {
  // Pixel Spacing names the distance between rows first and between columns second, so 2 becomes
  // SpacingY and 1 SpacingX.
  Import([](TZRDicomObject& object) { object.DicomInfo().SetTagStr({0x0028, 0x0030}, "2\\1"); });
  for (const int angle : {0, 30, 90, 180, 270}) {
    TImageRequestInfo request = Request(image_);
    request.RotationAngle = angle;
    const Answer answer = GetImage(request);
    EXPECT_EQ(std::pair(answer.SpacingX, answer.SpacingY), std::pair(1.0, 2.0));
    // Spacing divided by scale is the length of one shown pixel, and it must be the same both
    // ways. With spacings of 1 and 2 the vertical scale has to be twice the horizontal one. The
    // odd angle of 30 is there because a length then mixes both directions.
    EXPECT_NEAR(answer.SpacingX / answer.ScaleX, answer.SpacingY / answer.ScaleY, 1e-6) << angle;
  }
}

// A wedge of tissue whose chest wall is stored at the left.
TEST_F(GetImageTest, MammogramsHangAtTheirSide) {
  // The bright columns are 0 to 19. Unmirrored, column 5 is breast and column 50 air; mirrored in
  // 64 columns they are found at 63 - 5 = 58 and 63 - 50 = 13.
  const struct {
    bool in_anatomical_position;
    TPresentationAlignment side;
    int breast, air;  // columns
  } cases[] = {{false, TPresentationAlignment::plLeftJustify, 5, 50},
               {true, TPresentationAlignment::plRightJustify, 58, 13}};
  Import([this](TZRDicomObject& object) {
    std::vector<std::uint16_t> pixels;
    for (int i = 0; i < image_.Size * image_.Size; ++i) {
      pixels.push_back(i % image_.Size < 20 ? 4000 : 0);
    }
    DCMSetImagePixel(object.Handle(), 1, 1, "MONOCHROME2", image_.Size, image_.Size, 16, 12, 11, 0,
                     1, 0, pixels.data(), pixels.size() * 2, nullptr, 75, 30, false);
    TDicomInfo& dataset = object.DicomInfo();
    // Makes a mammogram of the CT: the class, the left side, and rows that run to the front, so
    // the chest wall is at the left edge. Image Orientation is removed because it would still
    // describe a CT slice. The view code means cranio-caudal, which together with the side gives
    // the label LCC expected below.
    dataset.SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.1.2");
    dataset.SetTagStr({0x0020, 0x0062}, "L");
    dataset.SetTagStr({0x0020, 0x0020}, "A\\R");
    dataset.RemoveTag({0x0020, 0x0037});
    TDicomInfo view(object.File(), dataset.FirstItem({0x0054, 0x0220}));
    view.SetTagStr({0x0008, 0x0100}, "R-10242");
    object.SeriesAttribute.Modality = "MG";
  });
  for (const auto& c : cases) {
    TImageRequestInfo request = Request(image_);
    request.DisplayMGViewsInAnatomicalPosition = c.in_anatomical_position;
    request.RotationAngle = 90;  // not for mammograms
    request.GenerateAnnotationList = true;
    request.AnnotationWidth = request.AnnotationHeight = 400;
    request.AlwaysShowCompressionRatioForMG = c.in_anatomical_position;
    const Answer answer = GetImage(request);
    EXPECT_EQ(answer.error.ErrorString, "");
    // The text arrives with its placeholder still in it, and only when the request wants the ratio
    // for mammograms. The same flag is varied with the side to cover both in two passes.
    EXPECT_EQ(
        std::ranges::count(answer.Annotations, "JPEG Lossy %DD%:1", &TZRAnnotationCalcInfo::Text),
        request.AlwaysShowCompressionRatioForMG ? 1 : 0);
    EXPECT_EQ(answer.Alignment, c.side) << c.in_anatomical_position;
    EXPECT_GT(answer.Gray(c.breast, 30), 250) << c.in_anatomical_position;
    EXPECT_LT(answer.Gray(c.air, 30), 120) << c.in_anatomical_position;
    const auto label = std::ranges::find(answer.Annotations, "LCC", &TZRAnnotationCalcInfo::Text);
    ASSERT_NE(label, answer.Annotations.end());
    EXPECT_EQ(label->TextSize, 16) << "twice as large as other texts";
    // The area for texts is 400 wide, so 200 is its middle. With the chest wall at the left the
    // label lies in the right half, and the other way round.
    EXPECT_EQ(label->Rect->Left > 200, !c.in_anatomical_position) << "opposite to the chest wall";
  }
}

TEST_F(GetImageTest, FollowsTheStoredPresentationStateThatIsNamed) {
  Import();
  const auto state = MakePresentationState("1.9.1", {{image_.SOPInstanceUID(), ""}});
  // The window of a state stands in an item of its Softcopy VOI LUT Sequence, not at the top of
  // the dataset. The object kept here is used again below to change the same item.
  TDicomInfo window(state->File(), state->DicomInfo().FirstItem({0x0028, 0x3110}));
  window.SetTagFloatArray({0x0028, 0x1050}, {1000});
  window.SetTagFloatArray({0x0028, 0x1051}, {300});
  state->DicomInfo().SetTagStr({0x2050, 0x0020}, "INVERSE");
  ProcessObject(*state);

  TImageRequestInfo request = Request(image_);
  request.PSSOPInstanceUID = "1.9.1";
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  const Answer shown = GetImage(request, {}, TZRDicomHeader());
  EXPECT_EQ(shown.error.ErrorString, "");
  EXPECT_EQ(std::pair(shown.WindowCenter, shown.WindowWidth), std::pair(1000.0, 300.0));
  // The window 1000/300 begins at 850, so the tissue with its 46 would be black. The INVERSE shape
  // of the state makes it white.
  EXPECT_GT(shown.Gray(32, 32), 250) << "white is low";
  EXPECT_GT(shown.Header->PRHeaderSize, 100);
  request.PSSeriesUID.clear();
  EXPECT_EQ(GetImage(request).WindowWidth, 300) << "its own UID is enough";

  // No state has this UID yet, so the window falls back to the 400 of the image instead of
  // failing. Further down a state is stored under it and the same request gets that one.
  request.PSSOPInstanceUID = "1.9.2";
  EXPECT_EQ(GetImage(request).WindowWidth, 400) << "there is none: as the image says";

  window.SetTagFloatArray({0x0028, 0x1051}, {500});
  state->SeriesObjectAttribute.SetSOPInstanceUID("1.9.2");
  ProcessObject(*state);
  // Hands in the header that belongs to 1.9.1 while the request names 1.9.2. If the kept state
  // were used without comparing its UID, the width would still be 300.
  const Answer next = GetImage(request, {}, shown.Header);
  EXPECT_EQ(next.WindowWidth, 500) << "the caller has kept the one before";
  EXPECT_GT(next.Header->PRHeaderSize, 100);
}

// Somebody has set the window for all slices of a CT, and the next reader goes through them.
TEST_F(GetImageTest, OpensTheStateOfALongSeriesOnce) {
  Import();
  std::vector<ReferencedImage> slices{{image_.SOPInstanceUID(), ""}};
  // Thousands of references that lead to no stored image. They only make the state long, so that
  // opening it costs far more than drawing one small picture.
  for (int i = 0; i < 4000; ++i) slices.push_back({"1.2.3.9." + std::to_string(i), ""});
  const auto state = MakePresentationState("1.9.1", slices);
  ProcessObject(*state);
  TImageRequestInfo request = Request(image_);
  request.PSSOPInstanceUID = "1.9.1";
  const auto show = [&] { EXPECT_GT(GetImage(request, {}, TZRDicomHeader()).Width, 0); };
  // Once before the clock starts, so that the first opening isn't counted among the pictures
  // measured.
  show();

  using Clock = std::chrono::steady_clock;
  const auto start = Clock::now();
  TZRDicomPS(ReadDicomObject(state->ToBytes())->File()).PSAttribute.State();
  const auto opened = Clock::now();
  constexpr int kPictures = 10;
  for (int i = 0; i < kPictures; ++i) show();
  // Compares with the time of one opening on the same machine instead of a fixed limit. Ten
  // pictures must take less than five openings, which can't be reached if each picture opens the
  // state again.
  EXPECT_LT(Clock::now() - opened, (opened - start) * kPictures / 2);
}

// Its header names the patient.
TEST_F(GetImageTest, HandsOutNoStateOfAPatientWhomTheUserDoesNotSee) {
  Import();
  const auto state = MakePresentationState("1.9.1", {{image_.SOPInstanceUID(), ""}});
  ProcessObject(*state);
  // A second patient whose image the user may see throughout. The request shows this image but
  // names the state that belongs to the first patient.
  const CTImage own{.PatientID = "P2", .StudyInstanceUID = "1.2.4", .SeriesInstanceUID = "1.2.4.1"};
  ProcessObject(*own.Make());
  const int smith = AddUser("smith");
  TImageRequestInfo request = Request(own);
  request.PSSOPInstanceUID = "1.9.1";
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  const auto show = [&] {
    // This variant of the call returns the headers as bytes, so the size tells directly whether
    // anything of the state was handed out.
    const auto answer =
        AskForImage<DebugAnswer>(LogIn("smith"), &CoImageRenderService::GetImageDebug, request,
                                 Ref<TZRCachedImageInfoDebug>(), TZRDicomHeaderDebug());
    // The picture must come in both calls. This way an empty header below means that only the
    // state was held back, and not that the whole request was refused.
    EXPECT_FALSE(answer.ImageData.empty()) << answer.error.ErrorString;
    return answer.Header->PRHeader.size();
  };
  EXPECT_GT(show(), 100);
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'smith'");  // to own studies
  // Ties the user to the exam of the second patient. Without this row the narrowed access would
  // take away the image as well.
  Execute(
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, USERID)"
      " SELECT INTERNALSTUDYID, 1, CAST(:ID AS INTEGER) FROM PATIENTSTUDY"
      " WHERE STUDYINSTANCEUID = '1.2.4'",
      {{"ID", smith}});
  EXPECT_EQ(show(), 0);
}

TEST_F(GetImageTest, ColorsAndSharpensAsTheStateSays) {
  Import();
  const auto state = MakePresentationState("1.9.1", {{image_.SOPInstanceUID(), ""}});
  TDicomInfo& dataset = state->DicomInfo();
  // A private creator in element 0010 reserves the elements 1000 to 10FF of its group, so it has
  // to be present for the values at 1010, 1020 and 1030 to be recognized. The same holds for the
  // second group below.
  dataset.SetTagStr({0x3117, 0x0010}, "TolVane Color Mapping Identifier");
  dataset.SetTagStr({0x3117, 0x1010}, "RED");
  dataset.SetTagUint16({0x3117, 0x1020}, 2);
  const std::uint16_t colors[] = {0, 0, 0, 0, 255, 255, 0, 0};
  DCMSetDICOMTagUint16Array(dataset.Dataset(), 0x3117, 0x1030, colors, 8);
  dataset.SetTagStr({0x310D, 0x0010}, "Tolvane Image Processing Identifier");
  dataset.SetTagStr({0x310D, 0x1010}, "1");
  ProcessObject(*state);

  TImageRequestInfo request = Request(image_);
  const int plain = GetImage(request).Gray(32, 32);
  request.PSSOPInstanceUID = "1.9.1";
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  const Pixel tissue = GetImage(request).At(32, 32);
  EXPECT_LT(tissue.green, 30);
  EXPECT_LT(tissue.red, plain - 30) << "the darkest of the body, which has most of the grays";
  request.IsThumbnail = true;
  request.ImageWidth = request.ImageHeight = 64;
  // A thumbnail leaves the color map of the state out: red and green are equal again, which they
  // weren't in the full picture.
  const Pixel gray = GetImage(request).At(32, 32);
  EXPECT_NEAR(gray.red, gray.green, 5);
}

TEST_F(GetImageTest, DrawsWhatLiesOverTheImage) {
  Import();
  const auto state = MakePresentationState("1.9.1", {{image_.SOPInstanceUID(), ""}});
  TDicomInfo& dataset = state->DicomInfo();
  dataset.SetTagStr({0x0018, 0x1600}, "RECTANGULAR");
  // The shutter leaves columns 9 to 64 open, counted from 1, so what lies left of index 8 is
  // hidden and column 3 is a good place to look. Its gray 0x8000 is half of 16 bits, which is 128
  // in 8 bits.
  dataset.SetTagInt({0x0018, 0x1602}, 9);
  dataset.SetTagInt({0x0018, 0x1604}, image_.Size);
  dataset.SetTagInt({0x0018, 0x1606}, 1);
  dataset.SetTagInt({0x0018, 0x1608}, image_.Size);
  dataset.SetTagUint16({0x0018, 0x1622}, 0x8000);
  const auto append = [&](TDicomInfo& to, DcmTagKey sequence) {
    return TDicomInfo(state->File(), to.AppendItem(sequence));
  };
  TDicomInfo layer = append(dataset, {0x0070, 0x0060});
  layer.SetTagStr({0x0070, 0x0002}, "MARKS");
  layer.SetTagInt({0x0070, 0x0062}, 1);
  layer.SetTagStr({0x0070, 0x0067}, "65535\\0\\0");
  TDicomInfo annotation = append(dataset, {0x0070, 0x0001});
  annotation.SetTagStr({0x0070, 0x0002}, "MARKS");
  TDicomInfo circle = append(annotation, {0x0070, 0x0009});
  circle.SetTagStr({0x0070, 0x0005}, "PIXEL");
  circle.SetTagUint16({0x0070, 0x0020}, 2);
  circle.SetTagUint16({0x0070, 0x0021}, 2);
  // A circle is given by its center and one point on it: (32, 32) and (42, 32) make a radius of
  // 10. It is filled, so the center itself must be red, and it ends at row 42, clear of the line
  // at row 50.
  circle.SetTagStr({0x0070, 0x0022}, "32\\32\\42\\32");
  circle.SetTagStr({0x0070, 0x0023}, "CIRCLE");
  circle.SetTagStr({0x0070, 0x0024}, "Y");
  TDicomInfo line = append(annotation, {0x0070, 0x0009});
  line.SetTagStr({0x0070, 0x0005}, "PIXEL");
  line.SetTagUint16({0x0070, 0x0020}, 2);
  line.SetTagUint16({0x0070, 0x0021}, 2);
  // The end at 30.5 lies between two pixels. It shows later that the list gives the coordinates as
  // stored, not rounded.
  line.SetTagStr({0x0070, 0x0022}, "10\\50\\30.5\\50");
  line.SetTagStr({0x0070, 0x0023}, "POLYLINE");
  ProcessObject(*state);

  TImageRequestInfo request = Request(image_);
  request.PSSOPInstanceUID = "1.9.1";
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  const Answer plain = GetImage(request);
  EXPECT_EQ(plain.error.ErrorString, "");
  EXPECT_NEAR(plain.Gray(3, 32), 128, 8) << "behind the shutter";
  EXPECT_NEAR(plain.At(32, 32).red, plain.At(32, 32).blue, 3);

  request.ShowAnnotations = request.GenerateAnnotationList = true;
  request.GenerateGraphicObjectList = true;
  request.AnnotationWidth = request.AnnotationHeight = 500;
  const Answer marked = GetImage(request);
  EXPECT_GT(marked.At(32, 32).red, 240);
  EXPECT_LT(marked.At(32, 32).blue, 15);
  // With the list of graphic objects asked for, the line is handed out in Lines and left out of
  // the pixels, whereas the filled circle is painted. If both happened, the line would be drawn
  // twice.
  EXPECT_EQ(marked.Gray(20, 50), plain.Gray(20, 50)) << "the front end draws what was measured";
  ASSERT_EQ(marked.Lines.size(), 1);
  EXPECT_EQ(marked.Lines[0].Pt2->X, 30.5);

  request.GenerateAnnotationList = request.DoCacheImageOutput = false;
  EXPECT_EQ(GetImage(request).Lines.size(), 1) << "without the pixels and the texts as well";
  request.GenerateGraphicObjectList = false;
  // Without the list nobody else would know of the line, so now it is painted into the picture.
  EXPECT_GT(GetImage(request).At(20, 50).red, 240) << "on a patient's disc nobody else does";
}

// The front end frees what it got when it needs it no more.
TEST_F(GetImageTest, TellsAroundThePictureWhatItShows) {
  // The rows run to the patient's left and the columns to the back. So L belongs at the right
  // edge, R at the left, A at the top and P at the bottom, and all four follow from two stored
  // letters.
  Import([](TZRDicomObject& object) { object.DicomInfo().SetTagStr({0x0020, 0x0020}, "L\\P"); });
  const auto texts = [](const Answer& answer) {
    std::vector<std::string> texts;
    for (const TZRAnnotationCalcInfo& text : answer.Annotations) texts.push_back(text.Text);
    return texts;
  };
  TImageRequestInfo request = Request(image_);
  // A spot at the upper edge, where a letter for the direction would be drawn. It is compared with
  // the picture whose texts were only listed.
  const int plain = GetImage(request).Gray(32, 4);
  request.GenerateAnnotationList = request.GenerateRuler = true;
  request.AnnotationWidth = request.AnnotationHeight = 640;
  const Answer listed = GetImage(request);
  EXPECT_THAT(texts(listed), IsSupersetOf({"P1", "C: 40 W: 400", "A", "P", "L", "R"}));
  // The image is 64 * 0.7 = 44.8 mm wide, so a ruler of 2 cm takes less than half of it.
  EXPECT_EQ(listed.Ruler->TextAnnotation->Text, "2 cm");
  EXPECT_GT(listed.Ruler->Rect->Left, 320);
  EXPECT_EQ(static_cast<TRulerJustification>(listed.Ruler->Justification),
            TRulerJustification::rjRight);
  EXPECT_NEAR(listed.Gray(32, 4), plain, 3) << "the front end writes them itself";

  request.HFlip = true;
  const Answer mirrored = GetImage(request);
  const auto left = std::ranges::find(mirrored.Annotations, "L", &TZRAnnotationCalcInfo::Text);
  ASSERT_NE(left, mirrored.Annotations.end());
  // 320 is the middle of the 640 that the texts have. Mirroring must bring the L from the right
  // half to the left, or the sides of the patient would be told wrongly.
  EXPECT_LT(left->Rect->Right, 320);

  request.UsePatientAnnotations = true;
  const Answer drawn = GetImage(request);
  int bright = 0;
  // Counts bright pixels in one row near the top. The corners of the image are black air, so
  // writing stands out there, and more than three of them rule out a stray pixel.
  for (int x = 0; x < drawn.Width; ++x) bright += drawn.Gray(x, 5) > 150;
  EXPECT_GT(bright, 3) << "the patient's name";
}

// By the templates that a station comes with.
TEST_F(GetImageTest, TheDateOfAnEarlierStudyCatchesTheEye) {
  const auto object = image_.Make();
  object->DicomInfo().SetTagStr({0x0008, 0x0022}, "20240201");
  const Presentation shown;
  // Nothing is stored or rendered in this test. The object, an empty presentation and the mark for
  // a prior study are all that the expansion of a template gets.
  const AnnotatedImage image{
      .Image = dynamic_cast<TZRDicomImage&>(*object), .Shown = shown, .IsPrior = true};
  const LentConnection connection(GetADODBPool()->GetConnection(), {GetADODBPool().get()});
  DbStatement dated(*connection, "SELECT DISPLAY3 FROM VIEWPORTANNOTATIONS WHERE ANNOLEVEL < 3");
  dated.Open();
  while (dated.Fetch()) {
    // The mark that begins reversed text must stand directly before the date. This holds for each
    // template read, whatever other texts it contains.
    EXPECT_THAT(ExpandAnnotation(dated[0].AsString(), image),
                HasSubstr(std::string(kReverseBegin) + "2/1/2024"));
  }
}

TEST_F(GetImageTest, DrawsWhatTheCallerKeptWithoutTheFile) {
  Import();
  const Answer first = GetImage(Request(image_), {}, TZRDicomHeader());
  ASSERT_TRUE(first.Cached && first.Header);
  // 64 * 64 pixels of 2 bytes are 8192 bytes: the caller keeps the stored values and not the
  // rendered grays, so another window can be applied to them later.
  EXPECT_EQ(first.Cached->PixelDataSize, image_.Size * image_.Size * 2);
  EXPECT_GT(first.Cached->AttrInfo->MaxPixelValue, 50);
  EXPECT_GT(first.Header->ImageHeaderSize, 500);
  EXPECT_EQ(first.Header->PRHeaderPtr, 0);

  WriteWholeFile(StoredFile(), "lost");
  // Shows first that the file is of no use now. The next answer can therefore come only from what
  // the caller hands in.
  EXPECT_EQ(GetImage(Request(image_)).error.ErrorCode, -1);
  const Answer second = GetImage(Request(image_), first.Cached, first.Header);
  EXPECT_EQ(second.error.ErrorString, "");
  EXPECT_EQ(second.Pixels, first.Pixels);
  EXPECT_EQ(second.Cached->PixelDataPtr, 0) << "the caller has it already";
  EXPECT_EQ(second.Header->ImageHeaderPtr, 0);

  Ref<TZRCachedImageInfo> too_large = first.Cached;
  // 8292 bytes don't agree with 64 x 64 pixels of 2 bytes. Such pixels are refused, and the
  // overwritten file can't take their place.
  too_large->PixelDataSize += 100;
  EXPECT_EQ(GetImage(Request(image_), too_large, first.Header).error.ErrorCode, -1);
}

TEST_F(GetImageTest, IsTheImageAskedForWhenTheCallerKeptAnother) {
  Import();
  const CTImage next{.InstanceNumber = 2};
  ProcessObject(*next.Make());
  // What is kept here belongs to the first image. Stepping to the next slice with it must not show
  // the old pixels under the new name.
  const Answer before = GetImage(Request(image_), {}, TZRDicomHeader());
  const Answer shown = GetImage(Request(next), before.Cached, before.Header);
  EXPECT_EQ(shown.Pixels, GetImage(Request(next)).Pixels);
  // The answer carries the pixels and header again, unlike the one for a caller who already has
  // the right ones, so that they replace what was kept.
  EXPECT_GT(shown.Cached->PixelDataSize, 0) << "to keep from now on";
  EXPECT_GT(shown.Header->ImageHeaderSize, 0);
}

TEST_F(GetImageTest, CallersElsewhereKeepContents) {
  Import();
  const DebugAnswer first = GetImageDebug(Request(image_), {}, TZRDicomHeaderDebug());
  // Here the pixels travel as bytes in the answer itself. A caller in another process could do
  // nothing with a pointer.
  ASSERT_EQ(first.Cached->PixelData.size(), std::size_t(image_.Size) * image_.Size * 2);

  WriteWholeFile(StoredFile(), "lost");
  const DebugAnswer second = GetImageDebug(Request(image_), first.Cached, first.Header);
  EXPECT_EQ(second.error.ErrorString, "");
  EXPECT_EQ(second.Pixels, first.Pixels);

  Ref<TZRCachedImageInfoDebug> forged = first.Cached;
  // 30000 rows would need far more than the 8192 bytes that came along. The facts are checked
  // against the size of the contents before they are used.
  forged->AttrInfo->Height = 30000;
  EXPECT_EQ(GetImageDebug(Request(image_), forged, first.Header).error.ErrorCode, -1);

  Ref<TZRDicomHeaderDebug> foreign = first.Header;
  const auto other = ReadDicomHeader(std::span(std::as_const(foreign)->ImageHeader));
  // Only the instance UID differs from the image asked for. A header that names another object
  // must be refused even though its pixels would fit.
  other->SeriesObjectAttribute.SetSOPInstanceUID("1.9");
  foreign->ImageHeader = other->HeaderToBytes();
  EXPECT_EQ(GetImageDebug(Request(image_), first.Cached, foreign).error.ErrorCode, -1)
      << "its series would tell of any patient";
}

TEST_F(GetImageTest, GivesOutLossyObjectsAsWanted) {
  constexpr const char* kJPEG = "1.2.840.10008.1.2.4.51";
  Import(
      [&](TZRDicomObject& image) { image.ForceCompressionChange({.TransferSyntaxUID = kJPEG}); });
  // Without a wish the object comes uncompressed. Lossless JPEG 2000 is carried out as asked,
  // since it costs no quality. A lossy form isn't: the object stays in its lossy JPEG instead of
  // losing detail a second time.
  for (const auto& [wanted, expected] :
       {std::pair("", "1.2.840.10008.1.2.1"),
        std::pair("1.2.840.10008.1.2.4.90", "1.2.840.10008.1.2.4.90"),
        std::pair("1.2.840.10008.1.2.4.91", kJPEG)}) {
    TImageRequestInfo request = Request(image_);
    request.TransferSyntaxUID = wanted;
    Binary object;
    EXPECT_EQ(CoImageRenderService(admin_).GetDICOMObject(request, object).ErrorString, "");
    EXPECT_EQ(ReadDicomObject(object)->TransferSyntaxUID(), expected) << wanted;
  }
}

TEST_F(GetImageTest, ObjectsHaveTheQualityOfTheSettingsUnlessOneIsNamed) {
  Import();
  // The size of the object stands for its quality, because a lower JPEG quality gives fewer bytes.
  // Comparing sizes avoids decoding the object.
  const auto size = [&](int quality) {
    TImageRequestInfo request = Request(image_);
    request.TransferSyntaxUID = "1.2.840.10008.1.2.4.51";
    request.ImageQuality = quality;
    Binary object;
    EXPECT_EQ(CoImageRenderService(admin_).GetDICOMObject(request, object).ErrorString, "");
    return object.size();
  };
  const std::size_t usual = size(Configuration().Compression().JPEGQuality.GetValue());
  // Zero and negative values both mean that no quality was named, so the result must be as long as
  // with the quality from the settings.
  EXPECT_EQ(size(0), usual);
  EXPECT_EQ(size(-1), usual);
  EXPECT_LT(size(10), usual);
}

// Turns an object into a PET image with what uptake values by body weight need. A dose of 70e6 Bq
// in 70 kg is 1000 Bq for each gram, so an uptake of 1 g/ml equals 1000 Bq/ml, which the test of
// the presets relies on.
void MakePET(TZRDicomObject& object) {
  object.DicomInfo().SetTagStr({0x0008, 0x0016}, "1.2.840.10008.5.1.4.1.1.128");
  object.SeriesAttribute.Modality = "PT";
  object.PatientAttribute.PatientsWeight = 70;
  object.PatientAttribute.PatientsSize = 170;
  TDicomInfo tracer(object.File(), object.DicomInfo().FirstItem({0x0054, 0x0016}));
  tracer.SetTagFloatArray({0x0018, 0x1074}, {70e6});
}

TEST_F(GetImageTest, RegionsOfPETAreToldInTheUnitThatTheUserHasChosen) {
  const CTImage large{.Size = 400};
  const auto made = large.Make();
  MakePET(*made);
  // Writes the object to bytes and reads it back, so the state is made from an image as a reader
  // would get it.
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(made->ToBytes()));
  const auto state = TZRDicomPS::CreateFromImage(*image);
  state->PSAttribute.AttachImage(image, 0);
  // The first point is the center and the second lies on the circle, so the radius is 20.
  state->PSAttribute.AddFigure(0,
                               {.Type = QUENNIC_FIGURE_CIRCLE, .Points = {{150, 150}, {170, 150}}});
  // The state names a unit of its own. The pictures below must still differ with the unit in the
  // request, so the stored one doesn't win.
  state->PSAttribute.SUVType = "SUVbw";
  ProcessObject(*image);
  ProcessObject(*state);

  TImageRequestInfo request = Request(large);
  request.PSSOPInstanceUID = state->SeriesObjectAttribute.SOPInstanceUID();
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  request.ShowAnnotations = true;
  // A set keeps equal pictures only once. Four entries at the end mean that the four units gave
  // four different texts in the picture.
  std::set<std::vector<unsigned char>> pictures;
  for (const TSUVType type :
       {TSUVType::suvtNone, TSUVType::suvtBw, TSUVType::suvtLbm, TSUVType::suvtBsa}) {
    request.SUVType = type;
    pictures.insert(GetImage(request).Pixels);
  }
  EXPECT_EQ(pictures.size(), 4);
}

TEST_F(GetImageTest, MeasuredValuesKeepOffTheTextsThatAFrontEndWrites) {
  const CTImage large{.Size = 400};
  const auto image =
      std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(large.Make()->ToBytes()));
  ProcessObject(*image);
  TImageRequestInfo request = Request(large);
  request.ShowAnnotations = request.GenerateAnnotationList = true;
  // As large as the image, so the rectangles of the texts can be used as pixel positions in the
  // picture without converting them.
  request.AnnotationWidth = request.AnnotationHeight = large.Size;
  const Answer plain = GetImage(request);
  const auto text =
      std::ranges::find(plain.Annotations, "2/1/2024 10:20:00 AM", &TZRAnnotationCalcInfo::Text);
  ASSERT_NE(text, plain.Annotations.end());
  const TZRRect& place = *text->Rect;

  const auto state = TZRDicomPS::CreateFromImage(*image);
  state->PSAttribute.AttachImage(image, 0);
  // The center lies 5 pixels up and left of a text that the front end will write, and the radius
  // is 4. The circle itself ends just before the text, while its values would run into it if they
  // were placed without regard to it.
  const TFloat64Point beside(place.Left - 5, place.Top - 5);
  state->PSAttribute.AddFigure(
      0, {.Type = QUENNIC_FIGURE_CIRCLE, .Points = {beside, beside + TFloat64Point(4, 0)}});
  ProcessObject(*state);
  request.PSSOPInstanceUID = state->SeriesObjectAttribute.SOPInstanceUID();
  request.PSSeriesUID = state->SeriesAttribute.SeriesInstanceUID();
  const Answer measured = GetImage(request);
  int changed = 0;
  // Leaves out two pixels at the upper and left edge, where the outline of the circle may still
  // reach. Differences up to 40 pass, so that only writing counts.
  for (int y = place.Top + 2; y < place.Bottom; ++y) {
    for (int x = place.Left + 2; x < place.Right; ++x) {
      changed += std::abs(measured.Gray(x, y) - plain.Gray(x, y)) > 40;
    }
  }
  EXPECT_EQ(changed, 0);
}

TEST_F(GetImageTest, PresetsForPETAreUptakeValues) {
  Import(MakePET);
  TImageRequestInfo request = Request(image_);
  request.ApplyWLPreset = true;
  request.WindowWidth = 0.5;  // from 0 on
  const Answer answer = GetImage(request);
  // 0.5 g/ml times 1000 is a width of 500, and a window that begins at 0 has its center at half of
  // that, 250.
  EXPECT_EQ(answer.WindowWidth, 500) << "1 g/ml is 1000 Bq/ml";
  EXPECT_EQ(answer.WindowCenter, 250);
}

TEST_F(GetImageTest, AnImageMayHideItsSurroundingsItself) {
  Import([](TZRDicomObject& object) {
    object.DicomInfo().SetTagStr({0x0018, 0x1600}, "RECTANGULAR");
    // Columns and rows 11 to 54, counted from 1, stay open. Index 5 lies outside and gets the
    // white of 0xFFFF; the middle keeps the usual gray of 131.
    for (const auto& [element, edge] :
         {std::pair(0x1602, 11), {0x1604, 54}, {0x1606, 11}, {0x1608, 54}}) {
      object.DicomInfo().SetTagInt({0x0018, static_cast<std::uint16_t>(element)}, edge);
    }
    object.DicomInfo().SetTagUint16({0x0018, 0x1622}, 0xFFFF);
  });
  const Answer answer = GetImage(Request(image_));
  EXPECT_GT(answer.Gray(5, 32), 250);
  EXPECT_NEAR(answer.Gray(32, 32), (1070 - 1024 + 160) * 256 / 400, 12);
}

// Its contrast must not jump when a front end hands in the pixels that it has just got.
TEST(KeptImage, LeavesPaddingOutOfItsRange) {
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(CTImage().Make());
  // Pixel Padding Value is 3000, and the smallest and largest value are given as 0 and 3000. The
  // largest is thus the padding itself, and taking it for real would stretch the range far beyond
  // the tissue.
  for (const auto& [element, value] : {std::pair(0x0120, 3000), {0x0106, 0}, {0x0107, 3000}}) {
    image->DicomInfo().SetTagStr({0x0028, std::uint16_t(element)}, std::to_string(value));
  }
  const auto frame = ReadImageFrame(*image, 0);
  const TZRCachedImageAttrInfo facts =
      DescribePixels(*image, *frame, 0, DefaultPresentation(*image, 0));
  // Builds the frame from bytes and facts, as for a front end that hands them in. It must arrive
  // at the same range as the frame that was read from the image.
  const auto kept = MakeKeptFrame({.Pixels = frame->Bytes(), .AttrInfo = &facts}, *image, 0);
  EXPECT_LT(GetMinMaxPValue(*frame).Max, 200);
  EXPECT_EQ(GetMinMaxPValue(*kept).Max, GetMinMaxPValue(*frame).Max);
  EXPECT_EQ(GetMinMaxPValue(*kept).Min, GetMinMaxPValue(*frame).Min);
}

TEST(KeptImage, HasLostWhatWasDrawnInSpareBits) {
  const auto image = std::dynamic_pointer_cast<TZRDicomImage>(CTImage().Make());
  const std::vector<std::byte> pixels(64 * 64 * 2);
  const TZRCachedImageAttrInfo facts =
      DescribePixels(*image, *ReadImageFrame(*image, 0), 0, DefaultPresentation(*image, 0));
  const KeptImage kept{.Pixels = pixels, .AttrInfo = &facts};
  // With the same pixels and facts a frame can be made as long as the image has no overlay, so the
  // refusal below is due to the overlay alone.
  EXPECT_TRUE(MakeKeptFrame(kept, *image, 0));
  image->DicomInfo().SetTagStr({0x6000, 0x0040}, "G");
  image->DicomInfo().SetTagUint16({0x6000, 0x0100}, 16);
  // The overlay lies in bit 12 of each pixel, above the 12 bits 0 to 11 that hold the value. Kept
  // pixels don't have that bit any more, so no frame may be made from them.
  image->DicomInfo().SetTagUint16({0x6000, 0x0102}, 12);
  EXPECT_FALSE(MakeKeptFrame(kept, *image, 0)) << "only the file has it";
}

}  // namespace
}  // namespace station
