// Referrals and clinical documents, with the services outside played by a small server.

#include <gmock/gmock.h>

#include <thread>

#include "contract/message_service.h"
#include "contract/mobileportal.h"
#include "contract/ref_inbox_service.h"
#include "contract/reportinfo.h"
#include "contract/user_info_service.h"
#include "database/connection/pools.h"
#include "foundation/dates.h"
#include "host/config_viewer.h"
#include "host/server_connection.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/messages/direct_addresses.h"
#include "services/messages/email_message.h"
#include "tests/services/reports/report_test.h"
#include "tests/support/http_server.h"
#include "tests/support/time_zone.h"

namespace station {
namespace {

using ::testing::AllOf;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::ThrowsMessage;

// The practice's server, which keeps what it is given.
std::vector<std::string> ordered;

// Answers by last name: BAD throws, FULL comes back with error code 1, and other names succeed.
// The in-box test thus meets both kinds of refusal.
class TOrderStandIn : public TZRRemoteADODataModule, public CoAppointmentOrderService {
 public:
  TOrderStandIn() : CoAppointmentOrderService(ServerConnection()) {}
  TReturnError PlaceOrder(int, const std::string& last_name, const std::string&, TDateTime,
                          const std::string& phone, int, int, const IntArray&, const std::string&,
                          TDateTime, const std::string&, bool, int) override {
    // Noted before the throw, so a refused order is in the list too. Name and phone are run
    // together: DOE with 123 becomes DOE123.
    ordered.push_back(last_name + phone);
    if (last_name == "BAD") throw EROException("No such physician");
    TReturnError error;
    error.ErrorCode = last_name == "FULL" ? 1 : 0;
    return error;
  }
};
const ServiceRegistration<TOrderStandIn> orders{"AppointmentOrderService"};

// Points the configuration at a local HTTP server for the length of one test. Referrals posted
// here travel to Answer and back, and the tests then look at the messages, documents and rows that
// result.
class ReferralTest : public StoringTest {
 protected:
  ReferralTest() {
    // The list is global and outlives a test, so what an earlier one ordered must go first.
    ordered.clear();
    // As a member, outside_ is already constructed when this body is entered.
    ViewerConfiguration().WebServerLocalBaseURL.SetValue(outside_.Url());
  }
  // This body runs before outside_ is destroyed, so the shared setting stops naming the server
  // before it goes.
  ~ReferralTest() override { ViewerConfiguration().WebServerLocalBaseURL.SetValue(""); }

  // Understands one document, whose patient is Jane Doe.
  static std::string Answer(const HttpServer::Request& request) {
    const std::string action = request.headers.at("SOAPAction");
    // The header is quoted, so the cut drops the closing quote as well as the path. For "a/Get"
    // with its quotes, the size is 7 and the slash is at 2, which gives 3 characters from position
    // 3: Get.
    const std::string operation =
        action.substr(action.rfind('/') + 1, action.size() - action.rfind('/') - 2);
    const std::string mark = "\xEF\xBB\xBF";  // with which many files begin
    // A file sent with the mark still in front is refused like nonsense, so the sender has to
    // strip it.
    const bool understood = request.body.find("nonsense") == std::string::npos &&
                            request.body.find(mark) == std::string::npos;
    // The mark stands before the document in the answer as well, so whoever reads xmlCCD must cope
    // with it.
    std::string others =
        "<xmlCCD><![CDATA[" + mark +
        "<ClinicalDocument xmlns='urn:hl7-org:v3'><component><structuredBody>"
        "<component><section><title>Allergies</title><text>Nuts</text></section></component>"
        "</structuredBody></component></ClinicalDocument>]]></xmlCCD>";
    // This operation returns fields instead of a document. No birth date is among them, and the
    // physician's name has a straight apostrophe, which matters when accounts are matched.
    if (operation == "GetPatientInfoForImportFromCCDA") {
      others =
          "<patientDemographics><LastName>Doe</LastName><FirstName>Jane</FirstName>"
          "<Sex>UN</Sex></patientDemographics><patientReferral><ReferralPhysicianLastName>O'HOUSE"
          "</ReferralPhysicianLastName><ReferralPhysicianPrefix>Dr.</ReferralPhysicianPrefix>"
          "<ReferralPhysicianSuffix>MD</ReferralPhysicianSuffix></patientReferral><studyTypeList>";
      // One time is past and the others are out of order, so neither the first nor the last entry
      // is the wanted one; the earliest still to come is 2090-01-03T00.
      for (const char* time : {"2001-01-01T00", "2090-01-10T00", "2090-01-03T00", "2090-01-03T02"})
        others += std::string("<ZRWSCCDStudyTypeData><EffectiveTime>") + time +
                  ":00:00</EffectiveTime></ZRWSCCDStudyTypeData>";
      others += "</studyTypeList>";
    }
    // A refusal is HTTP 200 too and shows in Status alone. ErrorMessage is filled even on success,
    // so a caller that went by it would see a failure in each answer.
    return HttpServer::Answer(
        "200 OK", "<Envelope><Body><" + operation + "Response><" + operation +
                      "Result><DocumentType>CCD</DocumentType><Status>" +
                      (understood ? "SUCCESS" : "ERROR") +
                      "</Status><ErrorMessage>I don't understand</ErrorMessage></" + operation +
                      "Result>" + others + "</" + operation + "Response></Body></Envelope>");
  }

