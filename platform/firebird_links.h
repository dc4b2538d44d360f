#pragma once

#include <map>

namespace station {

struct FirebirdLogin;

// A server that has lost its power or its network ends no connection. By itself, the client library
// waits for it for a quarter of an hour, or for hours while nothing is on its way there.

// Throws FirebirdError when the server's computer doesn't answer within the login's limit, if that
// has one. The client library would take more than two minutes to find out.
void CheckIsThere(const FirebirdLogin& login);

// Lives while the client library connects. The new connection misses a lost server after a minute.
class FirebirdLinks {
 public:
  FirebirdLinks();
  ~FirebirdLinks();
  FirebirdLinks(const FirebirdLinks&) = delete;
  FirebirdLinks& operator=(const FirebirdLinks&) = delete;

  // Whether all connections, and all that are still to be opened, miss a lost server within
  // seconds: nobody wants to wait for it any more.
  static void Hurry(bool hurry);

 private:
  const std::map<unsigned long, int> before_;
};

}  // namespace station
