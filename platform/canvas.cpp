/*
 * Draws lines, ovals, arrows, texts and pictures into the memory of a color Bitmap, with Cairo for
 * shapes and Pango for letters. Canvas passes its calls to one Drawing, which keeps the surface,
 * the context and a text layout for its whole life. Shapes arrive as functions that add a path and
 * return false when it can't be drawn; then nothing is painted. As the context is shared, each
 * operation starts a new path and sets its own color, and what it changes beyond that is set anew
 * or put back.
 */
#include "platform/canvas.h"

#include <pango/pangocairo.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <stdexcept>
#include <vector>

namespace station {
namespace {

// The function that frees is part of the type, so that an owner is made from a bare pointer.
// unique_ptr doesn't call it for null.
template <auto Free>
struct With {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};
using Surface = std::unique_ptr<cairo_surface_t, With<cairo_surface_destroy>>;
using Context = std::unique_ptr<cairo_t, With<cairo_destroy>>;
using Layout = std::unique_ptr<PangoLayout, With<g_object_unref>>;
using Font = std::unique_ptr<PangoFontDescription, With<pango_font_description_free>>;

// One place beyond Cairo's 24 bits ends all drawing on a surface without a word.
bool IsDrawable(TFloat64Point point) {
  // Cairo has 24 bits with a sign for whole pixels, which ends at 8,388,608. This stays below,
  // with room for line widths and shadows.
  constexpr double kFarthest = 8e6;
  return std::abs(point.X) < kFarthest && std::abs(point.Y) < kFarthest;  // false for NaN
}

// Takes 0xRRGGBB and ignores the highest byte: 0xFF8000 becomes 1, 0.502 and 0.
void SetColor(cairo_t* context, std::uint32_t color) {
  cairo_set_source_rgb(context, (color >> 16 & 255) / 255.0, (color >> 8 & 255) / 255.0,
                       (color & 255) / 255.0);
}

// All points are checked before the first is added, so a refusal leaves the path empty. The first
// cairo_line_to acts as a move only when there is no current point, which is why callers begin
// with cairo_new_path.
bool AddPolyline(cairo_t* context, std::span<const TFloat64Point> points) {
  if (points.empty() || !std::ranges::all_of(points, IsDrawable)) return false;
  for (const TFloat64Point& point : points) cairo_line_to(context, point.X, point.Y);
  return true;
}

// Dots take their time, also those far outside the picture.
bool HasFewDots(cairo_t* context) {
  // A dot and its gap take 4 pixels, so a level line of this length has 25,000 dots.
  constexpr double kLongest = 1e5;
  double left, top, right, bottom;
  cairo_path_extents(context, &left, &top, &right, &bottom);
  return right - left < kLongest && bottom - top < kLongest;
}

// Four curves; their error is 0.03% of the radius.
bool AddEllipse(cairo_t* context, const Oval& oval) {
  // How far the handles of a curve reach along the half axes. With half axes (10, 0) and (0, 10)
  // around the origin, the first curve goes from (10, 0) by (10, 5.52) and (5.52, 10) to (0, 10).
  constexpr double kHandle = 0.5522847498;  // 4 / 3 * (sqrt(2) - 1)
  std::array<TFloat64Point, 13> path;
  TFloat64Point from = oval.HalfAxis, to = oval.OtherHalfAxis;
  path[0] = oval.Center + from;
  for (int i = 0; i < 4; ++i) {
    path[3 * i + 1] = oval.Center + from + to * kHandle;
    path[3 * i + 2] = oval.Center + to + from * kHandle;
    path[3 * i + 3] = oval.Center + to;
    // A quarter turn: the pair (a, b) becomes (b, -a), then (-a, -b), then (-b, a). It needs no
    // right angle between the half axes, so turned and slanted ovals work as well.
    from = std::exchange(to, from * -1);
  }
  if (!std::ranges::all_of(path, IsDrawable)) return false;
  cairo_move_to(context, path[0].X, path[0].Y);
  for (int i = 1; i < 13; i += 3) {
    cairo_curve_to(context, path[i].X, path[i].Y, path[i + 1].X, path[i + 1].Y, path[i + 2].X,
                   path[i + 2].Y);
  }
  cairo_close_path(context);
  return true;
}

// Valid UTF-8 of at most 1,024 characters, as much as a text of DICOM can have: a megabyte would
// take minutes.
std::string Drawable(std::string_view text) {
  constexpr int kMostCharacters = 1024, kMostBytes = 4 * kMostCharacters;
  // Cutting by bytes may split a character, but at least 4,093 bytes of whole ones stand before
  // it, which are 1,024 characters or more. So the broken one falls away below.
  text = text.substr(0, kMostBytes);
  const std::unique_ptr<char, With<g_free>> valid(g_utf8_make_valid(text.data(), text.size()));
  // Counted only after the repair, which can put several replacement characters in place of bad
  // bytes. Plain letters fill 4,096 characters here and are cut to 1,024.
  if (g_utf8_strlen(valid.get(), -1) <= kMostCharacters) return valid.get();
  return {valid.get(), g_utf8_offset_to_pointer(valid.get(), kMostCharacters)};
}

// The surface has no pixels of its own but works on those of the bitmap, which has to outlive it.
Surface SurfaceOf(Bitmap& bitmap) {
  if (bitmap.IsGray()) throw std::invalid_argument("Only pictures with colors can be drawn on");
  const ImageView view = bitmap.View();
  return Surface(cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(view.data),
                                                     CAIRO_FORMAT_ARGB32, view.width, view.height,
                                                     static_cast<int>(view.step)));
}

}  // namespace

