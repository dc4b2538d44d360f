// Who may call what, through the front end's door.

#include "foundation/text.h"
#include "platform/rpc/operation.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

class RightsTest : public ServiceTest {};

// A right that no role can grant would lock everybody out.
TEST_F(RightsTest, AllRightsOfTheDefinitionsCanBeGranted) {
  for (const ServiceType* service : AllServiceTypes()) {
    for (const Operation& operation : service->operations) {
      if (operation.right.empty()) continue;
      EXPECT_NO_THROW(Number("SELECT COUNT(*) FROM ROLELIST WHERE 'Y' IN (" +
                             FastStringReplace(operation.right, " or ", ", ", {true}) + ")"))
          << service->name << "." << operation.name;
    }
  }
}

}  // namespace
}  // namespace station
