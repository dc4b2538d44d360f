#pragma once

#include <string>
#include <vector>

#include "dicom/dicom_info.h"

namespace station {

struct CodedEntry {
  std::string Code;
  std::string Description;
  std::string CodingSchemeDesignator;

  bool operator==(const CodedEntry&) const = default;
};

// A sequence of coded entries in a data set. Items without a code value don't count.
class CodeSequence {
 public:
  CodeSequence(TDicomInfo* module, DcmTagKey sequence, std::string no_description = {})
      : module_(module), sequence_(sequence), no_description_(std::move(no_description)) {}

  std::vector<CodedEntry> Items() const;
  // Cuts the parts to what the data set can hold; an entry that is there already is not added
  // again.
  void Add(const CodedEntry& entry);
  void Clear();

 private:
  TDicomInfo* module_;
  DcmTagKey sequence_;
  std::string no_description_;  // reads where the description is empty
};

}  // namespace station