struct Canvas::Drawing {
  Drawing(Bitmap& bitmap, Edges edges, std::uint32_t black);

  // Draws what `add_path` adds to the path, if that can be drawn.
  template <class AddPath>
  void Draw(const Stroke& stroke, AddPath add_path);
  template <class AddPath>
  void CoverOutside(std::uint32_t color, AddPath add_path);

  PangoLayout* Lay(std::string_view text, const TextFont& font);
  void Show(PangoLayout* text, double x, double y, std::uint32_t color);

  TPoint size;
  const Edges edges;
  const std::uint32_t black;
  Surface surface;
  Context context;
  Layout layout;
  // The text and font that the layout has now. Lay compares with them to avoid laying out the same
  // again, so nothing else may set either in the layout.
  std::string laid_text;
  TextFont laid_font{.Name = ""};
};

Canvas::Drawing::Drawing(Bitmap& bitmap, Edges edges, std::uint32_t black)
    : size{bitmap.Width(), bitmap.Height()},
      edges(edges),
      black(black),
      surface(SurfaceOf(bitmap)) {
  const ImageView view = bitmap.View();
  // Cairo returns a surface in an error state rather than null, for instance when a side is too
  // long. Drawing on that would have no effect and give no message.
  if (const cairo_status_t status = cairo_surface_status(surface.get())) {
    throw std::invalid_argument("Can't draw on a picture of " + std::to_string(view.width) +
                                " by " + std::to_string(view.height) +
                                " pixels: " + cairo_status_to_string(status));
  }
  context.reset(cairo_create(surface.get()));
  // Cairo's fast kind writes beyond its memory where a line has dots.
  cairo_set_antialias(context.get(),
                      edges == Edges::Sharp ? CAIRO_ANTIALIAS_NONE : CAIRO_ANTIALIAS_GOOD);
  cairo_set_line_join(context.get(), CAIRO_LINE_JOIN_ROUND);
  cairo_set_line_cap(context.get(), CAIRO_LINE_CAP_ROUND);  // or a line without length isn't seen
}

