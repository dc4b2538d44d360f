/*
 * Keeps a set of addresses, spread over parts with a mutex each. An address leads to the same part
 * every time, so calls for it find the same list.
 */
#include "platform/handed_out.h"

#include <cstdint>

namespace station {

void HandedOut::Add(const void* address) {
  Part& part = PartOf(address);
  const MutexLock lock(part.mutex);
  part.addresses.insert(address);
}

bool HandedOut::Remove(const void* address) {
  Part& part = PartOf(address);
  const MutexLock lock(part.mutex);
  return part.addresses.erase(address) > 0;
}

bool HandedOut::Has(const void* address) {
  Part& part = PartOf(address);
  const MutexLock lock(part.mutex);
  return part.addresses.contains(address);
}

HandedOut::Part& HandedOut::PartOf(const void* address) {
  // Large blocks all begin at the same place of a page.
  const auto number = reinterpret_cast<std::uintptr_t>(address);
  // Mixes in the page number: 0x10010 falls into part 17, 0x11010 into 16.
  return parts_[(number >> 4 ^ number >> 12) % parts_.size()];
}

}  // namespace station
