#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <span>
#include <string>

#include "dicom/image/plane.h"
#include "foundation/log.h"
#include "services/images/frame_sets.h"

namespace station {
namespace {

using Vector = std::array<double, 3>;

double Dot(const Vector& a, const Vector& b) {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

// An image, or a frame of one, as far as its place goes.
struct Slice {
  const TPixelSpacingInfoItem& place;
  double& normal_position;  // signed distance from the patient's origin, along the normal
  double& location;         // from the middle of the stack
  double& spacing;          // to the slice before it
  int number_in_stack = 0;  // 0: none is stated

  Vector normal{};
  double key = 0;
};

void ComputePlace(Slice& slice) {
  const TPixelSpacingInfoItem& p = slice.place;
  const Vector row{p.ImageOrientation00, p.ImageOrientation01, p.ImageOrientation02};
  const Vector column{p.ImageOrientation10, p.ImageOrientation11, p.ImageOrientation12};
  const Vector position{p.ImagePosition0, p.ImagePosition1, p.ImagePosition2};
  constexpr double kTolerance = 0.1;
  const bool is_valid =
      std::abs(Dot(row, row) - 1) < kTolerance && std::abs(Dot(column, column) - 1) < kTolerance;
  slice.normal_position = 0;
  if (is_valid) {
    slice.normal = {row[1] * column[2] - row[2] * column[1],
                    row[2] * column[0] - row[0] * column[2],
                    row[0] * column[1] - row[1] * column[0]};
    const double length = std::sqrt(Dot(slice.normal, slice.normal));
    if (length > 0) slice.normal_position = Dot(position, slice.normal) / length;
  }
  if (slice.number_in_stack > 0) {
    slice.key = slice.number_in_stack;
  } else if (is_valid) {
    slice.key = slice.normal_position;
  } else {
    slice.key = (position[0] + position[1] + position[2]) * Dot(position, position);
  }
}

// Of a film, whose place devices may compute anew for each image, the last digits differ.
void JoinPlaces(std::span<Slice> slices) {
  constexpr double kSamePlace = 0.01;
  std::vector<double*> keys;
  for (Slice& slice : slices) keys.push_back(&slice.key);
  std::ranges::sort(keys, {}, [](const double* key) { return *key; });
  for (std::size_t i = 1; i < keys.size(); ++i) {
    if (*keys[i] - *keys[i - 1] < kSamePlace) *keys[i] = *keys[i - 1];
  }
}

bool AreParallel(const Vector& a, const Vector& b) {
  const double cosine_of_1_degree = 0.9998477;
  return Dot(a, b) > cosine_of_1_degree * std::sqrt(Dot(a, a) * Dot(b, b));
}

// Whether the slices were taken in one go from one end to the other. Parallel images of their own
// may come in any order, the frames of an image may not.
bool IsOneSweep(std::span<const Slice> slices, bool ascending, bool are_frames) {
  for (std::size_t i = 1; i < slices.size(); ++i) {
    const Slice &before = slices[i - 1], &slice = slices[i];
    const bool is_checked =
        are_frames || (before.normal != Vector{} && !AreParallel(before.normal, slice.normal));
    const double step = slice.normal_position - before.normal_position;
    if (is_checked && (ascending ? step < 0 : step > 0)) return false;
  }
  return true;
}

// Whether the device has numbered the slices along their stack, which it may have taken in any
// order. Not where it has come back to a place: that is a film.
bool IsNumberedAlong(std::span<const Slice> slices) {
  std::vector<std::size_t> order(slices.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](std::size_t i) { return slices[i].key; });
  const auto position = [&](std::size_t i) -> double { return slices[order[i]].normal_position; };
  const bool ascending = position(order.size() - 1) >= position(0);
  for (std::size_t i = 0; i < order.size(); ++i) {
    const Slice& slice = slices[order[i]];
    if (slice.number_in_stack == 0) return false;
    if (i == 0) continue;
    if (slice.key == slices[order[i - 1]].key && order[i] != order[i - 1] + 1) return false;
    if (ascending ? position(i) < position(i - 1) : position(i) > position(i - 1)) return false;
  }
  return true;
}

// Devices number a stack from either end.
bool IsNumberedDown(std::span<const Slice> slices) {
  const auto [lowest, highest] = std::ranges::minmax_element(
      slices, {}, [](const Slice& slice) -> double { return slice.normal_position; });
  return lowest->normal_position < highest->normal_position && lowest->key > highest->key;
}

// Indices of the slices in the order that readers expect: sagittal stacks up along the normal, the
// others down.
std::vector<std::size_t> DisplayOrder(std::span<const Slice> slices, bool are_frames,
                                      bool is_sagittal) {
  std::vector<std::size_t> order(slices.size());
  std::iota(order.begin(), order.end(), 0);
  const bool ascending = slices.back().normal_position >= slices.front().normal_position;
  if (IsOneSweep(slices, ascending, are_frames) || IsNumberedAlong(slices)) {
    const bool by_rising_key = is_sagittal != IsNumberedDown(slices);
    // Slices of one place are a film, which must not run backwards.
    std::ranges::stable_sort(order, [&](std::size_t a, std::size_t b) {
      return by_rising_key ? slices[a].key < slices[b].key : slices[a].key > slices[b].key;
    });
  } else if (ascending != is_sagittal) {
    std::ranges::reverse(order);
  }
  return order;
}

// An image may show the same places several times, such as before and after a contrast agent.
// Returns how many frames each phase has; all, where there is only one.
std::size_t CountFramesOfPhase(std::span<const Slice> frames) {
  const auto is_same_place = [&](std::size_t a, std::size_t b) {
    return std::abs(frames[a].normal_position - frames[b].normal_position) < 0.01;
  };
  std::size_t count = 1;
  while (count < frames.size() && (!is_same_place(count, 0) || is_same_place(count - 1, 0))) {
    ++count;
  }
  bool repeats = frames.size() % count == 0;
  for (std::size_t i = count; repeats && i < frames.size(); ++i) {
    repeats = is_same_place(i, i - count);
  }
  return repeats ? count : frames.size();
}

// The display order of an image's frames. Its phases follow each other in time.
std::vector<std::size_t> DisplayOrderOfFrames(std::span<const Slice> frames, bool is_sagittal) {
  const std::size_t count = CountFramesOfPhase(frames);
  std::vector<std::size_t> order;
  for (std::size_t first = 0; first < frames.size(); first += count) {
    for (const std::size_t i :
         DisplayOrder(frames.subspan(first, count), /*are_frames=*/true, is_sagittal)) {
      order.push_back(first + i);
    }
  }
  return order;
}

void Arrange(RecordList& list, const std::vector<std::size_t>& order) {
  Values<RecordPointer> arranged;
  for (const std::size_t i : order) arranged.push_back(std::move(list.Elements()[i]));
  list.Elements() = std::move(arranged);
}

}  // namespace

void SortSlices(FrameSet& set) {
  auto& images = set.Series.ImageInfoArray;
  if (images.empty()) return;
  if (set.Plane != ptSagittal && set.Plane != ptCoronal && set.Plane != ptAxial) {
    LogMsg("TImageQueryService.Sort Plane Type Unknown or Mixed or Oblique. Sorting is Rejected.");
    return;
  }
  const bool are_frames = !images[0].FramesList.empty();
  const bool has_reference = are_frames
                                 ? !images[0].FrameOfReferenceUID.empty()
                                 : std::ranges::none_of(images, [](const TImageInfoItem& image) {
                                     return image.FrameOfReferenceUID.empty();
                                   });
  if (!has_reference) {
    LogMsg("TImageQueryService.Sort FrameReferenceUID is Invalid. Sorting is Rejected ");
    return;
  }

  std::vector<Slice> slices;
  if (are_frames) {
    for (TFrameInfoItem& frame : images[0].FramesList) {
      slices.push_back({*frame.PixelSpacing, frame.ImageNormalPosition,
                        frame.CalculatedSliceLocation, frame.CalculatedSliceSpacing,
                        frame.StackID.empty() ? 0 : frame.InStackPositionNumber});
    }
  } else {
    for (TImageInfoItem& image : images) {
      slices.push_back({*image.PixelSpacing, image.ImageNormalPosition,
                        image.CalculatedSliceLocation, image.CalculatedSliceSpacing});
    }
  }
  for (Slice& slice : slices) ComputePlace(slice);
  JoinPlaces(slices);

  const auto [first, last] = std::ranges::minmax_element(
      slices, {}, [](const Slice& slice) -> double { return slice.normal_position; });
  const double middle = (first->normal_position + last->normal_position) / 2;
  for (std::size_t i = 0; i < slices.size(); ++i) {
    slices[i].location = slices[i].normal_position - middle;
    slices[i].spacing = i == 0 ? 0 : std::abs(slices[i].location - slices[i - 1].location);
  }
  if (slices.size() < 2) return;
  const bool is_sagittal = set.Plane == ptSagittal;
  const auto order = are_frames ? DisplayOrderOfFrames(slices, is_sagittal)
                                : DisplayOrder(slices, /*are_frames=*/false, is_sagittal);
  Arrange(are_frames ? static_cast<RecordList&>(images[0].FramesList) : images, order);
}

}  // namespace station
