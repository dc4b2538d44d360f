#include "platform/rpc/record_type.h"

#include <algorithm>
#include <vector>

namespace station {
namespace {

char Fold(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

bool NameLess(std::string_view a, std::string_view b) {
  return std::ranges::lexicographical_compare(a, b, {}, Fold, Fold);
}

bool SameName(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, Fold, Fold);
}

// Sorted by name.
std::vector<const RecordType*>& Registry() {
  static std::vector<const RecordType*> types;
  return types;
}

}  // namespace

bool RecordType::DescendsFrom(const RecordType& type) const {
  const RecordType* found = this;
  while (found && found != &type) found = found->base;
  return found != nullptr;
}

const Member* RecordType::Find(std::string_view member) const {
  const auto found = std::ranges::lower_bound(members, member, NameLess, &Member::name);
  return found != members.end() && SameName(found->name, member) ? &*found : nullptr;
}

void RegisterRecordTypes(std::span<const RecordType* const> types) {
  auto& known = Registry();
  known.insert(known.end(), types.begin(), types.end());
  std::ranges::sort(known, NameLess, &RecordType::name);
}

const RecordType* FindRecordType(std::string_view name) {
  const auto& known = Registry();
  const auto found = std::ranges::lower_bound(known, name, NameLess, &RecordType::name);
  return found != known.end() && SameName((*found)->name, name) ? *found : nullptr;
}

std::span<const RecordType* const> AllRecordTypes() {
  return Registry();
}

}  // namespace station
