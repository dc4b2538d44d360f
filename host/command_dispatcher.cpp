#include "host/command_dispatcher.h"

#include <chrono>
#include <utility>

#include "foundation/log.h"
#include "host/exceptions.h"
#include "platform/class_name.h"

namespace station {

Subscription TZRBaseEventDispatcher::AddListener(EventListener listener) {
  return Register(std::move(listener), listeners_.end());
}

Subscription TZRBaseEventDispatcher::InsertListener(EventListener listener) {
  return Register(std::move(listener), listeners_.begin());
}

Subscription TZRBaseEventDispatcher::Register(EventListener listener,
                                              Listeners::const_iterator place) {
  auto registered = std::make_shared<const EventListener>(std::move(listener));
  listeners_.insert(place, registered);
  newest_first_.insert(newest_first_.begin(), registered);
  for (Listeners* list : {&listeners_, &newest_first_}) {
    std::erase_if(*list, [](const auto& known) { return known.expired(); });
  }
  return registered;
}

bool TZRBaseEventDispatcher::DispatchCommand(std::string_view command,
                                             const CommandArguments& arguments) {
  return UnlessSessionEnds(command, [&] { return Dispatch(command, arguments); });
}

bool TZRBaseEventDispatcher::DispatchCommand(std::string_view command) {
  return UnlessSessionEnds(command, [&] {
    TZRValueBoolean answer;
    Dispatch(command, {&answer});
    return answer.Value;
  });
}

template <class Work>
bool TZRBaseEventDispatcher::UnlessSessionEnds(std::string_view command, Work&& work) {
  try {
    return work();
  } catch (const EZRSessionNotFound& failure) {
    LogMsgFmt(
        "TZRBaseEventDispatcher.DispatchCommand Exception %s - Kickoff detected while dispatching "
        "%s event.",
        failure.what(), command);
    if (!KickOffUser) throw;
    LogMsg("TZRBaseEventDispatcher.DispatchCommand - posting ZR_KICKOFFUSER message");
    KickOffUser();
    return false;
  }
}

bool TZRBaseEventDispatcher::Dispatch(std::string_view command, const CommandArguments& arguments) {
  return Execute(command, arguments) || Ask(command, arguments);
}

bool TZRBaseEventDispatcher::Execute(std::string_view command, const CommandArguments& arguments) {
  using std::chrono::steady_clock;
  const auto start = steady_clock::now();
  const auto handler = Find(command);
  const auto time =
      std::chrono::duration_cast<std::chrono::milliseconds>(steady_clock::now() - start);
  if (time.count() > 9) {
    LogMsgFmt("%s.DispatchCommand - Time taken to locate command handler %s is %d ms",
              ClassName(typeid(*this)), command, time.count());
  }
  if (!handler) return false;
  LogMsgFmt("%s.DispatchCommand - ExecuteCommand - %s", ClassName(typeid(*this)), command);
  (*handler)(arguments);
  return true;
}

bool TZRBaseEventDispatcher::Ask(std::string_view command, const CommandArguments& arguments) {
  // A copy, since those who are asked may add listeners. One that leaves meanwhile isn't asked.
  for (const auto& known : Listeners(listeners_)) {
    const auto listener = known.lock();
    if (listener && listener->HandleCommand && listener->HandleCommand(command, arguments)) {
      return true;
    }
  }
  return false;
}

std::shared_ptr<const TZREventHandler> TZRBaseEventDispatcher::Find(
    std::string_view command) const {
  for (const auto& known : newest_first_) {
    const auto listener = known.lock();
    if (!listener) continue;
    const auto handler = listener->commands.find(command);
    if (handler != listener->commands.end() && handler->second) {
      return {listener, &handler->second};  // keeps the listener for as long as its handler runs
    }
  }
  return nullptr;
}

}  // namespace station
