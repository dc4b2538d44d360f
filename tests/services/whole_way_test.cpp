// The whole way of a patient, as her practice and the clinic nearby live with it.

#include "contract/auto_delete_service.h"
#include "contract/config_settings_service.h"
#include "contract/db_regeneration_service.h"
#include "contract/message_service.h"
#include "contract/patient_registration_info_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/reportinfo.h"
#include "contract/ris_patient_order_info_service.h"
#include "contract/ris_study_info_service.h"
#include "contract/setup_hp_service.h"
#include "contract/sign_report_service.h"
#include "contract/study_group_service.h"
#include "contract/study_match_service.h"
#include "contract/wadolibrary.h"
#include "data/dicomtypes/dicom_dates.h"
#include "dicom/documents/audio.h"
#include "foundation/dates.h"
#include "foundation/wave_file.h"
#include "imaging/picture/picture.h"
#include "tests/services/disc/open_disc.h"
#include "tests/services/images/image_answer.h"
#include "tests/services/insure.h"
#include "tests/services/practice.h"
#include "tests/services/reports/report_test.h"
#include "tests/support/ct_image.h"
#include "tests/support/documents.h"
#include "tests/support/eventually.h"

namespace station {
namespace {

using testing::AllOf;
using testing::Contains;
using testing::Each;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::SizeIs;

// What people do at their screens, in the order of the day.
class WholeWayTest : public PracticeTest {
 protected:
  // What everybody sees by now, at both stations of the practice and in the clinic. Copies take
  // some seconds, so what follows at once is looked at there together.
  void Everywhere() {
    // Both looks compare with the same truth_, so a step has to write down what it expects before
    // it calls this.
    Here();
    Awaits(colleague_, truth_, false);
  }
  void Here() {
    for (const ServiceConnection& screen : {desk_, reader_, physician_}) {
      Awaits(screen, truth_, true);
    }
  }

  // Only the study date is replaced. The images of the two ordered studies come through here;
  // those of last year and of the emergency room don't, and it is these two studies that truth_
  // expects as PRIOR.
  static std::shared_ptr<TZRDicomObject> TakenToday(const CTImage& image) {
    auto object = image.Make();
    object->StudyAttribute.StudyDate = ConvertDateTimeToDicomDA(Now());
    return object;
  }

  static void Store(const ServiceConnection& screen, TZRDicomObject& object) {
    const TStoreResult result = CoObjectStorageService(screen).StoreObject(object.ToBytes(), "");
    EXPECT_EQ(result.StoreStatus, TStoreStatus::ssSuccess) << result.Message;
  }

  void WasHereLastYear() {
    const auto image = CTImage{.PatientsName = "Maier^Anna",
                               .StudyInstanceUID = kLastYear,
                               .SeriesInstanceUID = "1.2.3.0.1"}
                           .Make();
    image->StudyAttribute.StudyDate = "20230201";
    image->StudyAttribute.StudyDescription = "Last year";
    Store(scanner_, *image);
    // The key is the description of the study. The values are its Patient, as ID and name in
    // capitals, its Content, as the number of objects and their modalities, and its Status. "1 CT"
    // is the one image stored above.
    truth_["Last year"] = {"P1 MAIER^ANNA", "1 CT", "PRIOR"};
    Here();
  }

  // She has married since.
  void IsRegisteredAndInsured() {
    CoPatientRegistrationInfoService registration(desk_);
    // She is known here because the image of last year has been stored, so this step can't come
    // before that one. Changes of name, the order, the grouping and the merge all go by the key
    // found here.
    anna_ = registration.GetPatientRegistrationFromIDAndIssuer("P1", "HOSPITAL").InternalPatientID;
    IsCalled("HUBER");

    EXPECT_EQ(Insure(desk_, anna_), "");
    EXPECT_TRUE(registration.GetPatientSummaryInfo(anna_).HasInsurance);
  }
  // Renames her in the registration and in each entry of truth_ at once, whichever study it is.
  // That holds only as long as all entries are hers, so the second call comes before the study of
  // P7 is added.
  void IsCalled(const std::string& last_name) {
    CoPatientRegistrationInfoService registration(desk_);
    TPatientRegistrationInfo form = registration.GetPatientRegistration(anna_);
    form.LastName = last_name;
    const TPatientRegistrationInfo filled = form;
    EXPECT_EQ(registration.UpdatePatientRegistration(filled, "", "", form, {}).ErrorMessage, "");
    for (auto& [name, study] : truth_) study.Patient = "P1 " + last_name + "^ANNA";
    Here();
  }

