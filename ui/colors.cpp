#include "ui/colors.h"

#include <QGuiApplication>
#include <QPalette>

namespace station {

namespace {

struct SkinColors {
  TColor dark;
  TColor other;
};

constexpr SkinColors kSkinColors[] = {
    {0x000000, clWindow},  // 0
    {0x000000, clWindow},     {0x000000, clWindow},         {0xFFFFFF, clWindowFrame},
    {0xFFFFFF, clWindowText}, {clWindow, clWindow},         {0x8C5800, 0x8C5800},
    {0x1A1A1A, 0xC0C0C0},     {0x333333, 0xE3E3E3},         {0x333333, clWindow},
    {0xC2C77A, clBtnFace},  // 10
    {0xFFFFFF, clGrayText},   {0x000000, clWindow},         {0xD5D7A2, 0xD5D7A2},
    {0x171717, 0x171717},     {0xFFE2F9, 0x3B3B3B},         {0xFFFFFF, 0x000000},
    {0x8A8A8A, 0xC4F9FD},     {0xC2C77A, 0xF0CAA6},         {0xD5D7A2, 0xFFFFFF},
    {0x8C5800, clBtnFace},  // 20
    {0xFFFFFF, 0x000000},     {0x10231D, 0x868A6A},         {0x808080, 0x808080},
    {0xC0C0C0, 0xFFFFFF},     {0x0000FF, 0xC8D0D4},         {0x2B332E, 0x989964},
    {0xC2C77A, 0xF0CAA6},     {0xE79661, 0xF0CAA6},         {0xFFFFFF, clWindowText},
    {0x000000, clBtnFace},  // 30
    {0xC0C0C0, 0xC0C0C0},     {clWindowText, clWindowText}, {0x60A4F4, 0x0000FF},
    {clWindow, 0x000080},     {0x2FFFAD, 0x008000},         {0xFFFF00, 0xFF0000},
    {0xBDF2FF, 0xBDF2FF},     {0x6666F7, 0x0000FF},         {clWindowText, clWindowText},
    {0xF0CAA6, 0xFF0000},  // 40
    {0x00FF00, 0x008000},
};

QPalette::ColorRole Role(TColor color) {
  switch (color) {
    case clWindowFrame:
      return QPalette::Dark;
    case clWindowText:
      return QPalette::Text;
    case clHighlight:
      return QPalette::Highlight;
    case clBtnFace:
      return QPalette::Button;
    default:
      return QPalette::Base;
  }
}

TColor MapToDark(TColor color, int slot) {
  switch (color) {
    case clHighlight:
      return 0xC2C77A;
    case clInactiveCaption:
      return 0xC0C0C0;
    case clWindowText:
      return 0xFFFFFF;
    case clWindow:
      return 0x414B4A;
  }
  if (color == 0xFFFFFF && slot == kListBackground) return 0x000000;
  if (slot == 6 || slot == 7) {
    if (color == clDefault) return 0x282828;
    return color == clBtnFace ? 0x8C5800 : color;
  }
  if (color == clBtnFace) return 0x000000;
  if (slot == 4 && color == clGrayText) return 0x808080;
  if (slot == 5) return color == clNone ? 0xC0C0C0 : 0xFFFFFF;
  return GetSkinColor(slot);
}

}  // namespace

QColor ToQColor(TColor color) {
  if (color == clNone) return Qt::transparent;
  if (color == clDefault) return {};
  const QPalette palette = QGuiApplication::palette();
  if (color == clGrayText) return palette.color(QPalette::Disabled, QPalette::Text);
  if (color == clInactiveCaption) return palette.color(QPalette::Inactive, QPalette::Window);
  if (color > 0xFFFFFF) return palette.color(Role(color));
  return {static_cast<int>(color & 0xFF), static_cast<int>(color >> 8 & 0xFF),
          static_cast<int>(color >> 16)};
}

bool IsDarkSkinActive() {
  const QPalette palette = QGuiApplication::palette();
  return palette.color(QPalette::Window).lightness() <
         palette.color(QPalette::WindowText).lightness();
}

TColor GetSkinColor(int slot) {
  if (slot < 0 || slot >= std::ssize(kSkinColors)) return clWindow;
  return IsDarkSkinActive() ? kSkinColors[slot].dark : kSkinColors[slot].other;
}

TColor MapSkinColor(TColor color, int slot) {
  if (IsDarkSkinActive()) return MapToDark(color, slot);
  if (slot == 5) return color == clNone ? 0xC0C0C0 : 0xFFFFFF;
  if ((slot == 6 || slot == 7) && color == clDefault) return 0x808080;
  if (slot == 6 && color == clBtnFace) return 0x8C5800;
  return color;
}

}  // namespace station
