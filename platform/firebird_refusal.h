#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/firebird.h"
#include "platform/full_message.h"

namespace station {

// What the database says in terms of constraints, tables and columns, in plain words: those who
// fill in forms see none of them.
class FirebirdRefusal : public FirebirdError, public HasFullMessage {
 public:
  FirebirdRefusal(FirebirdError plain, std::string own_words, std::string taken_value)
      : FirebirdError(std::move(plain)),
        own_words_(std::move(own_words)),
        taken_value_(std::move(taken_value)) {}

  std::string FullMessage() const override {
    return taken_value_.empty() ? what() : "There is already an entry " + taken_value_ + ".";
  }
  const std::string& OwnWords() const { return own_words_; }

 private:
  std::string own_words_;
  std::string taken_value_;
};

// The database's own words, for the log; what() of any other exception.
inline std::string OwnWords(const std::exception& failure) {
  const auto* refusal = dynamic_cast<const FirebirdRefusal*>(&failure);
  return refusal ? refusal->OwnWords() : failure.what();
}

// Throws what the client library reports.
[[noreturn]] void RaiseFirebirdError(const std::string& message, std::vector<int> codes,
                                     const std::string& sql_state);

}  // namespace station
