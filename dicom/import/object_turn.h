#pragma once

#include <memory>
#include <string>

namespace station {

class DbConnection;

// While this exists, no other thread gets one for the same object. Threads that store, record or
// move the object's file would otherwise undo each other's work. An import takes the turn before it
// compares the object with the stored one.
class ObjectFileTurn {
 public:
  explicit ObjectFileTurn(const std::string& sop_instance_uid);
  // For callers who can't wait: null while another thread has the turn.
  static std::unique_ptr<ObjectFileTurn> TakeIfFree(const std::string& sop_instance_uid);
  ~ObjectFileTurn();
  // Whether some thread has the turn, for assertions.
  static bool IsTaken(const std::string& sop_instance_uid);
  ObjectFileTurn(const ObjectFileTurn&) = delete;
  ObjectFileTurn& operator=(const ObjectFileTurn&) = delete;

 private:
  struct Taken {};
  ObjectFileTurn(const std::string& sop_instance_uid, Taken) : uid_(sop_instance_uid) {}

  const std::string uid_;
};

// The same between stations that share a database. The transaction that writes the object's rows
// takes the turn, and the one that records its file ends it. Returns false while another station
// has it; the turn of a station that was killed is free.
bool TakeTurnOfStation(DbConnection& connection, const std::string& sop_instance_uid);
void EndTurnOfStation(DbConnection& connection, const std::string& sop_instance_uid);
// After a failure, also for an object that will be tried again: its station may wait for another
// one that waits for this object. Uses a connection of its own, and tells the log if it fails, too.
void FreeTurnOfStation(const std::string& sop_instance_uid) noexcept;

}  // namespace station
