#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <vector>

#include "ostravellin.h"
#include "quennic.hpp"
#include "tests/support/encode_video.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

using Color = std::array<int, 3>;

void Fill(AVFrame& frame, int plane, int from, int to, int value) {
  const int rows = plane == 0 ? frame.height : frame.height / 2;
  for (int row = 0; row < rows; ++row) {
    std::fill(frame.data[plane] + row * frame.linesize[plane] + from,
              frame.data[plane] + row * frame.linesize[plane] + to, value);
  }
}

class Video : public testing::Test {
 protected:
  static constexpr int kWidth = 64, kHeight = 48;  // whatever that of the stream

  void Save(const std::string& stream) {
    const quennic::ObjectOwner object(DCMNewDDO());
    DcmPixelSequence* sequence = DCMPrepareMultiFrame(object.get(), QUENNIC_SYNTAX_MPEG4_LEVEL_4_1);
    const auto half = static_cast<std::uint32_t>(stream.size() / 4 * 2);
    DCMAddFrame(sequence, stream.data(), half);
    DCMAddFrame(sequence, stream.data() + half, static_cast<std::uint32_t>(stream.size()) - half);
    DCMSetDICOMXferEnum(object.get(), QUENNIC_SYNTAX_MPEG4_LEVEL_4_1);
    DCMSetDICOMTagUint16(DCMGetDICOMDataset(object.get()), 0x0028, 0x0010, kHeight);
    DCMSetDICOMTagUint16(DCMGetDICOMDataset(object.get()), 0x0028, 0x0011, kWidth);
    ASSERT_TRUE(DCMSaveDDO(object.get(), path_.c_str()));
  }

  // The colors of a frame at a quarter and at three quarters of its width; nothing when there is no
  // such frame.
  std::vector<Color> Show(int number) {
    const quennic::ObjectOwner object(DCMReadDDO(path_.c_str(), -1));
    std::vector<std::uint8_t> pixels(kWidth * kHeight * 3);
    if (!DCMReadVideoFrame(object.get(), number, pixels.data())) return {};
    std::vector<Color> colors;
    for (const int column : {kWidth / 4, kWidth * 3 / 4}) {
      const std::uint8_t* pixel = &pixels[(kHeight / 2 * kWidth + column) * 3];
      colors.push_back({pixel[2], pixel[1], pixel[0]});
    }
    return colors;
  }

  const TempFolder folder_;
  const std::string path_ = folder_ / "video.dcm";
};

// Each frame tells its number by two shades of gray.
constexpr int kShades = 16, kStep = 13, kBlack = 16;

TEST_F(Video, ShowsTheFrameThatIsAskedForInAnyOrder) {
  constexpr struct {
    const char* encoder;
    const char* container = nullptr;
    int cut = 0;  // first pictures that somebody has left out without encoding the others anew
  } kForms[] = {{"mpeg2video"},
                {"mpeg2video", "mpeg"},
                {"libx264"},
                {"libx264", "mp4"},
                {"libx264", "mp4", 10}};
  for (const auto& [encoder, container, cut] : kForms) {
    SCOPED_TRACE(std::string(encoder) + (container ? container : "") + std::to_string(cut));
    std::string stream =
        EncodeVideo({.encoder = encoder, .frames = 200, .most_between = 2, .container = container},
                    [](AVFrame& frame, int number) {
                      const int middle = frame.width / 2;
                      Fill(frame, 0, 0, middle, kBlack + number % kShades * kStep);
                      Fill(frame, 0, middle, frame.width, kBlack + number / kShades * kStep);
                      for (const int plane : {1, 2}) Fill(frame, plane, 0, middle, 128);
                    });
    if (stream.empty()) continue;  // an encoder that not every libavcodec has
    if (cut > 0) {                 // where the list of edits has the film begin
      constexpr int kFrameTime = 512;
      const int begin = (cut + 2) * kFrameTime;  // B-pictures take two more
      const std::size_t place = stream.find("elst") + 16;
      stream[place + 2] = static_cast<char>(begin >> 8);
      stream[place + 3] = static_cast<char>(begin & 0xFF);
    }
    Save(stream);
    for (const int number : {150, 151, 152, 199, 100, 99, 0, 1, 47, 48, 49, 60, 61, 187, 12, 170}) {
      if (number < cut) continue;
      const std::vector<Color> shown = Show(number - cut);
      ASSERT_EQ(shown.size(), 2u) << number;
      const auto shade = [](const Color& color) {
        return (color[0] * 219 / 255 + kStep / 2) / kStep;
      };
      EXPECT_EQ(shade(shown[0]) + kShades * shade(shown[1]), number);
    }
    EXPECT_TRUE(Show(200 - cut).empty());
    EXPECT_FALSE(Show(199 - cut).empty());
  }
}

TEST_F(Video, IsRedWhereItsSizeTellsHowColorIsCoded) {
  const struct {
    int width, height;
    std::array<int, 3> red;  // luminance and the two differences
  } cases[] = {{352, 288, {81, 90, 240}}, {1280, 720, {63, 102, 240}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.height);
    Save(EncodeVideo({.width = c.width, .height = c.height, .frames = 2}, [&](AVFrame& frame, int) {
      for (int plane = 0; plane < 3; ++plane) {
        Fill(frame, plane, 0, plane ? c.width / 2 : c.width, c.red[plane]);
      }
    }));
    const std::vector<Color> shown = Show(0);
    ASSERT_EQ(shown.size(), 2u);
    EXPECT_NEAR(shown[0][0], 255, 6);
    EXPECT_NEAR(shown[0][1], 0, 6);
    EXPECT_NEAR(shown[0][2], 0, 6);
  }
}

TEST_F(Video, OfTenBitsKeepsItsGrays) {
  const std::string stream =
      EncodeVideo({.encoder = "libx264",
                   .format = AV_PIX_FMT_YUV420P10,
                   .width = kWidth,
                   .height = kHeight,
                   .frames = 2},
                  [](AVFrame& frame, int) {
                    for (int plane = 0; plane < 3; ++plane) {
                      const int rows = plane ? kHeight / 2 : kHeight;
                      std::fill_n(reinterpret_cast<std::uint16_t*>(frame.data[plane]),
                                  frame.linesize[plane] / 2 * rows, 512);
                    }
                  });
  if (stream.empty()) GTEST_SKIP() << "libavcodec has no such encoder";
  Save(stream);
  const std::vector<Color> shown = Show(0);
  ASSERT_EQ(shown.size(), 2u);
  EXPECT_EQ(shown[0], (Color{130, 130, 130}));
}

}  // namespace
}  // namespace station
