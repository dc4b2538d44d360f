/*
 * Checks that a store gives back the frame it kept while the file at that path has the same
 * version, and runs the loader again for new content or for files that don't exist.
 */
#include "services/images/frame_store.h"

#include <gtest/gtest.h>

#include "foundation/files.h"
#include "tests/support/temp_folder.h"

namespace station {
namespace {

TEST(FrameStore, KeepsWhatBelongsToAFileAsLongAsItIsThere) {
  const TempFolder folder;
  FrameStore store(1 << 20);
  // The number in Columns marks whose loader made the frame, so the result tells whether this call
  // loaded or got an earlier one.
  const auto columns_of = [&](const char* name, int decoded) {
    auto frame = std::make_shared<ImageFrame>();
    frame->Columns = decoded;
    return store.Get(FileVersion(folder / name), 0, [&] { return frame; })->Columns;
  };
  WriteWholeFile(folder / "a", "a");
  EXPECT_EQ(columns_of("a", 1), 1);
  EXPECT_EQ(columns_of("a", 2), 1) << "kept";
  WriteWholeFile(folder / "a", "other content");
  EXPECT_EQ(columns_of("a", 3), 3);

  // Two that are both gone are not the same.
  EXPECT_EQ(columns_of("b", 4), 4);
  EXPECT_EQ(columns_of("c", 5), 5);
}

}  // namespace
}  // namespace station
