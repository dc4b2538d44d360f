#include "foundation/guid.h"

#include "platform/guid.h"

namespace station {

std::string CreateGUIDStr() {
  std::string text = CreateGUIDStrWithDashes();
  std::erase(text, '-');
  return text;
}

std::string CreateGUIDStrWithDashes() {
  return Guid::New().Text().substr(1, 36);  // without its braces
}

}  // namespace station
