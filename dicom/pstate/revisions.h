#pragma once

#include <cstddef>
#include <memory>
#include <string>
#include <vector>

#include "dicom/dicom_info.h"

namespace station {

// What a presentation state was after one change.
struct TZRDicomPSRevision {
  std::shared_ptr<DicomFile> Data;  // a copy
  std::string Description;          // of the change
  bool IsSpatialOperation = false;
  bool TakesWindows = true;  // of images that are added
};

// The revisions that a user can go back to, oldest first, and the one that is seen now.
class TZRDicomPSRevisionCache {
 public:
  explicit TZRDicomPSRevisionCache(std::size_t capacity) : capacity_(capacity) {}

  // Becomes the current one. Those after the current one go; when there are too many, the one after
  // the oldest does.
  void Insert(TZRDicomPSRevision revision);

  // Counted from the current one; null when there is none.
  const TZRDicomPSRevision* Peek(int step) const;
  void Goto(int step) { position_ += step; }

  // Whether the way there changes the geometry.
  bool IsSpatial(int step) const;

  const std::vector<TZRDicomPSRevision>& All() const { return revisions_; }

  std::uint64_t Changes = 0;  // of the data set, when the current revision was taken or restored

 private:
  std::size_t capacity_;
  std::vector<TZRDicomPSRevision> revisions_;
  std::size_t position_ = 0;
};

}  // namespace station
