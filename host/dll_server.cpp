#include "host/dll_server.h"

namespace station {

TZRDLLServer& DLLServer() {
  static TZRDLLServer server;
  return server;
}

}  // namespace station
