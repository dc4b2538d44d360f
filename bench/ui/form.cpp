#include "ui/form.h"

#include <benchmark/benchmark.h>

#include <QApplication>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "ui/form_globals.h"

// Users notice what takes longer than 100 ms: that long a form may take to open. While it is
// dragged to another monitor, half of it.

namespace station {
namespace {

int density = 96;

// 300 controls.
class LargeForm : public TZRForm {
 public:
  explicit LargeForm(bool has_layout) {
    auto* content = new QWidget;
    setCentralWidget(content);
    QGridLayout* layout = has_layout ? new QGridLayout(content) : nullptr;
    for (int i = 0; i < 100; ++i) {
      QWidget* row[] = {new QLabel("Name", content), new QLineEdit("Value", content),
                        new QPushButton("Change", content)};
      for (int column = 0; column < 3; ++column) {
        const int x = i / 25 * 3 + column;
        if (layout)
          layout->addWidget(row[column], i % 25, x);
        else
          row[column]->setGeometry(x * 85, i % 25 * 30, 80, 25);
      }
    }
    resize(1100, 800);
  }
};

void Paint() {
  QCoreApplication::processEvents();
}

void OpenForm(benchmark::State& state) {
  density = 144;
  for (auto _ : state) {
    LargeForm form(state.range(0));
    form.show();
    Paint();
  }
}
BENCHMARK(OpenForm)->ArgName("layout")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

void ChangeScale(benchmark::State& state) {
  density = 96;
  LargeForm form(state.range(0));
  form.show();
  Paint();
  for (auto _ : state) {
    density = density == 96 ? 144 : 96;
    form.DoResize();
    Paint();
  }
}
BENCHMARK(ChangeScale)->ArgName("layout")->Arg(0)->Arg(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace station

int main(int count, char** arguments) {
  if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
  const QApplication application(count, arguments);
  station::TZRFormGlobals::GetInstance().MonitorDpiFunction = [](const QScreen&) {
    return station::density;
  };
  benchmark::Initialize(&count, arguments);
  benchmark::RunSpecifiedBenchmarks();
}
