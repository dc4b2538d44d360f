#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcdeftag.h"
#include "dcmtk/dcmdata/dcitem.h"

namespace quennic {

// A look-up table as objects carry it: of the modality, of a VOI, of the presentation.
struct LookupTable {
  std::vector<std::uint16_t>
      descriptor;  // entries (0 for 65536), first value mapped, bits an entry
  std::string explanation;
  std::vector<std::uint16_t> data;  // a table of 8 bits may hold two entries in a word
  bool maps_from_signed = false;    // the first value mapped may be below 0
  // The image has no values below 0. Other viewers would take a first value there for a very high
  // one, so they get the table from 0 on.
  bool is_for_unsigned = false;

  void read(DcmItem& item, const DcmTagKey& data_tag = DCM_LUTData);
  void write(DcmItem& item) const;

  bool usable() const { return descriptor.size() == 3 && !data.empty(); }

  // The entries, one in a word. Empty when there are fewer than the descriptor says.
  std::vector<std::uint16_t> unpacked() const;

  // Whether high values become low ones.
  bool falls() const;

  // The same grays from `first` on, for so many values. Empty when there are fewer entries than the
  // descriptor says.
  LookupTable over(int first, int values) const;

  // Turns the order of the entries round.
  void reverse();

  bool operator==(const LookupTable&) const = default;

 private:
  void readBelowZero(DcmItem& item);
  std::size_t entriesBelowZero() const;
  std::size_t declared() const;
  bool packed() const;
  std::size_t entries() const;  // as many as there are
  std::uint16_t entry(std::size_t index) const;
};

}  // namespace quennic
