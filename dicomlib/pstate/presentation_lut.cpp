#include "dicomlib/pstate/presentation_lut.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dcmtk/dcmdata/dcsequen.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"

namespace quennic {
namespace {

struct Shape {
  DVPSPresentationLUT::Type type;
  std::string_view keyword;
  const char* explanation;
};
constexpr Shape kShapes[] = {
    {DVPSPresentationLUT::Type::Identity, "IDENTITY", "Identity Presentation LUT Shape"},
    {DVPSPresentationLUT::Type::Inverse, "INVERSE", "Inverse Presentation LUT Shape"},
    {DVPSPresentationLUT::Type::LinearOpticalDensity, "LIN OD",
     "Linear Optical Density Presentation LUT Shape"},
};

const Shape* find_shape(auto condition) {
  const auto found = std::find_if(std::begin(kShapes), std::end(kShapes), condition);
  return found == std::end(kShapes) ? nullptr : found;
}

}  // namespace

OFCondition DVPSPresentationLUT::read(DcmItem& dataset) {
  *this = {};
  OFCondition result = EC_Normal;
  DcmSequenceOfItems* tables = nullptr;
  if (dataset.findAndGetSequence(DCM_PresentationLUTSequence, tables).good() && tables) {
    if (tables->card() == 1) {
      table_.read(*tables->getItem(0));
    } else {
      OFLOG_INFO(log::state_checks, "found Presentation LUT SQ with number of items != 1");
      result = EC_TagNotFound;
    }
  }
  const char* keyword = GetItem(DCM_PresentationLUTShape, &dataset);
  if (!keyword) {
    if (haveTable()) type_ = Type::Table;
  } else if (const Shape* shape =
                 find_shape([&](const Shape& s) { return s.keyword == keyword; })) {
    type_ = shape->type;
  } else {
    OFLOG_INFO(log::state_checks, "unknown presentationLUTShape keyword: " << keyword);
    result = EC_IllegalCall;
  }
  return result;
}

OFCondition DVPSPresentationLUT::write(DcmItem& dataset) const {
  delete dataset.remove(DCM_PresentationLUTShape);
  delete dataset.remove(DCM_PresentationLUTSequence);
  if (type_ == Type::Table) {
    table_.write(*AppendSequenceItem(&dataset, DCM_PresentationLUTSequence));
  } else {
    const Shape* shape = find_shape([&](const Shape& s) { return s.type == type_; });
    PutStringElement(DCM_PresentationLUTShape, (shape ? *shape : kShapes[0]).keyword.data(),
                     &dataset);
  }
  return EC_Normal;
}

const char* DVPSPresentationLUT::getCurrentExplanation() const {
  if (const Shape* shape = find_shape([&](const Shape& s) { return s.type == type_; }))
    return shape->explanation;
  if (type_ != Type::Table) return nullptr;
  return table_.explanation.empty() ? "Unnamed Presentation LUT" : table_.explanation.c_str();
}

OFCondition DVPSPresentationLUT::setType(Type type) {
  if (type == Type::Table && !haveTable()) return EC_IllegalCall;
  type_ = type;
  return EC_Normal;
}

OFCondition DVPSPresentationLUT::setLUT(LookupTable table) {
  if (!table.usable()) return EC_IllegalCall;
  table_ = std::move(table);
  type_ = Type::Table;
  return EC_Normal;
}

bool DVPSPresentationLUT::isInverse() const {
  return type_ == Type::Inverse || (type_ == Type::Table && table_.falls());
}

OFCondition DVPSPresentationLUT::invert() {
  switch (type_) {
    case Type::Identity:
      type_ = Type::Inverse;
      return EC_Normal;
    case Type::Inverse:
      type_ = Type::Identity;
      return EC_Normal;
    case Type::Table:
      table_.reverse();
      return EC_Normal;
    case Type::LinearOpticalDensity:
      break;
  }
  return EC_IllegalCall;
}

}  // namespace quennic
