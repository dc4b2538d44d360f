#include "imaging/auto_window.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include <boost/algorithm/string/predicate.hpp>

#include "imaging/modality_map.h"
#include "imaging/pixel_analyser.h"

namespace station {
namespace {

std::int64_t Round(double value) {
  return std::llrint(value);
}

// Cumulated counts of the bins from the lowest to the highest one that occurs, and the searches in
// them. Places outside count as the nearest end.
class Feature {
 public:
  Feature(std::vector<std::int64_t> sums, int min, int max)
      : sums_(std::move(sums)), min(min), max(max) {}

  std::int64_t operator[](int bin) const { return bin < min ? 0 : sums_[std::min(bin, max)]; }
  std::int64_t Density(int bin, int half_width) const {
    return (*this)[bin + half_width] - (*this)[bin - half_width];
  }

  // First bin from `start` with more than `sum` up to it; `bound` + 1 where there is none.
  int Above(int start, std::int64_t sum, int bound) const {
    int bin = start;
    while (bin <= bound && (*this)[bin] <= sum) ++bin;
    return bin;
  }
  // First bin from `start` downwards with less; `bound` - 1 where there is none.
  int Below(int start, std::int64_t sum, int bound) const {
    int bin = start;
    while (bin >= bound && (*this)[bin] >= sum) --bin;
    return bin;
  }

 private:
  std::vector<std::int64_t> sums_;

 public:
  const int min;
  const int max;
};

struct Peak {
  int place = 0;
  double height = 0;
};

struct Bounds {
  int low = 0;
  int high = 0;
};

// Searches the part of a smoothed histogram that holds the anatomy: cuts off its tails, finds the
// peaks on both sides of the mean, and moves the bounds to where those begin and end. The numbers
// were found on clinical images; they mean nothing by themselves.
class WindowSearch {
 public:
  WindowSearch(const Feature& feature, const std::vector<std::int64_t>& distribution,
               std::string_view modality, bool process_mg_specific)
      : F(feature),
        distribution_(distribution),
        is_ct_(modality == "CT"),
        is_mr_(modality == "MR"),
        is_mg_specific_(modality == "MG" && process_mg_specific),
        mn(feature.min),
        mx(feature.max) {}

  // Nothing when the histogram supports no window.
  std::optional<Bounds> Find(int mean_bin) {
    CutTails(mean_bin);
    if (high <= low) return std::nullopt;
    H = static_cast<int>(Round((high - low) * 0.2 / 2));
    if (H <= 1) return std::nullopt;

    double weighted = 0;
    for (int i = low + 1; i <= high; ++i) weighted += double(i) * distribution_[i];
    const int mean = static_cast<int>(Round(weighted / std::max<double>(F[high] - F[low], 1)));
    if (mean - low <= 2) {
      const int start = low + H;
      low = F.Above(start, F[start] + Round((F[high] - F[start]) * kLimit), high);
      return Bounds{low, high};
    }

    FindPeaks(mean);
    const bool has_upper_end = Refine() == Next::SearchAgain && SearchAgain();
    if (high <= low) return std::nullopt;
    if (!has_upper_end) ExtendUpperTail();
    return Bounds{low, high};
  }

  static constexpr double kLimit = 0.04;

 private:
  enum class Next { SearchAgain, UpperTail };

  int Inner(int bin) const { return std::max(mn + H, std::min(bin, mx - H)); }
  double MeanDensity() const { return double(F[high] - F[low]) / (high - low); }
  double RelativeDensity(int bin) const { return F.Density(bin, H) / (2.0 * H) / MeanDensity(); }

  // The strictly highest density from one bin to another, in this direction.
  Peak Highest(int from, int to, int half_width, Peak best = {}) const {
    const int step = from <= to ? 1 : -1;
    for (int x = from; x != to + step; x += step) {
      if (const double d = F.Density(x, half_width); d > best.height) best = {x, d};
    }
    return best;
  }

