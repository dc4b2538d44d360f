#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <thread>

namespace station {

// A web server for tests, which answers one request after another. A connection that its answer
// doesn't close ends just when the next request comes.
class HttpServer {
 public:
  struct Request {
    std::string verb;
    std::string path;
    std::map<std::string, std::string> headers;
    std::string body;
  };
  // The whole answer from its status line on. An empty one breaks the connection.
  using Handler = std::function<std::string(const Request&)>;

  explicit HttpServer(Handler handler) : handler_(std::move(handler)) {
    listener_ = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    if (bind(listener_, reinterpret_cast<sockaddr*>(&address), size) || listen(listener_, 16)) {
      throw std::runtime_error("No port for the test's web server");
    }
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    url_ = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    thread_ = std::thread([this] { Run(); });
  }
  ~HttpServer() {
    shutdown(listener_, SHUT_RDWR);
    thread_.join();
    close(listener_);
  }

  const std::string& Url() const { return url_; }

  static std::string Answer(const std::string& status, const std::string& body,
                            const std::string& headers = {}) {
    return "HTTP/1.1 " + status +
           "\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" +
           headers + "\r\n" + body;
  }

 private:
  void Run() {
    for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0; close(client)) {
      const Request request = Read(client);
      const std::string answer = request.verb.empty() ? "" : handler_(request);
      for (std::size_t sent = 0; sent < answer.size();) {
        const ssize_t count =
            send(client, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
        if (count <= 0) break;
        sent += count;
      }
      char next;
      if (!answer.empty() && answer.find("Connection: close") == answer.npos) {
        recv(client, &next, 1, 0);
      }
    }
  }

  static Request Read(int client) {
    std::string text;
    const auto more = [&] {
      char buffer[65536];
      const ssize_t count = recv(client, buffer, sizeof buffer, 0);
      if (count > 0) text.append(buffer, count);
      return count > 0;
    };
    while (text.find("\r\n\r\n") == text.npos) {
      if (!more()) return {};  // the client has given up
    }
    Request request;
    std::size_t line = text.find("\r\n");
    const std::size_t path = text.find(' ') + 1;
    request.verb = text.substr(0, path - 1);
    request.path = text.substr(path, text.find(' ', path) - path);
    for (std::size_t next; (next = text.find("\r\n", line + 2)) != line + 2; line = next) {
      const std::size_t colon = text.find(':', line);
      const std::size_t value = std::min(colon + 2, next);
      request.headers[text.substr(line + 2, colon - line - 2)] = text.substr(value, next - value);
    }
    const std::size_t body = line + 4;
    const std::size_t size = request.headers.contains("Content-Length")
                                 ? std::stoul(request.headers["Content-Length"])
                                 : 0;
    while (text.size() < body + size && more()) {
    }
    request.body = text.substr(body);
    return request;
  }

  const Handler handler_;
  int listener_ = -1;
  std::string url_;
  std::thread thread_;
};

}  // namespace station
