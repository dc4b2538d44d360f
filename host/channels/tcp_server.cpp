#include "host/channels/tcp_server.h"

#include <algorithm>
#include <exception>
#include <optional>
#include <span>
#include <stdexcept>

#include "dicomlib/c_locale.h"
#include "foundation/log.h"
#include "platform/rpc/bin_message.h"
#include "platform/rpc/server.h"
#include "platform/waiting_caller.h"

namespace station {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

constexpr milliseconds kLongestIdle{2000};
// Of a request. It tells who calls.
constexpr std::size_t kBeginning = 64 << 10;
// Nobody who is in time has to leave for others.
constexpr seconds kShortestBeginning{1};

// When the server ends: what only reads can be asked for again, what changes something can't.
constexpr seconds kLastSearches{5};
constexpr seconds kLastChanges{25};

// An image takes several times its size until it is stored.
constexpr std::size_t kMostUnderWay = 1 << 30;
constexpr std::size_t kPiece = 1 << 20;

// Callers read their answer only once they have sent everything.
void Skip(StreamSocket& socket, std::size_t bytes) {
  LocalBuffer skipped;
  for (; bytes > 0; bytes -= skipped.size()) {
    skipped.Truncate(0);
    socket.ReadBytes(skipped, std::min(bytes, kPiece));
  }
}

// Takes memory for what has arrived, not for what was announced.
void ReceiveRest(StreamSocket& socket, std::size_t size, LocalBuffer& request,
                 ByteBudget::Share& memory) {
  while (request.size() < size) {
    const std::size_t piece = std::min(size - request.size(), kPiece);
    memory.Grow(piece);
    socket.ReadBytes(request, piece);
  }
}

}  // namespace

class TZRIndyTCPServer::Caller : public WaitingCaller {
 public:
  Caller(const StreamSocket& socket, const std::atomic<bool>& ends_searches)
      : socket_(socket), ends_searches_(ends_searches) {}
  bool HasLeft() const override { return ends_searches_ || socket_.IsPeerGone(); }

 private:
  const StreamSocket& socket_;
  const std::atomic<bool>& ends_searches_;
};

bool IsServedClientGone() {
  const WaitingCaller* caller = WaitingCaller::OfThisThread();
  return caller && caller->HasLeft();
}

TZRIndyTCPServer::TZRIndyTCPServer(const Options& options)
    : options_(options),
      listener_(SocketListener::OnTCP(options.Port, options.DisableNagle)),
      long_requests_(kMostUnderWay),
      listening_([this](const std::stop_token& stop) { Listen(stop); }) {}

TZRIndyTCPServer::~TZRIndyTCPServer() {
  listening_.request_stop();
  listener_.Shutdown();
  listening_.join();
  MutexLock lock(mutex_);
  ending_ = true;
  for (Connection& connection : connections_) {
    if (connection.stage != Stage::Served) connection.socket.Shutdown();
  }
  if (WaitForCalls(lock, kLastSearches)) return;
  ends_searches_ = true;
  if (WaitForCalls(lock, kLastChanges)) return;
  for (Connection& connection : connections_) connection.socket.Shutdown();
}

bool TZRIndyTCPServer::WaitForCalls(MutexLock& lock, seconds limit) {
  return one_ended_.wait_for(lock, limit, [this]() REQUIRES(mutex_) {
    return std::ranges::all_of(connections_, &Connection::ended);
  });
}

void TZRIndyTCPServer::Listen(const std::stop_token& stop) {
  while (HasRoom(stop)) {
    try {
      StreamSocket socket = listener_.Accept();
      if (!socket) return;
      Accept(std::move(socket));
    } catch (const std::exception& failure) {
      // Out of descriptors or threads: others will end.
      LogMsgFmt("TZRIndyTCPServer.Listen - Exception %s", failure.what());
      std::this_thread::sleep_for(milliseconds(100));
    }
  }
}

