#include "ui/resizer.h"

#include <QFormLayout>
#include <QGridLayout>
#include <QGuiApplication>
#include <QHeaderView>
#include <QScreen>
#include <QScrollArea>
#include <QSplitter>
#include <QStyle>
#include <QTabWidget>
#include <QToolBar>
#include <algorithm>
#include <cassert>
#include <cmath>

namespace station {
namespace {

constexpr double kDesignDpi = 96;

int Nearest(double value) {
  return static_cast<int>(std::nearbyint(value));
}

int ZoomedFontHeight(int designed, double factor, const TResizeConstraints& limits) {
  int height = static_cast<int>(designed * factor);
  if (limits.MaxFontHeight > 0) height = std::min(height, limits.MaxFontHeight);
  height = std::max(height, limits.MinFontHeight);
  constexpr int kIllegible = 6;  // such a font isn't there to be read
  return height > kIllegible ? height : designed;
}

void ZoomLimits(int& minimum, int& maximum, double factor) {
  const bool is_fixed = minimum == maximum;
  minimum = Nearest(minimum * factor);
  if (maximum < QWIDGETSIZE_MAX)
    maximum = is_fixed ? minimum : static_cast<int>(std::ceil(maximum * factor));
}

// Points follow the density of the monitor by themselves, pixels don't.
int DesignedFontHeight(const QFont& font) {
  return font.pixelSize() > 0 ? font.pixelSize() : Nearest(font.pointSizeF() * kDesignDpi / 72);
}

void SetFontHeight(QWidget& widget, int height) {
  QFont font = widget.font();
  if (font.pixelSize() == height) return;
  font.setPixelSize(height);
  widget.setFont(font);
}

// Leaves the height to the parent or to the style again. Theirs is in points, so it is only right
// where the monitor has the density for which the form is laid out.
void ResetFontHeight(QWidget& widget, int designed) {
  if (widget.logicalDpiY() != kDesignDpi) return SetFontHeight(widget, designed);
  QFont font = widget.font();
  font.setResolveMask(font.resolveMask() & ~QFont::SizeResolved);
  widget.setFont(font);
}

// When a form goes to a monitor of another density, Qt takes the fonts that widgets have from their
// parents for their own, and they would keep them from then on.
void InheritFonts(const QWidget& parent) {
  for (QWidget* widget : parent.findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
    if (widget->isWindow()) continue;
    if (!widget->testAttribute(Qt::WA_SetFont)) widget->setFont(QFont());
    InheritFonts(*widget);
  }
}

// A font that is bold, say, but as large as the parent's: its size may be the parent's, too, which
// a form around this one has zoomed already.
bool HasFontHeightOfParent(const QWidget& widget) {
  const QWidget* parent = widget.isWindow() ? nullptr : widget.parentWidget();
  return parent && DesignedFontHeight(widget.font()) == DesignedFontHeight(parent->font());
}

ControlMeasures MeasuresOf(const QWidget& widget) {
  const bool is_parents = HasFontHeightOfParent(widget);
  return {widget.geometry(), widget.minimumSize(), widget.maximumSize(),
          is_parents ? 0 : DesignedFontHeight(widget.font()),
          !is_parents && widget.testAttribute(Qt::WA_SetFont) &&
              widget.font().resolveMask() & QFont::SizeResolved};
}

// Widgets whose inner parts are their own affair.
bool IsSealed(const QWidget& widget) {
  constexpr const char* kSealed[] = {"QAbstractScrollArea", "QAbstractSpinBox", "QComboBox",
                                     "QLineEdit", "QTabBar"};
  return std::any_of(std::begin(kSealed), std::end(kSealed),
                     [&](const char* name) { return widget.inherits(name); });
}

bool IsEnlarged(const QWidget& form) {
  return form.isMaximized() || form.isFullScreen();
}

// Calls visit(control, is_placed) for each control that the author of a form put into the parent.
template <typename Visit>
void VisitContent(QWidget& parent, Visit visit) {
  if (const auto* area = qobject_cast<QScrollArea*>(&parent)) {
    if (area->widget()) visit(*area->widget(), !area->widgetResizable());
  } else if (const auto* tabs = qobject_cast<QTabWidget*>(&parent)) {
    for (int i = 0; i < tabs->count(); ++i) visit(*tabs->widget(i), false);
  } else if (const auto* splitter = qobject_cast<QSplitter*>(&parent)) {
    for (int i = 0; i < splitter->count(); ++i) visit(*splitter->widget(i), false);
  } else if (!IsSealed(parent)) {
    for (QObject* child : parent.children()) {
      auto* control = qobject_cast<QWidget*>(child);
      if (control && !control->isWindow() && !control->objectName().startsWith("qt_"))
        visit(*control, !parent.layout());
    }
  }
}

// The inner parts of a widget whose fonts somebody has set: the header of a table, say.
std::vector<QWidget*> PartsWithFonts(const QWidget& widget) {
  for (const char* holder : {"QScrollArea", "QTabWidget", "QSplitter"})
    if (widget.inherits(holder)) return {};  // in their inner parts lies what the author put there
  std::vector<QWidget*> parts;
  for (QWidget* part : widget.findChildren<QWidget*>(Qt::FindDirectChildrenOnly)) {
    if (part->isWindow() || !(IsSealed(widget) || part->objectName().startsWith("qt_"))) continue;
    QList<QWidget*> all = part->findChildren<QWidget*>();
    all.prepend(part);
    std::copy_if(all.begin(), all.end(), std::back_inserter(parts),
                 [](QWidget* each) { return each->testAttribute(Qt::WA_SetFont); });
  }
  return parts;
}

// Margins, spacings and widths of columns that nobody set come from the style, which has zoomed
// them by the density that it knows.
int Designed(int value, QStyle::PixelMetric metric, const QWidget* widget) {
  if (!widget || value != widget->style()->pixelMetric(metric, nullptr, widget)) return value;
  return Nearest(value * kDesignDpi / QGuiApplication::primaryScreen()->logicalDotsPerInch());
}

QSize SpacingOf(const QLayout& layout) {
  if (const auto* grid = qobject_cast<const QGridLayout*>(&layout))
    return {grid->horizontalSpacing(), grid->verticalSpacing()};
  if (const auto* form = qobject_cast<const QFormLayout*>(&layout))
    return {form->horizontalSpacing(), form->verticalSpacing()};
  return {layout.spacing(), layout.spacing()};
}

void SetSpacing(QLayout& layout, QSize spacing) {
  if (auto* grid = qobject_cast<QGridLayout*>(&layout)) {
    grid->setHorizontalSpacing(spacing.width());
    grid->setVerticalSpacing(spacing.height());
  } else if (auto* form = qobject_cast<QFormLayout*>(&layout)) {
    form->setHorizontalSpacing(spacing.width());
    form->setVerticalSpacing(spacing.height());
  } else {
    layout.setSpacing(spacing.width());
  }
}

std::vector<std::pair<QSpacerItem*, QSize>> GapsOf(const QLayout& layout) {
  std::vector<std::pair<QSpacerItem*, QSize>> gaps;
  for (int i = 0; i < layout.count(); ++i)
    if (QSpacerItem* gap = layout.itemAt(i)->spacerItem()) gaps.emplace_back(gap, gap->sizeHint());
  return gaps;
}

// While this lives, the last column has its own width, and not the one by which it fills the table.
// Qt would never make it narrower than a width that it is given.
class LastColumnUnstretched {
 public:
  explicit LastColumnUnstretched(QHeaderView& header)
      : header_(header), was_stretched_(header.stretchLastSection()) {
    header_.setStretchLastSection(false);
  }
  ~LastColumnUnstretched() { header_.setStretchLastSection(was_stretched_); }
  LastColumnUnstretched(const LastColumnUnstretched&) = delete;
  LastColumnUnstretched& operator=(const LastColumnUnstretched&) = delete;