  void IsOrderedForCTAndXRay() {
    TRISPatientOrderInfo order, ordered;
    order.InternalPatientID = anna_;
    order.FacilityID = 1;
    order.StudyTypeIDs = {11, 12};
    EXPECT_EQ(CoRISPatientOrderInfoService(desk_)
                  .PostOrders(order, ordered, 0, "", 0, -1, -1, false)
                  .ErrorMessage,
              "");
    ASSERT_THAT(ordered.StudySummaryInfoList, SizeIs(2));
    // The first study of the answer is taken for the CT and the second for the X-ray, in the order
    // of StudyTypeIDs. Later steps name the studies by these two UIDs.
    ct_ = ordered.StudySummaryInfoList[0].StudyInstanceUID;
    x_ray_ = ordered.StudySummaryInfoList[1].StudyInstanceUID;
    truth_["CT Chest"] = truth_["X-ray Chest"] = {"P1 HUBER^ANNA", "nothing", "ORDERED"};
    Here();
  }

  std::string AccessionNumber(const std::string& study) const {
    return CoRISStudyInfoService(scanner_).GetStudyInfo(study).AccessionNumber;
  }

  // The CT scanner sends its images; those of the X-ray come on a disc, under her maiden name.
  void HasHerImagesTaken() {
    for (const int number : {1, 2}) {
      const auto image = TakenToday({.PatientsName = "Huber^Anna", .InstanceNumber = number});
      image->StudyAttribute.AccessionNumber = AccessionNumber(ct_);
      Store(scanner_, *image);
    }
    // She is registered as HUBER by now, and truth_ expects that name below: what the registration
    // says has to win over what the file on the disc says.
    const auto image = TakenToday({.PatientsName = "Maier^Anna",
                                   .StudyInstanceUID = "1.2.3.2",
                                   .SeriesInstanceUID = "1.2.3.2.1"});
    image->StudyAttribute.AccessionNumber = AccessionNumber(x_ray_);
    image->SeriesAttribute.Modality = "CR";
    image->SaveToFile(folder_ / "disc/image");
    CoDBRegenerationService import(scanner_);
    import.ImportFolder(folder_ / "disc");
    ASSERT_TRUE(Eventually([&] { return import.CheckImportComplete(); }));
    truth_["CT Chest"] = {"P1 HUBER^ANNA", "2 CT", "COMPLETED"};
    truth_["X-ray Chest"] = {"P1 HUBER^ANNA", "1 CR", "COMPLETED"};
    Everywhere();
  }

  // One report is to tell of both.
  void AreReadTogether() {
    CoStudyGroupService groups(admin_);
    const TStudyGroupRecords both = groups.GetPatientStudyGroupCandidateRecords(anna_);
    // She has three studies by now, but only two are candidates. Because these are grouped,
    // signing the report of the CT later makes the X-ray SIGNED as well.
    EXPECT_THAT(both, SizeIs(2));
    EXPECT_EQ(groups.SetStudyGroupRecords(both, "", "", false).ErrorMessage, "");
  }

