#pragma once

#include <cstdint>

#include "dicomlib/call.h"
#include "dicomlib/pstate/attributes.h"
#include "dicomlib/pstate/item_list.h"
#include "quennic/presentation_objects.h"

namespace quennic {

// A filter that images pass before they are displayed; see the public header for its values.
class PSFilterObject {
 public:
  OFCondition read(DcmItem& item);
  OFCondition write(DcmItem& item) const;

  OFCondition setFilter(std::int16_t type, const char* name, std::int32_t kernel_sum,
                        std::int16_t size, const std::int32_t* kernel);
  OFCondition getFilter(std::int32_t& type, const char*& name, std::int32_t& kernel_sum,
                        std::int16_t& size, const std::int32_t*& kernel) const;

 private:
  Attributes values_;
};

// The filters of a presentation state, in a private sequence.
class PSFilterObject_PList : public ItemList<PSFilterObject> {
 public:
  OFCondition read(DcmItem& dataset);
  OFCondition write(DcmItem& dataset);
};

template <>
struct Behind<::PSFilterObject> {
  using type = PSFilterObject;
};

}  // namespace quennic
