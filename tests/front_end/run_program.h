#pragma once

#include <sys/wait.h>

#include <array>
#include <cstdio>
#include <string>

namespace station {

struct Outcome {
  int exit_code;
  std::string output;  // with what went to standard error
};

// Runs a line of the shell.
inline Outcome RunProgram(const std::string& line) {
  FILE* output = popen(("{ " + line + "\n} 2>&1").c_str(), "r");
  Outcome outcome;
  std::array<char, 4096> buffer;
  while (const std::size_t count = std::fread(buffer.data(), 1, buffer.size(), output)) {
    outcome.output.append(buffer.data(), count);
  }
  outcome.exit_code = WEXITSTATUS(pclose(output));
  return outcome;
}

}  // namespace station
