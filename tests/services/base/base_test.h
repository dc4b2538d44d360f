#pragma once

#include <gmock/gmock.h>

#include "services/base/rows.h"
#include "tests/support/test_database.h"

namespace station {

// A service in miniature, on a new database of the station.
class BaseTest : public testing::Test, protected DbClient {
 protected:
  BaseTest() : connection_({.login = database_.Login()}) {
    connection_.Open();
    SetConnection(&connection_);
  }

  const TestDatabase& Database() const { return database_; }

 private:
  TestDatabase database_;
  DbConnection connection_;
};

}  // namespace station
