#include "host/channels/win_message_channel.h"

#include "platform/rpc/exceptions.h"
#include "platform/stream_socket.h"

namespace station {
namespace {

StreamSocket Connect(const std::string& server_id) {
  StreamSocket socket = StreamSocket::ConnectLocal(server_id);
  if (!socket) throw EROException("Cannot find server \"" + server_id + "\"");
  return socket;
}

}  // namespace

void TZRWinMessageChannel::TestConnection() const {
  Connect(server_id_);
}

void TZRWinMessageChannel::IntDispatch(std::span<const std::byte> request, LocalBuffer& response) {
  StreamSocket socket = StreamSocket::ConnectLocal(server_id_);
  if (!socket && OnServerStart) OnServerStart(false);
  if (!socket) socket = Connect(server_id_);
  socket.WriteMessage(request);
  socket.ReadMessage(response);
}

}  // namespace station