  // Her radiologist likes to see a CT on two monitors, with earlier ones on the second.
  void HangsBesideLastYear() {
    TQueryModel earlier_ones;
    earlier_ones.DisplayName = "Earlier ones";
    // Earlier studies must agree in both tags. For the CT that leaves the one of last year, as the
    // X-ray of the same patient has the modality CR.
    earlier_ones.QueryTags = "PatientID,Modality";
    THangingProtocolInfo protocol;
    protocol.HPID = -1;
    protocol.HangingName = "With earlier ones";
    protocol.ModalityName = "CT";
    THangingProtocolDisplayInfo& display = protocol.HPDisplayInfoList.Add();
    display.HPDisplayID = -1;
    display.Monitors = 2;
    display.ComparisonMode = true;
    display.PriorQueryModelID = CoStudyMatchService(admin_).StoreQueryModel(earlier_ones);
    display.HPLayoutInfoList.Add().MonitorID = 1;
    display.HPLayoutInfoList.Add().PriorStart = 1;
    CoSetupHPService hanging(reader_);
    THangingProtocolInfoList list, saved, refused;
    list.Add(protocol);
    IntArray keys;
    EXPECT_EQ(hanging.PostHP(list, {}, saved, refused, keys).ErrorMessage, "");

    THangingprotocolDisplayPreferInfoList choices;
    hanging.GetAllHP(saved, choices);
    ASSERT_THAT(saved, SizeIs(1));
    const int model = saved[0].HPDisplayInfoList[0].PriorQueryModelID;
    EXPECT_THAT(CoStudyMatchService(reader_).GetLocalRelevantPriors(ct_, model, 0),
                ElementsAre(kLastYear));
    for (const std::string& study : {ct_, std::string(kLastYear)}) {
      // The image of last year was stored as Maier^Anna, so HUBER beside it has to come from the
      // registration.
      EXPECT_THAT(TextsAround(ShowFirstImage(reader_, "P1", study)), Contains(HasSubstr("HUBER")))
          << study;
    }
  }

  // The reader measures something in the first image, and keeps that.
  void IsMeasured() {
    TEnhancedSeriesObjectDescriptor first;
    first.SOPInstanceUID = "1.2.3.1.1.1";
    const Binary content = CoObjectStorageService(reader_).GetObjectByEnhancedDescriptor(first);
    const auto image =
        std::dynamic_pointer_cast<TZRDicomImage>(ReadDicomObject(std::span(content)));
    ASSERT_TRUE(image);
    const auto state = TZRDicomPS::CreateFromImage(*image);
    TZRPicture picture(nullptr, image, 0, state);
    picture.Draw({600, 600});
    // The line goes from 10,20 to 40,20 into the presentation state that the picture was given.
    // Only that state is stored afterwards and the image stays as it is, so the content grows from
    // "2 CT" to "3 CT,PR". IsReported looks for this one line again.
    picture.Add("Length", [](TZRPSAttribute& marks) {
      marks.AddFigure(0, {.Points = {{10, 20}, {40, 20}}});
    });
    Store(reader_, *state);
    truth_["CT Chest"].Content = "3 CT,PR";
    Here();
  }

  void IsDictated() {
    const std::vector<std::byte> samples(4000, std::byte{7});
    const Binary sound = MakeWaveFile({{1, 8000, 16}, samples});
    WriteWholeFile(folder_ / "dictation.wav", ToText(sound));
    const auto dictation = Identify(
        DicomAUFromWAVFile(folder_ / "dictation.wav", "Findings", {}, false), "1.2.3.1.6.1");
    dictation->StudyAttribute.StudyInstanceUID = ct_;
    dictation->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.6";
    Store(reader_, *dictation);
    truth_["CT Chest"].Content = "4 AU,CT,PR";
    Here();
    // The typist has to get back, byte for byte, the wave file that was wrapped; a changed header
    // would fail as well as a changed sample.
    EXPECT_EQ(Sound(typist_), sound);
  }
  Binary Sound(const ServiceConnection& screen) const {
    std::string type;
    Binary sound;
    bool may_be_kept = false;
    // The error is checked here because IsReported compares only two sounds with each other, and
    // two empty ones would be equal.
    const TReturnError error =
        CoAudioService(screen).GetAudio(ct_, "", "1.2.3.1.6.1", 1, type, sound, may_be_kept);
    EXPECT_EQ(error.ErrorString, "");
    return sound;
  }

