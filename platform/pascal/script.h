#pragma once

#include <map>
#include <memory>
#include <string>

#include "platform/pascal/library.h"

namespace station::pascal {

// Objects of the host's, by the names of the variables in which a script finds them.
using Variables = std::map<std::string, ObjectRef>;

// A script in the language of the station's settings: Pascal with procedures and functions,
// records, enumerations, arrays and exceptions; without classes of its own, pointers, sets as
// values, goto and anything from outside. It can reach only what the host gives it, and ends when
// it has used up its time or memory.
//
// Once compiled, it may run any number of times, and on several threads at once.
class Script {
 public:
  // `variables` tells the types of the host's variables. Throws ScriptError with row and column.
  Script(const std::string& source, const Library& library,
         const std::map<std::string, std::string>& variables);
  ~Script();

  // Throws ScriptError or Stopped.
  void Run(const Variables& variables, const Limits& limits) const;

 private:
  struct Program;
  std::unique_ptr<const Program> program_;
};

}  // namespace station::pascal
