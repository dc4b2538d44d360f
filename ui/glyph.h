#pragma once

#include <QPixmap>
#include <QString>

#include "ui/colors.h"

class QFont;
class QPainter;
class QRect;

namespace station {

// A character of the icon font, or a short text, as a button shows it.
struct TZRCanvasD2DLabel {
  QString DisplayText = QChar(0x0160);
  QString FontName;  // empty: the icon font
  int FontSize = 0;  // in points at 96 DPI; 0: as large as fits
  bool Enabled = true;

  TColor FontColor = clDefault;
  TColor BackgroundColor = clBtnFace;
  TColor BackgroundColorDisabled = 0x363636;
  bool DrawBackground = true;

  // Draws the text into the middle of the rectangle.
  void Paint(QPainter& painter, const QRect& rect) const;

  // Returns the text on a tile with round corners, or with nothing behind it. Without a text the
  // bitmap is an empty frame.
  QPixmap GenerateBitmap(int width, int height, bool transparent) const;

  TColor GetActualFontColor() const;
  TColor GetBitmapBackgroundColor() const;

 private:
  QFont Font(double points) const;
  double FittingFontSize(int width, int height) const;
};

}  // namespace station
