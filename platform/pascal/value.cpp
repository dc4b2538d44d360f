#include "platform/pascal/value.h"

#include "platform/unicode.h"

namespace station::pascal {
namespace {

thread_local Budget* running = nullptr;

constexpr std::ptrdiff_t kMostStack = 1 << 20;
constexpr std::size_t kWorkBetweenLooks = 128;     // statements
constexpr std::size_t kMemoryOfAStatement = 4096;  // what takes as long as one

template <class T>
const T& As(const Value& value, const char* name) {
  if (const T* held = std::get_if<T>(&value)) return *held;
  throw ScriptError(std::string("Type mismatch: this is no ") + name);
}

template <class T>
int Order(const T& a, const T& b) {
  return a < b ? -1 : b < a ? 1 : 0;
}

}  // namespace

Budget::Budget(const Limits& limits)
    : end_(std::chrono::steady_clock::now() + limits.time),
      stack_(static_cast<const char*>(__builtin_frame_address(0))),
      memory_(limits.memory),
      outer_(running) {
  running = this;
}

Budget::~Budget() {
  running = outer_;
}

void Budget::Charge(std::size_t bytes) {
  if (!running) return;
  if (bytes > running->memory_) {
    throw Stopped("Script execution terminated because it needs too much memory.");
  }
  running->memory_ -= bytes;
  running->work_ += bytes / kMemoryOfAStatement;
}

void Budget::GiveBack(std::size_t bytes) noexcept {
  if (running) running->memory_ += bytes;
}

void Budget::CheckTime() {
  if (++running->work_ < kWorkBetweenLooks) return;
  running->work_ = 0;
  if (std::chrono::steady_clock::now() > running->end_) {
    throw Stopped("Script execution terminated due to timeout.");
  }
}

void Budget::CheckStack() {
  if (running->stack_ - static_cast<const char*>(__builtin_frame_address(0)) > kMostStack) {
    throw ScriptError("Stack overflow");
  }
}

Text FromUtf8(std::string_view text) {
  const std::u16string wide = Utf8ToUtf16(text);
  return Text(wide.begin(), wide.end());
}

std::string ToUtf8(const Text& text) {
  return Utf16ToUtf8({text.data(), text.size()});
}

std::int64_t AsInteger(const Value& value) {
  return As<std::int64_t>(value, "integer");
}

double AsReal(const Value& value) {
  if (const auto* integer = std::get_if<std::int64_t>(&value)) return static_cast<double>(*integer);
  return As<double>(value, "number");
}

bool AsBoolean(const Value& value) {
  return As<bool>(value, "Boolean");
}

const Text& AsText(const Value& value) {
  return As<Text>(value, "string");
}

int Compare(const Value& a, const Value& b) {
  if (std::holds_alternative<Text>(a)) return Order<Text::Base>(AsText(a), AsText(b));
  if (std::holds_alternative<bool>(a)) return Order(AsBoolean(a), AsBoolean(b));
  if (const auto* object = std::get_if<ObjectRef>(&a)) {
    return Order(object->get(), As<ObjectRef>(b, "object").get());
  }
  if (std::holds_alternative<std::int64_t>(a) && std::holds_alternative<std::int64_t>(b)) {
    return Order(AsInteger(a), AsInteger(b));
  }
  return Order(AsReal(a), AsReal(b));
}

ItemsRef MakeItems() {
  return std::allocate_shared<Items>(Counted<Items>());
}

}  // namespace station::pascal