  // Typed, changed and signed.
  void IsReported() {
    const auto report = MakeReport("1.2.3.1.8.1", QUENNIC_REPORT_COMPREHENSIVE);
    report->PatientAttribute.PatientsName = "Huber^Anna";
    report->StudyAttribute.StudyInstanceUID = ct_;
    report->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.8";
    report->SetTitle("DRAFT");
    report->SetDocumentType("DIAGNOSTIC REPORT");
    EditReport(*report, [](TSRDocumentTree* tree) { AddText(tree, "Findings", "Clear lungs"); });
    Store(typist_, *report);
    // The findings are stored before this call and the advice is added after it. The new version
    // counts as an object of its own and keeps the findings, so both texts must be on the signed
    // page.
    report->CreateRevisedVersion();
    EditReport(*report, [](TSRDocumentTree* tree) { AddText(tree, "Advice", "Stop smoking"); });
    Store(reader_, *report);
    // The UID is read after the revision, so the revised report is the one to be signed. This only
    // schedules the signing; the wait for SIGNED in Everywhere has to come before anybody looks at
    // the page.
    EXPECT_TRUE(CoSignReportService(reader_).ScheduleSignReportTask(
        ct_, report->SeriesObjectAttribute.SOPInstanceUID(), "", 0, true, true, false));
    // Four objects were there; the draft and its revision make six, and the seventh comes with the
    // signing. No report was stored for the X-ray, which is SIGNED through the group.
    truth_["CT Chest"] = {"P1 HUBER^ANNA", "7 AU,CT,PR,SR", "SIGNED"};
    truth_["X-ray Chest"].Status = "SIGNED";
    Everywhere();
    EXPECT_THAT(CoSignReportService(colleague_).GetReportsToSignList(ct_),
                ElementsAre(testing::Field(&TSignReportInfo::IsVerified, true)));
    EXPECT_EQ(Sound(colleague_), Sound(typist_));
    for (const ServiceConnection& screen : {physician_, colleague_}) {
      EXPECT_THAT(ShowFirstImage(screen, "P1", ct_).Lines, SizeIs(1));
      EXPECT_THAT(PagesOf(Page(screen)), AllOf(HasSubstr("Clear lungs"), HasSubstr("Stop smoking"),
                                               HasSubstr("Signed by House")));
    }
  }

  // The study has several reports, but just one may be signed. If there is none, the failed
  // expectation is followed by an empty UID instead of an access to the first element.
  std::string SignedReport(const ServiceConnection& screen) const {
    std::vector<std::string> reports;
    for (const TReportInfoItem& report :
         CoSRInfoService(screen).GetCurrentStudySRInfo("", "", ct_).ReportInfoList) {
      if (report.IsSigned) reports.push_back(report.SOPInstanceUID);
    }
    EXPECT_THAT(reports, SizeIs(1));
    return reports.empty() ? "" : reports[0];
  }
  // As it looks at somebody's screen.
  Binary Page(const ServiceConnection& screen) const {
    Binary page;
    std::string type;
    bool may_be_kept = false;
    const TReturnError error = CoReportRenderService(screen).GetReportDataWithExportType(
        ct_, "", SignedReport(screen), 17, type, page, may_be_kept);
    EXPECT_EQ(error.ErrorCode, 0) << error.ErrorString;
    return page;
  }

  void ReportGoesToHerPhysician() {
    TMessageInfo letter, sent;
    letter.MessageID = -1;
    letter.Status = 2;
    letter.MessageFolderID = 3;
    letter.FromUserAddress = "House";
    letter.Subject = "Anna Huber";
    TMessageToUserInfo& recipient = letter.ToUserList.Add();
    recipient.UserID = -1;
    recipient.MessagingAddress = "Cuddy";
    TMessageAttachmentInfo& attachment = letter.AttachmentList.Add();
    attachment.FileName = "report.pdf";
    attachment.FileContent = Page(reader_);
    attachment.FileSize = static_cast<int>(attachment.FileContent.size());
    EXPECT_EQ(CoMessageService(reader_).PostMessage(letter, sent).ErrorMessage, "");

    CoMessageService inbox(physician_);
    const TMessageInfoList messages = inbox.GetNewMessagesEx(0);
    ASSERT_THAT(messages, SizeIs(1));
    EXPECT_EQ(inbox.GetAttachmentFilecontent(messages[0].MessageGUID,
                                             messages[0].AttachmentList[0].AttachmentGUID),
              attachment.FileContent);
  }

