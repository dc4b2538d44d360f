#pragma once

#include <sys/types.h>

#include <map>
#include <thread>

namespace station {

// Lives while the client library opens a database, and takes care of what that leaves open.
//
// A server that has lost its power or its network ends no connection. By itself, the library waits
// two minutes for one that it wants to connect to, a quarter of an hour for an answer, and hours
// while nothing is on its way. With this, it takes seconds to connect in vain, and half a minute to
// miss a server.
//
// Programs that this process starts, such as a viewer for documents, don't inherit the database.
// They would keep it locked after this process has ended.
class FirebirdLinks {
 public:
  FirebirdLinks();
  ~FirebirdLinks();
  FirebirdLinks(const FirebirdLinks&) = delete;
  FirebirdLinks& operator=(const FirebirdLinks&) = delete;

  // Has all connections miss a lost server within seconds: nobody wants to wait for it any more.
  static void Hurry();

 private:
  using Files = std::map<int, ino_t>;  // a descriptor can be used again for another file
  static Files OpenFiles();
  void TakeCare() const;

  const Files before_ = OpenFiles();
  std::jthread connecting_;
};

}  // namespace station
