#include "dicom/modules/study.h"

#include "foundation/text.h"

namespace station {
namespace {

constexpr DcmTagKey kReasonForStudy{0x0032, 0x1030};

}  // namespace

std::string TZRStudyAttribute::AccessionKey(std::string_view text) {
  return ZRUpperCase(TrimAndTruncate(text, 16));
}

std::string TZRStudyAttribute::SuspectedDiagnosis() const {
  const std::string reason = GetTagStr(kReasonForStudy);
  return reason.empty() ? ReasonForTheImagingServiceRequest() : reason;
}

void TZRStudyAttribute::SetSuspectedDiagnosis(const std::string& text) {
  if (GetTagStr(kReasonForStudy) != text) SetTagStr(kReasonForStudy, text);
  ReasonForTheImagingServiceRequest = text;
}

void TZRStudyAttribute::CopyDBAttribute(const TZRStudyAttribute& source) {
  StudyInstanceUID = source.StudyInstanceUID;
  StudyPriorityID = source.StudyPriorityID;
  RPPriority = source.RPPriority;
  StudyDate = source.StudyDate;
  StudyTime = source.StudyTime;
  StudyDescription = source.StudyDescription;
  StudyID = source.StudyID;
  AccessionNumber = source.AccessionNumber;
  RequestedProcedureID = source.RequestedProcedureID;
  ReadingPhysicianName = source.ReadingPhysicianName;
  ReferringPhysicianName = source.ReferringPhysicianName;
  PerformingPhysicianName = source.PerformingPhysicianName;
  OperatorName = source.OperatorName;
  TranscriptionistName = source.TranscriptionistName;
  for (const CodedEntry& code : source.ProcedureCodeSeq.Items()) ProcedureCodeSeq.Add(code);
  for (const CodedEntry& code : source.DiagnosisCodeSeq.Items()) DiagnosisCodeSeq.Add(code);
  StudyStatusID = source.StudyStatusID;
  InstitutionName = source.InstitutionName;
  StudyComments = source.StudyComments;
  CurrentPatientLocation = source.CurrentPatientLocation;
  SetSuspectedDiagnosis(source.SuspectedDiagnosis());
  ReasonForTheImagingServiceRequest = source.ReasonForTheImagingServiceRequest;
  AdditionalPatientHistory = source.AdditionalPatientHistory;
  ScheduledStudyLocation = source.ScheduledStudyLocation;
  PatientsInstitutionResidence = source.PatientsInstitutionResidence;
  DepartmentName = source.DepartmentName;
  ConsultingPhysicianNameList = source.ConsultingPhysicianNameList;
}

}  // namespace station
