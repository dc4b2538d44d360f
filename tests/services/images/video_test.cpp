/*
 * Builds a DICOM video object byte by byte, imports it and checks what the image service then
 * delivers. Number, Element and Fragment produce the little-endian pieces that MakeVideoFile joins
 * around one encoded test video. Each test hands that file to ProcessObject before it asks for
 * frames, since GetImage works on what the import has stored. The brightness of a frame tells
 * which one was decoded.
 */
#include "tests/services/images/render_test.h"
#include "tests/support/encode_video.h"

namespace station {
namespace {

constexpr int kWidth = 320, kHeight = 240, kFrames = 10;

// Least significant byte first, so Number(320, 2) gives 0x40 0x01. Bits above the wanted bytes are
// dropped without notice.
std::string Number(std::uint32_t value, int bytes) {
  std::string text;
  for (int i = 0; i < bytes; ++i) text += static_cast<char>(value >> (8 * i));
  return text;
}

std::string Element(int group, int element, const std::string& vr, std::string value) {
  if (value.size() % 2) value += vr == "UI" ? '\0' : ' ';
  return Number(group, 2) + Number(element, 2) + vr + Number(value.size(), 2) + value;
}

std::string Fragment(std::string bytes) {
  if (bytes.size() % 2) bytes += '\0';
  return Number(0xE000FFFE, 4) + Number(bytes.size(), 4) + bytes;
}

// In two fragments, as long videos are.
std::string MakeVideoFile(const CTImage& names, const char* transfer_syntax) {
  const std::string sop_class = "1.2.840.10008.5.1.4.1.1.77.1.1.1",
                    video = EncodeBrighteningVideo();
  // The first element has to be OB: replace() swaps "UL" and its two length bytes for "OB" and two
  // reserved ones, and the length follows in four bytes. The group is built first because its size
  // goes into the element before it.
  const std::string meta =
      Element(0x0002, 0x0001, "UL", "").replace(4, 4, "OB" + std::string(2, '\0')) + Number(2, 4) +
      std::string("\0\1", 2) + Element(0x0002, 0x0002, "UI", sop_class) +
      Element(0x0002, 0x0003, "UI", names.SOPInstanceUID()) +
      Element(0x0002, 0x0010, "UI", transfer_syntax) + Element(0x0002, 0x0012, "UI", "1.2.3.9");
  // Elements stand in ascending order of their tags. The video is cut at 2000, an even number, so
  // that no padding gets between its halves; with fewer than 2000 bytes substr would throw.
  return std::string(128, '\0') + "DICM" + Element(0x0002, 0x0000, "UL", Number(meta.size(), 4)) +
         meta + Element(0x0008, 0x0016, "UI", sop_class) +
         Element(0x0008, 0x0018, "UI", names.SOPInstanceUID()) +
         Element(0x0008, 0x0060, "CS", "ES") + Element(0x0010, 0x0020, "LO", "P1") +
         Element(0x0018, 0x1063, "DS", "40") +
         Element(0x0020, 0x000D, "UI", names.StudyInstanceUID) +
         Element(0x0020, 0x000E, "UI", names.SeriesInstanceUID) +
         Element(0x0028, 0x0002, "US", Number(3, 2)) +
         Element(0x0028, 0x0004, "CS", "YBR_PARTIAL_420") +
         Element(0x0028, 0x0008, "IS", std::to_string(kFrames)) +
         Element(0x0028, 0x0010, "US", Number(kHeight, 2)) +
         Element(0x0028, 0x0011, "US", Number(kWidth, 2)) +
         Element(0x0028, 0x0100, "US", Number(8, 2)) + Element(0x0028, 0x0101, "US", Number(8, 2)) +
         Element(0x0028, 0x0102, "US", Number(7, 2)) + Element(0x0028, 0x0103, "US", Number(0, 2)) +
         Number(0x00107FE0, 4) + "OB" + Number(0, 2) + Number(0xFFFFFFFF, 4) + Fragment("") +
         Fragment(video.substr(0, 2000)) + Fragment(video.substr(2000)) + Number(0xE0DDFFFE, 4) +
         Number(0, 4);
}

using VideoTest = RenderTest;

TEST_F(VideoTest, ShowsSingleFramesAndTellsWhereTheVideoLies) {
  const CTImage names;
  const TempFolder arrived;
  WriteWholeFile(arrived / "video.dcm", MakeVideoFile(names, "1.2.840.10008.1.2.4.100"));
  ProcessObject(*ReadArrivingObject(arrived / "video.dcm"));

  TImageRequestInfo request = Request(names);
  for (const int frame : {0, 7}) {
    request.ImageFrameNumber = frame;
    const Answer answer = GetImage(request);
    EXPECT_EQ(answer.error.ErrorString, "");
    EXPECT_EQ(std::pair(answer.Width, answer.Height), std::pair(kWidth, kHeight));
    EXPECT_NEAR(answer.Gray(100, 100), GrayOf(frame), 4);
    EXPECT_TRUE(answer.IsCineLoop);
    EXPECT_EQ(answer.CineDuration, kFrames * 40);
    EXPECT_EQ(std::pair(answer.WindowCenter, answer.WindowWidth), std::pair(127.0, 256.0));
  }
  request.ImageFrameNumber = kFrames;
  EXPECT_EQ(GetImage(request).error.ErrorCode, -1) << "behind the end";

  request.ImageFrameNumber = 0;
  // Half of 320 by 240 fits into the square, which gives 160 by 120.
  request.ImageWidth = request.ImageHeight = 160;
  EXPECT_EQ(GetImage(request).Height, 120);
  request.ImageMIME = "image/png";
  const Binary png = GetImage(request).ImageData;
  ASSERT_GT(png.size(), 8u);
  EXPECT_EQ(std::to_integer<char>(png[1]), 'P');

  TImageRequestOutInfo place;
  EXPECT_EQ(CoImageRenderService(admin_).GetVideoInfo(request, place).ErrorCode, 0);
  // The video must lie in one piece, without item headers in between. A padding byte may follow
  // it, hence starts_with.
  EXPECT_TRUE(ReadWholeFile(place.FileName)
                  .substr(place.PixelsOffset, place.PixelsLength)
                  .starts_with(EncodeBrighteningVideo()))
      << "both fragments";
}

// The import used to lose it.
TEST_F(VideoTest, OfANewerTransferSyntaxIsStoredAsItCame) {
  const CTImage names;
  const TempFolder arrived;
  const char* const fragmentable = "1.2.840.10008.1.2.4.100.1";
  WriteWholeFile(arrived / "video.dcm", MakeVideoFile(names, fragmentable));
  ProcessObject(*ReadArrivingObject(arrived / "video.dcm"));
  // The UID of the older syntax is the beginning of this one, so only a search for the longer text
  // notices a replacement.
  EXPECT_NE(ReadWholeFile(StoredFile()).find(fragmentable), std::string::npos);
  TImageRequestInfo request = Request(names);
  request.ImageFrameNumber = 7;
  const Answer answer = GetImage(request);
  EXPECT_TRUE(answer.IsCineLoop);
  EXPECT_NEAR(answer.Gray(100, 100), GrayOf(7), 4);
}

}  // namespace
}  // namespace station
