#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcdicdir.h"
#include "dicomlib/call.h"
#include "dicomlib/dicomdir/siblings.h"
#include "quennic/dicomdir.h"

namespace quennic {

class DataObject;
class Dataset;

// The DICOMDIR of a folder.
class FileSet final : private DcmDicomDir {
 public:
  // Reads the DICOMDIR that is there, else begins one with this File-set ID, which may be null.
  // Throws std::runtime_error when the one that is there cannot be read.
  FileSet(const std::filesystem::path& folder, const char* id);

  // Adds the records of a file that lies in the file-set under `id`, as far as they are missing.
  // What lay there before, and the same image of a wrong patient, is listed no more. An object
  // that comes again also tells what has been corrected of its patient, study and series.
  bool add(const std::filesystem::path& file, const std::string& id);

  // Replaces the DICOMDIR file.
  OFCondition save();

  // Reports patients, studies, series, instances in their order. The object holds the attributes of
  // the record and of those above it, in UTF-8, and each file the name that it has in the folder.
  using Visitor = std::function<void(E_DirRecType, DataObject&)>;
  void list(const Visitor& visit);

 private:
  // A listed file under the name that it has in its folder. Lists have capitals, but Linux shows
  // the names of many discs in small letters. What isn't there keeps the listed name.
  std::filesystem::path named(std::string_view listed);

  Siblings& below(DcmDirectoryRecord& parent);

  using Place = std::vector<DcmDirectoryRecord*>;  // from the root down to the record of a file
  // Those that were exported twice by an earlier version have a second record.
  using Files = std::unordered_multimap<std::string, Place>;
  void find_files(Place& place);
  void remember(const Place& place);
  Files::iterator find_file(const std::string& id, const Place& place);
  Place find_or_add(const ListedFile& file, const std::vector<E_DirRecType>& types);
  void correct(const Place& place, Dataset& dataset);
  void remove(Place place);

  std::filesystem::path folder_;
  using Names = std::unordered_map<std::string, std::string>;  // by the same in capitals
  std::map<std::filesystem::path, Names> names_;               // of the folders that were read
  std::filesystem::path file_;                                 // the DICOMDIR
  std::unordered_map<DcmDirectoryRecord*, Siblings> siblings_;
  Files files_;
  std::unordered_set<DcmDirectoryRecord*> corrected_;  // by the first file, as new ones are made
};

// How a DICOMDIR writes the path of a file: "C:\DISC\im-1.dcm" is DISC\IM1DCM.
std::string referenced_file_id(std::string_view path);

template <>
struct Behind<_DcmDicomDirHnd> {
  using type = FileSet;
};

}  // namespace quennic
