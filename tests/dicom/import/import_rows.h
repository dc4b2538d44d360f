#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>

#include "data/dicomtypes/dicom_dates.h"
#include "data/storage/dicom_file_system.h"
#include "database/connection/db_statement.h"
#include "dicom/factory.h"
#include "dicom/import/rows/import_module.h"
#include "foundation/dates.h"
#include "foundation/files.h"
#include "tests/support/rows.h"
#include "tests/support/test_database.h"

namespace station {

inline constexpr const char* kCT = "1.2.840.10008.5.1.4.1.1.2";
inline constexpr const char* kEnhancedCT = "1.2.840.10008.5.1.4.1.1.2.1";

// A CT image of Anna Gruen, made in 2020 an hour ahead of UTC.
inline std::shared_ptr<TZRDicomObject> MakeObject(int number, const char* sop_class = kCT) {
  auto object = CreateEmptyDicomObject(sop_class);
  object->PatientAttribute.PatientID = "P1";
  object->PatientAttribute.IssuerOfPatientID = "CLINIC";
  object->PatientAttribute.PatientsName = "GRUEN^ANNA";
  object->PatientAttribute.PatientsBirthDate = "19700131";
  object->PatientAttribute.PatientsSex = "F";
  object->StudyAttribute.StudyInstanceUID = "1.2.3";
  object->StudyAttribute.StudyDate = "20200131";
  object->StudyAttribute.StudyTime = "101500";
  object->StudyAttribute.StudyDescription = "Thorax";
  object->StudyAttribute.AccessionNumber = "A77";
  object->StudyAttribute.ReferringPhysicianName = "House^Gregory";
  object->SeriesAttribute.SeriesInstanceUID = "1.2.3.1";
  object->SeriesAttribute.SetSeriesNumber(4);
  object->SeriesAttribute.Modality = "CT";
  object->SeriesAttribute.BodyPartExamined = "CHEST";
  auto& instance = object->SeriesObjectAttribute;
  instance.SetSOPInstanceUID("1.2.3.1." + std::to_string(number));
  instance.InstanceNumber = number;
  instance.UTCOffset = "+0100";
  instance.InstanceCreationDate = "20200131";
  instance.InstanceCreationTime = "102000";
  return object;
}

// Made after everything that the database has by now.
inline std::shared_ptr<TZRDicomObject> MakeNewerObject(int number) {
  auto object = MakeObject(number);
  object->SeriesObjectAttribute.InstanceCreationDate = ConvertDateTimeToDicomDA(Now() + 2);
  return object;
}

// A station with one volume and no patients.
class ImportRowsTest : public testing::Test {
 protected:
  ImportRowsTest() : connection_({.login = database_.Login()}) {
    connection_.Open();
    std::filesystem::create_directories(volume_ / "files");
    const TVolumeRecord volume{.ID = "V1", .BasePath = volume_ / "files"};
    GlobalDICOMFileSystem().Update({volume});
  }
  ~ImportRowsTest() override { GlobalDICOMFileSystem().Update({}); }

  RecordedObject Import(TZRDicomObject& object, const ImportOptions& options = {}) {
    ImportRules rules;
    return module_.ProcessObject(connection_, object, options, rules);
  }

  // What the importer does once the file lies on its volume.
  void Store(TZRDicomObject& object) {
    const std::string& name = object.SeriesObjectAttribute.FileName();
    const std::filesystem::path path = FileBelow(volume_ / "files", name);
    std::filesystem::create_directories(path.parent_path());
    object.SaveToFile(path);
    DbStatement(connection_, "SETFILEEXISTSWITHOPTIONS")
        .Execute({{"INPUTSOPINSTANCEUID", object.SeriesObjectAttribute.SOPInstanceUID()},
                  {"USERNAME", "SYSTEM"},
                  {"INPUTVOLUMEID", "V1"},
                  {"DISTRIBUTEOBJECT", 0},
                  {"INPUTLOCALFILEID", name},
                  {"INPUTTRANSFERSYNTAXUID", nullptr}});
  }

  std::string Rows(const std::string& sql) { return ReadRows(connection_, sql); }

  TestDatabase database_;
  TempFolder volume_;
  DbConnection connection_;
  const TAbstractDicomImportModule module_;
};

}  // namespace station
