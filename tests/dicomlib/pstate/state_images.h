#pragma once

#include <string>

#include "dicomlib/data_object.h"
#include "dicomlib/pstate/lookup_table.h"
#include "quennic.hpp"
#include "tests/dicomlib/pstate/datasets.h"

namespace quennic {

// An image of one study; tests add what they are about.
inline ObjectOwner make_image(const std::string& uid, int frames = 1,
                              const char* sop_class = UID_CTImageStorage) {
  ObjectOwner object(DCMNewDDO());
  DcmItem& image = *DCMGetDICOMDataset(object.get());
  const std::pair<DcmTagKey, std::string> texts[] = {
      {DCM_SOPClassUID, sop_class},
      {DCM_SOPInstanceUID, uid},
      {DCM_StudyInstanceUID, "1.2"},
      {DCM_SeriesInstanceUID, "1.2.3"},
      {DCM_PatientName, "Doe^Jane"},
      {DCM_PatientID, "17"},
      {DCM_Modality, "CT"},
      {DCM_PhotometricInterpretation, "MONOCHROME2"},
      {DCM_PixelSpacing, "0.5\\0.25"},
  };
  for (const auto& [tag, text] : texts) image.putAndInsertString(tag, text.c_str());
  if (frames > 1) image.putAndInsertString(DCM_NumberOfFrames, std::to_string(frames).c_str());
  image.putAndInsertUint16(DCM_Rows, 100);
  image.putAndInsertUint16(DCM_Columns, 200);
  return object;
}

inline DcmItem& dataset_of(const ObjectOwner& object) {
  return *DCMGetDICOMDataset(object.get());
}

inline void set_window(const ObjectOwner& image, const char* center, const char* width) {
  dataset_of(image).putAndInsertString(DCM_WindowCenter, center);
  dataset_of(image).putAndInsertString(DCM_WindowWidth, width);
}

// A new state for the image, written into `target`.
inline PresentationStateOwner make_state(const ObjectOwner& image, const ObjectOwner& target) {
  _TPresentationStateHnd* state = nullptr;
  EXPECT_TRUE(TPresentationState_copyFromImage(image.get(), target.get(), &state));
  return PresentationStateOwner(state);
}

inline double center_of(const PresentationStateOwner& state, const ObjectOwner& image,
                        unsigned frame = 1) {
  double center = 0;
  EXPECT_TRUE(TPresentationState_attachImage(state.get(), image.get(), frame));
  EXPECT_TRUE(TPresentationState_getCurrentWindowCenter(state.get(), &center));
  return center;
}

}  // namespace quennic
