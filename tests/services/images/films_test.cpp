// Images of many frames.

#include <gmock/gmock.h>

#include "contract/replication_service.h"
#include "dicom/factory.h"
#include "dicom/pstate/presentation_state.h"
#include "host/server_connection.h"
#include "services/images/load_image.h"
#include "services/images/open_objects.h"
#include "tests/services/images/render_test.h"
#include "tests/support/rows.h"

namespace station {
namespace {

using ::testing::Contains;
using ::testing::Not;

// Where a process may have 1,024 files, nothing else could be opened after as many clips.
TEST(OpenObjects, LeaveFilesForOthers) {
  // 2000 clips stay far below 100,000 images, so the loss of clips that is checked here has to
  // come from another bound.
  OpenObjects<int> clips(/*most_images=*/100'000);
  for (int i = 0; i < 2000; ++i) clips.Keep(std::to_string(i), std::make_shared<int>(i), 2);
  int open = 0;
  // Each name is borrowed once, so the sum is the number of clips that are still held; a dropped
  // one gives null.
  for (int i = 0; i < 2000; ++i) open += clips.Borrow(std::to_string(i)) != nullptr;
  EXPECT_GT(open, 100);
  EXPECT_LT(open, 800);
}

// Stores one film under the UIDs of ct_ and asks for it back in several ways. Each frame is filled
// with a single gray of its own (40, 80 or 120), so one pixel is enough to tell which frame an
// answer shows.
class FilmsTest : public RenderTest {
 protected:
  static constexpr int kFrames = 3, kSide = 64;

  // Its frames get brighter.
  std::shared_ptr<TZRDicomImage> MakeFilm() const {
    const auto film = std::dynamic_pointer_cast<TZRDicomImage>(ct_.Make());
    for (int frame = 0; frame < kFrames; ++frame) {
      NativePicture picture;
      picture.Columns = picture.Rows = kSide;
      picture.Pixels.assign(kSide * kSide, std::byte(40 + 40 * frame));
      // The UID is Explicit VR Little Endian, which is uncompressed, so no lossy coding alters the
      // grays that the tests compare.
      film->WriteFrame(frame, picture, {"1.2.840.10008.1.2.1"});
    }
    return film;
  }
  std::shared_ptr<TZRDicomImage> Store() const {
    const auto film = MakeFilm();
    ProcessObject(*film);
    return film;
  }

  // Reads the whole table, so the result is a single ID only while one object is stored. Call it
  // after Store() and before anything else is processed.
  static std::string LocalFileID() {
    const LentConnection connection(GetADODBPool()->GetConnection(), {GetADODBPool().get()});
    return ReadRows(*connection, "SELECT LOCALFILEID FROM SERIESOBJECTS");
  }

  // Gives one gray per frame for the same place. The index counts one byte per pixel, and at()
  // throws if it lies beyond the picture.
  std::vector<int> GraysAt(TZRDicomImage& film, int x, int y) const {
    std::vector<int> grays;
    for (int frame = 0; frame < kFrames; ++frame) {
      const NativePicture picture = film.ReadPicture(frame);
      grays.push_back(std::to_integer<int>(picture.Pixels.at(y * picture.RowBytes() + x)));
    }
    return grays;
  }

  // Turns all frames, and draws a point on them.
  static std::shared_ptr<TZRDicomPS> Draw(const std::shared_ptr<TZRDicomImage>& film, float x) {
    auto state = TZRDicomPS::CreateFromImage(*film);
    state->PSAttribute.AttachImage(film, 0);
    state->PSAttribute.AddGraphicLayer("MARKS", "");
    // The points are in coordinates of the image before the turn. In a frame of 64 pixels, (x, 20)
    // is then shown at (63 - 20, x), which is (43, x).
    state->PSAttribute.AddFigure(
        0, {.Type = QUENNIC_FIGURE_CIRCLE, .Points = {{x, 20}, {x + 6, 20}}, .Filled = true},
        QUENNIC_ALL_IMAGES);
    state->PSAttribute.ImageSelectedAll = true;
    state->PSAttribute.SetRotationAngle(90);
    return state;
  }

  // The film as it goes to another station, with what was drawn on it.
  std::shared_ptr<TZRDicomImage> Burnt() const {
    // The result is null if the service gives no object or if what arrives is no image, so callers
    // assert it before they read pixels.
    Binary sent;
    if (!CoReplicationService(ServerConnection())
             .GetReplicationObject(ct_.SOPInstanceUID(), /*BurnPS=*/true, "", sent)) {
      return nullptr;
    }
    return std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(std::span(sent)));
  }

  const CTImage ct_;
};

TEST_F(FilmsTest, GoOutWithWhatWasDrawnOnAllOfThem) {
  const auto film = Store();
  ProcessObject(*Draw(film, 20));
  const auto received = Burnt();
  ASSERT_TRUE(received);
  EXPECT_EQ(received->ImageAttribute.NumberOfFrames(), kFrames);
  // What was at (20, 20) is at (43, 20) after a quarter turn.
  EXPECT_EQ(GraysAt(*received, 43, 20), std::vector(kFrames, 255));
  // Away from the mark each frame keeps its own gray, so the frames were neither mixed up nor
  // painted over.
  EXPECT_EQ(GraysAt(*received, 5, 50), (std::vector{40, 80, 120}));
}

// Other makers' states often come all at once, the older ones last.
TEST_F(FilmsTest, GoOutWithTheStateThatWasMadeLast) {
  const auto film = Store();
  const auto state = Draw(film, 20), older = Draw(film, 50);
  // Only PSCreationDate makes this state the older one: its instance date is later and it is
  // stored last. Its circle around (50, 20) would turn up at (43, 50), which must therefore show
  // the plain grays.
  older->PSAttribute.PSCreationDate = "20200101";
  older->SeriesObjectAttribute.InstanceCreationDate = "20990101";
  ProcessObject(*state);
  ProcessObject(*older);
  const auto received = Burnt();
  ASSERT_TRUE(received);
  EXPECT_EQ(GraysAt(*received, 43, 20), std::vector(kFrames, 255));
  EXPECT_EQ(GraysAt(*received, 43, 50), (std::vector{40, 80, 120}));
}

// Another viewer knows single frames.
TEST_F(FilmsTest, ShowOnEachFrameWhatWasDrawnOnItLast) {
  const auto film = Store();
  // A frame of -1 leaves the state on the whole film. Frame 0 gets its own state of 2020. Frame 2
  // has one of 2018, but the one for the whole film is from 2019 and wins. Frame 1 has only that
  // one.
  const std::pair<int, const char*> drawings[] = {
      {2, "20180101"}, {-1, "20190101"}, {0, "20200101"}};
  std::vector<std::string> states;
  for (const auto& [frame, date] : drawings) {
    const auto state = Draw(film, 20);
    if (frame >= 0) {
      // Replaces the reference to the whole film with one to a single frame.
      state->PSAttribute.DeleteImageReference(*film);
      state->PSAttribute.AddNewImageReference(*film, frame);
    }
    state->PSAttribute.PSCreationDate = date;
    ProcessObject(*state);
    states.push_back(state->SeriesObjectAttribute.SOPInstanceUID());
  }
  TFramesetInfoArray sets;
  CoImageQueryService(admin_).GetFrameSetsForExam(ct_.PatientID, ct_.StudyInstanceUID, false, sets);
  ASSERT_EQ(sets.size(), 1);
  const LentConnection connection = BorrowConnection(*GetADODBPool());
  const std::string expected[kFrames] = {states[2], states[1], states[1]};
  for (int frame = 0; frame < kFrames; ++frame) {
    const TImageInfoItem& image = sets[0].SeriesInfo->ImageInfoArray[0];
    EXPECT_EQ(image.FramesList[frame].PSSOPInstanceUID, expected[frame]) << frame;
    // The database function must choose the same state as the query service, or viewers that use
    // one or the other would disagree about a frame.
    EXPECT_EQ(ReadRows(*connection, "SELECT PSSOPINSTANCEUID FROM GETLATESTPS('" +
                                        ct_.SOPInstanceUID() + "', " + std::to_string(frame) + ")"),
              expected[frame]);
  }
}

TEST_F(FilmsTest, AreOpenedOnceForAllTheirFrames) {
  Store();
  const StoredObject stored{
      .VolumeID = "V1", .LocalFileID = LocalFileID(), .SOPInstanceUID = ct_.SOPInstanceUID()};
  const TZRDicomImage* first = nullptr;
  {
    // Both are held at once, so they cannot share an object. At the end of the block they are
    // destroyed in reverse order, one last, and the next load is expected to get its object again.
    const LoadedImage one = LoadImage(stored, {}), other = LoadImage(stored, {});
    first = one.Image.get();
    EXPECT_NE(first, other.Image.get()) << "an image belongs to one thread";
  }
  const LoadedImage again = LoadImage(stored, {});
  EXPECT_EQ(again.Image.get(), first);
  EXPECT_EQ(GraysAt(*again.Image, 5, 5), (std::vector{40, 80, 120}));

  std::filesystem::last_write_time(StoredFile(), std::filesystem::file_time_type::clock::now());
  EXPECT_NE(LoadImage(stored, {}).Image.get(), first) << "the file is another one";
}

// Where the device leaves the window to the viewer. Each frame alone has a single value.
TEST_F(FilmsTest, OfATracerHaveOneWindowWhoeverKeptTheirPixels) {
  const auto film = MakeFilm();
  film->SeriesObjectAttribute.SOPClassUID = "1.2.840.10008.5.1.4.1.1.20";
  // Without Window Center and Window Width the window has to come from the pixels. Over the whole
  // film these run from 40 to 120, hence the width of 80 for each frame.
  for (const DcmTagKey window : {DcmTagKey{0x0028, 0x1050}, {0x0028, 0x1051}}) {
    film->DicomInfo().RemoveTag(window);
  }
  ProcessObject(*film);
  for (int frame = 0; frame < kFrames; ++frame) {
    TImageRequestInfo request = Request(ct_);
    request.ImageFrameNumber = frame;
    // The second request hands in the pixels of the first answer. They hold one gray only, yet the
    // window must still be that of the film.
    const Answer first = GetImage(request), again = GetImage(request, first.Cached);
    EXPECT_EQ(std::pair(first.WindowWidth, again.WindowWidth), std::pair(80.0, 80.0)) << frame;
  }
}

TEST_F(FilmsTest, ShowTheFrameAskedForWhenTheCallerKeptAnother) {
  Store();
  TImageRequestInfo request = Request(ct_);
  const Answer before = GetImage(request, {}, TZRDicomHeader());
  request.ImageFrameNumber = 2;
  // The pixels and header handed in belong to another frame. The answer must equal one made
  // without them, so they must not be shown in place of frame 2.
  const Answer shown = GetImage(request, before.Cached, before.Header);
  EXPECT_EQ(shown.Pixels, GetImage(request).Pixels);
  EXPECT_NE(shown.Pixels, before.Pixels);

  TProbeImageRequestInfo probe;
  probe.StudyUID = ct_.StudyInstanceUID;
  probe.SeriesUID = ct_.SeriesInstanceUID;
  probe.ObjectUID = ct_.SOPInstanceUID();
  probe.FrameNumber = 2;
  // Probes frame 2 with the pixels the caller kept. Those of another frame must give the same text
  // as none at all.
  const auto value = [&](const Ref<TZRCachedImageInfoDebug>& kept) {
    Ref<TZRCachedImageInfoDebug> pixels;
    std::string text;
    CoProbeImageService(admin_).GetPixelDataDebug(probe, kept, pixels, text);
    return text;
  };
  EXPECT_EQ(value(GetImageDebug(Request(ct_)).Cached), value({}));
}

TEST_F(FilmsTest, ForgetACorrectionThatWasAMistake) {
  Store();
  const auto describe = [&](const char* description) {
    // The correction is made in the database, not in the stored file. Once it is emptied, the next
    // request must no longer show the earlier text.
    Execute("UPDATE GENERALSERIES SET SERIESDESCRIPTION = :TEXT", {{"TEXT", description}});
    return TextsAround(ShowFirstImage(admin_, ct_.PatientID, ct_.StudyInstanceUID));
  };
  EXPECT_THAT(describe("MISTAKE"), Contains("MISTAKE"));
  EXPECT_THAT(describe(""), Not(Contains("MISTAKE")));
}

}  // namespace
}  // namespace station
