#include "foundation/guid.h"

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/erase.hpp>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>

namespace station {

std::string CreateGUIDStr() {
  return boost::erase_all_copy(CreateGUIDStrWithDashes(), "-");
}

std::string CreateGUIDStrWithDashes() {
  return boost::to_upper_copy(boost::uuids::to_string(boost::uuids::random_generator()()));
}

}  // namespace station
