#include "imaging/layers/annotation_layout.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "platform/unicode.h"

namespace station {
namespace {

constexpr int kMargin = 1;

std::vector<std::string> SplitLines(std::string_view text) {
  std::vector<std::string> lines;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find_first_of("\r\n"), text.size());
    lines.emplace_back(text.substr(0, end));
    text.remove_prefix(end);
    text.remove_prefix(text.starts_with("\r\n") ? 2 : std::min<std::size_t>(1, text.size()));
  }
  return lines;
}

// Takes the signs out of a line.
decltype(TDispSize::Reversed) TakeReversed(std::string& line) {
  decltype(TDispSize::Reversed) reversed;
  for (std::size_t begin; (begin = line.find(kReverseBegin)) != std::string::npos;) {
    line.erase(begin, kReverseBegin.size());
    const std::size_t end = std::min(line.find(kReverseEnd, begin), line.size());
    line.erase(end, kReverseEnd.size());
    reversed.emplace_back(begin, end);
  }
  return reversed;
}

// Over the same part of the text as it stands there already.
void DrawReversed(Canvas& canvas, const TDispSize& text, const TextFont& font,
                  std::uint32_t color) {
  for (const auto& [begin, end] : text.Reversed) {
    const int left = text.Rect.Left + canvas.Measure(text.Text.substr(0, begin), font).X;
    canvas.ReversedText(text.Text.substr(begin, end - begin), TFloat64Point(left, text.Rect.Top),
                        font, color);
  }
}

bool Overlap(const TRect& a, const TRect& b) {
  return a.Left < b.Right && b.Left < a.Right && a.Top < b.Bottom && b.Top < a.Bottom;
}

TextAlignment AlignmentAt(TZRAnnotationLocation place) {
  switch (place) {
    case alTop:
    case alBottom:
      return TextAlignment::Center;
    case alRight:
    case alTopRight:
    case alBottomRight:
      return TextAlignment::Right;
    default:
      return TextAlignment::Left;
  }
}

}  // namespace

TAnnotationCalc::TAnnotationCalc(Canvas& canvas, const TextFont& font, TPoint picture)
    : canvas_(canvas), font_(font), picture_(picture) {
  SetRoom({0, 0, picture.X, picture.Y});
}

void TAnnotationCalc::SetRoom(const TRect& room) {
  room_ = room;
  ClearDispPars();
}

void TAnnotationCalc::ClearDispPars() {
  region_ = {room_.Left + kMargin, room_.Top + kMargin, room_.Right - kMargin,
             room_.Bottom - kMargin};
  texts_.clear();
  is_complete_ = true;
}

void TAnnotationCalc::AddToTDispSizes(std::string_view text, TZRAnnotationLocation place,
                                      TZRAnnotationType type, TZRAnnotationLocation name) {
  std::vector<std::string> lines = SplitLines(text);
  if (lines.empty()) return;
  std::vector<decltype(TDispSize::Reversed)> reversed;
  for (std::string& line : lines) reversed.push_back(TakeReversed(line));
  std::vector<TPoint> sizes;
  for (const std::string& line : lines) sizes.push_back(Measure(line.empty() ? " " : line));
  const int pitch = std::ranges::max(sizes, {}, &TPoint::Y).Y;
  const int height = pitch * static_cast<int>(lines.size());

  int top = room_.Top + kMargin;
  if (place == alLeft || place == alRight) top = (room_.Top + room_.Bottom - height) / 2;
  if (place == alBottom || place == alBottomLeft || place == alBottomRight) {
    top = room_.Bottom - kMargin - height;
  }
  if (place == alBottomRight) {  // above a scout, which lies there over all texts
    for (const TRect& taken : reserved_) {
      const bool is_corner = taken.Right >= room_.Right && taken.Bottom >= room_.Bottom;
      if (is_corner && taken.Left < room_.Right) top = std::min(top, taken.Top - kMargin - height);
    }
  }
  const TextAlignment alignment = AlignmentAt(place);
  for (std::size_t i = 0; i < lines.size(); ++i, top += pitch) {
    if (lines[i].empty()) continue;
    int width = sizes[i].X;
    if (type == atPatient && width > room_.Width() - 2 * kMargin) {  // whose picture is it?
      is_complete_ = false;
      lines[i] = Shorten(lines[i], 0.5);
      if (lines[i].empty()) continue;
      reversed[i].clear();
      width = Measure(lines[i]).X;
    }
    int left = room_.Left + kMargin;
    if (alignment == TextAlignment::Center) left = (room_.Left + room_.Right - width) / 2;
    if (alignment == TextAlignment::Right) left = room_.Right - kMargin - width;
    const TRect rect{left, top, left + width, top + pitch};
    const auto is_cut_there = [&](const TDispSize& other) {
      return other.AnnotType == atPatient && other.Text.ends_with("…") && Overlap(other.Rect, rect);
    };
    if (left < room_.Left || top < room_.Top || rect.Right > room_.Right ||
        rect.Bottom > room_.Bottom || std::ranges::any_of(texts_, is_cut_there)) {
      is_complete_ = false;
      continue;
    }
    texts_.push_back({rect, lines[i], alignment, type, name, 1, std::move(reversed[i])});
    if (place == alTop) region_.Top = std::max(region_.Top, rect.Bottom);
    if (place == alLeft) region_.Left = std::max(region_.Left, rect.Right);
    if (place == alRight) region_.Right = std::min(region_.Right, rect.Left);
    if (place == alBottom) region_.Bottom = std::min(region_.Bottom, rect.Top);
  }
}

std::string TAnnotationCalc::Shorten(std::string_view text, double share) const {
  constexpr std::size_t kFewest = 2;  // letters, with which a name begins to tell something
  const int most = room_.Width() - 2 * kMargin;
  if (Measure(text).X <= most) return std::string(text);
  for (std::size_t count = CharacterCount(text); count >= kFewest; --count) {
    std::string cut = std::string(text.substr(0, CharactersToBytes(text, count))) + "…";
    if (Measure(cut).X <= most * share) return cut;
  }
  return {};
}

bool TAnnotationCalc::DoesTextCollide(const TRect& rect) const {
  const auto overlaps = [&](const TRect& other) { return Overlap(other, rect); };
  return std::ranges::any_of(texts_, overlaps, &TDispSize::Rect) ||
         std::ranges::any_of(reserved_, overlaps);
}

bool TAnnotationCalc::Fits(int percent) const {
  double covered = 0;
  for (auto text = texts_.begin(); text != texts_.end(); ++text) {
    covered += double(text->Rect.Width()) * text->Rect.Height();
    if (std::any_of(texts_.begin(), text,
                    [&](const TDispSize& other) { return Overlap(other.Rect, text->Rect); })) {
      return false;
    }
  }
  return std::rint(covered * 100 / (double(room_.Width()) * room_.Height())) < percent;
}

void DrawTexts(Canvas& canvas, std::span<const TDispSize> texts, const TextFont& font,
               std::uint32_t color) {
  for (const TDispSize& text : texts) {
    const TextFont own = Enlarge(font, text.Enlarged);
    canvas.Text(text.Text, TFloat64Rect(text.Rect).TopLeft(), text.Just, own, color);
    DrawReversed(canvas, text, own, color);
  }
}

}  // namespace station
