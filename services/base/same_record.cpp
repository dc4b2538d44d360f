#include "services/base/same_record.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <ranges>
#include <string>
#include <string_view>

#include "foundation/dates.h"

namespace station {
namespace {

template <class T>
const T& In(const Record& record, const Member& member) {
  return *static_cast<const T*>(member.In(&record));
}

bool IsSamePointer(const RecordPointer& form, const RecordPointer& stored, const RecordType& type) {
  if (!form.Get() && !stored.Get()) return true;
  const RecordPointer empty(type.make());
  return IsSameRecord(form.Get() ? *form.Get() : *empty.Get(),
                      stored.Get() ? *stored.Get() : *empty.Get(), type);
}

}  // namespace

bool HasSameLines(const std::string& a, const std::string& b) {
  if (a == b) return true;
  const auto lines_of = [](std::string_view text) {
    return text.substr(0, text.find_last_not_of(" \r\n") + 1) |
           std::views::filter([](char c) { return c != '\r'; });
  };
  auto lines = lines_of(a), other_lines = lines_of(b);
  return std::ranges::equal(lines, other_lines);
}

bool IsTimeShown(TDateTime form, TDateTime stored) {
  constexpr double kMinutesADay = 1440;
  constexpr double kRounding = 0.001;  // or 10:16 might count as a moment before, which is 10:15
  const auto is_none = [](TDateTime time) { return time == 0 || time <= kNoDate; };
  return (is_none(form) && is_none(stored)) || IsSameTime(form, stored) ||
         IsSameTime(form, std::floor(stored * kMinutesADay + kRounding) / kMinutesADay);
}

bool IsSameMember(const Record& form, const Record& stored, const Member& member) {
  const auto are_equal = [&]<class T>(const T& value) { return value == In<T>(stored, member); };
  switch (member.kind) {
    case ValueKind::Integer:
      if (member.name.ends_with("ID") && In<std::int32_t>(form, member) == 0 &&
          In<std::int32_t>(stored, member) == -1) {
        return true;  // the key of nothing
      }
      [[fallthrough]];
    case ValueKind::Enumeration:
      return are_equal(In<std::int32_t>(form, member));
    case ValueKind::Int64:
      return are_equal(In<std::int64_t>(form, member));
    case ValueKind::Boolean:
      return are_equal(In<bool>(form, member));
    case ValueKind::Currency:
      return are_equal(In<Currency>(form, member));
    case ValueKind::Double:
      return are_equal(In<double>(form, member));
    case ValueKind::DateTime:
      return IsTimeShown(In<TDateTime>(form, member), In<TDateTime>(stored, member));
    case ValueKind::Text:
      return HasSameLines(In<std::string>(form, member), In<std::string>(stored, member));
    case ValueKind::TextList:
      return are_equal(In<Values<std::string>>(form, member));
    case ValueKind::IntegerList:
      return are_equal(In<Values<std::int32_t>>(form, member));
    case ValueKind::Binary:
      return are_equal(In<Binary>(form, member));
    case ValueKind::Record:
      return IsSamePointer(In<RecordPointer>(form, member), In<RecordPointer>(stored, member),
                           *member.record);
    case ValueKind::RecordList:
      return std::ranges::equal(In<RecordList>(form, member).Elements(),
                                In<RecordList>(stored, member).Elements(),
                                [&](const RecordPointer& a, const RecordPointer& b) {
                                  return IsSamePointer(a, b, *member.record);
                                });
    default:
      return false;  // no form has others so far
  }
}

void CopyMember(const Record& from, Record& to, const Member& member) {
  const auto copy = [&]<class T>(const T& value) { *static_cast<T*>(member.In(&to)) = value; };
  switch (member.kind) {
    case ValueKind::Integer:
    case ValueKind::Enumeration:
      return copy(In<std::int32_t>(from, member));
    case ValueKind::Int64:
      return copy(In<std::int64_t>(from, member));
    case ValueKind::Boolean:
      return copy(In<bool>(from, member));
    case ValueKind::Currency:
      return copy(In<Currency>(from, member));
    case ValueKind::Double:
    case ValueKind::DateTime:
      return copy(In<double>(from, member));
    case ValueKind::Text:
      return copy(In<std::string>(from, member));
    case ValueKind::TextList:
      return copy(In<Values<std::string>>(from, member));
    case ValueKind::IntegerList:
      return copy(In<Values<std::int32_t>>(from, member));
    case ValueKind::Binary:
      return copy(In<Binary>(from, member));
    case ValueKind::Record:
      return copy(In<RecordPointer>(from, member));
    case ValueKind::RecordList:
      return copy(In<RecordList>(from, member));
    default:
      return;
  }
}

bool IsSameRecord(const Record& form, const Record& stored, const RecordType& type,
                  std::string_view except) {
  return std::ranges::all_of(type.members, [&](const Member& member) {
    return member.name == except || IsSameMember(form, stored, member);
  });
}

}  // namespace station
