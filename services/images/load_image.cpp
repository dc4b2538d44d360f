#include "services/images/load_image.h"

#include <filesystem>

#include <fmt/format.h>

#include "data/dicomtypes/dicom_errors.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/factory.h"
#include "dicom/object_file.h"
#include "services/images/frame_store.h"
#include "services/images/open_objects.h"

namespace station {
namespace {

// The images that a document refers to, in reading order.
void ListReferencedImages(const TDicomInfo& item, std::vector<std::string>& uids) {
  if (item.GetTagStr({0x0040, 0xA040}) == "IMAGE") {
    const TDicomInfo reference(item.File(), item.GetTagSQ({0x0008, 0x1199}));
    uids.push_back(reference.GetTagStr({0x0008, 0x1155}));
  }
  for (std::uint32_t i = 0; DcmItem* child = item.GetTagSQ({0x0040, 0xA730}, i); ++i) {
    ListReferencedImages(TDicomInfo(item.File(), child), uids);
  }
}

// Where the file lies, if this computer has it.
std::filesystem::path LocalPath(const StoredObject& object) {
  const auto volume = GlobalDICOMFileSystem().GetVolumeByID(object.VolumeID);
  return volume ? volume->LocalPath(object.LocalFileID) : std::filesystem::path();
}

OpenObjects<TZRDicomImage>& OpenFilms() {
  static OpenObjects<TZRDicomImage> films(/*most_images=*/100'000);
  return films;
}

LoadedImage Open(const StoredObject& object, std::shared_ptr<TZRDicomObject>& opened) {
  LoadedImage loaded;
  loaded.State = object.State;
  loaded.SeriesInstanceUID = object.SeriesInstanceUID;
  const std::filesystem::path path = LocalPath(object);
  loaded.Version = FileVersion(path);
  std::string name = loaded.Version;
  // An open film has taken in the corrections until then. Some may have been taken back since.
  if (!name.empty()) name += fmt::format(" {} {}", object.SOPInstanceUID, object.State);
  if ((loaded.Image = OpenFilms().Borrow(name))) return loaded;

  ObjectFile found = OpenObjectFile(object.VolumeID, object.LocalFileID, object.SOPInstanceUID);
  opened = std::move(found.object);
  loaded.Image = std::dynamic_pointer_cast<TZRDicomImage>(opened);
  if (found.file.Path() != path) {  // a copy from elsewhere
    loaded.Version = FileVersion(found.file.Path());
  } else if (const int frames = loaded.Image ? loaded.Image->ImageAttribute.NumberOfFrames() : 0;
             frames > 1) {
    loaded.Image = OpenFilms().Keep(std::move(name), std::move(loaded.Image), frames);
  }
  loaded.File = std::make_shared<const TZRFileStream>(std::move(found.file));
  return loaded;
}

}  // namespace

std::string FileVersion(const StoredObject& object) {
  return FileVersion(LocalPath(object));
}

LoadedImage LoadImage(const StoredObject& object, const FindObject& find) {
  std::shared_ptr<TZRDicomObject> opened;
  LoadedImage loaded = Open(object, opened);
  if (loaded.Image) return loaded;

  std::vector<std::string> uids;
  ListReferencedImages(opened->DicomInfo(), uids);
  for (const std::string& uid : uids) {
    const std::optional<StoredObject> referenced = find(uid);
    if (!referenced) continue;
    loaded = Open(*referenced, opened);
    if (loaded.Image) return loaded;
  }
  throw EDicomDataset(object.LocalFileID + " is no image, and names none that is stored here");
}

LoadedImage LoadImage(const StoredObject& object, const FindObject& find, KeptImage& kept,
                      int frame) {
  std::string kept_uid;
  if (!kept.ImageHeader.empty() && !kept.Pixels.empty()) {
    try {
      LoadedImage loaded;
      loaded.Image = std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(kept.ImageHeader));
      if (loaded.Image) kept_uid = loaded.Image->SeriesObjectAttribute.SOPInstanceUID();
      if (loaded.Image && kept_uid == object.SOPInstanceUID) {
        loaded.KeptFrame = MakeKeptFrame(kept, *loaded.Image, frame);
      }
      if (loaded.KeptFrame) {
        // Whose it is, the caller doesn't decide.
        loaded.State = object.State;
        loaded.SeriesInstanceUID = object.SeriesInstanceUID;
        return loaded;
      }
    } catch (const EDicomDataset&) {  // the file will do
    }
  }
  LoadedImage loaded = LoadImage(object, find);
  // A viewer that scrolls fast may still send what it kept of the image before.
  if (!kept_uid.empty() && kept_uid != loaded.Image->SeriesObjectAttribute.SOPInstanceUID()) {
    kept = {};
  }
  loaded.KeptFrame = MakeKeptFrame(kept, *loaded.Image, frame);
  return loaded;
}

}  // namespace station
