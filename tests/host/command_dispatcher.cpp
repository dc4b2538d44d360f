#include "host/command_dispatcher.h"

#include <stdexcept>
#include <string>

#include "gtest/gtest.h"
#include "host/exceptions.h"
#include "platform/exceptions.h"

namespace station {
namespace {

class CommandDispatcher : public testing::Test {
 protected:
  // Deals with "open" itself and, when asked, with "close" only.
  EventListener Part(const std::string& name) {
    return {{{"open", [=, this](const auto&) { calls += name + " opens "; }}},
            [=, this](std::string_view command, const auto&) {
              calls += name + "? ";
              return command == "close";
            }};
  }

  TZRBaseEventDispatcher dispatcher;
  std::string calls;
};

TEST_F(CommandDispatcher, AHandlerComesBeforeTheListenersAndTheInsertedOneIsAskedFirst) {
  const Subscription a = dispatcher.AddListener(Part("a"));
  Subscription b = dispatcher.InsertListener(Part("b"));
  EXPECT_TRUE(dispatcher.DispatchCommand("open", {}));
  EXPECT_TRUE(dispatcher.DispatchCommand("close", {}));
  EXPECT_FALSE(dispatcher.DispatchCommand("print", {}));
  EXPECT_EQ(calls, "b opens b? b? a? ");

  calls.clear();
  b.reset();
  EXPECT_TRUE(dispatcher.DispatchCommand("open", {}));
  EXPECT_FALSE(dispatcher.DispatchCommand("print", {}));
  EXPECT_EQ(calls, "a opens a? ");
}

TEST_F(CommandDispatcher, ListenersMayLeaveAndComeWhileACommandRuns) {
  Subscription first, second, late;
  first = dispatcher.AddListener({{}, [&](auto, const auto&) {
                                    first.reset();
                                    second.reset();
                                    late = dispatcher.AddListener(Part("late"));
                                    calls += "first? ";
                                    return false;
                                  }});
  second = dispatcher.AddListener(Part("second"));
  EXPECT_FALSE(dispatcher.DispatchCommand("close", {}));
  EXPECT_TRUE(dispatcher.DispatchCommand("close", {}));
  EXPECT_EQ(calls, "first? late? ");
}

TEST_F(CommandDispatcher, TheShortFormReturnsTheAnswerOfTheHandler) {
  bool answer = false;
  const Subscription part =
      dispatcher.AddListener({{{"may close", [&](const auto& arguments) {
                                  std::any_cast<TZRValueBoolean*>(arguments.at(0))->Value = answer;
                                }}}});
  EXPECT_FALSE(dispatcher.DispatchCommand("may close"));
  answer = true;
  EXPECT_TRUE(dispatcher.DispatchCommand("may close"));
}

TEST_F(CommandDispatcher, TheEndOfTheSessionLogsTheUserOff) {
  const Subscription part = dispatcher.AddListener(
      {{{"save",
         [](const auto& arguments) {
           if (!arguments.empty()) std::any_cast<TZRValueBoolean*>(arguments[0])->Value = true;
           throw EZRSessionNotFound("no session");
         }},
        {"load", [](const auto&) { throw std::runtime_error("no file"); }}}});
  EXPECT_THROW(dispatcher.DispatchCommand("save"), EZRSessionNotFound);

  dispatcher.KickOffUser = [&] { calls += "kicked off "; };
  EXPECT_FALSE(dispatcher.DispatchCommand("save", {})) << "it wasn't done";
  EXPECT_FALSE(dispatcher.DispatchCommand("save")) << "whatever the handler hoped";
  EXPECT_THROW(dispatcher.DispatchCommand("load"), std::runtime_error);
  EXPECT_EQ(calls, "kicked off kicked off ");
}

}  // namespace
}  // namespace station
