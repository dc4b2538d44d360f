#include "foundation/config/printing_settings.h"

#include <utility>

#include "foundation/config/config_table.h"

namespace station {

TConfigPrinter::TConfigPrinter(std::string printer_name, const ConfigStores& stores)
    : name_(std::move(printer_name)),
      texts_(std::make_unique<PageTexts>(stores)),
      store_(stores.user),
      all_("All Printers\\"),
      own_(name_ + '\\') {}

TConfigPrinter::TConfigPrinter(std::string printer_name, TZRRegistry key)
    : name_(std::move(printer_name)),
      key_(std::make_unique<RegistrySettings>(std::move(key))),
      store_(*key_) {}

TConfigPrinting::TConfigPrinting(const ConfigStores& stores, const TConfigModule& table,
                                 TZRRegistry printing_key)
    : ConfigSection(stores), table_(table), printing_registry_(std::move(printing_key)) {}

bool TConfigPrinting::IsPrinterStored(const std::string& printer_name) const {
  return HasRows(printer_name) || printing_registry_.SubKey(printer_name).KeyExists();
}

void TConfigPrinting::SetCurrentPrinter(const std::string& printer_name,
                                        TConfigPrinterSettingsSource source) {
  const bool in_table = source == cppsDatabase || (source == cpssAuto && HasRows(printer_name));
  current_printer_ =
      in_table
          ? std::make_unique<TConfigPrinter>(printer_name, static_cast<ConfigStores&>(*this))
          : std::make_unique<TConfigPrinter>(printer_name, printing_registry_.SubKey(printer_name));
}

// With the backslash, the rows of "HP2" don't count for "HP".
bool TConfigPrinting::HasRows(const std::string& printer_name) const {
  return table_.HasItemsStartingWith(ConfigUser::Current, printer_name + '\\');
}

}  // namespace station
