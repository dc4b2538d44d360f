#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "client/station.h"
#include "contract/worklist.h"

namespace station {

// What a front end has to know of a picture to ask for it.
struct ShownImage {
  std::string StudyInstanceUID;
  std::string SOPInstanceUID;
  int Frame = 0;
  std::string PSSOPInstanceUID;  // how it was stored to be seen; empty for none
  std::string PSSeriesUID;
  double SliceLocation = 0;
  std::string FileName;  // of the picture
};

// Images that belong side by side, in their order.
struct ShownSet {
  std::string title;
  std::vector<ShownImage> images;
};

struct ShownStudy {
  TStudySourceInfo study;
  std::vector<ShownSet> sets;
};

enum class Frames { Middle, All };

// Every study with what there is to see of it, by patient and the latest first. An image appears
// once, however many sets it is in.
std::vector<ShownStudy> ReadStudies(const ServiceConnection& connection, const std::string& user,
                                    Frames frames);

// Writes the pictures as JPEG files into the folder, several at once. Each file is there when it is
// whole. `refused` gets the images that can't be shown, and why, one after the other.
void WritePictures(const Station& station, const Guid& session,
                   const std::vector<ShownStudy>& studies, const std::filesystem::path& folder,
                   const std::function<void(const ShownImage&, const std::string&)>& refused);

}  // namespace station
