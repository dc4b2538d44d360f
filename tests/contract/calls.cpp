// Calls of a service, through messages and directly within the process.

#include <gmock/gmock.h>

#include <atomic>
#include <nlohmann/json.hpp>
#include <thread>

#include "contract/json.h"
#include "contract/sample.h"
#include "platform/rpc/bin_message.h"
#include "platform/rpc/server.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::Field;
using testing::ThrowsMessage;

class EKnownFailure : public EROException {
 public:
  using EROException::EROException;
};
class EUnknownFailure : public EROException {
 public:
  using EROException::EROException;
};

// Implements the base service once for all its descendants.
class SampleBase : public virtual ISampleBaseService {
 public:
  std::int32_t Ping() override { return 42; }
  void Tidy() override {}
};

// What the instances saw, in order.
std::vector<std::string>& Seen() {
  static std::vector<std::string> seen;
  return seen;
}

class Sample : public SampleBase, public ISampleService, public ObjectActivation {
 public:
  void Activate(const Guid& client, Message& message, Transport&) override {
    Seen().push_back("activate " + std::string(message.MessageName));
    if (client.IsNull()) throw EKnownFailure("nobody");
  }
  void Authorize(const Operation& operation) override {
    throw EROException("You lack " + std::string(operation.right));
  }
  void Deactivate(const Guid&, bool failed) override {
    Seen().push_back(failed ? "failed" : "done");
    if (refuse_end) throw EROException("not saved");
  }

  std::string Echo(const TEverything& everything, TEverything& again, std::int32_t& count,
                   TTreeArray& names) override {
    again = everything;
    ++count;
    names.Add().Name = "new";
    return everything.Text;
  }
  Ref<TTree> FindTree(const std::string& name, const Ref<TTree>& like) override {
    if (!like) return nullptr;
    TNamedTree tree;
    tree.Name = name;
    return tree;
  }
  TTree MakeTree() override { return {}; }
  void Fail(const std::string& name) override {
    if (name == "EKnownFailure") throw EKnownFailure("as you wish");
    throw EUnknownFailure("as you wish");
  }
  void Delete(std::int32_t) override {}
  void Edit(std::int32_t) override {}
  void EditOwn(std::int32_t) override {}
  void Sweep() override { refuse_end = true; }

  bool refuse_end = false;
};

// Carries messages to the server in this process.
class Loopback : public TransportChannel {
  void IntDispatch(std::span<const std::byte> request, LocalBuffer& response) override {
    DispatchMessage(*this, request, response);
  }
};
class Direct : public TransportChannel {
 public:
  bool DoMarshalling() const override { return false; }

 private:
  void IntDispatch(std::span<const std::byte>, LocalBuffer&) override { FAIL(); }
};

enum class Road { Message, PackedMessage, Direct };

class Calls : public testing::TestWithParam<Road> {
 protected:
  Calls() {
    RegisterException<EKnownFailure>();
    RegisterService<Sample>("SampleService", 1);
    message->ClientID = Guid::New();
    message->UseCompression = GetParam() == Road::PackedMessage;
    message->MinSizeForCompression = 0;
    Seen().clear();
  }
  ~Calls() override { ReleaseServices(); }

  static std::shared_ptr<TransportChannel> Channel() {
    if (GetParam() == Road::Direct) return std::make_shared<Direct>();
    return std::make_shared<Loopback>();
  }

  std::shared_ptr<BinMessage> message = std::make_shared<BinMessage>();
  ServiceConnection connection{message, Channel()};
  CoSampleService client{connection};
};

INSTANTIATE_TEST_SUITE_P(, Calls,
                         testing::Values(Road::Message, Road::PackedMessage, Road::Direct));

TEST_P(Calls, CarryArgumentsBothWays) {
  TEverything sent;
  sent.Text = "M\u00fcller";
  sent.Money.TenThousandths = 125'000;
  sent.Colors = {TColor::blue, TColor::green};
  sent.Tree->Name = "root";
  TEverything back;
  back.Bytes = {std::byte{1}};
  std::int32_t count = 6;
  TTreeArray names;
  names.Add().Name = "old";
  EXPECT_EQ(client.Echo(sent, back, count, names), "M\u00fcller");
  EXPECT_EQ(back.Money, sent.Money);
  EXPECT_EQ(back.Colors, sent.Colors);
  EXPECT_EQ(back.Tree->Name, "root");
  EXPECT_FALSE(back.Bytes.IsPresent());
  EXPECT_EQ(count, 7);
  EXPECT_THAT(names, ElementsAre(Field(&TTree::Name, "old"), Field(&TTree::Name, "new")));
  EXPECT_EQ(client.Ping(), 42);
  EXPECT_THAT(Seen(), ElementsAre("activate Echo", "done", "activate Ping", "done"));
}

TEST_P(Calls, GiveARecordOrNone) {
  EXPECT_FALSE(client.FindTree("oak", nullptr));
  const Ref<TTree> found = client.FindTree("oak", TTree());
  const auto* tree = dynamic_cast<const TNamedTree*>(&*found);
  ASSERT_TRUE(tree);
  EXPECT_EQ(tree->Name, "oak");
}

