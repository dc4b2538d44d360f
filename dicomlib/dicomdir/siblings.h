#pragma once

#include <filesystem>
#include <string>
#include <unordered_map>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcdirrec.h"

namespace quennic {

class Dataset;
struct ListedFile;

// The records below one record. They are found at once, however many there are.
class Siblings {
 public:
  // `file_set` is the folder of the DICOMDIR.
  Siblings(DcmDirectoryRecord& parent, const std::filesystem::path& file_set);

  // The record that stands for the file's patient, study or series, or for the file itself. A
  // missing one is made and put in its place by number. Null when the object lacks what it needs.
  DcmDirectoryRecord* find_or_add(E_DirRecType type, const ListedFile& file);

  // Deletes one of them.
  void remove(DcmDirectoryRecord& record);

 private:
  struct Place {
    DcmTagKey ordering;
    long number;
  };
  static Place place_of(DcmDirectoryRecord& record);

  DcmDirectoryRecord* find(E_DirRecType type, Dataset& dataset) const;
  void remember(DcmDirectoryRecord& record);
  void remember(DcmDirectoryRecord& record, const DcmTagKey& tag, const std::string& value);

  DcmDirectoryRecord& parent_;
  std::vector<Place> places_;  // in the order of the records
  std::unordered_map<std::string, DcmDirectoryRecord*> records_;
};

}  // namespace quennic
