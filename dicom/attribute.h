#pragma once

#include <string>
#include <vector>

#include "dicom/dicom_info.h"
#include "platform/exported.h"

namespace station {

// What is special about an attribute. All members have a default, so that a rule names only what it
// departs in.
struct AttributeRule {
  using Text = std::string (*)(std::string_view);
  Text read = nullptr;            // applied to texts as they come from the data set
  Text write = nullptr;           // and as they go there
  double scale = 1;               // the value here by the value there
  int digits = 15;                // of numbers that are written
  bool positive = false;          // a number below 0 counts as 0
  bool skip_empty = false;        // of lists
  bool optional = false;          // an empty value creates no element
  DcmTagKey item = {};            // lies in the first item of this sequence; goes when it is empty
  const char* creator = nullptr;  // private, and valid under this creator alone
  bool meta = false;              // lies in the meta header
};

// One attribute of a module, with its value as the program uses it:
//   Text PatientID{this, {0x0010, 0x0020}, {.read = ZRUpperCase}};
//   patient.PatientID = "ab1";  text = patient.PatientID();
// Reading creates nothing in the data set. Writing the value that is there changes nothing.
template <class T>
class VEXDRA_EXPORTED Attribute {
 public:
  Attribute(TDicomInfo* module, DcmTagKey tag, const AttributeRule& rule = {})
      : module_(module), tag_(tag), rule_(rule) {}
  Attribute(const Attribute&) = delete;

  T operator()() const;
  void operator=(const T& value);
  void operator=(const Attribute& other) { *this = other(); }

 private:
  TDicomInfo* module_;
  DcmTagKey tag_;
  AttributeRule rule_;
};

using Text = Attribute<std::string>;
using Texts = Attribute<std::vector<std::string>>;  // values parted by "\"
using Number = Attribute<double>;
using Integer = Attribute<int>;
using Flag = Attribute<bool>;  // "YES" or "NO"

extern template class Attribute<std::string>;
extern template class Attribute<std::vector<std::string>>;
extern template class Attribute<double>;
extern template class Attribute<int>;
extern template class Attribute<bool>;

}  // namespace station
