#pragma once

#include <cstdint>

struct AVFrame;
struct SwsContext;

namespace ostravellin {

// How the colors of a picture are coded, by the scaler's numbers. Few videos name it; those of high
// definition then have another coding than the others.
int ColorSpaceOf(const AVFrame& picture);

// Turns pictures into others of another size and form, quickest when all are alike.
class Scaler {
 public:
  Scaler() = default;
  ~Scaler();
  Scaler(const Scaler&) = delete;
  Scaler& operator=(const Scaler&) = delete;

  // Fills `to`, which has its size, its form and room for the pixels. Throws std::runtime_error.
  void Scale(const AVFrame& from, AVFrame& to);

 private:
  SwsContext* context_ = nullptr;
};

// Blue, green and red bytes of a picture in this size. Throws std::runtime_error.
void CopyColors(const AVFrame& picture, int width, int height, std::uint8_t* pixels);

}  // namespace ostravellin