  void CutTails(int mean_bin) {
    const std::int64_t limit = Round((F[mx - 1] - F[mn]) * kLimit);
    low = F.Above(mn, F[mn] + limit, mx);
    const int twice = F.Above(low, F[mn] + 2 * limit, mx);
    const double r = twice == mn ? 1 : double(low - mn) / (twice - mn);
    if (r < 0.75) low = static_cast<int>(Round(twice - (twice - low) * r * r * r));
    high = F.Below(mx - 1, F[mx - 1] - limit, mean_bin);
  }

  void FindPeaks(int mean) {
    const int t = Inner(low), u = Inner(high);
    if (mean < t) {
      const int N = std::max(2, (mean - mn) / 5);
      lower = Highest(t, std::min(t, mn + N), N);
      upper = Highest(t, std::max(t, u), H);
      if (upper.place == t) upper = lower;
      if (lower.place == t) lower = upper;
      lower.height = Round(lower.height * H / N);
      upper.height = Round(upper.height * H / N);
    } else if (mean > u) {
      const int N = std::max(2, (mx - mean) / 5);
      lower = upper = {mean, double(Round(F.Density(mean, N) * double(H) / N))};
    } else {
      lower = Highest(mean, t, H);
      upper = Highest(mean, u, H);
      if (lower.place == t) {
        const int N = std::max(2, (t - mn) / 5);
        lower.height = Round(lower.height * N / H);
        if (is_mg_specific_) {
          if (t >= std::max(low, N)) lower = Highest(t, std::max(low, N), N, lower);
          lower.height = Round(lower.height * H / N);
          if (low < lower.place && lower.place != upper.place) refine = false;
        } else {
          lower = Highest(t, std::min(t, mn + N), N, lower);
          lower.height = Round(lower.height * H / N);
        }
      }
      if (lower.place == mean) lower = upper;
      if (upper.place == mean) upper = lower;
    }
  }

  Next Refine() {
    const int t = Inner(low), u = Inner(high);
    bool density_only = false;
    if (refine && is_ct_) {
      tail_factor = 0.9;
      center =
          lower.place == upper.place ? (low + lower.place) / 2 : (lower.place + upper.place) / 2;
      start = std::max(center, mn + H);
      return Next::SearchAgain;
    }
    if (refine && ((lower.place <= t && lower.height > 0) || is_mr_)) {
      const double ratio = lower.place == upper.place ? 0 : upper.height / lower.height;
      if (ratio < 0.3) {
        if (lower.place == upper.place) upper.place = static_cast<int>(Round(0.2 * t + 0.8 * u));
        density_only = true;
      }
    }

    center = static_cast<int>(Round((lower.place + upper.place) / 2.0));
    const double separation = double(upper.place - lower.place) / (high - low);
    const int c = std::max(center, mn + H);
    center_density = RelativeDensity(c);
    upper_density = RelativeDensity(upper.place);
    if (density_only) return Next::UpperTail;
    if (center_density < 0.33 || separation / center_density > 3 ||
        (upper_density > 2 && center_density < 0.75)) {
      start = c;
      return Next::SearchAgain;
    }
    if (center_density > 2.5 && separation < 0.1 && 0.8 / (1 / center_density - 0.2) > 5 &&
        mn + H < center) {
      const double threshold =
          Round((lower.height + upper.height) / 2 * Share(0.2 * center_density, 0.4));
      for (int x = center; x > std::max(low, mn + H); --x) {
        if (F.Density(x, H) >= threshold) continue;
        low = x;
        break;
      }
    }
    return Next::UpperTail;
  }

  static double Share(double w, double most) { return 0.2 * (1 - w) + most * w; }

  // The peaks don't belong together: takes the upper one alone. True when it ends where a CT has
  // hardly any brighter pixels.
  bool SearchAgain() {
    const std::int64_t limit = Round((F[high] - F[start]) * kLimit);
    low = F.Above(start, F[start] + limit, high);
    const int twice = F.Above(low, F[start] + 2 * limit, mx);
    const double threshold = Round(upper.height * Share(0.2 * upper_density, 0.4));
    const double r = twice == start ? 1 : double(low - start) / (twice - start);
    if (r < 0.85 && mn + H < upper.place) {
      for (int x = upper.place; x > low; --x) {
        if (F.Density(x, H) >= threshold) continue;
        low = x;
        break;
      }
    }
    if (is_ct_) {
      for (int x = upper.place; x < std::min(high, mx - H); ++x) {
        if (F.Density(x, H) >= threshold + std::floor(threshold / 10)) continue;
        high = x;
        return true;
      }
    }
    if (high <= low) return false;
    center = upper.place;
    lower.height = upper.height;
    center_density = RelativeDensity(std::min(upper.place, mx - H));
    return false;
  }

