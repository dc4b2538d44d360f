// Calls of web services that are not ours.

#include <gmock/gmock.h>

#include <algorithm>

#include "contract/ccdinterfacelibrary.h"
#include "contract/newcropintegrationlibrary.h"
#include "contract/soap_message.h"
#include "foundation/dates.h"
#include "tests/contract/samples.h"

namespace station {
namespace {

using namespace CCDInterfaceLibrary;
using NewCropIntegrationLibrary::CoNewCropIntegrationService;
using NewCropIntegrationLibrary::RegisterStatus;
using testing::HasSubstr;
using testing::ThrowsMessage;

// Keeps the request and gives the answer that the test prepared.
class Peer : public TransportChannel {
 public:
  std::string request;
  std::string answer;

 private:
  void IntDispatch(std::span<const std::byte> sent, LocalBuffer& response) override {
    request.assign(reinterpret_cast<const char*>(sent.data()), sent.size());
    response.Append(std::as_bytes(std::span(answer)));
  }
};

std::string Envelope(const std::string& body) {
  return "<s:Envelope xmlns:s=\"http://schemas.xmlsoap.org/soap/envelope/\"><s:Body>" + body +
         "</s:Body></s:Envelope>";
}

class Soap : public testing::Test {
 protected:
  Soap() {
    message->TargetNamespace = "urn:calls/";
    message->DataNamespace = "urn:data";
  }

  // The answer to an operation: its result, then what else comes back.
  void Answer(const std::string& operation, const std::string& result,
              const std::string& others = {}) {
    peer->answer = Envelope("<" + operation + "Response xmlns=\"urn:calls/\"><" + operation +
                            "Result xmlns:a=\"urn:data\" xmlns:i=\"urn:instance\">" + result +
                            "</" + operation + "Result>" + others + "</" + operation + "Response>");
  }

