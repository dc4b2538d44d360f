#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "dcmtk/config/osconfig.h"
#include "dcmtk/dcmdata/dcdirrec.h"

namespace quennic {

class DataObject;
class Dataset;

// A DICOM file to be listed in a DICOMDIR.
struct ListedFile {
  DataObject& object;
  std::filesystem::path path;
  std::string id;  // its path within the file-set, as the DICOMDIR writes it
};

// The kind of record that stands for objects of a SOP class; nothing for classes that have none of
// their own: images and others.
std::optional<E_DirRecType> record_type(std::string_view sop_class);

// What a record of this kind tells of its object in any case.
const std::vector<DcmTagKey>& attributes_of(E_DirRecType type);

// The attribute by whose number records of this kind are ordered; element 0 for none.
DcmTagKey ordering_of(E_DirRecType type);

// A new record of this kind with all that it tells. Null when the object lacks what it needs.
std::unique_ptr<DcmDirectoryRecord> build_record(E_DirRecType type, const ListedFile& file);

// Has the record of a patient, study or series tell what this object does, which is newer.
void correct_record(DcmDirectoryRecord& record, Dataset& dataset);

// A value of the item itself as it is stored, empty when it is absent.
std::string stored_text(DcmItem& item, const DcmTagKey& tag);

}  // namespace quennic
