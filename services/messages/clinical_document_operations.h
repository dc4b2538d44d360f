#pragma once

#include "services/messages/clinical_documents.h"
#include "services/messages/direct_address_operations.h"
#include "services/messages/document_filing.h"

namespace station {

// What the message service does with clinical documents that come with messages, and with the
// studies that are made from them.
class ClinicalDocumentOperations : public DirectAddressOperations {
 public:
  TPatientSummaryInfoList GetMatchedPatientListFromCCDA(
      const std::string& AMessageGUID, const std::string& AMessageAttachmentGUID,
      const std::string& AIssuerOfPatientID) override;
  TDBPostResultInfo CreateNewPatientFromCCDA(const std::string& AMessageGUID,
                                             const std::string& AMessageAttachmentGUID,
                                             const std::string& AIssuerOfPatientID,
                                             const std::string&, const std::string&,
                                             TPatientSummaryInfo& APatientSummaryInfo) override;
  TDBPostResultInfo ImportFromCCDA(const std::string& AMessageGUID,
                                   const std::string& AMessageAttachmentGUID,
                                   const std::string& APatientID, const std::string&,
                                   const std::string&) override;
  TDBPostResultInfo GetInfoFromCCDABeforeConvertToAppointment(
      const std::string& AMessageGUID, const std::string& AMessageAttachmentGUID,
      TRefInboxOrderInfo& ARefInboxOrderInfo) override;
  TDBPostResultInfo ImportMessagingAndCCDAAfterConvertToAppointment(
      const std::string& AMessageGUID, const std::string& AMessageAttachmentGUID,
      const std::string& APatientID, const std::string& AStudyInstanceUID, bool AAddPatientLevelDoc,
      const std::string&, const std::string&) override;
  TDBPostResultInfo ImportAttachmentFromReferralAfterConvertToAppointment(
      int MessageID, const std::string& PatientID, const std::string& IssuerOfPatientID,
      const std::string& StudyInstanceUID, const std::string&, const std::string&) override;
  TDBPostResultInfo ImportMessagingFromCCDA(const Binary& ObjectData, const std::string&,
                                            const std::string&,
                                            const std::string& StudyInstanceUID) override;
  TDBPostResultInfo ImportMessagingFromReferralAfterConvertToAppointment(const Binary& ObjectData,
                                                                         const std::string&,
                                                                         const std::string&,
                                                                         int InternalStudyID,
                                                                         int FromSource) override;
  TDBPostResultInfo ImportMessagingFromCCDAAfterConvertToAppointment(
      const Binary& XMLObjectData, const Binary& PDFObjectData, const std::string&,
      const std::string&, int InternalStudyID, int AttachmentID, int FromSource,
      int MessageToUserID, TDateTime MessageReceivedTime) override;

 protected:
  MessageReader Reader();
  bool Sees(int message_id, const MessageReader& reader);
  std::string LatestStudy(int patient_id);

 private:
  ClinicalDocument Document(const std::string& message_guid, const std::string& attachment_guid);
  // Issuers give the same identifiers to different people. Of those whom the user may find, the one
  // who matches the document is meant. Empty when it isn't clear.
  std::string ChosenIssuer(const std::string& message_guid, const std::string& attachment_guid,
                           const std::string& patient_id);
  std::string NewStudyUID();
  // What the caller files for a patient. Throws what CheckMayFile throws.
  Filing FilingFor(const IdentifiedPatient& patient, const std::string& study_uid);
  void FileOnStudy(const Filing& where, const ClinicalDocument& document);
  void SetFacility(const std::string& study_uid);
  void StoreObject(const Binary& object, bool overwrite);
  // Records the source of a study, and the user who received the message that led to it.
  void LinkStudy(int study_id, int attachment_id, int source, int user_id, TDateTime received);
};

}  // namespace station
