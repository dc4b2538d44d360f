#include "database/connection/queries.h"

namespace station {

bool ProviderQuery::BlockReadNext() {
  if (!OnProviderRecordIncrement) return Fetch();
  OnProviderRecordIncrement(*this);
  return !Eof();
}

}  // namespace station
