#include "platform/pascal/type.h"

#include <utility>

namespace station::pascal {
namespace {

std::int64_t Cut(std::int64_t value, int bits, bool is_signed) {
  if (bits >= 64) return value;
  const std::uint64_t mask = (std::uint64_t{1} << bits) - 1;
  const std::uint64_t kept = static_cast<std::uint64_t>(value) & mask;
  const bool is_negative = is_signed && kept >> (bits - 1) != 0;
  return static_cast<std::int64_t>(is_negative ? kept | ~mask : kept);
}

Value Copy(const Value& value) {
  const auto* items = std::get_if<ItemsRef>(&value);
  if (!items || !*items) return value;
  ItemsRef copy = MakeItems();
  copy->reserve((*items)->size());
  for (const Value& item : **items) copy->push_back(Copy(item));
  return copy;
}

}  // namespace

Value Type::Start() const {
  switch (kind) {
    case Kind::Integer:
      return std::int64_t{0};
    case Kind::Real:
      return 0.0;
    case Kind::Boolean:
      return false;
    case Kind::Text:
      return Text();
    case Kind::Array: {
      ItemsRef items = MakeItems();
      if (count > 0) items->reserve(count);
      for (std::int64_t i = 0; i < count; ++i) items->push_back(element->Start());
      return items;
    }
    case Kind::Record: {
      ItemsRef items = MakeItems();
      for (const Field& field : fields) items->push_back(field.type->Start());
      return items;
    }
    case Kind::Object:
      return ObjectRef();
    case Kind::Any:
      break;
  }
  return {};
}

Value Type::Fit(Value value) const {
  switch (kind) {
    case Kind::Integer:
      return Cut(AsInteger(value), bits, is_signed);
    case Kind::Real:
      return AsReal(value);
    case Kind::Boolean:
      return AsBoolean(value);
    case Kind::Text:
      AsText(value);
      return value;
    case Kind::Array:
      return count < 0 ? value : Copy(value);
    case Kind::Record:
      return Copy(value);
    default:
      return value;
  }
}

bool Type::Takes(const Type& other) const {
  if (takes_all) return true;
  const auto is_plain = [](const Type& type) {
    return type.kind != Kind::Array && type.kind != Kind::Record && type.kind != Kind::Object;
  };
  if (kind == Kind::Any || other.kind == Kind::Any) return is_plain(*this) && is_plain(other);
  if (kind == Kind::Real && other.kind == Kind::Integer) return true;
  if (kind != other.kind) return false;
  if (kind == Kind::Array) return count == other.count && element->Takes(*other.element);
  if (kind == Kind::Object) return !members || !other.members || members == other.members;
  return kind != Kind::Record || this == &other;
}

}  // namespace station::pascal
