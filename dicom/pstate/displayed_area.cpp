#include "dicom/pstate/displayed_area.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <utility>

#include "dicom/image/image.h"
#include "dicom/pstate/presentation_state.h"
#include "dicomlib/pstate/presentation_state.h"
#include "foundation/geometry.h"

namespace station {
namespace {

constexpr double kSmallest = 8;  // pixels that must be seen, across and down

// From the middle of the first pixel to that of the last one.
double Width(const TFloat64Rect& area) {
  return area.Right - area.Left;
}
double Height(const TFloat64Rect& area) {
  return area.Bottom - area.Top;
}

bool IsTooSmall(double width, double height) {
  constexpr double kRounding = 1e-6;
  const double least = kSmallest - 1 - kRounding;
  return !(width >= least && height >= least);
}

int Normalized(int degrees) {
  return ((degrees % 360) + 360) % 360;
}

// Pixels of the screen by pixel of the upright frame.
struct Scale {
  double X = 0;
  double Y = 0;
};

// In which the state wants the frame; nothing where it is to fit.
std::optional<Scale> WantedScale(const TZRPSDisplayedAreaInfo& info,
                                 const PresentationScreen& screen) {
  const auto true_size = [&](double zoom) -> std::optional<Scale> {
    const Float64Pair& pixel = info.PresentationPixelSpacing;
    if (!screen.PixelSpacing.IsValid() || !pixel.IsValid() || !(zoom > 0)) return std::nullopt;
    return Scale{pixel.Column / screen.PixelSpacing.Column * zoom,
                 pixel.Row / screen.PixelSpacing.Row * zoom};
  };
  if (info.AutoSize && screen.AutoSizeZoomFactor > 0) {
    if (const auto scale = true_size(screen.AutoSizeZoomFactor)) return scale;
  } else if (info.SizeMode == DVPSD_trueSize) {
    return true_size(screen.TrueSizeZoomFactor);
  }
  if (info.SizeMode != DVPSD_magnify || !(info.MagnificationRatio > 0)) return std::nullopt;
  const double most = std::min(screen.Width, screen.Height) / kSmallest;
  const double ratio = std::min(info.MagnificationRatio, most);
  return Scale{ratio, ratio * info.AspectRatio};
}

TFloat64Rect WholeFrame(const TZRDicomImage& image) {
  return {0, 0, image.ImageAttribute.Columns() - 1.0, image.ImageAttribute.Rows() - 1.0};
}

// Whether nothing but the size of a pixel is new, so that all images keep the part that is seen.
bool IsCalibration(const TZRPSDisplayedAreaInfo& info, TZRPSDisplayedAreaInfo before) {
  if (info.PresentationPixelSpacing == before.PresentationPixelSpacing) return false;
  before.PresentationPixelSpacing = info.PresentationPixelSpacing;
  before.AspectRatio = info.AspectRatio;
  return info == before;
}

// As the engine has it: right angles, or else all of it as further degrees.
struct Rotation {
  explicit Rotation(int degrees)
      : QuarterTurns(degrees % 90 == 0 ? Normalized(degrees) / 90 : 0),
        Degrees(static_cast<std::uint16_t>(degrees % 90 == 0 ? 0 : Normalized(degrees))) {}
  int QuarterTurns;
  std::uint16_t Degrees;
};

bool Turn(quennic::TPresentationState& state, int degrees, bool flip,
          quennic::Applicability applicability) {
  const Rotation rotation(degrees);
  return state.setRotation(rotation.QuarterTurns, rotation.Degrees, applicability).good() &&
         state.setFlip(flip, applicability).good();
}

// The same for the attached image, which lies as `before` says. All others are turned as far to the
// eye from where they lie: some were turned one by one, or hung like mammograms.
bool TurnFrom(const TZRPSDisplayedAreaInfo& before, quennic::TPresentationState& state, int degrees,
              bool flip, quennic::Applicability applicability) {
  if (applicability != quennic::Applicability::AllImages) {
    return Turn(state, degrees, flip, applicability);
  }
  if (!state.getDisplayedAreaSelection()) return false;
  const int turn = degrees - before.RotationAngle;
  for (quennic::DVPSDisplayedArea& area : state.displayed_areas) {
    const bool is_flipped = area.orientation().flip;
    const Rotation rotation(area.degrees() + (is_flipped == before.HFlip ? turn : -turn));
    area.setRotation(rotation.QuarterTurns, rotation.Degrees);
    area.setFlip(is_flipped != (flip != before.HFlip));
  }
  return true;
}

}  // namespace

TFloat64Rect TurnArea(TFloat64Rect area, int columns, int rows, int quarter_turns, bool flip) {
  for (int i = 0; i < quarter_turns; ++i) {
    area = {rows - 1 - area.Bottom, area.Left, rows - 1 - area.Top, area.Right};
    std::swap(columns, rows);
  }
  if (flip) area = {columns - 1 - area.Right, area.Top, columns - 1 - area.Left, area.Bottom};
  return area;
}

TFloat64Rect UnturnArea(TFloat64Rect area, int columns, int rows, int quarter_turns, bool flip) {
  if (quarter_turns % 2 == 1) std::swap(columns, rows);  // as the turned image has them
  area = TurnArea(area, columns, rows, 0, flip);
  return TurnArea(area, columns, rows, (4 - quarter_turns) % 4, false);
}

TFloat64Rect GetActualDisplayedArea(const TZRPSDisplayedAreaInfo& info, int columns, int rows,
                                    const PresentationScreen& screen) {
  const int angle = Normalized(info.RotationAngle);
  const std::optional<Scale> scale = WantedScale(info, screen);
  const bool is_lost = info.SizeMode == DVPSD_trueSize && !scale;  // nobody knows the true size
  const TFloat64Rect area =
      is_lost ? TFloat64Rect(0, 0, columns - 1, rows - 1) : info.DisplayedArea;
  const double center_x = (area.Left + area.Right) / 2, center_y = (area.Top + area.Bottom) / 2;
  if (angle % 90 != 0) {
    if (!scale) return area;
    // A square: as it lies askew it has the same size on the screen both ways.
    const double turn = angle * std::numbers::pi / 180;
    const double side = std::min(screen.Width, screen.Height) /
                        (std::abs(std::cos(turn)) + std::abs(std::sin(turn))) / 2;
    const double x = side / scale->X, y = side / scale->Y;
    return {center_x - x, center_y - y, center_x + x, center_y + y};
  }

  const int quarter_turns = angle / 90;
  const TFloat64Rect seen = TurnArea(area, columns, rows, quarter_turns, info.HFlip);
  const bool lies = quarter_turns % 2 == 1;
  double width = Width(seen), height = Height(seen);
  if (scale) {
    width = screen.Width / (lies ? scale->Y : scale->X) - 1;
    height = screen.Height / (lies ? scale->X : scale->Y) - 1;
  } else if (info.FitToWidth == "FIT TO WIDTH") {
    const double aspect = lies ? 1 / info.AspectRatio : info.AspectRatio;
    height = width * screen.Height / screen.Width / aspect;
  }
  if (IsTooSmall(width, height)) return area;

  double left = (seen.Left + seen.Right - width) / 2;
  if (scale && screen.Alignment == plLeftJustify) left = seen.Left;
  if (scale && screen.Alignment == plRightJustify) left = seen.Right - width;
  const double top = (seen.Top + seen.Bottom - height) / 2;
  return UnturnArea({left, top, left + width, top + height}, columns, rows, quarter_turns,
                    info.HFlip);
}

TZRPSDisplayedAreaInfo ReadDisplayedAreaInfo(quennic::TPresentationState& state,
                                             const TZRDicomImage& image, int frame) {
  const TZRImageAttribute& attribute = image.ImageAttribute;
  const auto* area = state.displayed_areas.find(image.SeriesObjectAttribute.SOPInstanceUID(),
                                                static_cast<std::uint32_t>(frame + 1));
  TZRPSDisplayedAreaInfo info;
  const quennic::Orientation& turned = area ? area->orientation() : state.orientation();
  info.RotationAngle = area ? area->degrees() : turned.quarter_turns * 90;
  info.HFlip = turned.flip;
  info.DisplayedArea = WholeFrame(image);
  if (area) {
    const quennic::View view = area->uprightView();
    const TFloat64Rect shown(view.left - 1, view.top - 1, view.right - 1, view.bottom - 1);
    if (!IsTooSmall(Width(shown), Height(shown))) {  // else the whole frame is shown to fit
      info.DisplayedArea = shown;
      info.SizeMode = static_cast<TPresentationSizeMode>(view.size_mode);
      info.AutoSize = view.apply_auto_size;
    }
    info.MagnificationRatio = view.magnification;
    info.FitToWidth = view.fit_to_width;
    info.PresentationPixelSpacing = {area->rowSpacing(), area->columnSpacing()};
    info.AspectRatio = 1 / area->getPixelAspectRatio();
  }
  if (info.PresentationPixelSpacing.IsValid()) return info;
  for (const Float64Pair& spacing :
       {attribute.ImagerPixelSpacing(frame), attribute.NominalScannedPixelSpacing(),
        attribute.PixelSpacing(frame)}) {
    if (!spacing.IsValid()) continue;
    info.PresentationPixelSpacing = spacing;
    info.AspectRatio = spacing.Row / spacing.Column;
    break;
  }
  return info;
}

TZRPSDisplayedAreaInfo TZRPSAttribute::DisplayedAreaInfo() const {
  return ReadDisplayedAreaInfo(*State(), Attached(), frame_);
}

void TZRPSAttribute::SetDisplayedAreaInfo(const TZRPSDisplayedAreaInfo& info,
                                          QuennicApplicability applicability) {
  const TPoint first = Float64PointToPoint(info.DisplayedArea.TopLeft());
  const TPoint last = Float64PointToPoint(info.DisplayedArea.BottomRight());
  const quennic::View view{.size_mode = static_cast<quennic::View::SizeMode>(info.SizeMode),
                           .left = first.X + 1,
                           .top = first.Y + 1,
                           .right = last.X + 1,
                           .bottom = last.Y + 1,
                           .magnification = info.MagnificationRatio,
                           .apply_auto_size = info.AutoSize,
                           .fit_to_width = info.FitToWidth};
  const TZRPSDisplayedAreaInfo before = DisplayedAreaInfo();
  Edit(PSChange::Display, "Cannot set display area to presentation state",
       [&](quennic::TPresentationState& state) {
         return Calibrate(state, info.PresentationPixelSpacing, applicability) &&
                ForSelected(state, applicability, [&](quennic::Applicability applies) {
                  return (IsCalibration(info, before) ||
                          state.setUprightView(view, applies).good()) &&
                         TurnFrom(before, state, info.RotationAngle, info.HFlip, applies);
                });
       });
}

// Whoever zooms all images leaves each its own spacing, or lengths would be wrong there. A film is
// calibrated as a whole.
bool TZRPSAttribute::Calibrate(quennic::TPresentationState& state, const Float64Pair& spacing,
                               QuennicApplicability applicability) {
  const auto* const area = state.getDisplayedAreaSelection();
  const bool is_known = area && spacing == Float64Pair{area->rowSpacing(), area->columnSpacing()};
  if (!spacing.IsValid() || is_known) return true;
  const auto calibrate = [&](QuennicApplicability applies) {
    return state
        .setPixelSpacingAspectRatio(spacing.Column, spacing.Row, spacing.Column / spacing.Row,
                                    static_cast<quennic::Applicability>(applies))
        .good();
  };
  const bool is_whole = ImageSelectedAll || FilmSelectedAll;
  if (!is_whole || applicability == QUENNIC_ALL_IMAGES) return calibrate(applicability);
  return ForAllFrames(state, [&] { return calibrate(QUENNIC_CURRENT_FRAME); });
}

bool TZRPSAttribute::ForSelected(quennic::TPresentationState& state,
                                 QuennicApplicability applicability,
                                 const std::function<bool(quennic::Applicability)>& edit) const {
  const bool is_alone = state.references.numberOfImageReferences() == 1;
  if (ImageSelectedAll || (FilmSelectedAll && is_alone)) {
    return edit(quennic::Applicability::AllImages);
  }
  if (!FilmSelectedAll || applicability == QUENNIC_ALL_IMAGES) {
    return edit(static_cast<quennic::Applicability>(applicability));
  }
  return ForAllFrames(state, [&] { return edit(quennic::Applicability::CurrentFrame); });
}

// Of the attached image.
bool TZRPSAttribute::ForAllFrames(quennic::TPresentationState& state,
                                  const std::function<bool()>& edit) const {
  bool is_done = true;
  for (int frame = 1; frame <= std::max(Attached().ImageAttribute.NumberOfFrames(), 1); ++frame) {
    state.selectImageFrameNumber(frame);  // refused for what is no film
    is_done &= edit();
  }
  state.selectImageFrameNumber(frame_ + 1);
  return is_done;
}

void TZRPSAttribute::SetDisplayedArea(const TFloat64Rect& area) {
  if (IsTooSmall(Width(area), Height(area))) return;
  TZRPSDisplayedAreaInfo info = DisplayedAreaInfo();
  info.DisplayedArea = area;
  SetDisplayedAreaInfo(info);
}

void TZRPSAttribute::FitToWindow() {
  TZRPSDisplayedAreaInfo info = DisplayedAreaInfo();
  info.AutoSize = false;
  info.SizeMode = DVPSD_scaleToFit;
  info.DisplayedArea = WholeFrame(Attached());
  SetDisplayedAreaInfo(info);
}

TFloat64Rect TZRPSAttribute::GetActualDisplayedArea(const PresentationScreen& screen) const {
  const TZRImageAttribute& image = Attached().ImageAttribute;
  return station::GetActualDisplayedArea(DisplayedAreaInfo(), image.Columns(), image.Rows(),
                                         screen);
}

TFloat64Point TZRPSAttribute::TransformImagePoint(TFloat64Point point, bool use_inverse) const {
  const TZRPSDisplayedAreaInfo info = DisplayedAreaInfo();
  const TFloat64Rect whole = WholeFrame(Attached());
  const TFloat64Point middle = MidPoint(whole.TopLeft(), whole.BottomRight());
  const double turn = info.RotationAngle * std::numbers::pi / 180;
  const double cosine = std::cos(turn), sine = std::sin(turn);
  TFloat64Point way = point - middle;
  if (use_inverse) {
    if (info.HFlip) way.X = -way.X;
    return middle + TFloat64Point(way.X * cosine + way.Y * sine, way.Y * cosine - way.X * sine);
  }
  way = {way.X * cosine - way.Y * sine, way.X * sine + way.Y * cosine};
  if (info.HFlip) way.X = -way.X;
  return middle + way;
}

void TZRPSAttribute::SetRotationAngle(int degrees) {
  TZRPSDisplayedAreaInfo info = DisplayedAreaInfo();
  const int turn = degrees - info.RotationAngle;
  info.RotationAngle += info.HFlip ? -turn : turn;
  const TFloat64Rect whole = WholeFrame(Attached());
  const bool is_part = info.SizeMode == DVPSD_scaleToFit && info.DisplayedArea != whole;
  if (turn % 360 == 0 || !is_part) return Orient(info.RotationAngle, info.HFlip);
  info.DisplayedArea = whole;
  SetDisplayedAreaInfo(info);
}

void TZRPSAttribute::SetHFlip(bool flip) {
  Orient(DisplayedAreaInfo().RotationAngle, flip);
}

// Of all images, each keeps the part that is seen.
void TZRPSAttribute::Orient(int degrees, bool flip) {
  const TZRPSDisplayedAreaInfo before = DisplayedAreaInfo();
  Edit(PSChange::Display, "Cannot set display area to presentation state",
       [&](quennic::TPresentationState& state) {
         return ForSelected(state, QUENNIC_CURRENT_FRAME, [&](quennic::Applicability applies) {
           return TurnFrom(before, state, degrees, flip, applies);
         });
       });
}

void TZRPSAttribute::HangImage(int degrees, bool flip) {
  if (!IsForAttached()) return;
  const std::pair way(Normalized(degrees), flip);
  auto& hung = hung_[Attached().SeriesObjectAttribute.SOPInstanceUID()];
  if (std::exchange(hung, way) == way) return;
  const TZRPSDisplayedAreaInfo info = DisplayedAreaInfo();
  if (std::pair(info.RotationAngle, info.HFlip) == way) return;
  const bool is_only_image = ImageReferences().size() == 1;
  EditForGood([&](quennic::TPresentationState& state) {
    state.attachImage(*Attached().DicomInfo().Dataset(), static_cast<std::uint32_t>(frame_ + 1));
    const bool is_done =
        is_only_image ? Turn(state, degrees, flip, quennic::Applicability::AllImages)
                      : ForAllFrames(state, [&] {
                          return Turn(state, degrees, flip, quennic::Applicability::CurrentFrame);
                        });
    if (!is_done) throw EPSException("Cannot set display area to presentation state");
  });
}

}  // namespace station
