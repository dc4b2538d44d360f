#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

// In no namespace of ours: DCMTK's names of attributes don't work there.

// What DCMTK makes of a frame: rows of 1 or 3 bytes a pixel (red, green, blue).
struct PeerPicture {
  int columns = 0;
  int rows = 0;
  int channels = 1;
  std::vector<std::uint8_t> pixels;
};

// The frame, from 0, in this window (center, width), or else in the first one that the image
// offers, in its VOI table, or in the range of its values. Nothing where DCMTK can't show the image
// itself.
std::optional<PeerPicture> DrawWithPeer(const std::string& path, int frame,
                                        std::optional<std::pair<double, double>> window = {});
