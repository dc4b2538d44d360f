/*
 * Imitates a blob store over HTTP, with a link that can fail on demand. The server passes each
 * request to Answer(), which runs a pending deletion callback, then lets Do() work on the map
 * under the mutex. The link decides whether the request is carried out and whether its answer gets
 * back.
 */
#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>

#include "foundation/digest.h"
#include "foundation/encoding.h"
#include "platform/lock.h"
#include "tests/support/http_server.h"

namespace station {

// A missing header reads as empty, so ServeBlob() treats both alike.
inline std::string RequestHeader(const HttpServer::Request& request, const std::string& name) {
  const auto found = request.headers.find(name);
  return found == request.headers.end() ? "" : found->second;
}

// How a storage account answers for a blob that it doesn't have.
inline const std::string kBlobNotFound =
    HttpServer::Answer("404 Gone", "<Error>Blob</Error>", "x-ms-error-code: BlobNotFound\r\n");

inline std::string MD5(std::string_view text) {
  Digest digest("MD5");
  digest.Update(AsBytes(text));
  return EncodeBase64(digest.Finish());
}

// Hands out a part of a blob as an account does.
inline std::string ServeBlob(const std::string& blob, const HttpServer::Request& request) {
  // The version comes from the content alone, so writing the same bytes again keeps the ETag.
  const std::string version = '"' + std::to_string(std::hash<std::string>()(blob)) + '"';
  const std::string wanted = RequestHeader(request, "If-Match");
  if (!wanted.empty() && wanted != version) return HttpServer::Answer("412 Changed", "other");
  if (RequestHeader(request, "If-None-Match") == version) {
    return HttpServer::Answer("304 Same", "");
  }
  // The header must be there in this form, as substr(6) throws on a shorter one. stoull stops at
  // the dash, so "0-99" gives 0.
  const std::string range = RequestHeader(request, "Range");  // bytes=0-99
  const std::size_t dash = range.find('-');
  const std::size_t first = std::stoull(range.substr(6)),
                    last = std::stoull(range.substr(dash + 1));
  // This also catches an empty blob, for which the end of the Content-Range below would wrap
  // around.
  if (first >= blob.size()) return HttpServer::Answer("416 Behind the end", "");
  // The last byte is included, and substr cuts at the end: bytes=100-199 of a 150-byte blob gives
  // 50 bytes and "bytes 100-149/150".
  const std::string part = blob.substr(first, last + 1 - first);
  return HttpServer::Answer(
      "206 Part", part,
      "ETag: " + version + "\r\nContent-Range: bytes " + std::to_string(first) + "-" +
          std::to_string(first + part.size() - 1) + "/" + std::to_string(blob.size()) +
          "\r\nContent-MD5: " + MD5(part) + "\r\n");
}

// A container that keeps small blobs in memory.
class BlobAccount {
 public:
  std::string URL() const { return server_.Url() + "/station"; }

  // With kDown a request changes nothing; with kLosesAnswers it takes effect, but the client gets
  // an empty answer.
  enum Link { kUp, kDown, kLosesAnswers };
  void SetLink(Link link) {
    const MutexLock lock(mutex_);
    link_ = link;
  }
  // Calls this when the next blob is about to be deleted.
  void BeforeDeletion(std::function<void()> call) {
    const MutexLock lock(mutex_);
    before_deletion_ = std::move(call);
  }
  int CountBlobs() const {
    const MutexLock lock(mutex_);
    return static_cast<int>(blobs_.size());
  }

 private:
  std::string Answer(const HttpServer::Request& request) {
    // Comes before the lock and whatever the link, even if the blob doesn't exist.
    if (request.verb == "DELETE") TellOfDeletion();
    const MutexLock lock(mutex_);
    const std::string answer = link_ == kDown ? "" : Do(request);
    return link_ == kUp ? answer : "";
  }

  void TellOfDeletion() {
    std::function<void()> call;
    {
      const MutexLock lock(mutex_);
      // Taking the callback out makes it run once only. It's called after the mutex is released,
      // so it may use SetLink() or CountBlobs() without a deadlock.
      call = std::exchange(before_deletion_, nullptr);
    }
    if (call) call();
  }

  std::string Do(const HttpServer::Request& request) REQUIRES(mutex_) {
    // The query is no part of the key: "/station/a?x=1" is kept as "/station/a".
    const std::string name = request.path.substr(0, request.path.find('?'));
    if (request.verb == "PUT") {
      blobs_[name] = request.body;
      return HttpServer::Answer("201 Created", "");
    }
    const auto blob = blobs_.find(name);
    if (blob == blobs_.end()) return kBlobNotFound;
    if (request.verb == "GET") return ServeBlob(blob->second, request);
    if (request.verb == "HEAD") return HttpServer::Answer("200 OK", blob->second);
    // Any verb but PUT, GET and HEAD ends here and deletes.
    blobs_.erase(blob);
    return HttpServer::Answer("202 Accepted", "");
  }

  mutable Mutex mutex_;
  Link link_ GUARDED_BY(mutex_) = kUp;
  std::map<std::string, std::string> blobs_ GUARDED_BY(mutex_);
  std::function<void()> before_deletion_ GUARDED_BY(mutex_);
  // Declared last, so that the state its handler uses is built before it and destroyed after it.
  const HttpServer server_{[this](const HttpServer::Request& request) { return Answer(request); }};
};

}  // namespace station
