/*
 * Fills in the in-box message for a patient's referral. WriteReferral reads the physician, the
 * sender and both facilities by id, has the clinical document service generate a document from
 * them, and then writes the message with a readable summary and that document as attachment.
 * Summary and document are made from the same records, so they agree on names and places. The
 * message is only filled in here; storing it is left to the caller.
 */
#include "services/messages/referrals.h"

#include "data/dicomtypes/person_name.h"
#include "foundation/dates.h"
#include "foundation/utc_offset.h"
#include "services/base/rows.h"
#include "services/facilities/facility_records.h"
#include "services/messages/clinical_documents.h"
#include "services/messages/message_result.h"
#include "services/messages/message_store.h"
#include "services/users/user_records.h"

namespace station {
namespace {

using namespace CCDInterfaceLibrary;

constexpr const char* kParagraph = "\r\n\r\n";

// An id below 1 stands for nobody and gives an empty record without a query, so callers can pass
// ids that were never set. The person's ID in the document is the NPI, not the station's key.
ZRWSCCDPersonData ReadPerson(DbClient& db, int user_id) {
  ZRWSCCDPersonData person;
  if (user_id < 1) return person;
  const TUserInfo user = ReadUserInfo(db, user_id);
  person.ID = user.NPI;
  person.LastName = user.LastName;
  person.FirstName = user.FirstName;
  person.MiddleName = user.MiddleName;
  person.Prefix = user.Prefix;
  person.Suffix = user.Suffix;
  // The cell phone only steps in when there is no business number. Summary prints whichever was
  // chosen.
  person.Phone = user.BusinessPhoneNumber.empty() ? user.CellPhoneNumber : user.BusinessPhoneNumber;
  person.AddressStreet = user.Address;
  person.AddressCity = user.City;
  person.AddressState = user.State;
  person.AddressCountry = user.Country;
  person.AddressPostalCode = user.ZipCode;
  return person;
}

// Follows the same rule as ReadPerson: an id below 1 gives an empty record. The ID is the group's
// NPI.
ZRWSCCDOrganizerData ReadPlace(DbClient& db, int facility_id) {
  ZRWSCCDOrganizerData facility;
  if (facility_id < 1) return facility;
  const TFacilityInfo stored = ReadFacility(db, facility_id);
  facility.ID = stored.GroupNPI;
  facility.Name = stored.FacilityName;
  facility.Phone = stored.BusinessPhoneNumber;
  facility.AddressStreet = stored.Address;
  facility.AddressCity = stored.City;
  facility.AddressState = stored.State;
  facility.AddressCountry = stored.Country;
  facility.AddressPostalCode = stored.Zip;
  return facility;
}

std::string FullName(const ZRWSCCDPersonData& person) {
  return TZRDicomName{person.LastName, person.FirstName, person.MiddleName,
                      person.Prefix,   person.Suffix,    {}}
      .FullName();
}

// What people read in the in-box.
std::string Summary(const Referral& referral, const ZRWSCCDOrganizerData& imaging_facility,
                    const ZRWSCCDPersonData& physician,
                    const ZRWSCCDOrganizerData& referring_facility) {
  std::string text = "Referral information: ";
  // Puts the blank line before each entry and not after it, so the text reads "Referral
  // information: ", blank line, "Patient: ...", blank line, and so on.
  const auto add = [&](const std::string& line) { text += kParagraph + line; };
  add("Patient: " + referral.patient_first_name + " " + referral.patient_last_name);
  if (referral.patient_birth_date > kNoDate)
    add("Birth Date: " + ZRDateTimeToStr(referral.patient_birth_date));
  if (!referral.patient_phone.empty()) add("Contact Number: " + referral.patient_phone);
  add("Imaging Facility: " + imaging_facility.Name);
  const auto& examinations = referral.examinations;
  // People see the number of the first examination only, whereas the document carries one for each
  // examination.
  if (!examinations.empty() && !examinations[0].AuthorizationNumber.empty())
    add("Authorization Number: " + examinations[0].AuthorizationNumber);
  // A TDateTime counts days, with the time as fraction: 0.5 is a noon without a day. Values below
  // 1 therefore leave the label with nothing after it.
  add("Referral Inbox Requested at : " +
      (referral.requested >= 1 ? ZRDateTimeToStr(referral.requested) : ""));
  // Asks for the id because ReadPerson returns an empty record for nobody, which would print a
  // line without a name.
  if (referral.physician_id > 0) {
    add("Referring Physician: " + FullName(physician));
    if (!physician.Phone.empty()) add("Contact Number: " + physician.Phone);
  }
  if (referral.referring_facility_id > 0) add("Referring Facility: " + referring_facility.Name);
  text += kParagraph;
  // Each study ends with a single line break, so the list stays compact and the reason starts on a
  // line of its own.
  for (const TRISStudyTypeSummaryInfo& each : examinations)
    text += "Requested Study: " + each.StudyTypeCode + "," + each.StudyTypeDescription + "\r\n";
  if (!referral.reason.empty()) text += "Reason for Study: " + referral.reason;
  return text;
}

}  // namespace

TDBPostResultInfo WriteReferral(DbClient& db, int session_user_id, const Referral& referral,
                                TMessageInfo& message) {
  const TDateTime now = Now();
  ZRWSCCDPersonData patient;
  patient.LastName = referral.patient_last_name;
  patient.FirstName = referral.patient_first_name;
  patient.Birthdate = referral.patient_birth_date;
  patient.Phone = referral.patient_phone;
  const ZRWSCCDPersonData physician = ReadPerson(db, referral.physician_id);
  const ZRWSCCDOrganizerData imaging_facility = ReadPlace(db, referral.imaging_facility_id);
  const ZRWSCCDOrganizerData referring_facility = ReadPlace(db, referral.referring_facility_id);
  ArrayOfZRWSCCDStudyTypeData examinations;
  // Keeps the list present when the referral names no examinations and the loop adds nothing.
  examinations.MakePresent();
  for (const TRISStudyTypeSummaryInfo& each : referral.examinations) {
    ZRWSCCDStudyTypeData& examination = examinations.Add();
    examination.Code = each.StudyTypeCode;
    examination.Description = each.StudyTypeDescription;
    examination.AuthorizationNumber = each.AuthorizationNumber;
    examination.Duration = each.Duration;
    // The referral has one requested time, which each examination repeats; code, authorization and
    // duration are its own.
    examination.EffectiveTime = referral.requested;
    examination.RequestedTimeSpecified = referral.is_time_requested;
  }
  std::string document;
  // The requested time is converted with the offset that holds on that day, not with today's.
  // Where the offset is -5 in January and -4 in July, a January referral for 10:00 in July becomes
  // 14:00 UTC and not 15:00.
  const ZRWSCCDReturn generated = ClinicalDocumentService().GenerateCCDAForReferral(
      ReadPerson(db, session_user_id), ConvertTimeToUTC(GetLocalUTCOffset(), now),
      ConvertTimeToUTC(GetLocalUTCOffset(referral.requested), referral.requested), patient,
      imaging_facility, physician, referring_facility, examinations, referral.reason, document);
  // Returns before the first change to the message, so a refusal leaves it as the caller passed
  // it.
  if (generated.Status != ReturnStatus::SUCCESS) return Refusal(generated.ErrorMessage);

  // Without a sender's id the message comes from user -1, with "SYSTEM" as name and address, even
  // if the referral holds a sender's name.
  const bool has_sender = referral.from_user_id > 0;
  message.CreateTime = now;
  message.SendTime = now;
  message.FromUserID = has_sender ? referral.from_user_id : -1;
  message.FromUserName = message.FromUserAddress = has_sender ? referral.from_user_name : "SYSTEM";
  message.AddressType = kUserAddress;
  message.MessageType = 1;
  message.Status = kReceivedMessage;
  message.MessageFolderID = kInboxFolder;
  message.Subject = kReferralSubject;
  message.ToUserAddress = std::string(kReferralsName) + "(MAILBOX)";
  message.MessageText = Summary(referral, imaging_facility, physician, referring_facility);
  // Drops recipients that the message may already have: the mailbox for referrals becomes the only
  // one. Attachments, in contrast, are added to those present.
  message.ToUserList = {};
  TMessageToUserInfo& recipient = message.ToUserList.Add();
  recipient.UserID = kReferralsMailbox;
  recipient.UserName = recipient.MessagingAddress = kReferralsName;
  recipient.AddressType = kMailboxAddress;
  // The service may succeed without giving a document. The message then goes out with its summary
  // alone.
  if (document.empty()) return {};
  TMessageAttachmentInfo& attachment = message.AttachmentList.Add();
  attachment.FileType = 1;
  attachment.FileName = kReferralFileName;
  attachment.FileContent = ToBinary(document);
  attachment.FileSize = static_cast<int>(document.size());
  return {};
}

}  // namespace station
