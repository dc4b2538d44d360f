#pragma once

#include <QColor>
#include <cstdint>

namespace station {

// A color as settings store it: 0x00BBGGRR, one of those below, which follow the palette, clNone or
// clDefault.
using TColor = std::uint32_t;
inline constexpr TColor clInactiveCaption = 0xFF000003;
inline constexpr TColor clWindow = 0xFF000005;
inline constexpr TColor clWindowFrame = 0xFF000006;
inline constexpr TColor clWindowText = 0xFF000008;
inline constexpr TColor clHighlight = 0xFF00000D;
inline constexpr TColor clBtnFace = 0xFF00000F;
inline constexpr TColor clGrayText = 0xFF000011;
inline constexpr TColor clNone = 0x1FFFFFFF;
inline constexpr TColor clDefault = 0x20000000;

// Returns a transparent color for clNone, and an invalid one for clDefault.
QColor ToQColor(TColor color);

// Whether the program shows light texts on dark windows.
bool IsDarkSkinActive();

// What a fixed color of the program is for.
enum SkinSlot { kListBackground = 1, kMandatoryText = 15, kErrorText = 38 };

// Returns the color of a slot, 0 to 41, in the active skin.
TColor GetSkinColor(int slot);

// Adapts a color that was chosen for light windows to the active skin.
TColor MapSkinColor(TColor color, int slot);

}  // namespace station
