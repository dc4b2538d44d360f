/*
 * Starts a program as the leader of a new session, with the folder as its working directory, and
 * turns a failed start into an exception.
 */
#include "installer/start_program.h"

#include <spawn.h>
#include <unistd.h>

#include <cstring>
#include <stdexcept>

namespace station {

void ShellExecuteApp(const std::filesystem::path& program, std::vector<std::string> arguments,
                     const std::filesystem::path& folder) {
  std::string name = program.string();
  // These pointers lead into `name` and `arguments`, so neither may change before the spawn. The
  // list must end with a null.
  std::vector<char*> words = {name.data()};
  for (std::string& argument : arguments) words.push_back(argument.data());
  words.push_back(nullptr);

  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSID);
  pid_t process;
  // The error is the return value, not errno, so the clean-up below can't overwrite it.
  const int error =
      posix_spawn(&process, name.c_str(), &actions, &attributes, words.data(), environ);
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&actions);
  if (error == 0) return;
  throw std::runtime_error("Could not execute " + name + ", Error: " + std::to_string(error) +
                           " (" + std::strerror(error) + ")");
}

}  // namespace station