  // A long tail of bright pixels (contrast, bone) still belongs to the image.
  void ExtendUpperTail() {
    const std::int64_t limit = Round((F[mx - 1] - F[low]) * kLimit);
    high = F.Below(mx - 1, F[mx - 1] - limit, low);
    const int third = F.Below(high, F[mx - 1] - 3 * limit, low);
    const int fifth = F.Below(third, F[mx - 1] - 5 * limit, low);
    if (high <= low || high >= mx) return;
    const double tail = double(mx - fifth) / (high - low);
    if (!(tail > 1 || (tail > 0.5 && center_density > 2))) return;

    const double a = high - third;
    const int b = (mx - high) / 2;
    const double g = b == 0 ? 0 : a / b * (1 - 2 * kLimit);
    if (g > 1 && center_density > 2 && center + H < high) {
      const int middle = (high + center) / 2;
      const Peak peak = Highest(middle, std::max(middle, Inner(high)), H);
      const double v =
          F.Density(peak.place, H) / (2.0 * H) / (double(F[high] - F[middle]) / (high - middle));
      if (1.1 < v && v < 5 && double(peak.place - middle) / (high - middle) > 0.75 &&
          high != peak.place) {
        const double z = std::sqrt(0.2 * center_density);
        const double threshold = Round((lower.height + peak.height) / 2 * Share(z, 0.3));
        int x = center;
        while (x < high - H && F.Density(x, H) >= threshold) ++x;
        high = x < high - H ? x : std::min(x + H, high);
      }
      return;
    }
    high = static_cast<int>(
        std::min<double>(std::nearbyint((1.4 * g * g + 0.6) * a * tail_factor) + high, mx));
  }

  const Feature& F;
  const std::vector<std::int64_t>& distribution_;
  const bool is_ct_, is_mr_, is_mg_specific_;
  const int mn, mx;

