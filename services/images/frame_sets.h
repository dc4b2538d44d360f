#pragma once

#include <vector>

#include "contract/wadolibrary.h"

namespace station {

// What a reader sees as one stack: a series as it was stored, or a part of it.
struct FrameSet {
  // A plane of TZRImagePlaneType; ptNone until an image tells it.
  static constexpr int kMixedPlanes = 4;

  TImageSeriesInfoItem Series;
  int Plane = -1;

  void MergePlane(int plane);
};

struct TZRSeriesSplitOptions {
  bool SplitUltrasoundImages = false;
  bool DisplayMGViewsInAnatomicalPosition = false;  // left breasts first
  int MinOutOfPhaseSlices = 5;
};

// Divides the series of a study into frame sets: one for each echo, region, contrast phase, clip …
// An image that a rule says nothing about stays with others of its kind, behind the rest. Hangs
// mammograms in pairs, and gives every set its FrameSetID. False when nothing was divided.
bool SplitSeries(std::vector<FrameSet>& sets, const TZRSeriesSplitOptions& options);

// Puts the images of a set, or the frames of its multi-frame image, in order along the normal of
// their plane, and writes into each where it lies. Sets of several planes stay as they are.
void SortSlices(FrameSet& set);

}  // namespace station
