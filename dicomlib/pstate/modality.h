#pragma once

#include <string>
#include <variant>

#include "dicomlib/pstate/lookup_table.h"

namespace quennic {

// How stored pixels become values of the modality: not at all, by a line or by a table.
class ModalityTransformation {
 public:
  // Faults are logged and give EC_IllegalCall; a line goes before a table.
  OFCondition read(DcmItem& dataset);

  // The one of an image; enhanced images have it in their functional groups.
  void take_from_image(DcmItem& image);

  void write(DcmItem& dataset) const;

 private:
  struct Rescale {
    double intercept = 0;
    double slope = 1;
    std::string type;
  };
  struct Table {
    LookupTable table;
    std::string type;
  };
  std::variant<std::monostate, Rescale, Table> transformation_;
};

}  // namespace quennic
