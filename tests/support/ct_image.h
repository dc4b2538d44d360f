#pragma once

#include <cmath>
#include <cstdint>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "dicom/factory.h"
#include "dicom/image/image.h"

namespace station {

// A CT slice through a body in air, with the noise of a real one: it compresses like one, too.
struct CTImage {
  std::string PatientID = "P1";
  std::string PatientsName = "Doe^Jane";
  std::string PatientsBirthDate = "19700131";
  std::string StudyInstanceUID = "1.2.3.1";
  std::string SeriesInstanceUID = "1.2.3.1.1";
  int InstanceNumber = 1;
  int Size = 64;

  std::string SOPInstanceUID() const {
    return SeriesInstanceUID + "." + std::to_string(InstanceNumber);
  }

  std::shared_ptr<TZRDicomObject> Make() const {
    auto object = CreateEmptyDicomObject("1.2.840.10008.5.1.4.1.1.2");
    std::vector<std::int16_t> pixels = Pixels();
    DCMSetImagePixel(object->Handle(), 1, 1, "MONOCHROME2", Size, Size, 16, 12, 11, 0, 1, -1024,
                     pixels.data(), pixels.size() * sizeof pixels[0], nullptr, 75, 30, false);
    object->PatientAttribute.PatientID = PatientID;
    object->PatientAttribute.IssuerOfPatientID = "HOSPITAL";
    object->PatientAttribute.PatientsName = PatientsName;
    object->PatientAttribute.PatientsBirthDate = PatientsBirthDate;
    object->PatientAttribute.PatientsSex = "F";
    object->StudyAttribute.StudyInstanceUID = StudyInstanceUID;
    object->StudyAttribute.StudyDate = "20240201";
    object->StudyAttribute.StudyTime = "101500";
    object->StudyAttribute.StudyDescription = "Chest";
    object->SeriesAttribute.SeriesInstanceUID = SeriesInstanceUID;
    object->SeriesAttribute.Modality = "CT";
    object->SeriesAttribute.SetSeriesNumber(2);
    auto& instance = object->SeriesObjectAttribute;
    instance.SetSOPInstanceUID(SOPInstanceUID());
    instance.InstanceNumber = InstanceNumber;
    instance.InstanceCreationDate = "20240201";
    instance.InstanceCreationTime = "102000";
    instance.UTCOffset = "+0000";
    object->DicomInfo().SetTagFloatArray({0x0020, 0x0037}, {1, 0, 0, 0, 1, 0});
    object->DicomInfo().SetTagFloatArray({0x0020, 0x0032}, {0, 0, 5.0 * InstanceNumber});
    object->DicomInfo().SetTagFloatArray({0x0028, 0x0030}, {0.7, 0.7});
    return object;
  }

 private:
  std::vector<std::int16_t> Pixels() const {
    std::minstd_rand random(InstanceNumber);
    std::vector<std::int16_t> pixels;
    for (int y = 0; y < Size; ++y) {
      for (int x = 0; x < Size; ++x) {
        const double radius = std::hypot(2.0 * x / Size - 1, 2.6 * y / Size - 1.3);
        const int density = radius > 0.9 ? 24 : radius > 0.8 ? 920 : 1070 + int(60 * radius);
        const int noise = int(random() % 13 + random() % 13 + random() % 13) - 18;
        pixels.push_back(density + noise);
      }
    }
    return pixels;
  }
};

}  // namespace station
