#pragma once

#include "dicomlib/pstate/lookup_table.h"

namespace quennic {

// How P-values follow from the values that the VOI transformation gives.
class DVPSPresentationLUT {
 public:
  enum class Type : std::int32_t { Identity = 0, Inverse = 1, Table = 2, LinearOpticalDensity = 3 };

  // Without a shape and a usable table it is the identity.
  OFCondition read(DcmItem& dataset);
  OFCondition write(DcmItem& dataset) const;

  Type getType() const { return type_; }
  bool haveTable() const { return table_.usable(); }
  const LookupTable& table() const { return table_; }

  // "Inverse Presentation LUT Shape"; of a table its own explanation. Null for an unknown type.
  const char* getCurrentExplanation() const;

  // Refuses Table where there is none. An unknown type is written as the identity.
  OFCondition setType(Type type);
  OFCondition setLUT(LookupTable table);

  bool isInverse() const;

  // Fails for linear optical density, which has no inverse.
  OFCondition invert();

 private:
  Type type_ = Type::Identity;
  LookupTable table_;
};

}  // namespace quennic