  int low = 0, high = 0;
  int H = 0;  // half of the width over which densities are taken
  Peak lower, upper;
  bool refine = true;
  int center = 0, start = 0;
  double center_density = 0, upper_density = 0;
  double tail_factor = 1;
};

// Projection images: the tails cut off, with more room on the side of the mean, even beyond the
// values that occur.
std::optional<Bounds> FindProjectionBounds(const Feature& F, int mean) {
  constexpr double kLimit = 0.02;
  const int mn = F.min, mx = F.max;
  const std::int64_t limit = Round((F[mx - 1] - F[mn]) * kLimit);
  int low = F.Above(mn, F[mn] + limit, mx);
  const int twice = F.Above(low, F[mn] + 2 * limit, mx);
  const double r = twice == mn ? 1 : double(low - mn) / (twice - mn);
  if (r < 0.75) low = static_cast<int>(Round(twice - (twice - low) * r * r * r));
  int high = F.Below(mx - 1, F[mx - 1] - limit, mean);
  if (high <= low) return std::nullopt;
  const int middle = (low + high) / 2;
  if (middle < mean) {
    const double g = std::min(double(mean - middle) / (high - low), 0.1);
    high += static_cast<int>(Round(2.5 * g * (high - low)));
  } else {
    high = mx;
  }
  return Bounds{low, high};
}

// Nothing in a CT is thinner than air but padding that it doesn't declare, or that lossy
// compression has changed.
void SkipPaddingBelowAir(Histogram& histogram, const ModalityMap& modality_map,
                         std::int32_t lowest) {
  constexpr double kAir = -1024;  // where most scanners end
  int& bin = histogram.MinBin;
  while (bin < histogram.MaxBin &&
         (histogram.Counts[bin] == 0 || modality_map(bin + lowest) < kAir)) {
    ++bin;
  }
}

// Whether direct exposure, stored as the highest values, fills much of an X-ray. The search expects
// a background at the lower end: it would take this one for the anatomy and show all else black.
// Only letters and markers are brighter; those are cut off.
bool FindExposedBackground(Histogram& histogram, std::string_view modality) {
  constexpr std::string_view kXRay[] = {"MG", "XA", "RF", "RG", "PX", "IO"};
  if (std::ranges::find(kXRay, modality) == std::end(kXRay) || histogram.IsEmpty()) return false;
  const int mn = histogram.MinBin, mx = histogram.MaxBin;
  const Feature F(Cumulate(histogram.Counts, mn, mx), mn, mx);
  const std::int64_t hundredth = F[mx] / 100;
  const int low = F.Above(mn, hundredth, mx);
  const int high = F.Above(low, F[mx] - hundredth - 1, mx);
  const int fifth = (high - low) / 5;
  const std::int64_t highest = F[mx] - F[high - fifth];
  // The breast and teeth may be as bright and fill most of the image, but a dark background is more
  // than twice as even: exposure fades towards the edges. Fluoroscopy has dark corners, which are
  // more even than any exposure.
  const auto most_even = [&, half_width = std::max((high - low) / 100, 1)](int from, int to) {
    std::int64_t most = 0;
    for (int bin = from; bin <= to; ++bin) most = std::max(most, F.Density(bin, half_width));
    return most;
  };
  const bool is_fluoroscopy = modality == "XA" || modality == "RF" || modality == "RG";
  const bool is_exposed = is_fluoroscopy
                              ? highest > F[low + fifth]
                              : 2 * most_even(high - fifth, high) > most_even(mn, low + fifth);
  if (!is_exposed || highest <= F[mx] / 5) return false;
  histogram.MaxBin = high;
  return true;
}

}  // namespace

std::optional<WindowLevel> FindAutoWindow(const ImageFrame& frame, std::string_view modality,
                                          bool inverse, bool process_mg_specific) {
  if (frame.HighBit == 0) return WindowLevel{1, 0};
  if (boost::iequals(modality, "NM") || boost::iequals(modality, "PT") ||
      boost::iequals(modality, "PET")) {
    const ValueRange range = GetMinMaxPValue(frame);
    if (range.Max <= range.Min) return std::nullopt;  // before the tracer comes
    return WindowLevel{range.Max - range.Min, (range.Min + range.Max) / 2};
  }

  Histogram histogram(frame);
  const ModalityMap modality_map(frame);
  if (modality == "CT") SkipPaddingBelowAir(histogram, modality_map, frame.MinStored());
  const bool is_exposed = FindExposedBackground(histogram, modality);
  const int mn = histogram.MinBin, mx = histogram.MaxBin;
  if (mx <= mn) return std::nullopt;

  const bool is_projection = boost::iequals(modality, "CR") || boost::iequals(modality, "DX");
  const bool from_top = is_projection ? inverse : is_exposed;  // dark first, as CR and DX are shown
  if (from_top) std::reverse(histogram.Counts.begin() + mn, histogram.Counts.begin() + mx + 1);

  const auto value = [&](int bin) {
    return modality_map((from_top ? mx + mn - bin : bin) + frame.MinStored());
  };
  const auto window = [&](int low, int high, double extra = 0) {
    return WindowLevel{std::abs(value(high) - value(low)) + extra, (value(low) + value(high)) / 2};
  };

  std::optional<Bounds> bounds;
  if (is_projection) {
    const Feature feature(Cumulate(histogram.Counts, mn, mx), mn, mx);
    double weighted = 0;
    for (int bin = mn; bin <= mx; ++bin) weighted += double(bin) * histogram.Counts[bin];
    bounds = FindProjectionBounds(feature, static_cast<int>(Round(weighted / feature[mx])));
  } else {
    const std::vector<std::int64_t> smooth = SmoothDistribution(histogram);
    const Feature feature(Cumulate(smooth, mn, mx), mn, mx);
    const bool is_binary = feature[mx] == feature[mn + 1];
    if (!is_binary) bounds = WindowSearch(feature, smooth, modality, process_mg_specific).Find(mn);
  }
  // No reliable window: everything that occurs.
  return bounds ? window(bounds->low, bounds->high) : window(mn, mx, modality_map.Step());
}

}  // namespace station
