#include <gif_lib.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "platform/picture_formats.h"

namespace station {
namespace {

int Read(GifFileType* gif, GifByteType* target, int length) {
  auto& rest = *static_cast<std::span<const std::byte>*>(gif->UserData);
  const std::size_t count = std::min(rest.size(), static_cast<std::size_t>(std::max(length, 0)));
  if (count) std::memcpy(target, rest.data(), count);
  rest = rest.subspan(count);
  return static_cast<int>(count);
}

[[noreturn]] void Fail(int error) {
  const char* text = GifErrorString(error);
  throw EInvalidPicture(text ? text : "The GIF is damaged");
}

void Check(GifFileType* gif, int result) {
  if (result == GIF_ERROR) Fail(gif->Error);
}

// Goes to the first picture of the file. Returns the color that shows what lies behind, or -1.
int FindPicture(GifFileType* gif) {
  int transparent = NO_TRANSPARENT_COLOR;
  for (GifRecordType type = UNDEFINED_RECORD_TYPE;;) {
    Check(gif, DGifGetRecordType(gif, &type));
    if (type == IMAGE_DESC_RECORD_TYPE) return transparent;
    if (type == TERMINATE_RECORD_TYPE) throw EInvalidPicture("The GIF has no picture");
    int kind = 0;
    GifByteType* block = nullptr;  // its first byte is the length of the rest
    for (Check(gif, DGifGetExtension(gif, &kind, &block)); block;
         Check(gif, DGifGetExtensionNext(gif, &block))) {
      GraphicsControlBlock control;
      if (kind == GRAPHICS_EXT_FUNC_CODE &&
          DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK) {
        transparent = control.TransparentColor;
      }
    }
  }
}

// The order in which rows are stored: one after the other, or first a few of the whole picture.
std::vector<int> RowOrder(int height, bool is_interlaced) {
  std::vector<int> rows;
  for (const auto& [first, step] : {std::pair{0, 8}, {4, 8}, {2, 4}, {1, 2}}) {
    for (int row = first; is_interlaced && row < height; row += step) rows.push_back(row);
  }
  for (int row = 0; !is_interlaced && row < height; ++row) rows.push_back(row);
  return rows;
}

}  // namespace

DecodedPicture DecodeGif(std::span<const std::byte> file) {
  int error = 0;
  const auto close = [](GifFileType* gif) { DGifCloseFile(gif, nullptr); };
  const std::unique_ptr<GifFileType, decltype(close)> gif(DGifOpen(&file, Read, &error), close);
  if (!gif) Fail(error);
  const int transparent = FindPicture(gif.get());
  Check(gif.get(), DGifGetImageDesc(gif.get()));
  const GifImageDesc& image = gif->Image;
  const ColorMapObject* colors = image.ColorMap ? image.ColorMap : gif->SColorMap;
  if (!colors || image.Width < 1 || image.Height < 1) throw EInvalidPicture("The GIF is damaged");

  DecodedPicture picture = MakePicture(gif->SWidth, gif->SHeight);
  std::ranges::fill(picture.Pixels, std::byte{255});
  std::vector<GifPixelType> line(image.Width);
  for (const int row : RowOrder(image.Height, image.Interlace)) {
    Check(gif.get(), DGifGetLine(gif.get(), line.data(), image.Width));
    const int y = image.Top + row;
    if (y >= picture.Height) continue;
    for (int x = image.Left; x < std::min(image.Left + image.Width, picture.Width); ++x) {
      const int index = line[x - image.Left];
      if (index == transparent || index >= colors->ColorCount) continue;
      const GifColorType& color = colors->Colors[index];
      std::byte* pixel = &picture.Pixels[(std::size_t(y) * picture.Width + x) * 3];
      pixel[0] = std::byte{color.Blue};
      pixel[1] = std::byte{color.Green};
      pixel[2] = std::byte{color.Red};
    }
  }
  return picture;
}

}  // namespace station
