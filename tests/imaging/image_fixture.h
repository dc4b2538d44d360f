#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// In no namespace of ours: DCMTK's names of attributes don't work there.

// A small gray image of 64 by 32 pixels whose values rise from the lowest to the highest.
struct ImageFixture {
  std::string sop_class = "1.2.840.10008.5.1.4.1.1.1";
  std::string photometric = "MONOCHROME2";
  int bits_allocated = 16;
  int bits_stored = 12;
  int high_bit = -1;  // none: that of the bits stored
  bool is_signed = false;
  bool extends_signs = true;  // into the bits that hold no image
  double slope = 1;
  double intercept = 0;
  std::vector<std::pair<double, double>> windows;  // center and width; one a frame where several
  std::string voi_function;
  std::vector<std::uint16_t> modality_lut;  // from the lowest value on
  std::vector<std::uint16_t> voi_lut;
  int voi_lut_first = 0;
  int lut_bits = 16;  // with 8, two entries share a word
  bool has_signed_descriptors = false;
  std::vector<std::uint16_t> palette;  // red and blue rise, green falls
  int embedded_overlay = -1;           // this bit of every third sample draws over the image
  // A drawing of 3 by 1 bits for each of these, the first one over the second frame.
  std::vector<int> overlay_planes;

  // More than one window makes an enhanced image: a frame for each, with its window and rescaling
  // in functional groups.
  void Save(const std::string& path) const;
};
