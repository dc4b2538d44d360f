#pragma once

#include <memory>
#include <string>

#include "gtest/gtest.h"
#include "host/dll_server.h"
#include "host/startup.h"
#include "platform/rpc/bin_message.h"
#include "platform/rpc/client.h"
#include "platform/rpc/server.h"
#include "tests/support/own_registry.h"
#include "tests/support/test_database.h"

namespace station {

// A station on a database of its own, up for the length of a test.
class StationTest : public ::testing::Test {
 protected:
  StationTest() {
    UseOwnRegistry();
    InitializeHandler({.DBName = database.Name()});
    StartupHandler();
  }
  ~StationTest() override {
    TerminateHandler();
    DLLServer().AuthenticateClient = false;
  }

  // A connection as a front end has it, for the session if there is one.
  static ServiceConnection FrontEnd(const std::string& session = {}) {
    auto message = std::make_shared<BinMessage>();
    message->ClientID = Guid::FromText(session).value_or(Guid{});
    return {message, std::make_shared<Channel>()};
  }

  // Another one of the same user, for a thread of its own.
  static ServiceConnection Another(const ServiceConnection& connection) {
    return FrontEnd(connection.message->ClientID.Text());
  }

  TestDatabase database;

 private:
  struct Channel : TransportChannel {
    void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override {
      DispatchMessage(DLLServer(), request, response);
    }
  };
};

}  // namespace station