  // The reason reaches the outside service within the request, so passing "nonsense" makes Answer
  // refuse the referral.
  TDBPostResultInfo Refer(const std::string& reason = "Pain") const {
    TRISStudyTypeSummaryInfoList types;
    types.Add().StudyTypeCode = "MRKNEE";
    return CoMessageService(admin_).PostReferralMessage(0, "", {}, 0, false, "DOE", "JANE", 0, "",
                                                        reason, 0, 0, 0, types);
  }

  // Gives an empty message if there is none, so a MessageID of 0 tells a test that nothing was
  // stored.
  TMessageInfo Latest() const {
    const auto all =
        CoMessageService(admin_).GetMessagesEx(1, "", 0, TMessageOrderEnum::moMessageID, true);
    return all.empty() ? TMessageInfo() : all[0];
  }

  // What the pages of a document say.
  std::string Read(const TReportStudyInfo& study, const std::string& title) const {
    // The first document with the title counts. A missing one gives a plain text, so that the
    // caller's matcher shows what went wrong.
    for (const TReportInfoItem& document : study.ReportInfoList) {
      if (document.ReportTitle != title) continue;
      std::string mime_type;
      Binary pages;
      bool may_be_kept;
      CoReportRenderService(admin_).GetReportData("", "", document.SOPInstanceUID, mime_type, pages,
                                                  may_be_kept);
      return PagesOf(pages);
    }
    return "no such document";
  }

