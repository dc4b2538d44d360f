#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dctk.h"
#include "tests/support/temp_folder.h"

namespace quennic {

// The dataset as it comes back from a file.
inline std::unique_ptr<DcmDataset> stored(DcmDataset& dataset, E_TransferSyntax syntax) {
  const station::TempFolder folder;
  const std::string path = folder / "dataset";
  EXPECT_TRUE(dataset.saveFile(path.c_str(), syntax).good());
  auto read = std::make_unique<DcmDataset>();
  EXPECT_TRUE(read->loadFile(path.c_str(), syntax).good());
  EXPECT_TRUE(read->loadAllDataIntoMemory().good());
  return read;
}

// A new item of a sequence.
inline DcmItem& new_item(DcmItem& dataset, const DcmTagKey& sequence) {
  DcmItem* item = nullptr;
  EXPECT_TRUE(dataset.findOrCreateSequenceItem(sequence, item, -2).good());
  return *item;
}

}  // namespace quennic
