/*
 * Checks the arithmetic of zooming first, with Zoomed and ZoomFactorForDpi on plain numbers, then
 * TFormResizer on real widgets. The tests of forms keep one order: build the form at its unzoomed
 * size, call InitializeForm, then ResizeAll with a factor, and compare what Qt reports. A factor
 * counts from the sizes the form was initialized with and not from the zoom before, so going back
 * to 1 brings the first numbers back.
 */
#include "ui/resizer.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QGridLayout>
#include <QHeaderView>
#include <QTableWidget>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <QWidget>
#include <array>

using namespace station;

TEST(Resizer, RoundsBoundsToEvenAndFontsDown) {
  // At 1.5 the width 75 becomes 112.5 and goes to the even 112, the height 25 becomes 37.5 and
  // goes to the even 38. The font of 11 becomes 16.5 and is cut to 16.
  const ControlMeasures designed{{10, 20, 75, 25}, {0, 25}, {100, 25}, 11};
  EXPECT_EQ(Zoomed(designed, 1.5), (ControlMeasures{{15, 30, 112, 38}, {0, 38}, {150, 38}, 16}));
  // Here 100 * 1.125 is 112.5 as well, but a maximum goes up to 113 where a width went to 112.
  EXPECT_EQ(Zoomed(designed, 1.125).maximum, QSize(113, 28));
  // Qt's QWIDGETSIZE_MAX stands for no maximum, so it must come through unmultiplied.
  EXPECT_EQ(Zoomed({{}, {}, {QWIDGETSIZE_MAX, QWIDGETSIZE_MAX}}, 2).maximum.width(),
            QWIDGETSIZE_MAX);
}

TEST(Resizer, KeepsFontsLegible) {
  struct Case {
    int height;
    double factor;
    TResizeConstraints limits;
    int zoomed;
  };
  // A height of 4 stays at 4 when the zoom gives 6, but takes the 7 of 1.75. The limits are the
  // smallest and the largest height, with 0 for none: 24 is held at 20, and 10 is raised to 12. At
  // factor 1 the limit of 20 leaves a font of 24 as it is.
  for (const Case& c : {Case{4, 1.5, {}, 4}, Case{4, 1.75, {}, 7}, Case{16, 1.5, {0, 20}, 20},
                        Case{8, 1.25, {12, 0}, 12}, Case{24, 1, {0, 20}, 24}})
    EXPECT_EQ(Zoomed({{}, {}, {}, c.height}, c.factor, c.limits).font_height, c.zoomed) << c.height;
}

TEST(Resizer, TakesTheFactorFromTheDensity) {
  // The factor is the density over 96, held between 1 and 6: 240 / 96 is 2.5, 72 / 96 would shrink
  // the form, and 700 / 96 would be more than 7.
  EXPECT_EQ(ZoomFactorForDpi(240), 2.5);
  EXPECT_EQ(ZoomFactorForDpi(72), 1);
  EXPECT_EQ(ZoomFactorForDpi(700), 6);
}

TEST(Resizer, LeavesAloneWhatSaysSo) {
  struct Own : QWidget, IEasySize {
    using QWidget::QWidget;
    // Returning true says that the control has dealt with the factor itself, so its bounds stay
    // untouched.
    bool ResizeSelf(double factor) override {
      zoom = factor;
      return true;
    }
    double zoom = 0;
  };
  struct Never : QWidget, INoEasySize {
    using QWidget::QWidget;
  };
  // The form is declared before its children and so destroyed after them. A Qt parent deletes the
  // children it still has, and these live on the stack.
  QWidget form;
  Own own(&form);
  Never never(&form);
  // The mark on a control covers what lies inside it, too: this child carries none of its own.
  QWidget inside(&never), refused(&form), wide(&form);
  const QRect bounds(10, 10, 100, 100);
  for (QWidget* control : {static_cast<QWidget*>(&own), &inside, &refused, &wide})
    control->setGeometry(bounds);

  TFormResizer resizer(form);
  resizer.InitializeForm([&](QWidget& control, TResizeOptions& options, TResizeConstraints&) {
    if (&control == &refused) options = 0;
    if (&control == &wide) options = frszWidthOnly;
  });
  resizer.ResizeAll(2);
  EXPECT_EQ(own.zoom, 2);
  EXPECT_EQ(own.geometry(), bounds);
  EXPECT_EQ(inside.geometry(), bounds);
  EXPECT_EQ(refused.geometry(), bounds);
  EXPECT_EQ(wide.geometry(), QRect(10, 10, 200, 100));
}

