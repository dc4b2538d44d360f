#include "dicomlib/pstate/curves.h"

#include <cstring>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/item_access.h"
#include "dicomlib/pstate/repeating_groups.h"

namespace quennic {
namespace {

// The values of an element as they lie in memory.
struct RawValues {
  const void* data = nullptr;
  std::size_t size = 0;  // of one value
};

template <class Value>
RawValues raw(DcmElement& element, OFCondition (DcmElement::*get)(Value*&)) {
  Value* values = nullptr;
  return (element.*get)(values).good() && values ? RawValues{values, sizeof(Value)} : RawValues{};
}

RawValues raw_values(DcmElement& element) {
  switch (element.ident()) {
    case EVR_FL:
      return raw(element, &DcmElement::getFloat32Array);
    case EVR_FD:
      return raw(element, &DcmElement::getFloat64Array);
    case EVR_SL:
      return raw(element, &DcmElement::getSint32Array);
    case EVR_SS:
      return raw(element, &DcmElement::getSint16Array);
    case EVR_OB:
    case EVR_OW:
    case EVR_US:
    case EVR_ox: {
      const RawValues bytes = raw(element, &DcmElement::getUint8Array);
      return bytes.data ? bytes : raw(element, &DcmElement::getUint16Array);
    }
    default:
      return {};
  }
}

// Curve data of bytes and words can hold any kind of number, other data only its own.
template <class Number>
std::vector<double> numbers(DcmElement& element, std::size_t count) {
  const RawValues stored = raw_values(element);
  if (count == 0 || !stored.data || (stored.size > 2 && stored.size != sizeof(Number)) ||
      element.getLengthField() < count * sizeof(Number))
    return {};
  std::vector<Number> numbers(count);
  std::memcpy(numbers.data(), stored.data, count * sizeof(Number));
  return {numbers.begin(), numbers.end()};
}

std::vector<double> curve_data(DcmElement& element, std::uint16_t representation,
                               std::size_t count) {
  switch (representation) {
    case 0:
      return numbers<Uint16>(element, count);
    case 1:
      return numbers<Sint16>(element, count);
    case 2:
      return numbers<Float32>(element, count);
    case 3:
      return numbers<Float64>(element, count);
    case 4:
      return numbers<Sint32>(element, count);
    default:
      return {};
  }
}

}  // namespace

OFCondition DVPSCurve::read(DcmItem& image, std::uint16_t curve_group) {
  const auto tag = [&](std::uint16_t element) { return DcmTagKey(curve_group, element); };
  const auto text = [&](std::uint16_t element) {
    const char* stored = GetItem(tag(element), &image);
    return std::string(stored ? stored : "");
  };
  DcmElement* stored = FindElement(&image, tag(0x3000));
  DcmElement* representation = FindElement(&image, tag(0x0103));
  const bool has_descriptor = FindElement(&image, tag(0x0110));  // values counted, not stored
  if (!stored || !representation || has_descriptor || GetUint16Element(&image, tag(0x0005)) != 2)
    return EC_IllegalCall;

  DVPSCurve read;
  read.group = curve_group;
  OFString type_of_data;
  if (DcmElement* type = FindElement(&image, tag(0x0020))) type->getOFString(type_of_data, 0);
  if (type_of_data == "ROI")
    read.type = QUENNIC_CURVE_ROI;
  else if (type_of_data != "POLY")
    return EC_IllegalCall;
  Uint16 kind = 0;
  if (representation->getUint16(kind).bad()) return EC_IllegalCall;
  read.data = curve_data(*stored, kind, 2 * std::size_t{GetUint16Element(&image, tag(0x0010))});
  if (read.data.empty()) return EC_IllegalCall;

  read.description = text(0x0022);
  read.label = text(0x2500);
  const std::string units = text(0x0030);
  const std::size_t end_of_x = units.find('\\');
  read.axis_units_x = units.substr(0, end_of_x);
  if (end_of_x != units.npos) read.axis_units_y = units.substr(end_of_x + 1);
  *this = std::move(read);
  return EC_Normal;
}

OFCondition DVPSCurve::getPoint(std::uint32_t index, double& x, double& y) const {
  const bool found = index < getNumberOfPoints();
  x = found ? data[2 * index] : 0;
  y = found ? data[2 * index + 1] : 0;
  return found ? EC_Normal : EC_IllegalCall;
}

void DVPSCurve_PList::read(DcmItem& image) {
  constexpr std::uint16_t kLastGroupWithCurve = 0x500E;  // only activations use those behind it
  for (std::uint16_t group : repeating_groups(kFirstCurveGroup)) {
    if (group > kLastGroupWithCurve) break;
    auto curve = std::make_unique<DVPSCurve>();
    if (curve->read(image, group).good()) append(std::move(curve));
  }
}

}  // namespace quennic