  std::shared_ptr<SoapMessage> message = std::make_shared<SoapMessage>();
  std::shared_ptr<Peer> peer = std::make_shared<Peer>();
  ServiceConnection connection{message, peer};
  CoNewCropIntegrationService prescriptions{connection};
  CoCCDInterfaceService documents{connection};
};

TEST_F(Soap, RequestsNameTheOperationAndItsParameters) {
  Answer("RegisterLicensedPrescriber",
         "<a:ErrorMessage>no such user</a:ErrorMessage><a:Status>VALIDATIONFAILED</a:Status>");
  const auto result =
      prescriptions.RegisterLicensedPrescriber("a&b@direct", 3, -7, RegisterStatus::Unregister);
  EXPECT_EQ(result.Status, NewCropIntegrationLibrary::ReturnStatus::VALIDATIONFAILED);
  EXPECT_EQ(result.ErrorMessage, "no such user");
  EXPECT_EQ(peer->RequestHeaders["SOAPAction"],
            "\"urn:calls/INewCropIntegrationService/RegisterLicensedPrescriber\"");
  EXPECT_THAT(peer->request, HasSubstr(R"(
      <soap:Body>
            <RegisterLicensedPrescriber xmlns="urn:calls/" xmlns:d="urn:data">
                  <clinicalMessageAddress>a&amp;b@direct</clinicalMessageAddress>
                  <facilityID>3</facilityID>
                  <userID>-7</userID>
                  <registerStatus>Unregister</registerStatus>
            </RegisterLicensedPrescriber>
      </soap:Body>
)"));
}

TEST_F(Soap, RecordsTravelInTheNamespaceOfTheirData) {
  Answer("GenerateCCDAForReferral",
         "<a:DocumentType>CCD</a:DocumentType><a:Status>SUCCESS</a:Status>",
         "<xmlCCD>&lt;x/></xmlCCD>");
  ZRWSCCDOrganizerData facility;
  facility.ID = "17";
  ArrayOfZRWSCCDStudyTypeData studies;
  studies.Add().BodyPartID = 4;
  studies.Add().EffectiveTime = EncodeDate(2026, 12, 21) + 0.5;
  std::string document = "old";
  documents.GenerateCCDAForReferral({}, EncodeDate(2026, 12, 1), 0, {}, facility, {}, {}, studies,
                                    "", document);
  EXPECT_EQ(document, "<x/>");
  for (const char* part : {
           "<orderDateTime>2026-12-01T00:00:00.000</orderDateTime>",
           "<imagingFacility>\n                        <d:AddressCity/>",
           "<d:ID>17</d:ID>",
           "<studyTypeList>\n                        <d:ZRWSCCDStudyTypeData>",
           "<d:BodyPartID>4</d:BodyPartID>",
           "<d:EffectiveTime>2026-12-21T12:00:00.000</d:EffectiveTime>",
           "<d:RequestedTimeSpecified>false</d:RequestedTimeSpecified>",
       }) {
    EXPECT_THAT(peer->request, HasSubstr(part));
  }

  // Of a model only what somebody wrote to.
  Answer("GenerateCCDA", "<a:DocumentType>CCD</a:DocumentType><a:Status>SUCCESS</a:Status>");
  ZRWSCCDAConfigModel sections;
  sections.UserSelectionConfigModel->Allergies = true;
  documents.GenerateCCDA(1, 2, 3, sections, ZRWSCCDAGenerationType::ClinicalSummary, document);
  EXPECT_EQ(document, "");
  EXPECT_THAT(peer->request,
              HasSubstr("<wsConfigModel>\n                        "
                        "<d:UserSelectionConfigModel>\n                              "
                        "<d:Allergies>true</d:Allergies>"));
  EXPECT_THAT(peer->request, Not(HasSubstr("d:ClinicalSummaryConfigModel")));
}

TEST_F(Soap, ReadsRecordsListsAndWhatIsNotThere) {
  Answer("GetPatientInfoForImportFromCCDA",
         "<a:DocumentType>XML_x0020_DocumentType_CCR</a:DocumentType>"
         "<a:ErrorMessage i:nil=\"true\"/><a:Status> INPROGESS </a:Status>",
         "<patientDemographics xmlns:a=\"urn:data\"><a:BirthDate>1970-01-31T00:00:00Z</a:BirthDate>"
         "<a:LastName>M\u00fcller</a:LastName></patientDemographics>"
         "<patientReferral i:nil=\"true\" xmlns:i=\"urn:instance\"/>"
         "<studyTypeList xmlns:a=\"urn:data\">"
         "<a:ZRWSCCDStudyTypeData><a:Duration>15</a:Duration></a:ZRWSCCDStudyTypeData>"
         "<a:ZRWSCCDStudyTypeData><a:RequestedTimeSpecified>1</a:RequestedTimeSpecified>"
         "</a:ZRWSCCDStudyTypeData></studyTypeList>");
  ZRWSCCDDemographics patient;
  ZRWSCCDReferral referral;
  referral.Facility = "old";
  ArrayOfZRWSCCDStudyTypeData studies;
  studies.Add();
  const ZRWSCCDReturn result =
      documents.GetPatientInfoForImportFromCCDA("<doc/>", patient, referral, studies);
  EXPECT_EQ(result.Status, ReturnStatus::INPROGESS);
  EXPECT_EQ(result.DocumentType, XML_x0020_DocumentType::CCR);
  EXPECT_EQ(patient.BirthDate, EncodeDate(1970, 1, 31));
  EXPECT_EQ(patient.LastName, "M\u00fcller");
  EXPECT_EQ(referral.Facility, "");
  ASSERT_EQ(studies.size(), 2u);
  EXPECT_EQ(studies[0].Duration, 15);
  EXPECT_TRUE(studies[1].RequestedTimeSpecified);
}

TEST_F(Soap, AnswersThatCannotBeUsed) {
  const auto answer = [](const std::string& result) {
    return Envelope("<ImportCCDAToNewPatientResponse>" + result +
                    "</ImportCCDAToNewPatientResponse>");
  };
  const std::string success =
      "<ImportCCDAToNewPatientResult><DocumentType>CCD</DocumentType><Status>SUCCESS</Status>"
      "</ImportCCDAToNewPatientResult>";
  std::string deep;
  for (int i = 0; i < 100'000; ++i) deep += "<a>";
  const struct {
    std::string answer;
    const char* expected;
  } cases[] = {
      {Envelope("<s:Fault><faultcode>s:Client</faultcode><faultstring>No such "
                "patient</faultstring></s:Fault>"),
       "No such patient"},
      {Envelope("<s:Fault/>"), "The server answered with a fault"},
      {"", "This is no SOAP message"},
      {"<html><body>It works</body></html>", "This is no SOAP message"},
      {Envelope(deep), "This is no SOAP message"},
      {"<!DOCTYPE a [<!ENTITY x SYSTEM \"file:///etc/passwd\">]>" + answer(success + "&x;"),
       "This is no SOAP message: XML that declares entities"},
      {Envelope("<GenerateCCDResponse/>"), "did not answer ImportCCDAToNewPatient"},
      {answer(""), "parameter ImportCCDAToNewPatientResult: It is missing"},
      {answer("<ImportCCDAToNewPatientResult xmlns:i=\"urn:instance\" i:nil=\"true\"/>"),
       "parameter ImportCCDAToNewPatientResult: It is missing"},
      {answer("<ImportCCDAToNewPatientResult><DocumentType>CCD</DocumentType>"
              "</ImportCCDAToNewPatientResult>"),
       "The value \"-1\" for parameter \"Status\" of \"ReturnStatus\" type is invalid\" happens "
       "during reading field \"Status\"."},
      {answer(success), "parameter internalPatientID: It is missing"},
      {answer(success + "<internalPatientID>12 or so</internalPatientID>"),
       "parameter internalPatientID: This is no number"},
  };
  for (const auto& [text, expected] : cases) {
    peer->answer = text;
    std::int32_t patient = 0;
    EXPECT_THAT([&] { documents.ImportCCDAToNewPatient("", "", patient); },
                ThrowsMessage<EROException>(HasSubstr(expected)));
  }
}

TEST_F(Soap, AFailedCallLeavesNoFormerDocument) {
  std::string document = "of another patient";
  EXPECT_THROW(documents.GetGeneratedCCD(1, 2, document), EROException);
  EXPECT_EQ(document, "");
}

TEST_F(Soap, SurvivesAnyDamage) {
  Answer(
      "SearchDrug", "<a:ErrorMessage>&#228;</a:ErrorMessage><a:Status>SUCCESS</a:Status>",
      "<drugSearchReturn xmlns:a=\"urn:data\"><a:DrugDetails><a:DrugDetail><a:DrugID>1</a:DrugID>"
      "</a:DrugDetail></a:DrugDetails></drugSearchReturn>");
  const std::string whole = peer->answer;
  const auto search = [&] {
    NewCropIntegrationLibrary::ZRWSDrugSearchReturn found;
    try {
      prescriptions.SearchDrug("", found);
    } catch (const EROException&) {
    }
  };
  for (std::size_t i = 0; i < whole.size(); ++i) {
    peer->answer = whole.substr(0, i);
    search();
    for (const char damage : {'<', '/', '&', '\xFF', '\0'}) {
      peer->answer = whole;
      peer->answer[i] = damage;
      search();
    }
  }
}

// An answer in the form of the request gives the same record back.
TEST_F(Soap, EveryRecordComesBackAsItWas) {
  int seed = 0;
  for (const RecordType* type : AllRecordTypes()) {
    if (std::ranges::find(type->members, ValueKind::Variant, &Member::kind) !=
        type->members.end()) {
      continue;  // has no form in SOAP
    }
    const Member parameter = Parameter(*type);
    const Operation echo{.name = "Echo", .in = {&parameter, 1}, .out = {&parameter, 1}};
    const RecordPointer sent = Filled(*type, seed, 2);
    const void* in = &sent;
    LocalBuffer request;
    message->WriteRequest(echo, {&in, 1}, request);

    std::string answer(reinterpret_cast<const char*>(request.data()), request.size());
    answer.replace(answer.find("<Echo") + 1, 4, "EchoResponse");
    answer.replace(answer.find("</Echo") + 2, 4, "EchoResponse");
    RecordPointer received;
    void* out = &received;
    message->ReadResponse(echo, {&out, 1}, std::as_bytes(std::span(answer)));
    EXPECT_EQ(Written(received), Written(sent)) << type->name;
  }
}

}  // namespace
}  // namespace station