  const HttpServer outside_{Answer};
};

// Takes one referral through its stages: message, patient match, appointment data, filing. Later
// steps rely on the rows and counts that earlier ones left, so adding or moving a call changes the
// expected numbers.
TEST_F(ReferralTest, BecomesAMessageAndThenDocumentsOfAStudy) {
  ASSERT_EQ(Refer().ErrorMessage, "");
  const TMessageInfo message = Latest();
  EXPECT_EQ(message.Subject, "Requested Appointment");
  EXPECT_EQ(message.FromUserAddress, "SYSTEM");
  EXPECT_THAT(message.MessageText, HasSubstr("Patient: JANE DOE\r\n\r\n"));
  // After the comma comes the study's description, which Refer leaves empty.
  EXPECT_THAT(message.MessageText, HasSubstr("Requested Study: MRKNEE,\r\nReason for Study: Pain"));
  ASSERT_THAT(message.AttachmentList, SizeIs(1));

  // Both patients have a name that equals Doe, Jane only if case, apostrophe and accent are
  // ignored. ID and issuer tell them apart.
  for (const char* issuer : {"CITY", "LAKE"}) {
    Insert("PATIENTMODULE", {{"PATIENTID", issuer == std::string("CITY") ? "P1" : "P2"},
                             {"ISSUEROFPATIENTID", issuer},
                             {"FAMILYNAME", "D'Oé"},
                             {"GIVENNAME", "JANE"}});
  }
  const std::string& file = message.AttachmentList[0].AttachmentGUID;
  CoMessageService messages(admin_);
  // "City" finds the issuer CITY and so one patient; an empty issuer leaves both.
  EXPECT_THAT(messages.GetMatchedPatientListFromCCDA(message.MessageGUID, file, "City"), SizeIs(1));
  EXPECT_THAT(messages.GetMatchedPatientListFromCCDA(message.MessageGUID, file, ""), SizeIs(2));
  // The in-box tells its readers nothing of the patients of others.
  AddUser("Bob");
  // Bob gets the messaging right and a place in the mailbox, so that the empty list is due to the
  // patients he may not see and not to a message he can't open.
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1 WHERE GROUPNAME = 'Bob'");
  Execute("UPDATE ROLELIST SET CANACCESSMESSAGING = 'Y' WHERE ROLENAME = 'Bob'");
  Execute(
      "INSERT INTO MAILBOXUSER (MAILBOXID, USERID)"
      " SELECT -100, USERID FROM USERLIST WHERE USERNAME = 'Bob'");
  EXPECT_THAT(
      CoMessageService(LogIn("Bob")).GetMatchedPatientListFromCCDA(message.MessageGUID, file, ""),
      IsEmpty());

  // Both accounts fit O'HOUSE, although theirs has a typographic apostrophe and no first name.
  // Being inactive is what rules Former out.
  for (const char* account : {"Former", "House"}) AddUser(account);
  Execute(
      "UPDATE USERLIST SET LASTNAME = 'O’House', FIRSTNAME = NULL"
      " WHERE USERNAME IN ('Former', 'House')");
  Execute("UPDATE USERLIST SET STATUS = 'INACTIVE' WHERE USERNAME = 'Former'");
  Execute("UPDATE ROLELIST SET ISREFERRINGPHYSICIAN = 'Y' WHERE ROLENAME IN ('Former', 'House')");
  TRefInboxOrderInfo order;
  {
    // Five hours behind UTC in January: midnight of the 3rd, if taken for UTC, would turn into
    // 19:00 on the 2nd and fail the check on RequestedDateTime.
    const TimeZone west("America/New_York");
    ASSERT_EQ(messages.GetInfoFromCCDABeforeConvertToAppointment(message.MessageGUID, file, order)
                  .ErrorMessage,
              "");
  }
  EXPECT_EQ(order.Patient->LastName, "Doe");
  EXPECT_EQ(order.Patient->BirthDate, kNoDate);
  EXPECT_EQ(order.ReferringPhysician->InternalUserID,
            Number("SELECT USERID FROM USERLIST WHERE USERNAME = 'House'"));
  EXPECT_EQ(order.RequestedDateTime, EncodeDate(2090, 1, 3));

  Insert("FACILITIES", {{"FACILITYNAME", "EAST"}, {"IMAGING", "Y"}});
  const auto file_on = [&](const std::string& patient, const std::string& study) {
    return messages
        .ImportMessagingAndCCDAAfterConvertToAppointment(message.MessageGUID, file, patient, study,
                                                         true, "", "")
        .ErrorMessage;
  };
  Insert("PATIENTSTUDY",
         {{"STUDYINSTANCEUID", "1.2"}, {"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "CITY"}});
  // The ID in lower case still finds P1 and its study, and no second study is made.
  EXPECT_EQ(file_on("p1", "1.2"), "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 1);
  // One filing brings two documents: the attached C-CDA and the message itself. Both are read by
  // title below.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PDFOBJECTS WHERE DOCTYPEID = 90003"), 2);
  const TReportStudyInfo study = CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", "1.2");
  EXPECT_THAT(Read(study, "Referral C-CDA"), HasSubstr("Allergies"));
  EXPECT_THAT(Read(study, "Clinical Messaging Document"),
              AllOf(HasSubstr("Received from SYSTEM"), HasSubstr("Reason for Study: Pain")));

  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY P"
                   " JOIN SESSIONS S ON S.GUID = P.LASTUPDATEUSERSESSIONGUID"),
            1)
      << "the form of the new appointment can be saved";

  // P2 exists, but 1.2 is P1's study; P3 doesn't exist at all. Neither call may leave a document,
  // which the count of 6 below confirms.
  EXPECT_THAT(file_on("P2", "1.2"), HasSubstr("another patient"));
  EXPECT_EQ(file_on("P3", "1.2"), "Can not find patient.");
  // No patient row holds P1 after this, so the ID has to be resolved through the study.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P11' WHERE PATIENTID = 'P1'");
  EXPECT_EQ(file_on("P1", "1.2"), "") << "the ID when the appointment was made";
  // Now both patients are P1. With the unknown study 1.9 nothing decides between them, while 1.2
  // leads to its owner.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P1'");
  EXPECT_THAT(file_on("P1", "1.9"), HasSubstr("Several patients"));
  EXPECT_EQ(file_on("P1", "1.2"), "") << "whose study it is";
  // Three filings succeeded, for p1, for P1 after the renaming and for P1 when it was ambiguous,
  // with two documents each: 3 x 2 = 6. Filing again adds documents and replaces none.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PDFOBJECTS"), 6);

  // P2 is one patient again, so the unknown study 1.9 can be made for it.
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P2' WHERE ISSUEROFPATIENTID = 'LAKE'");
  EXPECT_EQ(file_on("P2", "1.9"), "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE SOURCE = 1"), 1)
      << "a study that only its documents bring is no appointment";

  Insert("PATIENTSTUDY",
         {{"STUDYINSTANCEUID", "1.3"}, {"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "CITY"}});
  Execute("EXECUTE PROCEDURE MERGESTUDIES('1.2', '1.3', 'SYSTEM')");
  // With the links cleared, the one counted below must come from the last filing. P1 is then made
  // ambiguous once more, so the patient has to be found through 1.2 even though that study was
  // merged.
  Execute("UPDATE MESSAGEATTACHMENTLIST SET INTERNALSTUDYID = NULL");
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'P1'");
  EXPECT_EQ(file_on("P1", "1.2"), "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGEATTACHMENTLIST WHERE INTERNALSTUDYID > 0"), 1)
      << "an appointment that was merged meanwhile";
}

TEST_F(ReferralTest, WithoutTheServiceOutsideNobodyMatchesAndNobodyIsMade) {
  ASSERT_EQ(Refer().ErrorMessage, "");
  const TMessageInfo message = Latest();
  ASSERT_THAT(message.AttachmentList, SizeIs(1));
  const std::string& file = message.AttachmentList[0].AttachmentGUID;
  // Changed only now, because posting the referral needs the service too. Nothing is expected to
  // listen on port 1, so connecting fails.
  ViewerConfiguration().WebServerLocalBaseURL.SetValue("http://127.0.0.1:1");
  CoMessageService messages(admin_);
  EXPECT_THAT(messages.GetMatchedPatientListFromCCDA(message.MessageGUID, file, ""), IsEmpty());
  TPatientSummaryInfo patient;
  // Unlike the search, which just finds nobody, making a patient must report the failure, and it
  // must leave no row.
  EXPECT_NE(messages.CreateNewPatientFromCCDA(message.MessageGUID, file, "", "", "", patient)
                .ErrorMessage,
            "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE"), 0);
}

// It is kept with the patient, on the latest study or, without one, on a new one.
TEST_F(ReferralTest, AClinicalSummaryBecomesADocumentOfItsPatient) {
  ASSERT_EQ(Refer().ErrorMessage, "");
  const TMessageInfo message = Latest();
  ASSERT_THAT(message.AttachmentList, SizeIs(1));
  // The document names Jane Doe, which singles out this one of the two patients with the ID P1.
  Insert("PATIENTMODULE", {{"PATIENTID", "P1"},
                           {"ISSUEROFPATIENTID", "CITY"},
                           {"FAMILYNAME", "DOE"},
                           {"GIVENNAME", "JANE"}});
  Insert("PATIENTMODULE", {{"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "LAKE"}});  // is another one
  for (const int id : {5, 6}) {
    Insert("FACILITIES",
           {{"INTERNALFACILITYID", id}, {"FACILITYNAME", std::to_string(id)}, {"IMAGING", "Y"}});
  }
  // Both facilities do imaging, but the user is mapped to 6, so a study placed at the first one,
  // 5, would fail the check on INSTITUTIONNAME.
  Insert("USERTOFACILITYMAP", {{"INTERNALUSERID", 1}, {"INTERNALFACILITYID", 6}});
  // The first round finds no study and makes one; the second adds its document to that one. Hence
  // one study and two documents.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(CoMessageService(admin_)
                  .ImportFromCCDA(message.MessageGUID, message.AttachmentList[0].AttachmentGUID,
                                  "P1", "", "")
                  .ErrorMessage,
              "");
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE"), 2);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTSTUDY WHERE INSTITUTIONNAME = '6'"), 1)
      << "where the user works";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PDFOBJECTS WHERE DOCTYPEID = 91002"), 2);
  const auto studies = CoSRInfoService(admin_).GetPatientLevelDocumentsList("P1", "CITY");
  ASSERT_THAT(studies, SizeIs(1));
  EXPECT_THAT(Read(studies[0], "Referral C-CDA"), HasSubstr("Allergies"));
  Execute("UPDATE PATIENTMODULE SET PATIENTID = 'N1'");
  EXPECT_THAT(CoSRInfoService(admin_).GetPatientLevelDocumentsList("P1", "CITY"), SizeIs(1))
      << "a viewer that was opened before";
}

TEST_F(ReferralTest, TheLatestStudyIsNotTheOneChangedLast) {
  Insert("PATIENTMODULE", {{"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "CITY"}});
  const auto latest = [&] { return CoMessageService(admin_).GetLatestStudyUID(1); };
  EXPECT_EQ(latest(), "");
  // A study without a date counts while it is alone, but must not outrank the dated ones added
  // next.
  Insert("PATIENTSTUDY", {{"STUDYINSTANCEUID", "1.1"}, {"INTERNALPATIENTID", 1}});
  EXPECT_EQ(latest(), "1.1");
  // 1.2 goes in last but has the older date, so going by the order of insertion would give the
  // wrong study.
  for (const auto& [uid, day] : {std::pair("1.3", "2024-03-01"), {"1.2", "2001-01-01"}}) {
    Insert("PATIENTSTUDY",
           {{"STUDYINSTANCEUID", uid}, {"INTERNALPATIENTID", 1}, {"STUDYDATETIME", day}});
  }
  EXPECT_EQ(latest(), "1.3");
}

TEST_F(ReferralTest, ABrokenAttachmentKeepsNoOtherOut) {
  Insert("PATIENTMODULE", {{"PATIENTID", "P1"}, {"ISSUEROFPATIENTID", "CITY"}});
  TMessageInfo message, stored;
  message.MessageID = -1;
  message.Status = 2;
  TMessageToUserInfo& desk = message.ToUserList.Add();
  desk.UserID = -1;
  desk.AddressType = 1;
  desk.MessagingAddress = "REFERRALS";
  // The broken file comes first: if its failure ended the import, the note after it would be lost.
  for (const auto& [name, content] : {std::pair("photo.jpg", "no photo"), {"note.txt", "Knee"}}) {
    TMessageAttachmentInfo& attachment = message.AttachmentList.Add();
    attachment.FileName = name;
    attachment.FileContent = ToBinary(std::string(content));
  }
  CoMessageService messages(admin_);
  ASSERT_EQ(messages.PostMessage(message, stored).ErrorMessage, "");
  EXPECT_EQ(messages
                .ImportAttachmentFromReferralAfterConvertToAppointment(stored.MessageID, "P1",
                                                                       "CITY", "1.2", "", "")
                .ErrorMessage,
            "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PDFOBJECTS"), 1);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS"), 2) << "the photo is kept as it came";
}

TEST_F(ReferralTest, TheDeskFilesWhatAFrontEndHasMadeOfAMessage) {
  AddUser("Desk");
  // The right to schedule is enough to file a letter, but not an image, which asks for
  // CANSAVEIMAGES.
  Execute("UPDATE ROLELIST SET CANSCHEDULESTUDIES = 'Y' WHERE ROLENAME = 'Desk'");
  CoMessageService desk(LogIn("Desk"));
  const auto letter = MakePDF("1.2.3.1.9.1");
  letter->SetDocumentType("LETTER");
  letter->SetTitle("From Dr. House");
  EXPECT_EQ(desk.ImportMessagingFromCCDA(letter->ToBytes(), "", "", "1.2.3.1").ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PDFOBJECTS"), 1);
  const auto image = CTImage().Make();
  EXPECT_THAT(desk.ImportMessagingFromCCDA(image->ToBytes(), "", "", "1.2.3.1").ErrorMessage,
              HasSubstr("CANSAVEIMAGES"));

  // Own studies only, and this one is another's.
  Execute("UPDATE ROLELIST SET CANSCHEDULESTUDIES = 'N', CANCREATEDOC = 'Y'");
  // The role may still create documents, so the refusal below is about the patient and not about
  // the role.
  Execute("UPDATE GROUPLIST SET ACCESSTYPE = 1");
  Insert("PATIENTSTUDY", {{"STUDYINSTANCEUID", "1.9"}, {"PATIENTID", "P9"}});
  const int study =
      Number("SELECT INTERNALSTUDYID FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '1.9'");
  EXPECT_THAT(
      desk.ImportMessagingFromReferralAfterConvertToAppointment(letter->ToBytes(), "", "", study, 1)
          .ErrorMessage,
      HasSubstr("may not see the patient"));
}

TEST_F(ReferralTest, AnAddressStaysInItsMailboxWhoeverRegistersItNext) {
  Insert("FACILITIES", {{"INTERNALFACILITYID", 5}, {"FACILITYNAME", "EAST"}});
  for (const int mailbox : {7, 8})
    Insert("MAILBOX", {{"MAILBOXID", mailbox}, {"MAILBOXNAME", std::to_string(mailbox)}});
  // Registers the address and returns the mailbox it ended up in, which may differ from the one
  // asked for. The NPI goes in with a leading blank, yet is found under "123" later.
  const auto mailbox_of = [&](const std::string& address, int user, int mailbox) {
    TMailboxAddressInfo sent, registered;
    sent.MessagingAddress = address;
    sent.FacilityID = 5;
    sent.UserID = user;
    sent.MailboxID = mailbox;
    sent.NPI = " 123";
    EXPECT_EQ(CoMessageService(admin_).RegisterDirectAddress(sent, true, registered).ErrorMessage,
              "");
    return registered.MailboxID;
  };
  EXPECT_EQ(mailbox_of("desk@direct", -1, 7), 7);
  EXPECT_EQ(mailbox_of("own@direct", 1, 8), 8);
  // One message came to the old address, in other capitals, and one was sent from it. Both must
  // still be found once the user has another address.
  Insert("MESSAGES", {{"MESSAGEID", 901}, {"STATUS", 0}});
  Insert("MESSAGETOUSERLIST",
         {{"MESSAGEID", 901}, {"MESSAGINGADDRESS", "Own@direct"}, {"ADDRESSTYPE", 2}});
  Insert("MAILBOXUSER", {{"MAILBOXID", 8}, {"USERID", 1}});
  Insert(
      "MESSAGES",
      {{"MESSAGEID", 902}, {"STATUS", 0}, {"FROMUSERADDRESS", "own@direct"}, {"ADDRESSTYPE", 2}});
  // Mailbox 0 asks for none in particular. The user's earlier address was in 8, so the new one
  // goes there.
  EXPECT_EQ(mailbox_of("new@direct", 1, 0), 8) << "it takes the former one's place";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MESSAGES_FOR_USER(1, 0)"), 2)
      << "what came to the former one or was sent from there";
  // The address is in 7 already and stays there, though user 1 registers it now. It replaces
  // new@direct, which leaves one row in MAILBOXADDRESS.
  EXPECT_EQ(mailbox_of("desk@direct", 1, 0), 7);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM MAILBOXADDRESS"), 1);

  // Users type it as they like.
  CoMessageService messages(admin_);
  EXPECT_THAT(messages.GetRegisteredDirectAddressList("123"), SizeIs(1));
  // The stored spelling now differs from the ones given below, so these calls have to ignore case.
  Execute("UPDATE MAILBOXADDRESS SET MESSAGINGADDRESS = 'Desk@Direct'");
  EXPECT_THAT(messages.GetMailboxDetail(7).AddressList, SizeIs(2)) << "for both registrations";
  messages.PostDirectAddressActive("DESK@direct", false);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM DIRECTREGISTERED WHERE DAACTIVE = 'N'"), 2);
  TMailboxAddressInfo given_up;
  given_up.MessagingAddress = "DESK@direct";
  given_up.UserID = -1;
  // Passing false takes the address away from both registrations. given_up is input and output at
  // once, so its address is set anew for the next call, where a blank one must be refused and add
  // no row.
  messages.RegisterDirectAddress(given_up, false, given_up);
  given_up.MessagingAddress = " ";
  EXPECT_NE(messages.RegisterDirectAddress(given_up, true, given_up).ErrorMessage, "");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM DIRECTREGISTERED"), 0);
}

// The clicks overlap on purpose: the second starts when the first has recorded its row but not yet
// ended its change.
TEST_F(ReferralTest, ASecondClickRegistersAnAddressOnce) {
  struct Click : TZRRemoteADODataModule {
    explicit Click(const std::function<void()>& meanwhile) {
      TMailboxAddressInfo address;
      address.MessagingAddress = "own@direct";
      address.FacilityID = 5;
      address.UserID = 1;
      // Each click borrows a connection of its own, as two on the same one would not be separate
      // transactions.
      const LentConnection connection = BorrowConnection(*GetADODBPool());
      SetConnection(connection.get());
      ChangeScope([&] {
        RecordRegistration(*this, address);
        meanwhile();
      });
      // The loan ends with this constructor, while the module lives until after it, so it must let
      // go of the connection first.
      SetConnection(nullptr);
    }
  };
  Insert("FACILITIES", {{"INTERNALFACILITYID", 5}, {"FACILITYNAME", "EAST"}});
  std::jthread second;
  Click([&] {
    second = std::jthread([] { Click([] {}); });
    // Gives the second thread time to reach its own registration while this change is still open.
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
  });
  // Joined after the first change has ended: inside the callback, the wait could last for ever if
  // the second click waits for the first. The count needs both to be done.
  second.join();
  EXPECT_EQ(Number("SELECT COUNT(*) FROM DIRECTREGISTERED"), 1);
}

TEST_F(ReferralTest, NobodyRefersInAColleaguesName) {
  const int eve = AddUser("EVE");
  Execute("UPDATE ROLELIST SET CANMAKENEWORDER = 'Y' WHERE ROLENAME = 'EVE'");
  // ANN is what the caller claims, but the sender's address follows the session and reads EVE.
  EXPECT_EQ(
      CoMessageService(LogIn("EVE"))
          .PostReferralMessage(eve, "ANN", {}, 0, false, "DOE", "JANE", 0, "", "", 0, 0, 0, {})
          .ErrorMessage,
      "");
  EXPECT_EQ(Latest().FromUserAddress, "EVE");
}

TEST_F(ReferralTest, TellsTheDeskAllThatItNeedsToArrangeTheAppointment) {
  const int house = AddUser("House");
  Execute(
      "UPDATE USERLIST SET FIRSTNAME = 'Greg', NAMEPREFIX = 'Dr.', CELLPHONE = '555-7'"
      " WHERE USERNAME = 'House'");
  Insert("FACILITIES", {{"INTERNALFACILITYID", 5}, {"FACILITYNAME", "EAST"}, {"IMAGING", "Y"}});
  Insert("FACILITIES", {{"INTERNALFACILITYID", 6}, {"FACILITYNAME", "WARD"}});
  TRISStudyTypeSummaryInfoList types;
  // Both types carry an authorization number, but the text below has just the first, A-MRKNEE.
  for (const char* code : {"MRKNEE", "CTHEAD"}) {
    TRISStudyTypeSummaryInfo& type = types.Add();
    type.StudyTypeCode = code;
    type.StudyTypeDescription = "Left";
    type.AuthorizationNumber = std::string("A-") + code;
  }
  ASSERT_EQ(CoMessageService(admin_)
                .PostReferralMessage(0, "", {}, EncodeDate(2026, 3, 9), true, "DOE", "JANE",
                                     EncodeDate(1960, 1, 2), "555-1", "Pain", 5, house, 6, types)
                .ErrorMessage,
            "");
  // Compared whole, because order and line breaks are part of what the desk reads. Blank lines
  // part the entries, while the studies and the reason follow each other directly. House^Greg^^Dr.
  // is family, given, middle and prefix, with the middle name empty.
  EXPECT_EQ(Latest().MessageText,
            "Referral information: \r\n\r\nPatient: JANE DOE\r\n\r\nBirth Date: " +
                ZRDateTimeToStr(EncodeDate(1960, 1, 2)) +
                "\r\n\r\nContact Number: 555-1\r\n\r\nImaging Facility: EAST"
                "\r\n\r\nAuthorization Number: A-MRKNEE"
                "\r\n\r\nReferral Inbox Requested at : " +
                ZRDateTimeToStr(EncodeDate(2026, 3, 9)) +
                "\r\n\r\nReferring Physician: House^Greg^^Dr.\r\n\r\nContact Number: 555-7"
                "\r\n\r\nReferring Facility: WARD\r\n\r\nRequested Study: MRKNEE,Left\r\n"
                "Requested Study: CTHEAD,Left\r\nReason for Study: Pain");
}

TEST_F(ReferralTest, ReadsUsersWithoutShowingThemToTheSession) {
  const int house = AddUser("House");
  // Two sessions are needed, since what counts is which version of the user each of them was
  // shown.
  CoUserInfoService admin{admin_}, colleague{LogIn("admin")};
  TUserInfo form = admin.GetUser(house);
  TUserInfo blocked = colleague.GetUser(house);
  blocked.Status = "INACTIVE";
  Ref<TUserInfo> saved;
  ASSERT_EQ(colleague.UpdateUser(blocked, saved).ErrorMessage, "");
  // This reads House in the first session after the colleague's change. If that counted as shown,
  // the older status in form would look like an edit and undo INACTIVE.
  CoMessageService(admin_).PostReferralMessage(0, "", {}, 0, false, "DOE", "JANE", 0, "", "", 0,
                                               house, 0, {});
  form.Notes = "On leave";
  ASSERT_EQ(admin.UpdateUser(form, saved).ErrorMessage, "");
  EXPECT_EQ(saved->Status, "INACTIVE");
}

TEST_F(ReferralTest, SaysWhyWhenTheServiceOutsideRefusesOrIsNotThere) {
  const TDBPostResultInfo refused = Refer("nonsense");
  // A refusal passes on the service's own words under a status of its own. Without a service the
  // wording is left open, and the later check asks just for some text.
  EXPECT_EQ(refused.Status, TDBResultStatus::dbrsCustomError);
  EXPECT_EQ(refused.ErrorMessage, "I don't understand");
  ViewerConfiguration().WebServerLocalBaseURL.SetValue("");
  const TDBPostResultInfo missing = Refer();
  EXPECT_EQ(missing.Status, TDBResultStatus::dbrsUnknownError);
  EXPECT_NE(missing.ErrorMessage, "");
  EXPECT_EQ(Latest().MessageID, 0);
}

TEST_F(ReferralTest, TheInBoxIsWorkedOff) {
  Insert("FACILITIES", {{"INTERNALFACILITYID", 5}, {"FACILITYNAME", "EAST"}});
  Insert("STUDYTYPES", {{"INTERNALSTUDYTYPEID", 6}, {"STUDYTYPECODE", "MR"}});
  const int deleted_facility = 9;
  // Each name is a case: the order service refuses BAD and FULL, NOBODY has no birth date, NOWHERE
  // points to a facility that isn't there, and DOE goes through.
  for (const std::string name : {"BAD", "DOE", "FULL", "NOBODY", "NOWHERE"}) {
    Insert("REFERRALINBOX", {{"PATIENTLASTNAME", name},
                             {"PATIENTFIRSTNAME", "JANE"},
                             {"PATIENTBIRTHDATE", name == "NOBODY" ? DbValue() : DbValue(20000.0)},
                             {"FACILITYID", name == "NOWHERE" ? deleted_facility : 5},
                             {"STUDYTYPEID", 6}});
  }
  // Fits the DOE entry by name in other capitals and by birth date, with the facility as issuer,
  // and so supplies the phone 123.
  Insert("PATIENTMODULE", {{"PATIENTID", "P1"},
                           {"ISSUEROFPATIENTID", "EAST"},
                           {"FAMILYNAME", "Doe"},
                           {"GIVENNAME", "Jane"},
                           {"BIRTHDATE", 20000.0},
                           {"BUSINESSPHONE", "123"}});
  // The error must surface after the whole box is worked: DOE and FULL are ordered although BAD,
  // before them, threw.
  EXPECT_THAT([] { CoRefInboxService(ServerConnection()).CleanupReferralInbox(); },
              ThrowsMessage<EROException>(HasSubstr("No such physician")));
  EXPECT_THAT(ordered, ElementsAre("BAD", "DOE123", "FULL"));
  // BAD and FULL stay. DOE leaves with an order, NOBODY and NOWHERE without one, so the log has 5
  // - 2 = 3.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM REFERRALINBOX"), 2) << "those that were refused wait";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM REFERRALINBOXLOG"), 3);
}

TEST(AddressBook, HasTheEntriesWithAnAddressInWhateverNamespace) {
  for (const char* name_space : {"", " xmlns='http://prescriptions.example/v7'"}) {
    // Three rows are announced and two are there, of which one has an address. Neither the count
    // nor the number of elements gives the expected 1.
    const auto found = ReadAddressBook(
        "<NCDirectAddressBookScript" + std::string(name_space) +
        "><result><Status>OK</Status><RowCount>3</RowCount></result><directAddressDetailArray>"
        "<DirectAddressDetail><LastName>House</LastName></DirectAddressDetail>"
        "<DirectAddressDetail><DirectAddress>cuddy@direct</DirectAddress>"
        "<AddressLine1>1 Road</AddressLine1><AddressLine2>Floor 2</AddressLine2>"
        "</DirectAddressDetail></directAddressDetailArray></NCDirectAddressBookScript>");
    ASSERT_THAT(found, SizeIs(1)) << name_space;
    EXPECT_EQ(found[0].DirectAddress + ", " + found[0].Address, "cuddy@direct, 1 Road Floor 2");
  }
}

TEST(EmailMessage, ComesBackFromItsColumn) {
  TZREmailMessage message;
  message.SetMessageBodyHtml("<b>M\u00fcller & Co</b>");
  message.SetMessageBodyPlainText("M\u00fcller & Co");
  TZREmailMessage read;
  // Angle brackets, ampersand and umlaut must survive being written to the serialized text and
  // read back.
  read.SetSerializedStr(message.SerializedStr());
  EXPECT_EQ(read.MessageBodyHtml(), "<b>M\u00fcller & Co</b>");
  EXPECT_EQ(read.MessageBodyPlainText(), "M\u00fcller & Co");
  // An empty column is an empty message and clears what was read before, whereas an unclosed
  // element is an error.
  read.SetSerializedStr("");
  EXPECT_EQ(read.MessageBodyHtml(), "");
  EXPECT_THROW(read.SetSerializedStr("<Email>"), EXMLError);
}

}  // namespace
}  // namespace station