// Waits for room; false when the server ends.
bool TZRIndyTCPServer::HasRoom(const std::stop_token& stop) {
  const auto has_room = [this]() REQUIRES(mutex_) {
    connections_.remove_if([](const Connection& connection) { return connection.ended; });
    return connections_.size() < options_.MostConnections;
  };
  MutexLock lock(mutex_);
  while (!stop.stop_requested() && !has_room()) {
    EndSlowest();
    one_ended_.wait_for(lock, stop, milliseconds(100), has_room);
  }
  return !stop.stop_requested();
}

void TZRIndyTCPServer::EndSlowest() {
  Connection* slowest = nullptr;
  for (Connection& connection : connections_) {
    if (connection.ended || connection.stage != Stage::Beginning) continue;
    if (!slowest || connection.begun < slowest->begun) slowest = &connection;
  }
  if (slowest && Clock::now() - slowest->begun > kShortestBeginning) slowest->socket.Shutdown();
}

void TZRIndyTCPServer::Accept(StreamSocket socket) {
  const MutexLock lock(mutex_);
  Connection& connection = connections_.emplace_back();
  connection.socket = std::move(socket);
  try {
    connection.thread = std::jthread([this, &connection] { Serve(connection); });
  } catch (...) {
    connections_.pop_back();
    throw;
  }
}

void TZRIndyTCPServer::Serve(Connection& connection) {
  const quennic::CLocale locale;
  try {
    while (Enter(Stage::Beginning, connection)) {
      Answer(connection);
      if (!options_.KeepAlive) break;
    }
  } catch (const ConnectionClosed&) {
  } catch (const std::exception& failure) {
    LogMsgFmt("TZRIndyTCPServer.InternalZRIndyOnExecute - Connection.ReadStream Exception %s",
              failure.what());
  }
  const MutexLock lock(mutex_);
  connection.socket = {};
  connection.ended = true;
  one_ended_.notify_all();
}

// False when the server ends: nothing begins any more.
bool TZRIndyTCPServer::Enter(Stage stage, Connection& connection) {
  const MutexLock lock(mutex_);
  connection.stage = stage;
  if (stage == Stage::Beginning) connection.begun = Clock::now();
  return !ending_;
}

void TZRIndyTCPServer::Answer(Connection& connection) {
  StreamSocket& socket = connection.socket;
  TCPTransport transport;
  LocalBuffer request, response;
  std::optional<ByteBudget::Share> memory;
  socket.SetLongestMegabyte(options_.LongestBeginning);
  const std::size_t size =
      socket.ReadSize({kLongestIdle, [] { throw std::runtime_error("Read timed out."); }});
  transport.ClientAddress = socket.PeerAddress();
  socket.ReadBytes(request, std::min(size, kBeginning));
  const std::span<const std::byte> beginning(request.data(), request.size());
  const std::size_t unpacked = UnpackedSize(beginning, size);
  const bool is_long = size > kMostFromStrangers || unpacked > kMostFromStrangers;
  const bool has_more = size > request.size();
  const bool is_known = (is_long || has_more) && MayGoOn(transport, beginning, response);
  if (is_long && !is_known) {
    Skip(socket, size - request.size());
  } else {
    response.Truncate(0);
    if (is_known) {
      Enter(Stage::Sending, connection);
      socket.SetLongestMegabyte(options_.LongestMegabyte);
    }
    if (is_long) {
      memory.emplace(long_requests_).Grow(request.size() + unpacked);
      ReceiveRest(socket, size, request, *memory);
    } else if (has_more) {
      socket.ReadBytes(request, size - request.size());
    }
    if (!Enter(Stage::Served, connection)) return;
    const Caller caller(socket, ends_searches_);
    DispatchMessage(transport, std::move(request), response);
  }
  memory.reset();
  socket.SetLongestMegabyte(options_.LongestMegabyte);
  socket.WriteMessage({response.data(), response.size()});
}

}  // namespace station