  // Her images, what was marked in them, and the signed report.
  void TakesADiscHome() {
    // Goes on only when the program lies in a folder directly inside one named release, as in
    // release/bin/tests. Anywhere else the step ends here and checks nothing.
    if (GetProcessModuleFileName().parent_path().parent_path().filename() != "release") return;
    CoObjectStorageService storage(reader_);
    const auto add = [&](const std::string& uid, const Binary& object) {
      EXPECT_FALSE(object.empty()) << uid;
      WriteWholeFile(folder_ / "for_her" / uid, ToText(object));
    };
    for (const std::string& study : {std::string(kLastYear), ct_}) {
      for (const TEnhancedSeriesObjectDescriptor& object : ObjectsOf(reader_, study)) {
        add(object.SOPInstanceUID, storage.GetObjectByEnhancedDescriptor(object));
      }
    }
    TEnhancedSeriesObjectDescriptor report;
    Ref<TEnhancedSeriesObjectDescriptor> found;
    report.SOPInstanceUID = SignedReport(reader_);
    add(report.SOPInstanceUID, storage.GetVODederoObjectInBackground(report, 0, found));
    // One image of last year and two of the CT make three pictures, hence image-000003.jpg. The
    // X-ray is not copied. The report, fetched by its UID, has to come out as the first PDF.
    EXPECT_THAT(OpenDisc(folder_ / "for_her"),
                AllOf(HasSubstr("HUBER"), HasSubstr("Last year"), HasSubstr("CT Chest"),
                      HasSubstr("image-000003.jpg"), HasSubstr("report-000001.pdf")));
  }

  void IsBilled() {
    CoRISStudyInfoService forms(admin_);
    const TPatientStudyInfo study = forms.GetStudyInfo(ct_);
    TFeeScheduleType type;
    bool is_complete = false;
    EXPECT_EQ(forms.BillingStudyInfo(ct_, "", "", true, type, is_complete, study.StudyVersion)
                  .ErrorMessage,
              "");
    EXPECT_TRUE(forms.GetStudyInfo(ct_).PostedCharge);
  }

  // Under another number, at the emergency room.
  void IsMergedWithHerDouble() {
    const auto scan = [&](int number) {
      const auto image = CTImage{.PatientID = "P7",
                                 .PatientsName = "Hubner^A",
                                 .StudyInstanceUID = "1.2.3.7",
                                 .SeriesInstanceUID = "1.2.3.7.1",
                                 .InstanceNumber = number}
                             .Make();
      image->StudyAttribute.StudyDescription = "Head";
      Store(scanner_, *image);
    };
    scan(1);
    truth_["Head"] = {"P7 HUBNER^A", "1 CT", "PRIOR"};
    Everywhere();
    CoPatientStudySeriesRecordService records(desk_);
    const auto twin = records.GetDetailedPatientRecordWithIssuerAndPatID("P7", "HOSPITAL", true);
    ASSERT_TRUE(twin.IsPresent());
    // The first key is the record that is given up, the second the one that stays: P7 is gone
    // afterwards and "Head" belongs to P1.
    EXPECT_EQ(records.MergePatientRecords("", twin->InternalPatientID, anna_).ErrorMessage, "");
    scan(2);  // still knows her by the old one
    // One image came before the merge and one after it, and both have to count for P1.
    truth_["Head"] = {"P1 HUBNER^ANNA", "2 CT", "PRIOR"};
    Everywhere();
    for (const ServiceConnection& screen : {reader_, colleague_}) {
      EXPECT_FALSE(CoPatientStudySeriesRecordService(screen)
                       .GetDetailedPatientRecordWithIssuerAndPatID("P7", "HOSPITAL", true)
                       .IsPresent());
      EXPECT_THAT(TextsAround(ShowFirstImage(screen, "P1", ct_)), Contains(HasSubstr("HUBNER")));
      // Both images were sent as Hubner^A, so the full first name has to come from the record she
      // was merged into.
      EXPECT_THAT(TextsAround(ShowFirstImage(screen, "P1", "1.2.3.7")),
                  Contains(HasSubstr("ANNA")));
    }
  }