template <class AddPath>
void Canvas::Drawing::Draw(const Stroke& stroke, AddPath add_path) {
  cairo_t* to = context.get();
  cairo_new_path(to);
  if (!add_path(to)) return;
  // Closes the outline too, so that the stroke also follows the edge from the last point to the
  // first.
  if (stroke.Filled) cairo_close_path(to);
  // cairo_stroke clears the path, but with a shadow it is needed twice.
  const std::unique_ptr<cairo_path_t, With<cairo_path_destroy>> path(cairo_copy_path(to));
  cairo_set_line_width(to, stroke.Width);
  constexpr double kDots[] = {1, 3};
  // A count of 0 turns dots off. It is set on each call because the context keeps the dots of the
  // last stroke.
  cairo_set_dash(to, kDots, stroke.Dotted && HasFewDots(to) ? 2 : 0, 0);
  const auto paint = [&](std::uint32_t color) {
    SetColor(to, color);
    if (stroke.Filled) cairo_fill_preserve(to);
    cairo_stroke(to);
  };
  if (stroke.Shadow) {
    cairo_new_path(to);
    // Points are moved when they are appended, so (10, 10) lands at (11, 11). The matrix goes back
    // at once, and the path for the real color is appended unmoved.
    cairo_translate(to, 1, 1);
    cairo_append_path(to, path.get());
    cairo_identity_matrix(to);
    paint(black);
    // Painting the shadow has used up the path, so it is added again, to be painted on top.
    cairo_append_path(to, path.get());
  }
  paint(stroke.Color);
}

template <class AddPath>
void Canvas::Drawing::CoverOutside(std::uint32_t color, AddPath add_path) {
  cairo_t* to = context.get();
  cairo_new_path(to);
  if (!add_path(to)) return;
  cairo_close_path(to);
  // With the even-odd rule, a point outside the shape lies in the rectangle alone and is filled;
  // one inside lies in both and is left as it was. Parts of the shape beyond the picture don't
  // matter, as nothing is drawn there.
  cairo_rectangle(to, 0, 0, size.X, size.Y);
  cairo_set_fill_rule(to, CAIRO_FILL_RULE_EVEN_ODD);
  SetColor(to, color);
  cairo_fill(to);
  // Draw fills by the winding rule, so it has to be put back.
  cairo_set_fill_rule(to, CAIRO_FILL_RULE_WINDING);
}

// A text is mostly measured before it is drawn, and laid out once for both.
PangoLayout* Canvas::Drawing::Lay(std::string_view text, const TextFont& font) {
  // The layout is made with the first text, so a canvas that only draws shapes doesn't pay for it.
  if (!layout) {
    layout.reset(pango_cairo_create_layout(context.get()));
    const std::unique_ptr<cairo_font_options_t, With<cairo_font_options_destroy>> options(
        cairo_font_options_create());
    cairo_font_options_set_antialias(  // no colored edges
        options.get(), edges == Edges::Sharp ? CAIRO_ANTIALIAS_NONE : CAIRO_ANTIALIAS_GRAY);
    pango_cairo_context_set_font_options(pango_layout_get_context(layout.get()), options.get());
  }
  if (font != laid_font) {
    const Font description(pango_font_description_new());
    pango_font_description_set_family(description.get(), font.Name.c_str());
    // Pango counts in 1,024ths of a unit, and an absolute size doesn't depend on the resolution:
    // 12 becomes 12,288, which is 12 pixels.
    pango_font_description_set_absolute_size(description.get(), font.Size * PANGO_SCALE);
    if (font.Bold) pango_font_description_set_weight(description.get(), PANGO_WEIGHT_BOLD);
    if (font.Italic) pango_font_description_set_style(description.get(), PANGO_STYLE_ITALIC);
    pango_layout_set_font_description(layout.get(), description.get());
    laid_font = font;
  }
  // Compared after the repair and the cut, as that is what the layout holds. Texts that differ
  // only behind the cut count as the same.
  if (std::string drawable = Drawable(text); drawable != laid_text) {
    laid_text = std::move(drawable);
    pango_layout_set_text(layout.get(), laid_text.data(), static_cast<int>(laid_text.size()));
  }
  return layout.get();
}

void Canvas::Drawing::Show(PangoLayout* text, double x, double y, std::uint32_t color) {
  SetColor(context.get(), color);
  cairo_move_to(context.get(), std::round(x), std::round(y));  // sharp letters
  pango_cairo_show_layout(context.get(), text);
}

Canvas::Canvas(Bitmap& bitmap, Edges edges, std::uint32_t black)
    : drawing_(std::make_unique<Drawing>(bitmap, edges, black)) {}

Canvas::~Canvas() = default;

void Canvas::Polyline(std::span<const TFloat64Point> points, const Stroke& stroke) {
  drawing_->Draw(stroke, [&](cairo_t* context) { return AddPolyline(context, points); });
}

