// A form as a front end makes it. It remembers its place, and looks the same on every monitor.
//
//   example_form [PICTURE]
//
// PICTURE is a file that gets the form as a PNG; the program then ends.

#include "ui/form.h"

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QScreen>
#include <QSettings>
#include <QTableWidget>

#include "ui/form_globals.h"

using namespace station;

namespace {

class TPatientForm : public TZRForm {
 public:
  TPatientForm() {
    setWindowTitle("Patients");
    auto* content = new QWidget;
    setCentralWidget(content);
    auto* layout = new QVBoxLayout(content);

    auto* fields = new QFormLayout;
    fields->addRow("Name:", new QLineEdit("Doe"));
    auto* sex = new QComboBox;
    sex->addItems({"Any", "Female", "Male"});
    fields->addRow("Sex:", sex);
    layout->addLayout(fields);

    auto* patients = new QTableWidget(2, 2);
    patients->setHorizontalHeaderLabels({"Patient", "Born"});
    patients->setItem(0, 0, new QTableWidgetItem("Doe, Jane"));
    patients->setItem(0, 1, new QTableWidgetItem("1961-04-12"));
    patients->setItem(1, 0, new QTableWidgetItem("Doe, John"));
    patients->setItem(1, 1, new QTableWidgetItem("1958-11-30"));
    layout->addWidget(patients);
    layout->addWidget(new QDialogButtonBox(QDialogButtonBox::Open | QDialogButtonBox::Close));

    options.AutoScaleOnMonitorMovement = true;
  }
};

}  // namespace

int main(int count, char** arguments) {
  qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");  // forms scale themselves
  if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
    qputenv("QT_QPA_PLATFORM", "xcb");  // Wayland lets no program place its windows
  const QApplication application(count, arguments);

  TZRFormGlobals& globals = TZRFormGlobals::GetInstance();
  globals.MonitorDpiFunction = [](const QScreen& monitor) {
    return qRound(monitor.logicalDotsPerInch());
  };
  QSettings places("tolvane-station", "forms");
  globals.FormPersistanceLoadEvent = [&](TZRFormStorage& storage) {
    const auto text = places.value(QString::fromStdString(storage.StorageName)).toString();
    storage.ReadFromJSON(text.toStdString());
    return !text.isEmpty();
  };
  globals.FormPersistanceSaveEvent = [&](const TZRFormStorage& storage) {
    places.setValue(QString::fromStdString(storage.StorageName),
                    QString::fromStdString(storage.WriteToJSON()));
  };

  TPatientForm form;
  form.show();
  if (count == 1) return application.exec();
  return form.grab().save(arguments[1], "PNG") ? 0 : 1;
}
