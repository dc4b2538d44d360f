// What was dictated for a study, and what is attached to messages, as front ends play and show it.

#include "contract/object_storage_service.h"
#include "contract/patient_study_series_record_service.h"
#include "contract/wadolibrary.h"
#include "contract/worklist.h"
#include "data/access/datasnap_connection.h"
#include "dicom/documents/audio.h"
#include "foundation/wave_file.h"
#include "tests/services/reports/report_test.h"

namespace station {
namespace {

using ::testing::HasSubstr;

// Stores WAV files as DICOM audio and checks who is offered them, who may play or delete them, and
// what they do to the status of a study. Dictations are listed in NEWDICTATIONS until a dictation
// system takes them, while voice notes stay out of that list. Further tests move a dictation to
// another study, whose status may follow it, and render message attachments for different users.
// The tests build on each other's steps within a single body, so the order of the stores, moves
// and deletions matters.
TEST_F(ReportTest, PlaysWhatWasDictated) {
  const std::vector<std::byte> samples(4000, std::byte{7});
  const Binary wave = MakeWaveFile({{2, 8000, 16}, samples});
  std::ofstream(folder_ / "note.wav", std::ios::binary) << ToText(wave);
  // The note becomes series 1.2.3.1.7 and the dictation 1.2.3.1.8, each with one object whose UID
  // ends in ".1". Both have the same sound, so only the flag can make the difference below.
  for (const bool is_note : {true, false}) {
    const std::string series = is_note ? "1.2.3.1.7" : "1.2.3.1.8";
    const auto sound =
        Identify(DicomAUFromWAVFile(folder_ / "note.wav", "House", {}, is_note), series + ".1");
    sound->SeriesAttribute.SeriesInstanceUID = series;
    Store(*sound);
  }
  EXPECT_EQ(Number("SELECT COUNT(*) FROM NEWDICTATIONS WHERE SOPINSTANCEUID = '1.2.3.1.8.1'"), 1)
      << "to be typed";
  EXPECT_EQ(Number("SELECT COUNT(*) FROM NEWDICTATIONS"), 1);
  EXPECT_EQ(CoStudyQueryService(admin_).GetStudy("P1", kStudy).NumDictations, 1);
  TStudySearchRequest search;
  search.NumberOfRecords = 10;
  const auto studies = CoPatientAndStudyQueryService(admin_)
                           .GetStudiesForUserMatchingCriteria(search)
                           .StudySourceInfoList;
  ASSERT_EQ(studies.size(), 1u);
  EXPECT_EQ(studies[0].NumDictations, 1) << "typists have nothing to do with the note";

  // A dictation system takes it from its list, which leaves the sound.
  RemoteProviders lists(admin_, "DictationProviderService");
  RecordsRequest request{.ProviderName = "DictationGetProvider",
                         .Params = {{"TRANSPLAYERTYPE", 4}, {"READPHYPLAYERTYPE", 0}}};
  const auto list = [&] {
    RowSet waiting = lists.DirectGetDataSetsRecords({request}).front().Records;
    EXPECT_EQ(waiting.rows.size(), 1u);
    EXPECT_EQ(waiting.rows.at(0).AsString("PATIENTID"), "P1");
    return waiting;
  };
  // The row is deleted in the caller's copy and sent back as a change. What returns is the number
  // still waiting, since a row that has become outdated is left in place without a refusal.
  const auto take = [&](RowSet waiting) {
    waiting.rows[0].Delete();
    EXPECT_TRUE(lists.DirectAS_ApplyUpdates("DictationGetProvider", waiting, 0).refusals.empty());
    return Number("SELECT COUNT(*) FROM NEWDICTATIONS");
  };
  EXPECT_EQ(take(list()), 0);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM SERIESOBJECTS WHERE SOPINSTANCEUID = '1.2.3.1.8.1'"), 1);

  // It gets the sound again once somebody has gone on with it, but not for another title.
  const auto go_on = [&](int day, int length) {
    // This stores the same object UID again, with another title, date and length. The day has to
    // be a single digit: 2 gives "20240202".
    std::ofstream(folder_ / "longer.wav", std::ios::binary)
        << ToText(MakeWaveFile({{2, 8000, 16}, std::vector<std::byte>(length, std::byte{7})}));
    const auto sound =
        Identify(DicomAUFromWAVFile(folder_ / "longer.wav", "Chest", {}, false), "1.2.3.1.8.1");
    sound->SeriesAttribute.SeriesInstanceUID = "1.2.3.1.8";
    sound->SeriesObjectAttribute.InstanceCreationDate = "2024020" + std::to_string(day);
    Store(*sound);
    return Number("SELECT COUNT(*) FROM NEWDICTATIONS");
  };
  // The length is still 4000 here, so the new title and date alone don't list the dictation again.
  // With 6000 bytes it is back.
  EXPECT_EQ(go_on(2, 4000), 0);
  EXPECT_EQ(go_on(3, 6000), 1);
  const RowSet listed = list();
  // The row in listed was read when the sound had 6000 bytes. Taking it after 8000 were stored
  // must not remove the entry, or the rest would never be fetched; a fresh list does remove it.
  EXPECT_EQ(go_on(4, 8000), 1);
  EXPECT_EQ(take(listed), 1) << "it has only the beginning";
  EXPECT_EQ(take(list()), 0);

  CoAudioService service(admin_);
  // Each call has to succeed, even for an unknown object, which gives an empty type and no data
  // instead of an error.
  const auto get = [&](const std::string& uid, int type) {
    std::string mime_type;
    Binary data;
    bool may_be_kept = false;
    const TReturnError error =
        service.GetAudio(kStudy, "", uid, type, mime_type, data, may_be_kept);
    EXPECT_EQ(error.ErrorCode, 0) << error.ErrorString;
    return std::pair(mime_type, data);
  };
  // The sound has to come back byte for byte as the WAV file that was stored.
  EXPECT_EQ(get("1.2.3.1.7.1", 1), std::pair(std::string("audio/wav"), wave));
  EXPECT_EQ(get("1.2.3.1.7.1", 2), std::pair(std::string(), Binary()));
  EXPECT_EQ(get("9.9", 1), std::pair(std::string(), Binary()));

  // House has only the right to play voice notes, so the note arrives in full and the dictation
  // with a size of 0.
  AddPhysician("House", "CANPLAYVOICENOTE");
  for (const auto& [uid, size] : {std::pair("1.2.3.1.7.1", wave.size()), {"1.2.3.1.8.1", 0}}) {
    std::string mime_type;
    Binary data;
    bool may_be_kept = false;
    CoAudioService(LogIn("House")).GetAudio(kStudy, "", uid, 1, mime_type, data, may_be_kept);
    EXPECT_EQ(data.size(), size) << "dictations have a right of their own";
  }

  Execute("UPDATE ROLELIST SET CANDELETEVOICENOTE = 'Y' WHERE ROLENAME = 'House'");
  CoObjectStorageService physician(LogIn("House"));
  // The right to delete voice notes, granted just above, doesn't cover dictations; the message
  // names the right that is needed.
  EXPECT_THAT([&] { physician.DeleteObject("1.2.3.1.8.1", ""); },
              ThrowsMessage<EROException>(HasSubstr("CANDELETEAU")));

  // A voice note doesn't tell what somebody has found, so that nothing is left of that then.
  Execute("UPDATE PATIENTSTUDY SET STATUSORDER = 180");
  const auto status = [] { return Number("SELECT STATUSORDER FROM PATIENTSTUDY"); };
  CoObjectStorageService storage(admin_);
  // The note goes first, while the dictation is still there, and the study stays at 180. Deleting
  // the dictation then takes it back to 120.
  physician.DeleteObject("1.2.3.1.7.1", "");
  EXPECT_EQ(status(), 180);
  storage.DeleteObject("1.2.3.1.8.1", "");
  EXPECT_EQ(status(), 120);
}

// Typists look for exams that were read, and readers for those that weren't.
TEST_F(ReportTest, AnExamIsAsFarAsTheOneWhoseDictationWasMeantForIt) {
  // These two are swapped after each round below, so that the dictation goes back and forth
  // between the studies.
  std::string wrong = kStudy, right = "1.2.3.2";
  Store(*CTImage{.PatientID = "P2",
                 .PatientsName = "Berger^Berta",
                 .StudyInstanceUID = right,
                 .SeriesInstanceUID = right + ".1"}
             .Make());
  StoreMeasurement();
  std::ofstream(folder_ / "note.wav", std::ios::binary)
      << ToText(MakeWaveFile({{1, 8000, 8}, std::vector<std::byte>(4000)}));
  Store(*Identify(DicomAUFromWAVFile(folder_ / "note.wav", "House", {}, false), "1.2.3.1.9.1"));
  const auto set_status = [](const std::string& study, int status) {
    Execute("UPDATE PATIENTSTUDY SET STATUSORDER = :STATUS WHERE STUDYINSTANCEUID = :STUDY",
            {{"STATUS", status}, {"STUDY", study}});
  };
  const auto status = [](const std::string& study) {
    return Number("SELECT STATUSORDER FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = '" + study + "'");
  };
  CoPatientStudySeriesRecordService records(admin_);
  // The target is looked up at each call, so a move follows the swapped names.
  const auto move = [&](const std::string& uid) {
    TSeriesRecord series = *records.GetSeriesRecordWithSeriesUID(uid);
    series.InternalStudyID = records.GetDetailedStudyRecordWithStudyUID(right)->InternalStudyID;
    records.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  };
  // House starts as a player of the first study only; the move has to enter him for the other one.
  Execute(
      "INSERT INTO STUDYPLAYERLIST (INTERNALSTUDYID, PLAYERTYPE, LASTNAME)"
      " SELECT INTERNALSTUDYID, 0, 'House' FROM PATIENTSTUDY WHERE STUDYINSTANCEUID = :STUDY",
      {{"STUDY", wrong}});
  set_status(wrong, 180);
  set_status(right, 120);
  // This series is the measurement, not the dictation. The study it leaves is at 180, but that
  // must not carry over.
  move("1.2.3.1.8");
  EXPECT_EQ(status(right), 120) << "nobody has read it, though it was measured";

  // The values are the status of the study that is left, that of the target, and the one expected
  // for the target. A target at 120 takes over 180 or 190, whereas one at 30 stays there even if
  // the other was at 180.
  for (const auto& [former, present, expected] :
       {std::tuple(180, 120, 180), {190, 120, 190}, {120, 120, 120}, {180, 30, 30}}) {
    // The list is emptied first, so that the one entry counted below comes from this move.
    Execute("DELETE FROM NEWDICTATIONS");
    set_status(wrong, former);
    set_status(right, present);
    move("1.2.3.1.9");
    EXPECT_EQ(status(right), expected) << former;
    EXPECT_EQ(status(wrong), 120) << "to be read";
    // The first move raises the number from 1 to 2. It has to stay there in later rounds, so
    // moving back adds no second row.
    EXPECT_EQ(Number("SELECT COUNT(*) FROM STUDYPLAYERLIST WHERE PLAYERTYPE = 0"), 2)
        << "whoever has dictated it signs it";
    EXPECT_EQ(Number("SELECT COUNT(*) FROM NEWDICTATIONS"), 1) << "a system has it as the other's";
    // The dictation is now in the study called right, and after the swap that is the one to be
    // left again.
    std::swap(wrong, right);
  }

  // It was dictated for another exam while the one that has a signed report was still open.
  set_status(wrong, 200);
  set_status(right, 120);
  TSeriesRecord series = *records.GetSeriesRecordWithSeriesUID("1.2.3.1.9");
  series.InternalStudyID = records.GetDetailedStudyRecordWithStudyUID(right)->InternalStudyID;
  records.SaveAndReturnUpdatedSeriesRecord(series, 0, "");
  // The target counts as read, at 180, but not as signed, and the study with the signed report
  // keeps its 200 instead of falling back to 120.
  EXPECT_EQ(status(right), 180);
  EXPECT_EQ(status(wrong), 200);
}

TEST_F(ReportTest, ShowsAttachmentsToThoseWhoSeeTheMessage) {
  const int recipient = AddUser("House");
  AddUser("Wilson");
  Insert("MESSAGES",
         {{"MESSAGEID", 1}, {"MESSAGEGUID", "{M}"}, {"STATUS", 0}, {"MESSAGEFOLDERID", 1}});
  // Only House receives the message, so Wilson can stand for somebody who must not see its
  // attachments.
  Insert("MESSAGETOUSERLIST", {{"MESSAGEID", 1}, {"USERID", recipient}, {"ADDRESSTYPE", 0}});
  const std::pair<const char*, std::string> files[] = {
      {"letter.txt", "Größe"}, {"page.html", "<html><body>Hello</body></html>"}, {"odd.exe", "x"}};
  int number = 0;
  // The attachments are numbered from "{1}" in the order of the array, and their file ids are
  // relative to the folder of the volume.
  for (const auto& [name, content] : files) {
    std::ofstream(folder_ / "volume" / name, std::ios::binary) << content;
    Insert("MESSAGEATTACHMENTLIST", {{"MESSAGEID", 1},
                                     {"ATTACHMENTGUID", "{" + std::to_string(++number) + "}"},
                                     {"VOLUMEID", "V1"},
                                     {"LOCALFILEID", std::string("\\") + name},
                                     {"FILENAME", name},
                                     {"FILEEXISTS", "Y"},
                                     {"FILETYPE", 0}});
  }
  std::string name;
  // The file name goes to the variable outside, so that it can be checked after the call.
  const auto show = [&](const std::string& user, const std::string& guid, bool download) {
    std::string mime_type;
    Binary data;
    const TReturnError error =
        CoAttachmentRenderService(LogIn(user))
            .RenderAttachmentData("{M}", guid, download, mime_type, data, name);
    EXPECT_EQ(error.ErrorCode, 0) << error.ErrorString;
    return std::pair(mime_type, data);
  };
  // Shown in the browser, the letter is turned into pages; as a download it keeps its own bytes.
  EXPECT_THAT(PagesOf(show("House", "{1}", false).second), HasSubstr("Größe"));
  EXPECT_EQ(ToText(show("House", "{1}", true).second), "Größe");
  // The web page becomes a PDF even as a download, and its file name has to change along with it.
  EXPECT_EQ(show("House", "{2}", true).first, "application/pdf") << "its scripts could run";
  EXPECT_EQ(name, "page.pdf");
  EXPECT_EQ(show("House", "{3}", false).first, "application/octet-stream");
  // Wilson gets an empty type and no error code, since show expects 0 from each call.
  EXPECT_EQ(show("Wilson", "{1}", true).first, "");

  // The row still has FILEEXISTS set to 'Y', so the loss is noticed only when the file is read. It
  // has to be reported as -100, which is why show can't be used here.
  std::filesystem::remove(folder_ / "volume" / "letter.txt");
  std::string mime_type;
  Binary data;
  EXPECT_EQ(CoAttachmentRenderService(LogIn("House"))
                .RenderAttachmentData("{M}", "{1}", true, mime_type, data, name)
                .ErrorCode,
            -100)
      << "not an empty letter";
}

}  // namespace
}  // namespace station
