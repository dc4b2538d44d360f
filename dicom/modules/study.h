#pragma once

#include "dicom/attribute.h"
#include "dicom/modules/codes.h"

namespace station {

struct VEXDRA_EXPORTED TZRStudyAttribute : TDicomInfo {
  using TDicomInfo::TDicomInfo;

  Text StudyInstanceUID{this, {0x0020, 0x000D}};
  Text StudyID{this, {0x0020, 0x0010}};
  Text StudyDate{this, {0x0008, 0x0020}};
  Text StudyTime{this, {0x0008, 0x0030}};
  Text StudyDescription{this, {0x0008, 0x1030}};
  Text AccessionNumber{this, {0x0008, 0x0050}, {.read = AccessionKey}};
  Text ReferringPhysicianName{this, {0x0008, 0x0090}};
  Text OperatorName{this, {0x0008, 0x1070}};
  Text PerformingPhysicianName{this, {0x0008, 0x1050}};
  Text ReadingPhysicianName{this, {0x0008, 0x1060}};
  Text TranscriptionistName{this, {0x4008, 0x010A}};
  Texts ConsultingPhysicianNameList{this, {0x0008, 0x1048}, {.skip_empty = true}};
  Text InstitutionName{this, {0x0008, 0x0080}};
  Text DepartmentName{this, {0x0008, 0x1040}, {.optional = true}};
  Text RequestedProcedureID{this, {0x0040, 0x1001}};
  Text RPPriority{this, {0x0040, 0x1003}};  // of the requested procedure
  Text StudyStatusID{this, {0x0032, 0x000A}};
  Text StudyPriorityID{this, {0x0032, 0x000C}};
  Text StudyComments{this, {0x0032, 0x4000}};
  Text CurrentPatientLocation{this, {0x0038, 0x0300}};
  Text PatientsInstitutionResidence{this, {0x0038, 0x0400}, {.optional = true}};
  Text ScheduledLaterality{this, {0x0020, 0x0060}};
  Text ScheduledStudyLocation{this, {0x0032, 0x1020}, {.optional = true}};
  Text ReasonForTheImagingServiceRequest{this, {0x0040, 0x2001}, {.optional = true}};
  Text AdditionalPatientHistory{this, {0x0010, 0x21B0}, {.optional = true}};
  Text SourceAETitle{this, {0x0002, 0x0016}, {.meta = true}};
  // Between stations: the one that is made of the study's key.
  Text OtherStudyNumbers{this, {0x0020, 0x1070}, {.optional = true}};

  // As long as practices make them: the beginning of a code would be another one.
  CodeSequence ProcedureCodeSeq{this, {0x0008, 0x1032}, 64, "No Description"};
  CodeSequence DiagnosisCodeSeq{this, {0x0008, 0x1084}};

  // The reason for the study; old and new data sets keep it in different places.
  std::string SuspectedDiagnosis() const;
  void SetSuspectedDiagnosis(const std::string& text);

  // Takes over what the database keeps of a study. Codes are added, none goes.
  void CopyDBAttribute(const TZRStudyAttribute& source);

 private:
  // As the database compares accession numbers.
  static std::string AccessionKey(std::string_view text);
};

}  // namespace station