TEST(Resizer, ZoomsTheGapsOfLayouts) {
  QWidget form, above(&form), below(&form), left(&form), right(&form);
  auto* const column = new QVBoxLayout(&form);
  column->setSpacing(0);
  column->addWidget(&above);
  column->addSpacing(40);
  column->addWidget(&below);
  auto* const grid = new QGridLayout;
  grid->setSpacing(0);
  grid->addWidget(&left, 0, 0);
  grid->addWidget(&right, 2, 2);
  // Nothing stands in column 1 or row 1 of the grid, so their minimum sizes alone make the gaps.
  grid->setColumnMinimumWidth(1, 50);
  grid->setRowMinimumHeight(1, 10);
  column->addLayout(grid);
  for (QWidget* control : {&above, &below, &left, &right}) control->setFixedSize(20, 20);

  TFormResizer resizer(form);
  resizer.InitializeForm();
  const auto gaps = [&](double factor) {
    resizer.ResizeAll(factor);
    form.adjustSize();
    // bottom() and right() name the last pixel inside. A control at 0 with a height of 20 ends at
    // 19, so with the next one at 60 the gap is 60 - 19 - 1 = 40.
    return std::array{below.y() - above.geometry().bottom() - 1,
                      right.x() - left.geometry().right() - 1,
                      right.y() - left.geometry().bottom() - 1};
  };
  EXPECT_EQ(gaps(2), (std::array{80, 100, 20}));
  EXPECT_EQ(gaps(1), (std::array{40, 50, 10}));
}

TEST(Resizer, ZoomsTheColumnsAndRowsOfTables) {
  QWidget form;
  QTableWidget table(2, 4, &form);
  table.setColumnWidth(1, 75);
  table.setColumnHidden(2, true);
  // The default sizes depend on the style, so they are read and not written down as numbers.
  const int width = table.columnWidth(0), height = table.rowHeight(0);

  TFormResizer resizer(form);
  resizer.InitializeForm();
  table.setColumnWidth(3, 170);  // as it was when the form was closed on this monitor
  resizer.ResizeAll(2);
  // A width set between InitializeForm and the first ResizeAll counts as zoomed already: 170 stays
  // at factor 2 and becomes 85 at factor 1.
  EXPECT_EQ(table.columnWidth(3), 170);
  EXPECT_EQ(table.columnWidth(0), 2 * width);
  EXPECT_EQ(table.columnWidth(1), 150);
  EXPECT_EQ(table.rowHeight(1), 2 * height);
  EXPECT_TRUE(table.isColumnHidden(2));
  // What the user sets at factor 2 is taken over at the next zoom: 200 becomes 100, not the 75 of
  // the beginning.
  table.setColumnWidth(1, 200);  // by its user
  table.insertRow(2);
  // A row added later has the zoomed height, so the default height has to be zoomed along with the
  // rows that exist.
  EXPECT_EQ(table.rowHeight(2), 2 * height);
  resizer.ResizeAll(1);
  EXPECT_EQ(table.columnWidth(0), width);
  EXPECT_EQ(table.columnWidth(1), 100);
  EXPECT_EQ(table.columnWidth(3), 85);
}

TEST(Resizer, LetsTheLastColumnFillTheTableAndNoMore) {
  QWidget form;
  form.resize(300, 300);
  QVBoxLayout layout(&form);
  QTreeWidget exams;
  exams.setHeaderLabels({"Exam", "Date"});
  layout.addWidget(&exams);

  TFormResizer resizer(form);
  resizer.InitializeForm();
  // The factors fall as well as rise, since a last column that kept its width from 2.0 would be
  // too wide at 1.25.
  for (const double factor : {1.5, 2.0, 1.25, 1.0}) {
    resizer.ResizeAll(factor);
    form.show();
    // The layout and the header get their new sizes through events, which have to run before
    // anything is measured.
    QCoreApplication::processEvents();
    EXPECT_EQ(exams.columnWidth(0), 100 * factor);
    EXPECT_EQ(exams.header()->length(), exams.viewport()->width()) << factor;
  }
}
