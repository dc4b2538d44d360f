#pragma once

#include <QMargins>
#include <QPointer>
#include <QRect>
#include <functional>
#include <utility>
#include <vector>

class QHeaderView;
class QLayout;
class QSpacerItem;
class QWidget;

namespace station {

// A control that also adapts by itself, such as one that draws its icon.
class IEasySize {
 public:
  virtual ~IEasySize() = default;
  // Returns whether the control has done all of it, so that the resizer leaves it alone.
  virtual bool ResizeSelf(double ZoomFactor) = 0;
};

// A control that the resizer leaves alone, with all that lies in it.
class INoEasySize {
 public:
  virtual ~INoEasySize() = default;
};

// What of a control follows the zoom. Of a control in a layout, these are the limits of its size.
enum TResizeOption {
  frszFont = 1,
  frszAllBounds = 2,
  frszTopLeft = 4,
  frszWidthOnly = 8,
  frszHeightOnly = 16,
};
using TResizeOptions = int;

// In pixels; 0 is no limit.
struct TResizeConstraints {
  int MinFontHeight = 0;
  int MaxFontHeight = 0;
};

// Measures of a control in pixels.
struct ControlMeasures {
  QRect bounds;
  QSize minimum;  // this and the next as in QWidget
  QSize maximum;
  int font_height = 0;        // 0 where it is the parent's
  bool has_own_font = false;  // of that height; else it comes from the style

  bool operator==(const ControlMeasures&) const = default;
};

// Returns the measures at a zoom factor, from those for 96 DPI.
ControlMeasures Zoomed(const ControlMeasures& designed, double factor,
                       const TResizeConstraints& limits = {});

// Returns 1 for 96 DPI, and never less than 1 or more than 6.
double ZoomFactorForDpi(int dpi);

// Makes a form that is laid out for 96 DPI look the same on other monitors. Whatever the factor,
// it starts from the measures that the controls had at first, so that factor 1 brings exactly these
// back.
class TFormResizer {
 public:
  // May change both for a control; without options the control stays as it is.
  using LogicOverride =
      std::function<void(QWidget& control, TResizeOptions& options, TResizeConstraints& limits)>;

  explicit TFormResizer(QWidget& owner) : owner_(owner) {}

  // Records the form and the controls that it has now. Of later ones, only those on toolbars are
  // resized that adapt by themselves.
  void InitializeForm(const LogicOverride& override_logic = {});

  void ResizeAll(double ZoomFactor);
  // Has the form zoomed from the size that it has now, which its user may have chosen. To be called
  // before a form follows its monitor. An enlarged form goes back to its normal size.
  void KeepFormSize(QSize normal_size);
  double ZoomFactor() const { return zoom_factor_; }
  // Returns the size that the form has on its monitor unless it is maximized or in full screen.
  QSize FormSize() const;

  // Whether the form itself is resized, too.
  bool ResizeOwner = true;

 private:
  struct Control {
    QPointer<QWidget> widget;
    bool is_placed;  // by its bounds, not by a layout
    TResizeOptions options;
    TResizeConstraints limits;
    ControlMeasures designed;
  };
  struct Layout {
    QPointer<QLayout> layout;
    QMargins margins;
    QSize spacing;
    std::vector<std::pair<QSpacerItem*, QSize>> gaps;
    std::vector<int> columns, rows;  // the least widths and heights of a grid's
  };
  struct Header {  // of a table
    QPointer<QHeaderView> header;
    int designed;  // for 96 DPI, of a new column or row
    // As the author of the form has left them: of a new one, then of those that are there.
    std::vector<int> sizes;
  };

  void RecordContent(QWidget& parent, const LogicOverride& override_logic);
  void RecordHeaders(const QWidget& table);
  void RecordLayout(QLayout& layout);
  void ResizeContent(double ZoomFactor);
  void Resize(const Control& control) const;
  void Resize(const Layout& layout) const;
  void Resize(Header& header, double change) const;
  void ResizeFont(const Control& control) const;
  void ResizeForm();

  QWidget& owner_;
  ControlMeasures designed_;
  QSizeF designed_form_size_;
  QSize form_size_;  // as this resizer left it
  QSize enlarged_size_;
  std::vector<Control> controls_;
  std::vector<Layout> layouts_;
  std::vector<Header> headers_;
  double zoom_factor_ = 1;
};

}  // namespace station