void Canvas::Ellipse(const Oval& oval, const Stroke& stroke) {
  drawing_->Draw(stroke, [&](cairo_t* context) { return AddEllipse(context, oval); });
}

void Canvas::Arrow(TFloat64Point from, TFloat64Point to, double head, const Stroke& stroke) {
  const double length = std::hypot(to.X - from.X, to.Y - from.Y);
  // Written this way round so that NaN returns as well as a length of 0, by which the next line
  // would divide.
  if (!(length > 0)) return;
  const TFloat64Point along = (to - from) * (1 / length), across{-along.Y, along.X};
  // The shaft ends at the base of the head, or a wide line would stick out around the tip. From
  // (0, 0) to (10, 0) with a head of 4, the base is (6, 0) and the triangle (10, 0), (6, 2), (6,
  // -2). A head longer than the arrow begins at its start.
  const TFloat64Point base = to - along * std::min(head, length);
  const TFloat64Point shaft[] = {from, base};
  const TFloat64Point triangle[] = {to, base + across * (head / 2), base - across * (head / 2)};
  Polyline(shaft, stroke);
  Stroke filled = stroke;
  filled.Filled = true;
  // A wide stroke would go around the triangle as well and make the head larger than asked for.
  filled.Width = 1;
  Polyline(triangle, filled);
}

void Canvas::CoverOutside(std::span<const TFloat64Point> polygon, std::uint32_t color) {
  drawing_->CoverOutside(color, [&](cairo_t* context) { return AddPolyline(context, polygon); });
}

void Canvas::CoverOutside(const Oval& oval, std::uint32_t color) {
  drawing_->CoverOutside(color, [&](cairo_t* context) { return AddEllipse(context, oval); });
}

TPoint Canvas::Measure(std::string_view text, const TextFont& font) {
  TPoint size;
  pango_layout_get_pixel_size(drawing_->Lay(text, font), &size.X, &size.Y);
  return size;
}

void Canvas::Text(std::string_view text, TFloat64Point top_left, TextAlignment alignment,
                  const TextFont& font, std::uint32_t color) {
  if (!IsDrawable(top_left)) return;
  constexpr PangoAlignment kAlignments[] = {PANGO_ALIGN_LEFT, PANGO_ALIGN_CENTER,
                                            PANGO_ALIGN_RIGHT};
  PangoLayout* layout = drawing_->Lay(text, font);
  // Places the lines of a text against each other; the corner stays the top left of the whole
  // block. The table is indexed by the value of TextAlignment, so both need the same order.
  pango_layout_set_alignment(layout, kAlignments[static_cast<int>(alignment)]);
  // The shadow comes first, one pixel to the right and down, so that the letters cover it.
  drawing_->Show(layout, top_left.X + 1, top_left.Y + 1, drawing_->black);
  drawing_->Show(layout, top_left.X, top_left.Y, color);
}

void Canvas::ReversedText(std::string_view text, TFloat64Point top_left, const TextFont& font,
                          std::uint32_t color) {
  if (!IsDrawable(top_left)) return;
  const TPoint size = Measure(text, font);
  cairo_t* context = drawing_->context.get();
  cairo_new_path(context);
  // Rounded just as Show rounds the letters, so that box and text move together.
  cairo_rectangle(context, std::round(top_left.X), std::round(top_left.Y), size.X, size.Y);
  SetColor(context, color);
  cairo_fill(context);
  // Pure blue has a gray of 28 and gets white letters; pure green has 149 and gets those in the
  // canvas's black. With sharp edges it is always the latter.
  const bool is_dark = drawing_->edges == Edges::Smooth && Bitmap::ToGray(color) < 128;
  drawing_->Show(drawing_->Lay(text, font), top_left.X, top_left.Y,
                 is_dark ? 0xFFFFFF : drawing_->black);
}

void Canvas::Picture(const Bitmap& picture, TPoint top_left) {
  const Surface source = SurfaceOf(const_cast<Bitmap&>(picture));  // is only read
  cairo_t* context = drawing_->context.get();
  // The context keeps this source after the return, though the pixels belong to the picture. What
  // draws next has to set its own source first, as all the methods here do.
  cairo_set_source_surface(context, source.get(), top_left.X, top_left.Y);
  cairo_paint(context);
}

}  // namespace station
