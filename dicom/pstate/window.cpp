/*
 * Works out through which window or table the values of an image are seen, and changes that choice
 * in the presentation state. Reading goes from the state's current VOI through ReadVOI, which
 * gives windows and tables the same form, and then to the image for a function that is still
 * lacking. Changes run inside Edit, and those of the VOI first call SettleTableWindows, since
 * tables without a window of their own share one pair of attributes. The gamma table starts from
 * what reading gives, so it covers the window that is seen at that moment.
 */
#include "dicom/pstate/window.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "dicom/image/image.h"
#include "dicom/pstate/presentation_state.h"
#include "dicomlib/pstate/presentation_state.h"

namespace station {

// The descriptor holds the first value as 16 bits without a sign, so the sign has to come from
// elsewhere. No entries give an empty sequence, which ReadVOI turns into no window at all.
TLUTSequence ReadTable(const quennic::LookupTable& table, bool has_negative_values) {
  std::vector<std::uint16_t> entries = table.unpacked();
  if (entries.empty()) return {};
  const std::uint16_t first = table.descriptor[1];
  // In implicit VR only this tells that it begins below 0.
  const bool goes_too_far = first + entries.size() > 65536;
  // A table of 1000 entries that begins at 65000 would end beyond 65536, so it is read as
  // beginning at 65000 - 65536 = -536.
  const bool is_signed = has_negative_values || table.maps_from_signed || goes_too_far;
  return {is_signed ? static_cast<std::int16_t>(first) : first, table.descriptor[2],
          std::move(entries)};
}

// Both must hold: a width of 100 is fine at a slope of 0.5, but not at a slope of 1, where whole
// numbers name each step.
bool IsFineForTable(double width, double slope) {
  return width < 128 && std::abs(slope) <= 0.5;
}

// States from before tables had windows of their own have one for all.
static quennic::DVPSTableWindow TableWindow(quennic::TPresentationState& state,
                                            const quennic::DVPSSoftcopyVOI& voi,
                                            const TZRPSDisplayAttributes& attributes) {
  if (voi.table_window) return *voi.table_window;
  // One table with its own window shows that the shared attributes no longer speak for all. They
  // may then hold the window of another table, so this one gets the default instead.
  for (const quennic::DVPSSoftcopyVOI& other : state.vois) {
    if (other.table_window) return {};
  }
  return {attributes.VOILUTWindowCenter(), attributes.VOILUTWindowWidth()};
}

void SettleTableWindows(quennic::TPresentationState& state,
                        const TZRPSDisplayAttributes& attributes) {
  // Has to be asked before the loop, which itself gives windows to tables.
  const bool have_own =
      std::ranges::any_of(state.vois, [](const auto& voi) { return voi.table_window.has_value(); });
  quennic::DVPSTableWindow common;
  if (!have_own) common = {attributes.VOILUTWindowCenter(), attributes.VOILUTWindowWidth()};
  for (quennic::DVPSSoftcopyVOI& voi : state.vois) {
    // Tables that have a window keep it, so a second call changes nothing.
    if (voi.lookupTable() && !voi.table_window) voi.table_window = common;
  }
}

std::optional<TZRVOIWindow> ReadVOI(quennic::TPresentationState& state,
                                    const quennic::DVPSSoftcopyVOI& voi,
                                    const TZRPSDisplayAttributes& attributes,
                                    bool has_negative_values) {
  // An entry without a window is taken to have a table, which is used below without a check for
  // null.
  if (const quennic::DVPSVOIWindow* window = voi.window()) {
    // The function in the attributes goes before the one stored with the window. Both may be
    // empty, which VOIWindow settles by asking the image.
    const std::string function = attributes.VOILUTFunction();
    return TZRVOIWindow{
        window->center, window->width, function.empty() ? window->function : function, {}};
  }
  TZRVOIWindow read;
  read.Table = ReadTable(*voi.lookupTable(), has_negative_values);
  if (!read.Table.HasData()) return std::nullopt;
  // Unless a window is found below, the table is seen over its own range: 4096 entries from -1024
  // give a width of 4096 and a center of -1024 + 2048 = 1024.
  read.Width = read.Table.LUTEntries();
  read.Center = read.Table.LUTMinPixel + read.Width / 2;
  const quennic::DVPSTableWindow window = TableWindow(state, voi, attributes);
  // A width of 0 stands for no window. SetGammaVOILUT relies on this when it resets the shared
  // width.
  if (window.width > 0 && std::isfinite(window.width) && std::isfinite(window.center)) {
    read.Width = window.width;
    read.Center = window.center;
  }
  return read;
}

// Goes by what the header allows, not by the pixels: an unsigned image with an intercept of -1024
// counts as having negative values.
static bool HasNegativeValues(const TZRImageAttribute& image, int frame) {
  return image.PixelRepresentation() == 1 || image.Rescale(frame).Intercept < 0;
}

std::optional<TZRVOIWindow> TZRPSAttribute::VOIWindow() const {
  const TZRImageAttribute& image = Attached().ImageAttribute;
  const quennic::DVPSSoftcopyVOI* voi = State()->getCurrentSoftcopyVOI();
  if (!voi) return std::nullopt;
  auto window = ReadVOI(*State(), *voi, *this, HasNegativeValues(image, frame_));
  // A table gets here without a function too, but it takes the place of one anyway.
  if (window && window->Function.empty()) window->Function = image.VOILUTFunction(frame_);
  return window;
}

// An image whose values all lie between 0 and 1, say, needs windows that are narrower than 1.
static double NarrowestWindow(const TZRDicomImage* image, int frame) {
  // A slope of 0.01 allows windows down to 0.01, while a slope of 2, or no image, leaves the limit
  // at 1.
  return image ? std::min(std::abs(image->ImageAttribute.Rescale(frame).Slope), 1.0) : 1;
}

void TZRPSAttribute::SetVOIWindow(const NewVOIWindow& window) {
  constexpr char kRefusal[] = "Cannot set VOI window to presentation state";
  if (!std::isfinite(window.Center) || !std::isfinite(window.Width)) throw EPSException(kRefusal);
  // Widths of 0 and below are raised to the limit as well, rather than refused.
  const double width = std::max(window.Width, NarrowestWindow(image_.get(), frame_));

  const quennic::DVPSSoftcopyVOI* current = State()->getCurrentSoftcopyVOI();
  // Where a table is current, the window only stretches it. The table gives way to a plain window
  // only when the caller asks to ignore it.
  if (current && current->lookupTable() && !window.IgnoreVOILUT) {
    const bool has_negative_values = image_ && HasNegativeValues(image_->ImageAttribute, frame_);
    return Edit(PSChange::Display, kRefusal, [&](quennic::TPresentationState& state) {
      SettleTableWindows(state, *this);
      // The cast needs both enumerations to give the same numbers to the same choices.
      state.setTableWindow({window.Center, width, has_negative_values}, window.ImageUIDs,
                           static_cast<quennic::Applicability>(window.Applicability));
      const SilentChanges together(*File());  // for stations that know one for all tables
      VOILUTWindowCenter = window.Center;
      VOILUTWindowWidth = width;
      return true;
    });
  }

  Edit(PSChange::Display, kRefusal, [&](quennic::TPresentationState& state) {
    SettleTableWindows(state, *this);
    std::vector<quennic::ImageFrame> images;
    for (const std::string& uid : window.ImageUIDs) {
      const auto* image = state.references.findImageReference(uid);
      // A single image that the state doesn't reference makes the whole change fail, before any
      // window is set.
      if (!image) return false;
      // A reference that lists no frames counts as one frame.
      const auto frames =
          static_cast<std::uint32_t>(std::max<std::size_t>(image->frames.size(), 1));
      images.push_back({image->sop_class_uid, uid, 0, frames});
    }
    // Who only drags the window gives no explanation, and the one of the current entry stays.
    const std::string explanation =
        window.Explanation.empty() && current ? current->explanation() : window.Explanation;
    // Empty when the current entry is a table or there is none.
    std::string function =
        current && current->window() ? current->window()->function : std::string();
    if (width < 1 && function != "SIGMOID") function = "LINEAR_EXACT";  // others begin at 1
    return state
        .setVOIWindow({window.Center, width, explanation, function}, images, /*always_new=*/true,
                      static_cast<quennic::Applicability>(window.Applicability))
        .good();
  });
}

void TZRPSAttribute::SetGammaVOILUT(double gamma) {
  constexpr char kRefusal[] = "Cannot set gamma VOI LUT to presentation state";
  const std::optional<TZRVOIWindow> window = VOIWindow();
  // Written as a negation so that NaN is refused along with 0 and negative numbers.
  if (!window || !(gamma > 0) || !std::isfinite(gamma)) throw EPSException(kRefusal);
  constexpr double kMostEntries = 0xFFFF;
  const double width = std::rint(window->Width);
  const bool is_fine = IsFineForTable(width, NarrowestWindow(image_.get(), frame_));
  // Usually one entry for each whole value. Two are the least, as the curve divides by entries -
  // 1, and 65535 the most, as the count has to fit into 16 bits.
  const int entries = is_fine ? 4096 : static_cast<int>(std::clamp(width, 2.0, kMostEntries));
  const double begin = std::rint(window->Center - window->Width / 2);
  // A center of 40 and a width of 400 begin at -160, which the descriptor holds as 65376. The sign
  // flag below lets ReadTable turn that back into -160.
  const int first = static_cast<int>(std::clamp<double>(begin, -0x8000, 0xFFFF));
  quennic::LookupTable table;
  table.descriptor = {static_cast<std::uint16_t>(entries), static_cast<std::uint16_t>(first), 16};
  table.maps_from_signed = first < 0;
  const bool has_negative_values = HasNegativeValues(Attached().ImageAttribute, frame_);
  table.is_for_unsigned = first < 0 && !has_negative_values;
  table.explanation = "Gamma " + FormatDicomDS(gamma, 3);
  for (int i = 0; i < entries; ++i) {
    // The curve runs from 0 to 65535 whatever the gamma. With a gamma of 2, a quarter of the way
    // through the window already gives half the output, as the root of 0.25 is 0.5.
    table.data.push_back(
        static_cast<std::uint16_t>(std::lrint(0xFFFF * std::pow(i / (entries - 1.0), 1 / gamma))));
  }
  // A table can't name all values: those of a dose, or of PET, may be too large.
  const bool is_stretched =
      entries != width || ReadTable(table, has_negative_values).LUTMinPixel != begin;
  Edit(PSChange::Display, kRefusal, [&](quennic::TPresentationState& state) {
    SettleTableWindows(state, *this);
    if (state.setVOILUT(std::move(table), quennic::Applicability::CurrentImage).bad()) return false;
    const SilentChanges together(*File());
    // A window of width 10 at a slope of 0.01 gets 4096 entries, which have to be laid over those
    // 10 values. A window of 400 around 40 gets 400 entries from -160 and needs no stretching.
    if (is_stretched) {
      state.setTableWindow({window->Center, window->Width, has_negative_values}, {},
                           quennic::Applicability::CurrentImage);
      VOILUTWindowCenter = window->Center;
      VOILUTWindowWidth = window->Width;
    } else if (VOILUTWindowWidth() != 0) {
      // When no table has its own window, TableWindow falls back on these attributes, and the new
      // table would be stretched over the old width. With 0, ReadVOI takes the range of the table.
      VOILUTWindowWidth = 0;  // of the table before
    }
    return true;
  });
}

bool TZRPSAttribute::IsInverse() const {
  return State()->presentation_lut.isInverse();
}

void TZRPSAttribute::InvertImage() {
  using Type = quennic::DVPSPresentationLUT::Type;
  // Returns quietly, without an edit or an exception.
  if (State()->presentation_lut.getType() == Type::LinearOpticalDensity) return;  // has no inverse
  Edit(PSChange::Display, "Cannot invert image on presentation state",
       [](quennic::TPresentationState& state) { return state.presentation_lut.invert().good(); });
}

}  // namespace station
