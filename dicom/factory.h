#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "dicom/object.h"
#include "platform/exported.h"

namespace station {

// The object that suits the data set's SOP Class UID. Of an unknown class, one with pixels is an
// image, and an enhanced one where it has functional groups.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomObject> CreateDicomObject(std::shared_ptr<DicomFile> file);

// The same from a file or from memory. Throws EDicomDataset, which names the file.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomObject> ReadDicomObject(const std::string& path);
VEXDRA_EXPORTED std::shared_ptr<TZRDicomObject> ReadDicomObject(std::span<const std::byte> bytes);
// The same for a header, whose pixels stay elsewhere. Of an unknown class, one that describes
// pixels is an image.
std::shared_ptr<TZRDicomObject> ReadDicomHeader(std::span<const std::byte> bytes);
// And from the volume that holds it. Throws EDicomDataset when there is none.
std::shared_ptr<TZRDicomObject> ReadStoredDicomObject(std::string_view volume_id,
                                                      std::string_view file_name);

// An empty object of a class.
VEXDRA_EXPORTED std::shared_ptr<TZRDicomObject> CreateEmptyDicomObject(
    std::string_view sop_class_uid);

// Each class of objects registers itself in its own file:
//   const DicomClass<TZRDicomUSImage> us{"1.2.840.10008.5.1.4.1.1.6.1", …};
using DicomObjectMaker = std::shared_ptr<TZRDicomObject> (*)(std::shared_ptr<DicomFile>);
void RegisterDicomObjectClass(std::string_view sop_class_uid, DicomObjectMaker make);

template <class Object>
struct DicomClass {
  DicomClass(std::initializer_list<std::string_view> sop_class_uids) {
    for (const std::string_view uid : sop_class_uids) {
      RegisterDicomObjectClass(uid, [](std::shared_ptr<DicomFile> file) {
        return std::shared_ptr<TZRDicomObject>(std::make_shared<Object>(std::move(file)));
      });
    }
  }
};

}  // namespace station