 private:
  QHeaderView& header_;
  const bool was_stretched_;
};

// Of a new column or row, then of those that are there; 0 of hidden ones.
std::vector<int> SectionSizes(const QHeaderView& header) {
  std::vector<int> sizes{header.defaultSectionSize()};
  for (int i = 0; i < header.count(); ++i) sizes.push_back(header.sectionSize(i));
  return sizes;
}

// Users bring others there while the form is open.
void ResizeButtonsOfToolBars(const QWidget& form, double factor) {
  for (const QToolBar* bar : form.findChildren<QToolBar*>(Qt::FindDirectChildrenOnly)) {
    for (QWidget* button : bar->findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
      if (auto* own = dynamic_cast<IEasySize*>(button)) own->ResizeSelf(factor);
  }
}

}  // namespace

ControlMeasures Zoomed(const ControlMeasures& designed, double factor,
                       const TResizeConstraints& limits) {
  if (factor == 1) return designed;
  ControlMeasures zoomed = designed;
  const QRect& bounds = designed.bounds;
  zoomed.bounds = {Nearest(bounds.x() * factor), Nearest(bounds.y() * factor),
                   Nearest(bounds.width() * factor), Nearest(bounds.height() * factor)};
  ZoomLimits(zoomed.minimum.rwidth(), zoomed.maximum.rwidth(), factor);
  ZoomLimits(zoomed.minimum.rheight(), zoomed.maximum.rheight(), factor);
  if (designed.font_height)
    zoomed.font_height = ZoomedFontHeight(designed.font_height, factor, limits);
  return zoomed;
}

double ZoomFactorForDpi(int dpi) {
  return std::clamp(dpi / kDesignDpi, 1.0, 6.0);
}

void TFormResizer::InitializeForm(const LogicOverride& override_logic) {
  assert(controls_.empty() && layouts_.empty());  // what has been zoomed isn't as it was designed
  designed_ = MeasuresOf(owner_);
  form_size_ = owner_.size();
  designed_form_size_ = form_size_;
  RecordContent(owner_, override_logic);
}

void TFormResizer::RecordContent(QWidget& parent, const LogicOverride& override_logic) {
  if (parent.layout()) RecordLayout(*parent.layout());
  VisitContent(parent, [&](QWidget& widget, bool is_placed) {
    if (dynamic_cast<const INoEasySize*>(&widget)) return;
    Control control{&widget, is_placed, frszFont | frszAllBounds, {}, MeasuresOf(widget)};
    if (override_logic) override_logic(widget, control.options, control.limits);
    if (control.options) controls_.push_back(control);
    if (control.options & frszAllBounds) RecordHeaders(widget);
    for (QWidget* part : PartsWithFonts(widget))
      controls_.push_back({part, false, frszFont, {}, MeasuresOf(*part)});
    RecordContent(widget, override_logic);
  });
}

void TFormResizer::RecordHeaders(const QWidget& table) {
  for (QHeaderView* header : table.findChildren<QHeaderView*>(Qt::FindDirectChildrenOnly)) {
    const auto metric = header->orientation() == Qt::Horizontal
                            ? QStyle::PM_HeaderDefaultSectionSizeHorizontal
                            : QStyle::PM_HeaderDefaultSectionSizeVertical;
    const LastColumnUnstretched unstretched(*header);
    headers_.push_back(
        {header, Designed(header->defaultSectionSize(), metric, header), SectionSizes(*header)});
  }
}

void TFormResizer::RecordLayout(QLayout& layout) {
  if (!layout.inherits("QBoxLayout") && !layout.inherits("QGridLayout") &&
      !layout.inherits("QFormLayout"))
    return;  // those of main windows and the like
  const QWidget* const widget = layout.parentWidget();
  const QMargins margins = layout.contentsMargins();
  const QSize spacing = SpacingOf(layout);
  layouts_.push_back({&layout,
                      {Designed(margins.left(), QStyle::PM_LayoutLeftMargin, widget),
                       Designed(margins.top(), QStyle::PM_LayoutTopMargin, widget),
                       Designed(margins.right(), QStyle::PM_LayoutRightMargin, widget),
                       Designed(margins.bottom(), QStyle::PM_LayoutBottomMargin, widget)},
                      {Designed(spacing.width(), QStyle::PM_LayoutHorizontalSpacing, widget),
                       Designed(spacing.height(), QStyle::PM_LayoutVerticalSpacing, widget)},
                      GapsOf(layout),
                      {},
                      {}});
  if (const auto* grid = qobject_cast<const QGridLayout*>(&layout)) {
    Layout& recorded = layouts_.back();
    for (int i = 0; i < grid->columnCount(); ++i)
      recorded.columns.push_back(grid->columnMinimumWidth(i));
    for (int i = 0; i < grid->rowCount(); ++i) recorded.rows.push_back(grid->rowMinimumHeight(i));
  }
  for (int i = 0; i < layout.count(); ++i)
    if (QLayout* inner = layout.itemAt(i)->layout()) RecordLayout(*inner);
}

void TFormResizer::ResizeAll(double ZoomFactor) {
  assert(ZoomFactor > 0);
  // Its own lock, not that of a form around it, which ends without this one.
  const bool was_locked = owner_.testAttribute(Qt::WA_ForceUpdatesDisabled);
  owner_.setUpdatesEnabled(false);
  const bool resizes_form = ResizeOwner && owner_.isWindow();
  const double change = ZoomFactor / zoom_factor_;
  if (resizes_form && !owner_.isVisible() && !owner_.testAttribute(Qt::WA_Resized)) {
    // Nobody gave it a size, so it takes what its content asks for at 96 DPI, by which the style
    // has to measure, too.
    const bool was_set = QCoreApplication::testAttribute(Qt::AA_Use96Dpi);
    QCoreApplication::setAttribute(Qt::AA_Use96Dpi);
    ResizeContent(1);
    owner_.adjustSize();
    QCoreApplication::setAttribute(Qt::AA_Use96Dpi, was_set);
    form_size_ = owner_.size();
    designed_form_size_ = form_size_;
  }
  KeepFormSize(owner_.normalGeometry().size());
  ResizeContent(ZoomFactor);
  for (Header& header : headers_) Resize(header, change);
  if (resizes_form) ResizeForm();
  if (!owner_.isWindow()) form_size_ = {};  // the form around it sees to its size
  owner_.setUpdatesEnabled(!was_locked);
}

void TFormResizer::ResizeContent(double ZoomFactor) {
  zoom_factor_ = ZoomFactor;
  ResizeFont({&owner_, false, frszFont, {}, designed_});
  InheritFonts(owner_);
  for (const Layout& layout : layouts_) Resize(layout);
  for (const Control& control : controls_) Resize(control);
  ResizeButtonsOfToolBars(owner_, ZoomFactor);
}

void TFormResizer::Resize(const Layout& layout) const {
  if (!layout.layout) return;
  const auto zoomed = [&](int length) { return Nearest(length * zoom_factor_); };
  layout.layout->setContentsMargins(zoomed(layout.margins.left()), zoomed(layout.margins.top()),
                                    zoomed(layout.margins.right()),
                                    zoomed(layout.margins.bottom()));
  SetSpacing(*layout.layout, {zoomed(layout.spacing.width()), zoomed(layout.spacing.height())});
  for (const auto& [gap, size] : layout.gaps) {
    if (layout.layout->indexOf(gap) < 0) continue;  // somebody has taken it out
    const QSizePolicy policy = gap->sizePolicy();
    gap->changeSize(zoomed(size.width()), zoomed(size.height()), policy.horizontalPolicy(),
                    policy.verticalPolicy());
  }
  if (auto* grid = qobject_cast<QGridLayout*>(layout.layout.data())) {
    for (std::size_t i = 0; i < layout.columns.size(); ++i)
      grid->setColumnMinimumWidth(static_cast<int>(i), zoomed(layout.columns[i]));
    for (std::size_t i = 0; i < layout.rows.size(); ++i)
      grid->setRowMinimumHeight(static_cast<int>(i), zoomed(layout.rows[i]));
  }
  layout.layout->invalidate();
}

// Columns and rows go on from the size that their user has given them. What differs from the
// author's the first time comes from the form's storage, and is for this monitor.
void TFormResizer::Resize(Header& recorded, double change) const {
  if (!recorded.header) return;
  QHeaderView& header = *recorded.header;
  const LastColumnUnstretched unstretched(header);
  const std::vector<int> present = SectionSizes(header), designed = std::move(recorded.sizes);
  recorded.sizes.clear();
  const auto zoomed = [&](std::size_t i) {
    if (i < designed.size() && present[i] != designed[i]) return present[i];
    const bool is_new = !designed.empty() && present[i] == designed[0];
    return Nearest((is_new ? recorded.designed : present[i]) * change);
  };
  header.setDefaultSectionSize(zoomed(0));  // and that of all there are
  for (std::size_t i = 1; i < present.size(); ++i)
    if (present[i]) header.resizeSection(static_cast<int>(i) - 1, zoomed(i));
}

void TFormResizer::Resize(const Control& control) const {
  if (!control.widget) return;
  QWidget& widget = *control.widget;
  if (auto* own = dynamic_cast<IEasySize*>(&widget); own && own->ResizeSelf(zoom_factor_)) return;

  if (control.options & frszFont) ResizeFont(control);
  if (control.options == frszFont) return;

  const ControlMeasures zoomed = Zoomed(control.designed, zoom_factor_, control.limits);
  ControlMeasures measures = control.designed;
  if (control.options & (frszAllBounds | frszTopLeft))
    measures.bounds.moveTopLeft(zoomed.bounds.topLeft());
  if (control.options & (frszAllBounds | frszWidthOnly)) {
    measures.bounds.setWidth(zoomed.bounds.width());
    measures.minimum.setWidth(zoomed.minimum.width());
    measures.maximum.setWidth(zoomed.maximum.width());
  }
  if (control.options & (frszAllBounds | frszHeightOnly)) {
    measures.bounds.setHeight(zoomed.bounds.height());
    measures.minimum.setHeight(zoomed.minimum.height());
    measures.maximum.setHeight(zoomed.maximum.height());
  }
  widget.setMinimumSize(measures.minimum);
  widget.setMaximumSize(measures.maximum);
  if (control.is_placed) widget.setGeometry(measures.bounds);
}

void TFormResizer::ResizeFont(const Control& control) const {
  QWidget& widget = *control.widget;
  int height = Zoomed(control.designed, zoom_factor_, control.limits).font_height;
  if (!height) {
    if (!widget.testAttribute(Qt::WA_SetFont) || !widget.parentWidget()) return;
    const int parent = DesignedFontHeight(widget.parentWidget()->font());
    height = ZoomedFontHeight(parent, 1, control.limits);
  }
  if (zoom_factor_ == 1 && !control.designed.has_own_font) {
    ResetFontHeight(widget, height);
  } else {
    SetFontHeight(widget, height);
  }
}

void TFormResizer::KeepFormSize(QSize normal_size) {
  const bool is_enlarged = IsEnlarged(owner_);
  if (is_enlarged && !owner_.isVisible()) return;
  // The desktop gives an enlarged form its former size back, perhaps on its former monitor, and a
  // little after the form has heard that it is no longer enlarged.
  if (is_enlarged) enlarged_size_ = owner_.size();
  const QSize size = is_enlarged ? normal_size : owner_.size();
  if (size == form_size_ || size == enlarged_size_) return;
  // On a denser monitor texts grow at once and may have enlarged the form.
  if (size == form_size_.expandedTo(owner_.minimumSizeHint())) return;
  designed_form_size_ = QSizeF(size) / zoom_factor_;
  form_size_ = size;
}

QSize TFormResizer::FormSize() const {
  return {Nearest(designed_form_size_.width() * zoom_factor_),
          Nearest(designed_form_size_.height() * zoom_factor_)};
}

void TFormResizer::ResizeForm() {
  const ControlMeasures zoomed = Zoomed(designed_, zoom_factor_);
  owner_.setMinimumSize(zoomed.minimum);
  owner_.setMaximumSize(zoomed.maximum);
  if (IsEnlarged(owner_)) return;
  owner_.resize(FormSize());
  if (owner_.layout()) owner_.layout()->activate();  // which may need more
  form_size_ = owner_.size();
}

}  // namespace station
