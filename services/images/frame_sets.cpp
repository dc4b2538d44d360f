#include "services/images/frame_sets.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>

#include <fmt/format.h>

#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/sop_classes.h"
#include "dicom/app_event_dispatcher.h"
#include "dicom/image/mammography_view.h"
#include "dicom/image/plane.h"

namespace station {
namespace {

using Options = TZRSeriesSplitOptions;

// For each image of a series the name of the part that it goes to; empty for an image that the rule
// doesn't apply to, and no names at all for such a series.
using Keys = std::vector<std::string>;

bool IsCine(const TImageInfoItem& image) {
  return image.NumberOfFrames > 1 ||
         IsVideoTransferSyntax(GetTransferSyntaxFromUID(image.TransferSyntaxUID));
}

Keys SingleImage(const TImageSeriesInfoItem& series, const Options& options) {
  const bool applies = std::ranges::any_of(series.ImageInfoArray, [&](const TImageInfoItem& image) {
    return series.Modality == "RG" || IsProjectionRadiographySOPClass(image.SOPClassUID) ||
           (options.SplitUltrasoundImages &&
            (series.Modality == "US" || IsUltrasoundSOPClass(image.SOPClassUID)));
  });
  Keys keys(applies ? series.ImageInfoArray.size() : 0);
  for (std::size_t i = 0; i < keys.size(); ++i) keys[i] = std::to_string(i);
  return keys;
}

// Each clip by itself; stills that follow each other stay together.
Keys Cine(const TImageSeriesInfoItem& series, const Options&) {
  Keys keys;
  int part = 0;
  bool was_cine = false;
  for (const TImageInfoItem& image : series.ImageInfoArray) {
    const bool is_cine = IsCine(image);
    if (is_cine || was_cine) ++part;
    keys.push_back(std::to_string(part));
    was_cine = is_cine;
  }
  return keys;
}

// Breasts and their views never share a part.
template <class KeyOf>
Keys KeyEach(const TImageSeriesInfoItem& series, KeyOf key_of) {
  Keys keys;
  for (const TImageInfoItem& image : series.ImageInfoArray) {
    std::string& key = keys.emplace_back(key_of(image));
    if (!key.empty() && series.Modality == "MG") {
      key += '.' + image.ImageLaterality + MGViewCodeToLabel(image.ViewCode);
    }
  }
  return keys;
}

Keys MultiEcho(const TImageSeriesInfoItem& series, const Options&) {
  return KeyEach(series, [](const TImageInfoItem& image) {
    return image.EchoNumber > 0 ? std::to_string(image.EchoNumber) : std::string();
  });
}

Keys AnatomicRegion(const TImageSeriesInfoItem& series, const Options&) {
  return KeyEach(series, [](const TImageInfoItem& image) {
    const std::string& region = image.AnatomicRegionCode;
    return region.empty() ? region : region + '+' + image.AnatomicRegionModifierCode;
  });
}

Keys PrimaryAnatomicStructure(const TImageSeriesInfoItem& series, const Options&) {
  return KeyEach(series, [](const TImageInfoItem& image) {
    const std::string& structure = image.PrimaryAnatomicStructureCode;
    return structure.empty() ? structure
                             : structure + '+' + image.PrimaryAnatomicStructureModifierCode;
  });
}

Keys FrameOfReference(const TImageSeriesInfoItem& series, const Options&) {
  return KeyEach(series, [](const TImageInfoItem& image) { return image.FrameOfReferenceUID; });
}

// Whether the table goes on in the direction that it turned to behind image `i`.
bool StaysTurned(const std::vector<std::optional<double>>& heights, std::size_t i, int look_ahead) {
  double direction = 0;
  for (std::size_t j = i + 2; j <= i + look_ahead; ++j) {
    if (!heights[j] || !heights[j - 1]) return false;
    const double step = *heights[j] - *heights[j - 1];
    if (direction * step < 0) return false;
    if (direction == 0) direction = step;
  }
  return direction != 0;
}

// A table that goes back and forth takes one contrast phase each way.
Keys ContrastPhases(const TImageSeriesInfoItem& series, int plane, const Options& options) {
  if (plane != ptAxial) return {};
  const auto& images = series.ImageInfoArray;
  std::vector<std::optional<double>> heights;
  for (const TImageInfoItem& image : images) {
    const bool counts = (image.SOPClassUID == "1.2.840.10008.5.1.4.1.1.2" ||     // CT
                         image.SOPClassUID == "1.2.840.10008.5.1.4.1.1.4" ||     // MR
                         image.SOPClassUID == "1.2.840.10008.5.1.4.1.1.128") &&  // PET
                        !image.FrameOfReferenceUID.empty();
    heights.push_back(counts ? std::optional(image.PixelSpacing->ImagePosition2) : std::nullopt);
  }
  Keys keys(images.size());
  int phase = 1;
  std::optional<double> direction;
  for (std::size_t i = 0; i < heights.size(); ++i) {
    if (!heights[i]) continue;
    keys[i] = std::to_string(phase);
    if (i + 1 == heights.size() || !heights[i + 1]) continue;
    const double step = *heights[i + 1] - *heights[i];
    if (!direction) direction = step;
    if (i + options.MinOutOfPhaseSlices < heights.size() && *direction * step < 0 &&
        StaysTurned(heights, i, options.MinOutOfPhaseSlices)) {
      ++phase;
      direction.reset();
    }
  }
  return keys;
}

// Parts in the order of their first images, and behind them the images without a key. No parts when
// the keys don't tell at least two of them apart; then the set stays as it is.
std::vector<FrameSet> Divide(FrameSet& set, const Keys& keys) {
  std::map<std::string, std::size_t> parts_by_key;
  for (const std::string& key : keys) {
    if (!key.empty()) parts_by_key.try_emplace(key, parts_by_key.size());
  }
  if (parts_by_key.size() < 2) return {};
  const bool has_rest = std::ranges::find(keys, "") != keys.end();
  const auto images = std::exchange(set.Series.ImageInfoArray, {});
  std::vector<FrameSet> parts(parts_by_key.size() + has_rest, set);
  for (std::size_t i = 0; i < keys.size(); ++i) {
    const auto found = parts_by_key.find(keys[i]);
    FrameSet& part = found == parts_by_key.end() ? parts.back() : parts[found->second];
    part.Series.ImageInfoArray.Elements().push_back(images.Elements()[i]);
  }
  return parts;
}

// The stacks and echoes of multi-frame images, each with its frames alone.
std::vector<FrameSet> DivideFrames(FrameSet& set) {
  auto& images = set.Series.ImageInfoArray;
  const auto key_of = [](const TImageInfoItem& image, const TFrameInfoItem& frame) {
    return fmt::format("{} {} {}", image.ImageSOPInstanceUID, frame.EffectiveEchoTime,
                       frame.StackID);
  };
  std::map<std::string, std::size_t> parts_by_key;
  for (const TImageInfoItem& image : images) {
    if (image.NumberOfFrames <= 1) continue;
    for (const TFrameInfoItem& frame : image.FramesList) {
      parts_by_key.try_emplace(key_of(image, frame), parts_by_key.size());
    }
  }
  if (parts_by_key.size() < 2) return {};

  auto taken = std::exchange(images, {});
  std::vector<FrameSet> parts(parts_by_key.size(), set);
  FrameSet rest = set;
  for (TImageInfoItem& image : taken) {
    const TFrameInfoArray frames = std::exchange(image.FramesList, {});
    if (image.NumberOfFrames <= 1 || frames.empty()) {
      rest.Series.ImageInfoArray.Add(image).FramesList = frames;
      continue;
    }
    for (const TFrameInfoItem& frame : frames) {
      FrameSet& part = parts[parts_by_key.at(key_of(image, frame))];
      if (part.Series.ImageInfoArray.empty()) {
        part.Plane = part.Series.ImageInfoArray.Add(image).PixelSpacing->Plane =
            frame.PixelSpacing->Plane;
      }
      TImageInfoItem& shown = part.Series.ImageInfoArray[0];
      shown.FramesList.Add(frame);
      shown.NumberOfFrames = static_cast<int>(shown.FramesList.size());
    }
  }
  if (!rest.Series.ImageInfoArray.empty()) parts.push_back(std::move(rest));
  return parts;
}

// The image by which a series hangs; null for others than mammograms.
const TImageInfoItem* FirstMammogram(const FrameSet& set) {
  const auto& images = set.Series.ImageInfoArray;
  const bool hangs =
      set.Series.Modality == "MG" && !images.empty() && !images[0].ImageLaterality.empty();
  return hangs ? &images[0] : nullptr;
}

// Puts the same view of both breasts side by side.
void PairMammograms(std::vector<FrameSet>& sets, bool left_first) {
  const std::string first = left_first ? "L" : "R", second = left_first ? "R" : "L";
  std::vector<std::size_t> order;
  std::vector<bool> taken(sets.size());
  const auto take = [&](std::size_t i) {
    order.push_back(i);
    taken[i] = true;
  };
  const auto find_partner = [&](const FrameSet& set, const TImageInfoItem& image,
                                const std::string& laterality) -> std::optional<std::size_t> {
    for (int alike = 2; alike >= 0; --alike) {  // values of the image type that must be the same
      for (std::size_t i = 0; i < sets.size(); ++i) {
        const TImageInfoItem* other = taken[i] ? nullptr : FirstMammogram(sets[i]);
        if (other && other->ImageLaterality == laterality && other->ViewCode == image.ViewCode &&
            other->ViewModifierCode == image.ViewModifierCode &&
            (alike < 1 || sets[i].Series.ImageType3 == set.Series.ImageType3) &&
            (alike < 2 || sets[i].Series.ImageType4 == set.Series.ImageType4)) {
          return i;
        }
      }
    }
    return std::nullopt;
  };
  for (std::size_t i = 0; i < sets.size(); ++i) {
    const TImageInfoItem* image = taken[i] ? nullptr : FirstMammogram(sets[i]);
    if (!image) continue;
    const bool is_first = image->ImageLaterality == first;
    if (is_first) take(i);
    if (const auto partner = find_partner(sets[i], *image, is_first ? second : first)) {
      take(*partner);
    }
    if (image->ImageLaterality == second) take(i);
  }
  for (std::size_t i = 0; i < sets.size(); ++i) {
    if (!taken[i]) order.push_back(i);
  }
  std::vector<FrameSet> ordered;
  for (const std::size_t i : order) ordered.push_back(std::move(sets[i]));
  sets = std::move(ordered);
}

// "57.1", "57.2" for the parts of series 57, "LCC.1" for a mammogram.
void NameFrameSets(std::vector<FrameSet>& sets) {
  std::map<std::string, int> counts;
  for (FrameSet& set : sets) {
    std::string name = std::to_string(set.Series.InternalSeriesID);
    int number = ++counts[name];
    if (const TImageInfoItem* image = FirstMammogram(set)) {
      const auto view = FormatMGViewLabelWithModifier(image->ViewCode, image->ViewModifierCode);
      if (!view.empty()) {
        name = image->ImageLaterality + view;
        number = ++counts[name];
      }
    }
    set.Series.FrameSetID = name + '.' + std::to_string(number);
  }
}

}  // namespace

void FrameSet::MergePlane(int plane) {
  if (Plane == ptNone) Plane = plane;
  if (Plane != plane) Plane = kMixedPlanes;
}

bool SplitSeries(std::vector<FrameSet>& sets, const TZRSeriesSplitOptions& options) {
  const auto by_keys = [&options](Keys (*keys)(const TImageSeriesInfoItem&, const Options&),
                                  const std::string& name = {}) {
    return [&options, keys, name](FrameSet& set) {
      std::vector<FrameSet> parts = Divide(set, keys(set.Series, options));
      for (FrameSet& part : parts) {
        if (name.empty()) break;
        TAppEventDispatcher::GetInstance().EventCreatedNewFrameSet.Fire(
            name, part.Series, part.Series.ImageInfoArray[0]);
      }
      return parts;
    };
  };
  bool was_split = false;
  const auto apply = [&](const auto& rule) {
    std::vector<FrameSet> divided;
    for (FrameSet& set : sets) {
      std::vector<FrameSet> parts;
      if (!set.Series.KeyImages) parts = rule(set);
      if (parts.empty()) {
        divided.push_back(std::move(set));
      } else {
        was_split = true;
        std::ranges::move(parts, std::back_inserter(divided));
      }
    }
    sets = std::move(divided);
  };
  apply(by_keys(SingleImage, "Single Image"));
  PairMammograms(sets, options.DisplayMGViewsInAnatomicalPosition);
  apply(by_keys(Cine));
  apply(DivideFrames);
  apply(by_keys(MultiEcho, "Multi Echo"));
  apply(by_keys(AnatomicRegion, "Anatomic Region"));
  apply(by_keys(PrimaryAnatomicStructure, "Primary Anatomic Structure"));
  apply(by_keys(FrameOfReference, "FrameOfReferenceUID"));
  apply([&](FrameSet& set) { return Divide(set, ContrastPhases(set.Series, set.Plane, options)); });
  NameFrameSets(sets);
  return was_split;
}

}  // namespace station
