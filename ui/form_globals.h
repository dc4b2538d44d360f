#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

class QScreen;
class QWidget;

namespace station {

class TZRForm;
class TZRFormStorage;

// What a program tells all of its forms. Nothing is set at start, and forms do without it.
struct TZRFormGlobals {
  static TZRFormGlobals& GetInstance();

  // Takes the lines that forms and controls log.
  std::function<void(std::string_view line)> Log;

  // Fills in what was stored under StorageName; false if there is nothing.
  std::function<bool(TZRFormStorage& storage)> FormPersistanceLoadEvent;
  std::function<void(const TZRFormStorage& storage)> FormPersistanceSaveEvent;
  // A form of this name will soon ask for what was stored.
  std::function<void(const std::string& StorageName)> FormPersistancePrefetchEvent;

  // Translates the texts of a form or a message before it is shown for the first time.
  std::function<void(QWidget& form)> Localizer;

  // Density of a monitor, usually its logicalDotsPerInch(). Without it, forms keep the size that
  // they have at 96 DPI.
  std::function<int(const QScreen& monitor)> MonitorDpiFunction;

  // Gets the keys that nothing took in the program's other windows. It closes after the forms that
  // belong to it, and stays open when one of them does.
  TZRForm* MainForm = nullptr;

  // The program must end: forms close without asking.
  bool ForcedTerminate = false;
};

// Divides each monitor into as many parts side by side as its entry says, and one more; those
// without an entry stay whole. Forms are centered on a part and maximized to one.
void SetMonitorSplits(std::vector<int> Splits);

// Whether the texts of a language ("de") lie beside the program ("Viewer.de.lng").
bool LocalizerFileExists(std::string_view language);

}  // namespace station
