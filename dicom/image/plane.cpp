/*
 * Works out where the frames of an image lie in the patient and answers questions about that:
 * plane type, pixel to patient coordinates and back, letters for the edges, and the line where
 * another image cuts this one. The constructor reads all this from the attributes once, so a plane
 * is a snapshot that doesn't follow later changes to the image. Queries by frame go through At(),
 * and those that need a real place ask GetValidImagePlane() first. SetImagePlace() and
 * CopyImagePlane() go the other way and write places into a data set.
 */
#include "dicom/image/plane.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <string_view>
#include <tuple>
#include <utility>

namespace station {
namespace {

constexpr DcmTagKey kFrameOfReferenceUID{0x0020, 0x0052};
constexpr DcmTagKey kImagePosition{0x0020, 0x0032};
constexpr DcmTagKey kImageOrientation{0x0020, 0x0037};

// How much of a direction must lie along one axis to count as that axis.
constexpr double kObliqueThreshold = 0.707;

// Loose on purpose of rounded values: lengths from about 0.95 to 1.05 pass, and angles within some
// 6 degrees of square. NaN fails each comparison and so is refused.
bool IsOrthonormal(const Float64Cosines& o) {
  const auto is_unit = [](const Float64Triple& v) {
    return std::abs(DotProduct3D(v, v) - 1) < 0.1;
  };
  return is_unit(o.Row) && is_unit(o.Column) && is_unit(o.Normal) &&
         std::abs(DotProduct3D(o.Row, o.Column)) < 0.1;
}

// Whether a place is the same but for the digits that were left out of it.
bool IsRounded(const TZRImagePlane::Place& place, const TZRImagePlane::Place& rounded) {
  // The tolerance grows with the length of a: 300 mm from the origin it is 0.0003 mm. The "<="
  // lets two zero vectors match.
  const auto is_near = [](const Float64Triple& a, const Float64Triple& b) {
    return VectorLength3D(a - b) <= 1e-6 * VectorLength3D(a);
  };
  return is_near(place.Position, rounded.Position) &&
         is_near(place.Orientation.Row, rounded.Orientation.Row) &&
         is_near(place.Orientation.Column, rounded.Orientation.Column);
}

// Directions as a matrix turns them that has its y axis pointing up.
Float64Cosines Turn(const Float64Cosines& o, const TAffineMatrix& m) {
  // The minus signs are there because image columns run down while the matrix has y up. A quarter
  // turn with eM12 = 1 and eM21 = -1 makes the old Column the new Row, and the old Row, reversed,
  // the new Column. Normal stays as it is even when the matrix mirrors.
  return {o.Row * m.eM11 - o.Column * m.eM21, o.Column * m.eM22 - o.Row * m.eM12, o.Normal};
}

// The positive direction of each axis, and the other one.
constexpr std::string_view kAxes[] = {"LR", "PA", "HF"};

std::array<double, 3> Parts(const Float64Triple& v) {
  return {v.X, v.Y, v.Z};
}

// The letters that a vector points to, and the ones behind it. One that lies between all axes, as
// in images of the heart, has those of the axes that it follows most.
std::pair<std::string, std::string> Letters(const Float64Triple& vector, double threshold) {
  const std::array parts = Parts(vector);
  std::array order = {0, 1, 2};
  // Strongest axis first, so that the loop below can stop at the first weak one; equal parts keep
  // the order X, Y, Z.
  std::ranges::stable_sort(order, std::greater(), [&](int k) { return std::abs(parts[k]); });
  const double most = std::abs(parts[order[0]]);
  // For (0.6, 0.6, 0.53) and a threshold of 0.707 no part would count. The threshold then falls to
  // 0.42, which gives "LPH" and, behind it, "RAF". A zero vector gets no letters at all.
  if (most <= threshold) threshold = kObliqueThreshold * most;
  std::pair<std::string, std::string> letters;
  for (const int k : order) {
    if (std::abs(parts[k]) <= threshold) break;
    const bool is_positive = parts[k] > 0;
    letters.first += kAxes[k][is_positive ? 0 : 1];
    letters.second += kAxes[k][is_positive ? 1 : 0];
  }
  return letters;
}

// "LF" points left, and a little to the feet. Nothing for what isn't made of such letters.
std::optional<Float64Triple> DirectionOf(std::string_view letters) {
  std::array<double, 3> parts{};
  double length = 1;
  for (const char letter : letters.substr(0, 2)) {
    for (int k = 0; k < 3; ++k) {
      const std::size_t sign = kAxes[k].find(letter);
      if (sign != std::string_view::npos) parts[k] = sign == 0 ? length : -length;
    }
    // Only an unknown first letter ends up here; an unknown second one is passed over. An empty
    // string skips the loop and gives a zero vector, so that the other edge can still have its
    // letters.
    if (parts == std::array<double, 3>{}) return std::nullopt;
    // The second letter is a slight tilt: "LF" becomes (1, 0, -0.03).
    length = 0.03;
  }
  return Float64Triple{parts[0], parts[1], parts[2]};
}

// An overview of a CT scanner shows all that lies before and behind its plane.
bool IsTopogram(const TZRImageAttribute& image) {
  const std::vector<std::string> type = image.ImageType();
  return image.GetTagStr({0x0008, 0x0060}) == "CT" && type.size() > 2 && type[2] == "LOCALIZER";
}

// Of images that have no place in the patient.
std::optional<Float64Cosines> OrientationOfEdges(const TZRImageAttribute& image) {
  const auto orientation = [](const Float64Triple& row, const Float64Triple& column) {
    return Float64Cosines{row, column, CrossProduct3D(row, column)};
  };
  constexpr DcmTagKey kOrientation{0x0020, 0x0020};
  std::vector<std::string> letters = image.GetTagStrArray(kOrientation);
  if (letters.empty()) {  // new mammography projections tell it for their frames
    letters = image.Groups().Read(macro::kPatientOrientation, 0).GetTagStrArray(kOrientation);
  }
  // Letters that can't be read don't end the search; the detector below is tried next.
  if (letters.size() >= 2) {
    const auto row = DirectionOf(letters[0]);
    const auto column = DirectionOf(letters[1]);
    if (row && column) return orientation(*row, *column);
  }
  // Slices that were reconstructed from a gamma camera's pictures tell it with their detector.
  const std::vector<std::string> type = image.ImageType();
  const TDicomInfo detector(image.File(), image.GetTagSQ({0x0054, 0x0022}));
  const std::vector<double> c = detector.GetTagFloatArray(kImageOrientation);
  if (type.size() < 3 || !type[2].starts_with("RECON") || c.size() < 6) return std::nullopt;
  return orientation({c[0], c[1], c[2]}, {c[3], c[4], c[5]});
}

}  // namespace

TZRImagePlane::TZRImagePlane(const TZRImageAttribute& image)
    : frame_of_reference_(image.GetTagStr(kFrameOfReferenceUID)),
      edges_(OrientationOfEdges(image)),
      rows_(image.Rows()),
      columns_(image.Columns()),
      frame_count_(image.NumberOfFrames()),
      is_one_place_(!image.Groups().IsEnhanced()),
      is_projection_(IsTopogram(image)),
      frames_(image.Groups().PlaceCount()) {
  for (int i = 0; i < static_cast<int>(frames_.size()); ++i) {
    Frame& frame = frames_[i];
    // Set before the checks below, so that a frame without a place still has its spacing.
    frame.spacing = image.PixelSpacing(i);
    const auto cosines =
        image.Groups().Read(macro::kPlaneOrientation, i).GetTagFloatArray(kImageOrientation);
    // The orientation is kept even if the position is missing or the axes aren't square:
    // QueryImagePlaneType() works with it alone. Only has_position says that both can be used
    // together.
    if (cosines.size() < 6) continue;
    Float64Cosines& o = frame.orientation;
    o.Row = {cosines[0], cosines[1], cosines[2]};
    o.Column = {cosines[3], cosines[4], cosines[5]};
    o.Normal = CrossProduct3D(o.Row, o.Column);
    const auto position =
        image.Groups().Read(macro::kPlanePosition, i).GetTagFloatArray(kImagePosition);
    if (position.size() < 3 || !IsOrthonormal(o)) continue;
    frame.position = {position[0], position[1], position[2]};
    frame.has_position = true;
  }
}

// Gives an empty frame for an index out of range, so callers can read the result without a check.
// Images that aren't enhanced share one entry among all frames, which needs PlaceCount() to be at
// least 1 for them.
const TZRImagePlane::Frame& TZRImagePlane::At(int frame) const {
  static const Frame nowhere;
  if (frame < 0 || frame >= frame_count_) return nowhere;
  if (is_one_place_) return frames_.front();
  return std::size_t(frame) < frames_.size() ? frames_[frame] : nowhere;
}

// Coordinates mean something only within a frame of reference, and the lengths must be positive
// because other methods divide by the spacing.
bool TZRImagePlane::GetValidImagePlane(int frame) const {
  return !frame_of_reference_.empty() && At(frame).has_position && RowLength(frame) > 0 &&
         ColumnLength(frame) > 0;
}

Float64Triple TZRImagePlane::ImagePositionPatient(int frame) const {
  return At(frame).position;
}
Float64Cosines TZRImagePlane::ImageOrientationPatient(int frame) const {
  return At(frame).orientation;
}
// The height of the image in mm: the number of rows times the distance between them.
// ColumnLength() is the width.
double TZRImagePlane::RowLength(int frame) const {
  return rows_ * At(frame).spacing.Row;
}
double TZRImagePlane::ColumnLength(int frame) const {
  return columns_ * At(frame).spacing.Column;
}

TZRImagePlaneType TZRImagePlane::QueryImagePlaneType(int frame) const {
  const Float64Triple normal = At(frame).orientation.Normal;
  if (frame_of_reference_.empty() || VectorLength3D(normal) < 0.01) return ptNone;
  const std::array parts = {std::abs(normal.X), std::abs(normal.Y), std::abs(normal.Z)};
  const auto largest = std::ranges::max_element(parts);
  // Compared with the normal's own length, as it may not be a unit vector here. (0, 0.6, 0.8) is
  // axial, since 0.8 is above 0.707; (0.6, 0.6, 0.53) is oblique.
  if (kObliqueThreshold * VectorLength3D(normal) >= *largest) return ptOblique;
  // Relies on the enum listing sagittal, coronal and axial in the order of X, Y and Z.
  return static_cast<TZRImagePlaneType>(ptSagittal + (largest - parts.begin()));
}

std::string TZRImagePlane::GetImagePlaneTypeAnnotation(int frame) const {
  // Must keep the order of TZRImagePlaneType, counted from ptNone.
  constexpr const char* kNames[] = {"", "Oblique", "Sagittal", "Coronal", "Axial"};
  return kNames[QueryImagePlaneType(frame) - ptNone];
}

double TZRImagePlane::GetSliceNormalPosition(int frame) const {
  return ProjectionLength3D(At(frame).position, At(frame).orientation.Normal);
}

Float64Triple TZRImagePlane::GetWorldVector(const TFloat64Point& point, int frame) const {
  const Frame& f = At(frame);
  return f.position + f.orientation.Row * (point.X * f.spacing.Column) +
         f.orientation.Column * (point.Y * f.spacing.Row);
}

// The reverse of GetWorldVector() for points in the plane. Of other points, the distance from the
// plane is lost, as they drop onto it along the normal.
TFloat64Point TZRImagePlane::GetProjection(const Float64Triple& point, int frame) const {
  const Frame& f = At(frame);
  if (!f.spacing.IsValid()) return {};
  const Float64Triple distance = point - f.position;
  return {DotProduct3D(f.orientation.Row, distance) / f.spacing.Column,
          DotProduct3D(f.orientation.Column, distance) / f.spacing.Row};
}

// Without a valid plane the result is -1, which no real distance can be, so callers must test for
// it before comparing.
double TZRImagePlane::DistanceFromVector(const Float64Triple& point, int frame) const {
  if (!GetValidImagePlane(frame)) return -1;
  return std::abs(DotProduct3D(At(frame).orientation.Normal, point - At(frame).position));
}

bool TZRImagePlane::SegmentCrossesPlane(const Float64Triple& a, const Float64Triple& b,
                                        int frame) const {
  if (!GetValidImagePlane(frame)) return false;
  const Frame& f = At(frame);
  // Signed distances of both ends: 3 and -2 give -6, so the ends are on opposite sides. An end
  // that touches the plane gives 0 and counts too. The plane has no borders here, so the crossing
  // may lie outside the image.
  return DotProduct3D(f.orientation.Normal, a - f.position) *
             DotProduct3D(f.orientation.Normal, b - f.position) <=
         0;
}

PatientDirections TZRImagePlane::GetPatientOrientationAnnotation(const TAffineMatrix& matrix,
                                                                 int frame) const {
  // Edge letters from the data set stand in only where the frame has no valid place.
  std::optional<Float64Cosines> shown = GetValidImagePlane(frame) ? At(frame).orientation : edges_;
  if (!shown) return {};
  shown = Turn(*shown, matrix);
  // Turn() doesn't change Normal, so the matrix should turn and mirror but not zoom: at a zoom of
  // 2 a part of 0.4 would become 0.8 and gain a letter.
  const double threshold = kObliqueThreshold * VectorLength3D(shown->Normal);
  PatientDirections directions;
  std::tie(directions.Right, directions.Left) = Letters(shown->Row, threshold);
  std::tie(directions.Bottom, directions.Top) = Letters(shown->Column, threshold);
  std::tie(directions.Into, directions.OutOf) = Letters(shown->Normal, threshold);
  return directions;
}

// Gives the place of the image after its pixels were turned or mirrored. The middle stays where it
// is, and the new first pixel is found by going back from it along the new directions.
TZRImagePlane::Place TZRImagePlane::TransformOrientation(const TAffineMatrix& matrix,
                                                         int frame) const {
  const Frame& f = At(frame);
  // From the middle of the first pixel to that of the image.
  const double right = (columns_ - 1) * f.spacing.Column / 2;
  // One less than the number of rows, as the position is that of a pixel's middle: 3 rows have 2
  // gaps.
  const double down = (rows_ - 1) * f.spacing.Row / 2;
  const Float64Triple middle = f.position + f.orientation.Row * right + f.orientation.Column * down;
  const Float64Cosines turned = Turn(f.orientation, matrix);
  // Half sizes swap on a quarter turn: 2 mm right and 1 mm down become 1 and 2. Absolute values,
  // since a mirrored axis reverses a direction but not a size.
  const double new_right = std::abs(matrix.eM11) * right + std::abs(matrix.eM21) * down;
  const double new_down = std::abs(matrix.eM12) * right + std::abs(matrix.eM22) * down;
  return {middle - turned.Row * new_right - turned.Column * new_down, turned};
}

// Finds where the source's plane cuts this frame, as a line in this frame's pixels. It isn't
// clipped, so its ends may lie outside the image.
std::optional<TFloat64Line> TZRImagePlane::GetScoutLine(const TZRImagePlane& source,
                                                        int source_frame, int frame,
                                                        int degree_tolerance) const {
  if (!GetValidImagePlane(frame) || !source.GetValidImagePlane(source_frame) ||
      frame_of_reference_ != source.frame_of_reference_) {
    return std::nullopt;
  }
  const Frame& from = source.At(source_frame);
  const Float64Triple normal = At(frame).orientation.Normal;
  const double steepness = std::abs(DotProduct3D(normal, from.orientation.Normal));
  // The planes must be within the tolerance of a right angle. For 10 degrees the limit is cos 80,
  // about 0.17: planes at 85 degrees give 0.09 and pass, those at 70 give 0.34 and don't.
  if (steepness >= std::cos((90 - degree_tolerance) * std::acos(-1.0) / 180)) return std::nullopt;

  // Perpendicular to both normals, so it runs in both planes. Parallel planes give a zero vector,
  // which couldn't be scaled to length 1.
  Float64Triple along = CrossProduct3D(from.orientation.Normal, normal);
  if (along == Float64Triple{}) return std::nullopt;
  along = along * (1 / VectorLength3D(along));
  // Lies in the source's plane at a right angle to the line, so a move along it doesn't leave that
  // plane.
  const Float64Triple across = CrossProduct3D(along, from.orientation.Normal);
  const double half_width = source.ColumnLength(source_frame) / 2;
  const double half_height = source.RowLength(source_frame) / 2;
  Float64Triple middle =
      from.position + from.orientation.Row * half_width + from.orientation.Column * half_height;
  // A topogram shows slices that don't touch its plane, so there the source's middle isn't moved
  // and GetProjection() drops it straight onto the image.
  if (!is_projection_) {
    const double distance = DotProduct3D(normal, At(frame).position - middle);
    // A step along across nears this plane only by its share along the normal: with a share of
    // 0.8, a distance of 4 mm takes a step of 5.
    middle = middle + across * (distance / DotProduct3D(normal, across));
  }
  // The line ends at whichever border of the source it meets first. Half sizes of 200 and 150 with
  // shares of 0.6 and 0.8 give 333 and 187.5, so 187.5 is taken. A line parallel to one edge
  // divides by zero, and the infinity loses to the other value.
  const double half_length =
      std::min(half_width / std::abs(DotProduct3D(along, from.orientation.Row)),
               half_height / std::abs(DotProduct3D(along, from.orientation.Column)));
  const TFloat64Line line(GetProjection(middle - along * half_length, frame),
                          GetProjection(middle + along * half_length, frame));
  if (!LineIntersectsRect(TFloat64Rect(0, 0, columns_, rows_), line)) return std::nullopt;
  return line;
}

void SetImagePlace(TZRImageAttribute& image, int frame, const TZRImagePlane::Place& place) {
  // IsRounded() must tolerate what these digits leave out. With fewer of them, CopyImagePlane()
  // could take a place written here for a different one.
  constexpr int kDigits = 7;
  const Float64Triple &p = place.Position, &r = place.Orientation.Row,
                      &c = place.Orientation.Column;
  image.Groups()
      .Write(macro::kPlanePosition, frame)
      .SetTagFloatArray(kImagePosition, {p.X, p.Y, p.Z}, kDigits);
  image.Groups()
      .Write(macro::kPlaneOrientation, frame)
      .SetTagFloatArray(kImageOrientation, {r.X, r.Y, r.Z, c.X, c.Y, c.Z}, kDigits);
}

void CopyImagePlane(const TZRImagePlane& source, TZRImageAttribute& target) {
  // Read before anything is written, so the comparisons below are with the target's former state.
  const TZRImagePlane present(target);
  if (present.FrameOfReferenceUID() != source.FrameOfReferenceUID()) {
    target.SetTagStr(kFrameOfReferenceUID, source.FrameOfReferenceUID());
  }
  // Frames of an image that isn't enhanced share one place, so it is written once.
  const int frames = target.Groups().IsEnhanced() ? target.NumberOfFrames() : 1;
  for (int frame = 0; frame < frames; ++frame) {
    // Frames without a valid place in the source leave the target's own values alone.
    if (!source.GetValidImagePlane(frame)) continue;
    const TZRImagePlane::Place place{source.ImagePositionPatient(frame),
                                     source.ImageOrientationPatient(frame)};
    // A place that differs only by rounding isn't written, so the target keeps the digits it has.
    if (!present.GetValidImagePlane(frame) ||
        !IsRounded({present.ImagePositionPatient(frame), present.ImageOrientationPatient(frame)},
                   place)) {
      SetImagePlace(target, frame, place);
    }
  }
}

}  // namespace station