TEST_P(Calls, FailAsTheServiceFails) {
  EXPECT_THAT([&] { client.Fail("EKnownFailure"); }, ThrowsMessage<EKnownFailure>("as you wish"));
  EXPECT_THAT([&] { client.Fail(""); }, ThrowsMessage<EROException>("as you wish"));
  // The only instance is there again.
  EXPECT_EQ(client.Ping(), 42);
  EXPECT_THAT(Seen(), ElementsAre("activate Fail", "failed", "activate Fail", "failed",
                                  "activate Ping", "done"));
}

TEST_P(Calls, FailWhenTheInstanceCannotStartOrEnd) {
  EXPECT_THAT([&] { client.Sweep(); },
              ThrowsMessage<EROException>(GetParam() == Road::Direct ? "not saved" : "You lack "));
  message->ClientID = {};
  EXPECT_THAT([&] { client.Ping(); }, ThrowsMessage<EKnownFailure>("nobody"));
  EXPECT_EQ(Seen().back(), "failed");
}

TEST_P(Calls, NeedTheRightOnlyFromOutside) {
  client.EditOwn(1);
  if (GetParam() == Road::Direct) {
    client.Edit(1);
  } else {
    EXPECT_THAT([&] { client.Edit(1); },
                ThrowsMessage<EROException>(
                    "You lack ISADMIN or CANUPDATEPATIENTINFO or CANUPDATESTUDYINFO"));
  }
}

// A service that doesn't ask who calls still leaves to the station what is the station's.
TEST_P(Calls, ReachTheStationsOwnOperationsOnlyFromInside) {
  RegisterService<SampleBase>("SampleBaseService", 1);
  CoSampleBaseService simple(connection);
  EXPECT_EQ(simple.Ping(), 42);
  if (GetParam() == Road::Direct) {
    simple.Tidy();
  } else {
    EXPECT_THAT([&] { simple.Tidy(); },
                ThrowsMessage<EROException>("Tidy is for the station itself only"));
  }
}

TEST_P(Calls, GoByNameToo) {
  const nlohmann::json arguments = {{"Name", "oak"}, {"Like", nlohmann::json::object()}};
  EXPECT_EQ(CallByName(connection, "SampleService", "FindTree", arguments)["Result"]["Name"],
            "oak");
  EXPECT_EQ(CallByName(connection, "SampleService", "Ping", nlohmann::json::object())["Result"],
            42);
  EXPECT_THROW(CallByName(connection, "SampleService", "Pong", {}), EROException);
}

TEST_P(Calls, SayWhichServiceIsMissing) {
  ReleaseServices();
  EXPECT_THAT([&] { client.Ping(); },
              ThrowsMessage<EROException>("Class factory for interface SampleService not found"));
}

TEST_P(Calls, WaitForAFreeInstance) {
  std::atomic<int> answered = 0;
  std::vector<std::thread> callers;
  for (int i = 0; i < 8; ++i) {
    callers.emplace_back([&] {
      auto own = std::make_shared<BinMessage>();
      own->ClientID = Guid::New();
      CoSampleService service({own, connection.channel});
      for (int call = 0; call < 100; ++call) answered += service.Ping() == 42;
    });
  }
  for (auto& caller : callers) caller.join();
  EXPECT_EQ(answered, 800);
}

// Breaks down a number of times before it answers.
class Flaky : public TransportChannel {
 public:
  int failures = 2;
  int tries = 0;

 private:
  void IntDispatch(std::span<const std::byte>, LocalBuffer&) override {
    if (++tries <= failures) throw EROException("broken");
    if (tries == 5) throw EAbort("stop");
  }
  bool Retry(const std::exception&, bool from_server) override { return !from_server; }
};

TEST(Dispatch, IsRepeatedAsTheChannelWants) {
  Flaky channel;
  int answers = 0;
  channel.Dispatch({}, [&](auto) { ++answers; });
  EXPECT_EQ(channel.tries, 3);
  EXPECT_EQ(answers, 1);

  const auto refuse = [](auto) { throw EROException("refused"); };
  EXPECT_THROW(channel.Dispatch({}, refuse), EROException);
  EXPECT_EQ(channel.tries, 4);
  EXPECT_THROW(channel.Dispatch({}, refuse), EAbort);
  EXPECT_EQ(channel.tries, 5);
}

TEST(Dispatch, AnswersWhatIsNoRequest) {
  Loopback transport;
  const std::string header = std::string("RO107\x01\0\0\0\0\0\0", 12) + std::string(16, 'c');
  for (const std::string& request :
       {std::string(), std::string("RO107"), std::string(100, 'x'), header,
        header + std::string("\xFF\xFF\xFF\x7F", 4) + std::string(100, 'x')}) {
    LocalBuffer response;
    EXPECT_FALSE(DispatchMessage(transport, std::as_bytes(std::span(request)), response));
    EXPECT_GT(response.size(), 28u);
  }
}

}  // namespace
}  // namespace station
