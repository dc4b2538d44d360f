#pragma once

// What the sources of platform/firebird.h share; nobody else includes it.

#include <firebird/Interface.h>

#include <atomic>
#include <chrono>
#include <initializer_list>
#include <memory>
#include <utility>

#include "platform/firebird.h"
#include "platform/waiting_caller.h"

namespace station {

namespace fb = Firebird;

fb::IMaster* FirebirdMaster();

// The client library reports into it; a refusal leaves the call as FirebirdError.
class FirebirdStatus : public fb::BaseStatusWrapper<FirebirdStatus> {
 public:
  FirebirdStatus() : BaseStatusWrapper(FirebirdMaster()->getStatus()) {}
  ~FirebirdStatus() { dispose(); }
  FirebirdStatus(const FirebirdStatus&) = delete;
  FirebirdStatus& operator=(const FirebirdStatus&) = delete;

  static void checkException(FirebirdStatus* status) {
    if (status->hasData()) status->Raise();
  }

 private:
  [[noreturn]] void Raise();
};

// Frees what the client library hands out: objects with a count, and disposable ones.
struct FirebirdRelease {
  template <class T>
  void operator()(T* object) const {
    if constexpr (requires { object->release(); }) {
      object->release();
    } else {
      object->dispose();
    }
  }
};
template <class T>
using FirebirdOwned = std::unique_ptr<T, FirebirdRelease>;

// The tagged values that an attachment or a service is asked with.
class FirebirdParameters {
 public:
  FirebirdParameters(FirebirdStatus& status, unsigned kind)
      : status_(status),
        builder_(FirebirdMaster()->getUtilInterface()->getXpbBuilder(&status, kind, nullptr, 0)) {}

  void Add(unsigned char tag) { builder_->insertTag(&status_, tag); }
  void Add(unsigned char tag, int value) { builder_->insertInt(&status_, tag, value); }
  void Add(unsigned char tag, const std::string& value) {
    builder_->insertString(&status_, tag, value.c_str());
  }
  unsigned size() { return builder_->getBufferLength(&status_); }
  const unsigned char* data() { return builder_->getBuffer(&status_); }

 private:
  FirebirdStatus& status_;
  FirebirdOwned<fb::IXpbBuilder> builder_;
};

// Opens a database for what the parameters have the engine do with it. Of this process's
// connections it is the only one without a character set.
void AttachFor(const FirebirdLogin& login,
               std::initializer_list<std::pair<unsigned char, int>> parameters);

struct FirebirdAttachment::Impl {
  FirebirdStatus status;
  fb::IAttachment* attachment = nullptr;

  // Whether a statement runs, and until when. A statement that ends and one that cancels it can
  // meet, and the cancellation must never hit the next statement instead.
  static constexpr std::int64_t kIdle = 0;
  static constexpr std::int64_t kCancelling = -1;
  static constexpr std::int64_t kCancelled = -2;
  static constexpr std::int64_t kNoLimit = INT64_MAX;
  std::atomic<std::int64_t> busy_until{kIdle};  // steady clock, milliseconds
  const WaitingCaller* reader = nullptr;        // without whom the running statement can end
  std::chrono::milliseconds command_timeout{0};

  ~Impl();
  // Cancels the running statement if its time is up by `now`, or if its reader has left.
  void CancelIfDue(std::int64_t now);
};

// Marks a statement as running, for the time limit, for Cancel and for a reader who leaves.
class FirebirdBusy {
 public:
  explicit FirebirdBusy(FirebirdAttachment::Impl& attachment,
                        const WaitingCaller* reader = nullptr);
  ~FirebirdBusy();

 private:
  FirebirdAttachment::Impl& attachment_;
};

struct FirebirdTransaction::Impl {
  FirebirdAttachment::Impl& attachment;
  bool read_only = false;
  fb::ITransaction* transaction = nullptr;  // null once it has ended

  // Who reads in it; null where it can also change something.
  const WaitingCaller* Reader() const {
    return read_only ? WaitingCaller::OfThisThread() : nullptr;
  }
  fb::ITransaction* Active() const;
  void End(bool commit);
};

}  // namespace station
