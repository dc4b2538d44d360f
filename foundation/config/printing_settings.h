#pragma once

#include <memory>
#include <string>

#include "foundation/config/config_section.h"
#include "foundation/config/registry_settings.h"

namespace station {

class TConfigModule;

// Texts above and below a printed page, the same for every printer.
struct PageTexts : ConfigSection {
  using ConfigSection::ConfigSection;

  // clang-format off
  IZRInteger PrintHeaderFontSize{user, R"(All Printers\HeaderFontSize)", 8, {8, 72}};
  IZRString PrintHeaderFontName{user, R"(All Printers\HeaderFontName)", "Tahoma"};
  IZRInteger PrintHeaderFontStyle{user, R"(All Printers\HeaderFontStyle)", 0, {0}};
  IZRInteger PrintHeaderCenterTextAlignY{user, R"(All Printers\HeaderCenterTextAlignY)", 1, {0, 3}};
  IZRString PrintHeaderCenterTitle{user_memo, R"(All Printers\HeaderCenterTitle)"};
  IZRInteger PrintHeaderLeftTextAlignY{user, R"(All Printers\HeaderLeftTextAlignY)", 1, {0, 3}};
  IZRString PrintHeaderLeftTitle{user_memo, R"(All Printers\HeaderLeftTitle)"};
  IZRInteger PrintHeaderRightTextAlignY{user, R"(All Printers\HeaderRightTextAlignY)", 1, {0, 3}};
  IZRString PrintHeaderRightTitle{user_memo, R"(All Printers\HeaderRightTitle)"};
  IZRInteger PrintFooterFontSize{user, R"(All Printers\FooterFontSize)", 8, {8, 72}};
  IZRString PrintFooterFontName{user, R"(All Printers\FooterFontName)", "Tahoma"};
  IZRInteger PrintFooterFontStyle{user, R"(All Printers\FooterFontStyle)", 0, {0}};
  IZRInteger PrintFooterCenterTextAlignY{user, R"(All Printers\FooterCenterTextAlignY)", 1, {0, 3}};
  IZRString PrintFooterCenterTitle{user_memo, R"(All Printers\FooterCenterTitle)", "Page [Page #] of [Total Pages]"};
  IZRInteger PrintFooterLeftTextAlignY{user, R"(All Printers\FooterLeftTextAlignY)", 1, {0, 3}};
  IZRString PrintFooterLeftTitle{user_memo, R"(All Printers\FooterLeftTitle)"};
  IZRInteger PrintFooterRightTextAlignY{user, R"(All Printers\FooterRightTextAlignY)", 1, {0, 3}};
  IZRString PrintFooterRightTitle{user_memo, R"(All Printers\FooterRightTitle)", "Printed On:  [Date & Time Printed]"};
  // clang-format on
};

// The page settings of one printer, from either place where they can lie.
class TConfigPrinter {
 public:
  // In the user's rows of the CONFIG table. Printers share all but duplex and quality.
  TConfigPrinter(std::string printer_name, const ConfigStores& stores);
  // In a key of the user's registry, which has no texts for the page.
  TConfigPrinter(std::string printer_name, TZRRegistry key);

  const std::string& PrinterName() const { return name_; }
  // Null when the place has none.
  PageTexts* HeaderAndFooter() { return texts_.get(); }

 private:
  std::string name_;
  std::unique_ptr<RegistrySettings> key_;
  std::unique_ptr<PageTexts> texts_;
  SettingStore& store_;
  std::string all_;  // What stands before the names of shared settings, and of the printer's own.
  std::string own_;

 public:
  // clang-format off
  IZRInteger PrintImages{store_, all_ + "Print Image Selection", 0, {0, 4}};
  IZRInteger PrintCol{store_, all_ + "Print Columns", 2, {1, 50}};
  IZRInteger PrintRow{store_, all_ + "Print Rows", 3, {1, 50}};
  IZRInteger PrintCopies{store_, all_ + "Print Copies", 1, {1, 500}};
  IZRInteger PrintUnit{store_, all_ + "Print Unit", 0, {0, 1}};
  IZRDouble PrintLMargin{store_, all_ + "Print Left Margin", 0.25};
  IZRDouble PrintRMargin{store_, all_ + "Print Right Margin", 0.25};
  IZRDouble PrintTMargin{store_, all_ + "Print Top Margin", 0.25};
  IZRDouble PrintBMargin{store_, all_ + "Print Bottom Margin", 0.25};
  IZRInteger PrintDuplex{store_, own_ + "Print Duplex", 1, {1, 3}};
  IZRInteger PrintQuality{store_, own_ + "Print Quality", 4, {0, 4800}};
  IZRBoolean PrintQualityPredefined{store_, own_ + "Print Quality Predefined", true};
  IZRBoolean PrintBackground{store_, all_ + "Print White Background", false};
  IZRInteger PrintOrientation{store_, all_ + "Print Orientation", 1};
  IZRInteger PrintPaperSize{store_, all_ + "Print Paper Size", 1};
  IZRDouble PrintPageLength{store_, all_ + "Print Page Length", 0};
  IZRDouble PrintPageWidth{store_, all_ + "Print Page Width", 0};
  IZRBoolean PrintPageBreak{store_, all_ + "Page Break On Series Boundaries", true};
  IZRBoolean PrintShowHeader{store_, all_ + "Show Page Header", true};
  IZRBoolean PrintShowFooter{store_, all_ + "Show Page Footer", true};
  IZRBoolean PrintColorMode{store_, all_ + "Color Mode", false};
  // clang-format on
};

enum TConfigPrinterSettingsSource { cpssAuto, cppsRegistry, cppsDatabase };

// Printing on paper.
class TConfigPrinting : public ConfigSection {
 public:
  // `printing_key`: has a key below it for each printer.
  TConfigPrinting(const ConfigStores& stores, const TConfigModule& table, TZRRegistry printing_key);

  // Whether the user has settings for the printer, in the CONFIG table or in the registry.
  bool IsPrinterStored(const std::string& printer_name) const;

  // Null until a printer is chosen. Choosing another one ends the settings of the last.
  TConfigPrinter* CurrentPrinter() { return current_printer_.get(); }
  void SetCurrentPrinter(const std::string& printer_name, TConfigPrinterSettingsSource source);

 private:
  bool HasRows(const std::string& printer_name) const;

  const TConfigModule& table_;
  TZRRegistry printing_registry_;
  RegistrySettings printing_key_{printing_registry_};
  std::unique_ptr<TConfigPrinter> current_printer_;

 public:
  // clang-format off
  IZRInteger PrintPrinterIndex{printing_key_, "Print Printer Index", -1, {-1}};

  IZRBoolean PrintConserveFilm{station, "Conserve Film", false};
  IZRInteger PrintNumPagesBeforeWarn{station, "Number of Pages to Print Without Issuing Warning", 1, {-1}};
  IZRBoolean PageBreakOnStudy{station, "Page Break on Study Boundary", true};
  IZRBoolean PrintLeadWithScout{station, "Print Scout Images", false};
  IZRInteger PrintCellHeightBuffer{station, "Windows Printing Cell Height Buffer", 10, {-1}};

  IZRBoolean PrintHC{user, "Enable Print HC by Default", false};
  // clang-format on
};

}  // namespace station
