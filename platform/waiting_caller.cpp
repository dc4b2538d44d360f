#include "platform/waiting_caller.h"

#include <cassert>

namespace station {
namespace {

thread_local const WaitingCaller* caller = nullptr;

}  // namespace

WaitingCaller::WaitingCaller() {
  assert(!caller);
  caller = this;
}

WaitingCaller::~WaitingCaller() {
  assert(caller == this);
  caller = nullptr;
}

const WaitingCaller* WaitingCaller::OfThisThread() {
  return caller;
}

}  // namespace station