  // The report told of her, so somebody has to read it again.
  void XRayIsSomebodyElses() {
    CoPatientStudySeriesRecordService records(admin_);
    TPatientRecord berta;
    berta.PatientID = "P2";
    berta.IssuerOfPatientID = "HOSPITAL";
    berta.Name->LastName = "BERGER";
    berta.Name->FirstName = "BERTA";
    const int owner =
        records.SaveAndReturnUpdatedPatientRecord(berta, "", "", false)->InternalPatientID;
    TDetailedStudyRecord study = *records.GetDetailedStudyRecordWithStudyUID(x_ray_);
    study.InternalPatientID = owner;
    records.SaveAndReturnUpdatedStudyRecord(study, 0, "");
    // With its new owner the study leaves SIGNED for COMPLETED, and the list of its reports has to
    // be empty, though the signed report was written for the group it was in.
    truth_["X-ray Chest"] = {"P2 BERGER^BERTA", "1 CR", "COMPLETED"};
    Everywhere();
    for (const ServiceConnection& screen : {reader_, colleague_}) {
      EXPECT_THAT(TextsAround(ShowFirstImage(screen, "P2", x_ray_)),
                  AllOf(Contains(HasSubstr("BERGER")), Each(Not(HasSubstr("ANNA")))));
    }
    EXPECT_THAT(CoSRInfoService(admin_).GetCurrentStudySRInfo("", "", x_ray_).ReportInfoList,
                IsEmpty());
  }

  // The last image came after the backup, and is there again from its file.
  void DatabaseIsLostAndRebuilt() {
    const Studies at_backup = truth_;
    Close(SIGTERM);
    practice_.BackUp(folder_ / "backup.fdb");
    Open();
    // Carries no accession number. It shares its study with the first two images by the defaults
    // of CTImage, so the CT goes from 7 objects to 8.
    Store(scanner_, *TakenToday({.InstanceNumber = 3}));
    truth_["CT Chest"].Content = "8 AU,CT,PR,SR";
    Everywhere();

    Close(SIGKILL);
    practice_.Restore(folder_ / "backup.fdb");
    Open();
    // Before the rebuild the worklist has to be that of the backup, with 7 objects in the CT.
    // Otherwise the last comparison would not show that the rebuild has brought back the eighth.
    EXPECT_EQ(Lines(Worklist(reader_), true), Lines(at_backup, true));
    CoDBRegenerationService regeneration(admin_);
    regeneration.RegenerateDB(true, 0, StringArray({"V1"}));
    ASSERT_TRUE(Eventually([&] { return regeneration.CheckRegenerateComplete(); }));
    Everywhere();
    EXPECT_THAT(PagesOf(Page(physician_)), HasSubstr("Clear lungs"));
  }

  // Signed reports would protect it, but the practice wants the oldest ones to go. The clinic keeps
  // its copy.
  void OldestStudyMakesRoom() {
    TConfigSettingsInfoList settings;
    TConfigSettingsInfo& protection = settings.Add();
    protection.UserName = "SYSTEM";
    protection.Item = "Prevent Delete Status";
    protection.IntValue = 999;
    CoConfigSettingsService(admin_).SaveUserConfig(settings);
    practice_.Settle();
    CoAutoDeleteService(admin_).CropStudies(0, 100);
    // Copied before the study is erased from truth_, which from then on describes the practice
    // alone.
    const Studies in_the_clinic = truth_;
    truth_.erase("Last year");
    Here();
    Awaits(colleague_, in_the_clinic, false);
  }

  static constexpr const char* kLastYear = "1.2.3.0";
  int anna_ = 0;
  std::string ct_, x_ray_;  // as they were ordered
  Studies truth_;
};

// The steps share anna_, ct_, x_ray_ and truth_, so their order matters. The grouping comes before
// the report, which is to sign both studies. The disc is made while she is still HUBER, the name
// looked for on it. She becomes HUBNER before the merge, which expects that name for the study of
// her double.
TEST_F(WholeWayTest, OfAPatient) {
  WasHereLastYear();
  IsRegisteredAndInsured();
  IsOrderedForCTAndXRay();
  HasHerImagesTaken();
  AreReadTogether();
  HangsBesideLastYear();
  IsMeasured();
  IsDictated();
  IsReported();
  ReportGoesToHerPhysician();
  IsBilled();
  TakesADiscHome();
  IsCalled("HUBNER");
  IsMergedWithHerDouble();
  XRayIsSomebodyElses();
  DatabaseIsLostAndRebuilt();
  OldestStudyMakesRoom();
}

}  // namespace
}  // namespace station
