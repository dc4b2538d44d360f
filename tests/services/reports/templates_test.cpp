// Templates are saved with their documents, and nobody's file is lost over it.

#include "contract/examination_settings_info_service.h"
#include "contract/facility_info_service.h"
#include "contract/template_manager_service.h"
#include "contract/user_info_service.h"
#include "services/reports/bookmark_texts.h"
#include "tests/services/reports/report_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::SizeIs;
using ::testing::UnorderedElementsAre;

// Tests post templates through the service and then compare three views of the outcome: the lists
// that the service returns, what it offers for the study, and the files in the template folder,
// which is empty when a test starts.
class TemplateTest : public ReportTest {
 protected:
  // One call may save some templates and refuse others, so tests look at both lists and not at the
  // result alone.
  struct Posted {
    TDBPostResultInfo result;
    TTemplateInfoList saved, refused;
    IntArray keys;
  };

  // A negative key marks a template that isn't stored yet; the service answers with a positive
  // one. The document holds the template's name as its text, so a test can tell by the content
  // whose file it reads.
  static TTemplateInfo Template(const std::string& name, const std::string& file, int id = -1) {
    TTemplateInfo info;
    info.InternalTemplateID = id;
    info.TemplateName = name;
    info.DocTypeID = 1;
    info.TemplateFileUID = file;
    info.TemplateFileName = "letter.rtf";
    info.FileStream = MakeTemplate(name);
    return info;
  }
  // Nothing is checked here, because many tests post what has to be refused. Deletions travel in
  // the same call and may come without any templates.
  static Posted Post(const ServiceConnection& author, const std::vector<TTemplateInfo>& templates,
                     const IntArray& deletions = {}) {
    TTemplateInfoList list;
    for (const TTemplateInfo& info : templates) list.Add(info);
    Posted posted;
    posted.result = CoTemplateManagerService(author).PostTemplates(list, deletions, posted.saved,
                                                                   posted.refused, posted.keys);
    return posted;
  }
  // One for each of these modalities, and one for all.
  void PostForModalities(const std::vector<std::string>& modalities) {
    std::vector<TTemplateInfo> list = {Template("General", "a.rtf")};
    for (const std::string& modality : modalities) {
      list.push_back(Template(modality, modality + ".rtf"));
      // Only the key is set, looked up by name, so tests don't depend on the numbers in the table.
      list.back().Modalities.Add().InternalCodeID =
          Number("SELECT MODALITYID FROM MODALITIES WHERE MODALITYNAME = '" + modality + "'");
    }
    // ASSERT works only in functions that return nothing, so the helper hands no list back.
    ASSERT_THAT(Post(admin_, list).saved, SizeIs(list.size()));
  }
  // The names keep the order of the service, which is part of what tests compare.
  std::vector<std::string> Offered() const {
    std::vector<std::string> names;
    for (const TTemplateSummaryInfo& each :
         CoTemplateManagerService(admin_).GetTemplatesForStudy(kStudy, 0, true, true)) {
      names.push_back(each.TemplateName);
    }
    return names;
  }
  std::vector<std::string> Files() const {
    std::vector<std::string> names;
    // A directory is read in no particular order, so tests compare the names without order or just
    // count them.
    for (const auto& file : std::filesystem::directory_iterator(folder_ / "templates")) {
      names.push_back(file.path().filename());
    }
    return names;
  }
};

// The template may be a letter about an exam with more physicians and procedures.
TEST(BookmarkTexts, LeaveNoPlaceAsItWas) {
  // Even an exam without any data has to yield a pair for each of these names, with an empty text.
  // Without the pair, nothing would replace the placeholder in the letter.
  const auto texts = BookmarkTexts({});
  for (const std::string name :
       {"ConsultingPhysician2Name", "ProcedureEducationResourceURL1", "Addendum"}) {
    EXPECT_THAT(texts, testing::Contains(testing::Pair(ElementsAre(name), ""))) << name;
  }
}

// One template goes through its life here, and each step builds on the rows and files that the
// step before has left.
TEST_F(TemplateTest, ReplacesADocumentOnceTheNewOneIsStored) {
  const Posted first = Post(admin_, {Template("Chest", "a.rtf")});
  ASSERT_EQ(first.saved.size(), 1u) << first.result.ErrorMessage;
  const int id = first.saved[0].InternalTemplateID;
  EXPECT_GT(id, 0);

  TTemplateInfo changed = Template("Chest", "b.rtf", id);
  // Names the document that the new one replaces. Only one file may be left afterwards.
  changed.OldTemplateFileUID = "a.rtf";
  const Posted second = Post(admin_, {changed});
  ASSERT_EQ(second.saved.size(), 1u) << second.result.ErrorMessage;
  // The name comes from the answer, since the service may store a document under another name than
  // it was sent with.
  EXPECT_THAT(Files(), UnorderedElementsAre(second.saved[0].TemplateFileUID));
  EXPECT_FALSE(
      CoTemplateManagerService(admin_).GetTemplateFile(second.saved[0].TemplateFileUID).empty());

  // A form that was opened before knows neither the new document nor its name.
  TTemplateInfo older = first.saved[0];
  // This copy still names the first document, which has been replaced. Saving it must not lead the
  // template back to a file that is gone, so the current file and its name have to win over what
  // the form says.
  older.TemplateFileName = "former.docx";
  const Posted third = Post(admin_, {older});
  ASSERT_EQ(third.saved.size(), 1u) << third.result.ErrorMessage;
  EXPECT_EQ(third.saved[0].TemplateFileUID, second.saved[0].TemplateFileUID);
  EXPECT_EQ(third.saved[0].TemplateFileName, "letter.rtf");

  // Names may move between templates that are saved together.
  const Posted other = Post(admin_, {Template("Knee", "c.rtf")});
  TTemplateInfo knee = other.saved[0], chest = second.saved[0];
  std::swap(knee.TemplateName, chest.TemplateName);
  // Saved one by one, the first would ask for a name that the second still holds. The service has
  // to judge the names as they are once both are saved.
  EXPECT_EQ(Post(admin_, {knee, chest}).saved.size(), 2u);

  // UIDs of one session differ in their last number only.
  knee.FileStream = chest.FileStream = MakeTemplate("New");
  knee.TemplateFileUID = "1.2.3.4";
  chest.TemplateFileUID = "1.2.3.5";
  EXPECT_EQ(Post(admin_, {knee}).saved.size(), 1u);
  EXPECT_EQ(Post(admin_, {chest}).saved.size(), 1u);
  // One file for each template: the two UIDs didn't fall together, and the documents from before
  // are gone.
  EXPECT_THAT(Files(), SizeIs(2));

  // One that can't be renamed keeps its name from the others.
  const int hip = Post(admin_, {Template("Hip", "d.rtf")}).saved[0].InternalTemplateID;
  // After the exchange above, this template is called "Chest". It now asks for "Hip", which is
  // taken, so it stays "Chest", and the new template that wants "Chest" must be refused as well,
  // although it comes first in the list.
  const std::string kept = std::exchange(knee.TemplateName, "Hip");
  EXPECT_EQ(Post(admin_, {Template(kept, "e.rtf"), knee}).refused.size(), 2u);

  EXPECT_EQ(Post(admin_, {}, {id, knee.InternalTemplateID, hip}).result.ErrorMessage, "");
  // The refused template must not have left its e.rtf behind either.
  EXPECT_THAT(Files(), IsEmpty());
}

// Front ends send back what they have read, be it from the list or by its key.
TEST_F(TemplateTest, StaysAsItIsWhenItIsSavedAsItWasRead) {
  TTemplateInfo chest = Template("Chest", "a.rtf");
  chest.Sexes = {"F"};
  chest.Modalities.Add().InternalCodeID =
      Number("SELECT MODALITYID FROM MODALITIES WHERE MODALITYNAME = 'CT'");
  const Posted posted = Post(admin_, {chest});
  ASSERT_THAT(posted.saved, SizeIs(1));
  CoTemplateManagerService templates(admin_);
  // Asks the service anew at each call, so it shows what the last post has stored.
  const auto read = [&] {
    return templates.GetTemplateDetailsInfo(posted.saved[0].InternalTemplateID);
  };
  // Both copies are read before the loop starts, so the second isn't affected by saving the first.
  for (const TTemplateInfo& sent :
       {read(), TTemplateInfo(templates.GetPublicTemplates({}, {}, {}, true, true)[0])}) {
    ASSERT_THAT(Post(admin_, {sent}).saved, SizeIs(1));
    const TTemplateInfo now = read();
    EXPECT_EQ(now.TemplateName, "Chest");
    EXPECT_EQ(now.DocTypeID, 1);
    EXPECT_THAT(now.Sexes, ElementsAre("F"));
    ASSERT_THAT(now.Modalities, SizeIs(1));
    // Only the key was posted; the code has to come from the table of modalities.
    EXPECT_EQ(now.Modalities[0].Code, "CT");
  }
}

TEST_F(TemplateTest, UsersExchangeTheNamesOfTheirOwn) {
  AddUser("House");
  // Without a condition this reaches the roles of all users, so House needs no statement of his
  // own.
  Execute("UPDATE ROLELIST SET CANACCESSUSERTEMPLATES = 'Y'");
  const auto house = LogIn("House");
  TTemplateInfoList own =
      Post(house, {Template("Chest", "a.rtf"), Template("Knee", "b.rtf")}).saved;
  ASSERT_THAT(own, SizeIs(2));
  std::swap(own[0].TemplateName, own[1].TemplateName);
  // Both go in one call, as neither name is free while the other template still has it. The rule
  // for the practice's templates has to hold for those of a user, too.
  const Posted exchanged = Post(house, {own[0], own[1]});
  EXPECT_THAT(exchanged.saved, SizeIs(2)) << exchanged.result.ErrorMessage;
}

TEST_F(TemplateTest, KeepsNoModalityOnceItsUserIsGone) {
  const int house = AddUser("House");
  Execute("UPDATE ROLELIST SET CANACCESSUSERTEMPLATES = 'Y'");
  TTemplateInfo chest = Template("Chest", "a.rtf");
  chest.Modalities.Add().InternalCodeID =
      Number("SELECT MODALITYID FROM MODALITIES WHERE MODALITYNAME = 'CT'");
  ASSERT_THAT(Post(LogIn("House"), {chest}).saved, SizeIs(1));
  // Shows that the row existed, without which the zero below would prove nothing.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM TEMPLATEMODALITIES"), 1);
  CoUserInfoService(admin_).DeleteUserInfo({house});
  // Counts in the table itself, because a row that has lost its template wouldn't show up in any
  // list of templates.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM TEMPLATEMODALITIES"), 0);
}

TEST_F(TemplateTest, IsOfferedAsItsFormTellsOnceItsReferringPhysicianIsGone) {
  const int house = AddUser("House");
  TTemplateInfo letter = Template("Letter", "a.rtf");
  // The study has no such referring physician, so this limit keeps the letter from being offered.
  letter.RefPhysicians.Add().InternalCodeID = house;
  ASSERT_THAT(Post(admin_, {letter}).saved, SizeIs(1));
  CoTemplateManagerService templates(admin_);
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), IsEmpty());
  CoUserInfoService(admin_).DeleteUserInfo({house});
  // With its only physician gone the list is empty, and an empty list means no limit. The form
  // would show the same.
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), SizeIs(1));
}

TEST_F(TemplateTest, IsForAllOnceTheRolesAndFacilitiesThatItWasForAreGone) {
  for (const int id : {501, 502}) {
    Insert("ROLELIST", {{"ROLEID", id}, {"ROLENAME", std::to_string(id)}});
    Insert("FACILITIES", {{"INTERNALFACILITYID", id}, {"FACILITYNAME", std::to_string(id)}});
  }
  // Each template has two entries, so that the first deletion leaves one. It must stay limited
  // until the last entry is gone.
  TTemplateInfo by_role = Template("Role", "a.rtf"), by_facility = Template("Facility", "b.rtf");
  // These fields hold a single key, the first of the two, beside the full lists below. Neither may
  // keep the limit alive after the deletions.
  by_role.RoleID = by_facility.FacilityID = 501;
  for (const int id : {501, 502}) {
    by_role.Roles.Add().InternalCodeID = id;
    by_facility.Facilities.Add().InternalCodeID = id;
  }
  const Posted posted = Post(admin_, {by_role, by_facility});
  ASSERT_THAT(posted.saved, SizeIs(2));
  const int admin_id = Number("SELECT USERID FROM USERLIST WHERE ROLEID = 1");
  CoTemplateManagerService templates(admin_);
  for (const int id : {501, 502}) {
    // Runs before each deletion: first with both entries in place, then with 502 alone, when 501
    // is already gone.
    EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), IsEmpty()) << id;
    EXPECT_THAT(templates.GetPublicTemplates({}, {}, {}, true, true), IsEmpty()) << id;
    CoUserInfoService(admin_).DeleteRole(id, admin_id);
    CoFacilityInfoService(admin_).DeleteFacilities({id});
  }
  // The first pass looks at the state after the deletions and then posts the old forms, which
  // still name the deleted roles and facilities. The second pass shows that this doesn't bring the
  // limits back.
  for (int i = 0; i < 2; ++i) {
    EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), SizeIs(2));
    EXPECT_THAT(templates.GetPublicTemplates({}, {}, {}, true, true), SizeIs(2));
    // Somebody had their forms open.
    EXPECT_THAT(Post(admin_, {posted.saved[0], posted.saved[1]}).saved, SizeIs(2));
  }
}

TEST_F(TemplateTest, TellsEveryRoleAndFacilityFromNone) {
  Post(admin_, {Template("Chest", "a.rtf")});
  CoTemplateManagerService templates(admin_);
  // The first pass reads a template as it was posted, without a role or facility, and gets 0. The
  // update at the end then sets both columns to NULL, which the second pass has to read as -1.
  for (const int key : {0, -1}) {
    const TTemplateInfoList found = templates.GetPublicTemplates({}, {}, {}, true, true);
    ASSERT_THAT(found, SizeIs(1));
    EXPECT_EQ(found[0].RoleID, key);
    EXPECT_EQ(found[0].FacilityID, key);
    // No status was set, and that reads as -1 in both passes.
    EXPECT_EQ(found[0].FromStatusOrder, -1);
    Execute("UPDATE TEMPLATES SET ROLEID = NULL, INTERNALFACILITYID = NULL");
  }
}

TEST_F(TemplateTest, IsOfferedForItsProcedureUnderAnotherCode) {
  Insert("PROCCODES", {{"PROCCODEID", 501}, {"PROCCODENAME", std::string("71250")}});
  Execute(
      "INSERT INTO STUDYTOPROCEDURECODEMAP (INTERNALSTUDYID, PROCCODEID)"
      " SELECT INTERNALSTUDYID, 501 FROM PATIENTSTUDY");
  TTemplateInfo chest = Template("Chest", "a.rtf");
  // The template is limited by procedure, issuer and, further down, body part. All three must fit
  // at once, so each step below changes one of them to see what it does alone.
  chest.ProcCodes.Add().Code = "71250";
  chest.IssuerOfPatientIDs = {"Hospital"};  // HOSPITAL, as patients have it
  ASSERT_THAT(Post(admin_, {chest}).saved, SizeIs(1));
  Execute(
      "INSERT INTO TEMPLATEBODYPARTS (BODYPARTID, INTERNALTEMPLATEID)"
      " SELECT BODYPARTID, INTERNALTEMPLATEID FROM BODYPARTS, TEMPLATES WHERE BODYPARTNAME = "
      "'CHEST'");
  Execute("UPDATE PATIENTSTUDY SET SCHEDULEDBODYPARTEXAMINED = 'Chest'");
  // Renames the procedure that both the study and the template refer to. They still match, as the
  // link is by key 501 and not by the text of the code. "Chest" in the study also matches "CHEST"
  // in the table.
  Execute("UPDATE PROCCODES SET PROCCODENAME = '71260'");
  CoTemplateManagerService templates(admin_);
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), SizeIs(1));
  Execute("UPDATE PATIENTSTUDY SET SCHEDULEDBODYPARTEXAMINED = 'HEART'");
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), IsEmpty());
  // Makes HEART another name of CHEST, so the study fits again without a change to the study or
  // the template.
  CoExaminationSettingsInfoService(admin_).PostSingleAlias("CHEST", "HEART");
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), SizeIs(1))
      << "another name of the body part";

  // For patients who came without an ID, too.
  Execute("UPDATE PATIENTMODULE SET ISSUEROFPATIENTID = 'STATION-1'");
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), IsEmpty());
  Execute("UPDATE PATIENTSTUDY SET INSTITUTIONNAME = 'WARD'");
  // The patient's own issuer doesn't match any longer, but the study's institution leads to this
  // facility, whose issuer is the one that the template asks for.
  Insert("FACILITIES", {{"FACILITYNAME", "WARD"}, {"ISSUEROFPATIENTID", "HOSPITAL"}});
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), SizeIs(1));

  Insert("PROCCODES", {{"PROCCODEID", 502}, {"PROCCODENAME", std::string("70450")}});
  Execute("UPDATE STUDYTOPROCEDURECODEMAP SET PROCCODEID = 502");
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), IsEmpty());
  // A wrong procedure rules the template out, a missing one doesn't.
  Execute("DELETE FROM STUDYTOPROCEDURECODEMAP");
  EXPECT_THAT(templates.GetTemplatesForStudy(kStudy, 0, true, true), SizeIs(1))
      << "nothing tells the procedure";
}

TEST_F(TemplateTest, IsOfferedForTheSidesOfImagesWithoutAnOrder) {
  for (const char* side : {"LEFT", "RIGHT", "BOTH"}) {
    TTemplateInfo info = Template(side, std::string(side) + ".rtf");
    info.Lateralities.Add().InternalCodeID = Number(
        "SELECT LATERALITYID FROM LATERALITIES WHERE LATERALITYNAME = '" + std::string(side) + "'");
    ASSERT_THAT(Post(admin_, {info}).saved, SizeIs(1));
  }
  const auto offered = [&] {
    std::string names;
    for (const TTemplateSummaryInfo& each :
         CoTemplateManagerService(admin_).GetTemplatesForStudy(kStudy, 0, true, true)) {
      names += each.TemplateName + " ";
    }
    return names;
  };
  // Without a side on the order or the images no template can be ruled out.
  EXPECT_EQ(offered(), "BOTH LEFT RIGHT ") << "nothing tells the side";
  // Only the images tell the side now; the order still says nothing.
  Execute("UPDATE SERIESOBJECTS SET IMAGELATERALITY = 'L'");
  for (const char* modality : {"DX", "OP", "MG"}) {
    Execute("UPDATE GENERALSERIES SET MODALITY = :MODALITY", {{"MODALITY", modality}});
    EXPECT_EQ(offered(), "LEFT ") << modality;
  }
  // A second series of the other side. With left images in one and a right series beside them the
  // exam covers both, so templates for either side fit again, as does the one for both.
  Insert("GENERALSERIES", {{"SERIESINSTANCEUID", "1.2.3.1.2"},
                           {"STUDYINSTANCEUID", kStudy},
                           {"INTERNALSTUDYID", Number("SELECT INTERNALSTUDYID FROM PATIENTSTUDY")},
                           {"LATERALITY", "R"}});
  EXPECT_EQ(offered(), "BOTH LEFT RIGHT ");
  // The order decides over the images: they still show both sides, yet only the template for the
  // right is left.
  Execute("UPDATE PATIENTSTUDY SET SCHEDULEDLATERALITY = 'R'");
  EXPECT_EQ(offered(), "RIGHT ");
  Execute("UPDATE PATIENTSTUDY SET SCHEDULEDLATERALITY = 'B'");
  EXPECT_EQ(offered(), "BOTH LEFT RIGHT ");
}

TEST_F(TemplateTest, IsOfferedWhileTheExamHasOneOfItsStatuses) {
  TTemplateInfo addendum = Template("Addendum", "a.rtf"), letter = Template("Letter", "b.rtf");
  // No upper end is set, so this one is open from 200 on.
  addendum.FromStatusOrder = 200;
  letter.FromStatusOrder = 120;
  letter.ToStatusOrder = 180;
  ASSERT_THAT(Post(admin_, {addendum, letter, Template("Any", "c.rtf")}).saved, SizeIs(3));
  // Each call moves the one study to another status before it asks.
  const auto offered = [&](int status) {
    Execute("UPDATE PATIENTSTUDY SET STATUSORDER = " + std::to_string(status));
    return Offered();
  };
  EXPECT_THAT(offered(100), ElementsAre("Any"));
  // Both ends of the range belong to it: the letter from 120 to 180 is offered at 120 and at 180,
  // but not at 100 or 200. It also stands before "Any", against the alphabet, because a template
  // made for the status goes ahead of one without limits.
  EXPECT_THAT(offered(120), ElementsAre("Letter", "Any"));
  EXPECT_THAT(offered(180), ElementsAre("Letter", "Any"));
  EXPECT_THAT(offered(200), ElementsAre("Addendum", "Any"));
}

// An X-ray that was ordered as CR comes as DX, and a CT may become an MR at the last moment.
TEST_F(TemplateTest, ForTheModalityOfTheImagesIsAtHandWhereAnotherOneWasOrdered) {
  PostForModalities({"CR", "DX", "US"});
  Execute("UPDATE PATIENTSTUDY SET SCHEDULEDMODALITY = 'CR'");
  Execute("UPDATE GENERALSERIES SET MODALITY = 'DX'");
  // The ordered modality comes first, then the template for all, then the modality of the images.
  // US fits neither the order nor the images and is left out.
  EXPECT_THAT(Offered(), ElementsAre("CR", "General", "DX"));
}

TEST_F(TemplateTest, ForAnExamIsAtHandForThoseThatAreReadTogetherWithIt) {
  PostForModalities({"MG", "US", "CT"});
  // The fixture stores a CT. Both the images and the order change to MG, so nothing speaks for the
  // CT template any more and it has to be missing below.
  Execute("UPDATE GENERALSERIES SET MODALITY = 'MG'");
  Execute("UPDATE PATIENTSTUDY SET SCHEDULEDMODALITY = 'MG'");
  // Copies the patient's ID and issuer, so that the second exam belongs to the same patient.
  Execute(
      "INSERT INTO PATIENTSTUDY (STUDYINSTANCEUID, SCHEDULEDMODALITY, PATIENTID, ISSUEROFPATIENTID)"
      " SELECT '1.2.9', 'US', PATIENTID, ISSUEROFPATIENTID FROM PATIENTMODULE");
  // Puts both exams into one group under the study with the smallest key, which gets a row for
  // itself, too.
  Execute(
      "INSERT INTO STUDYGROUP (INTERNALSTUDYID, PRIMARYINTERNALSTUDYID)"
      " SELECT INTERNALSTUDYID, (SELECT MIN(INTERNALSTUDYID) FROM PATIENTSTUDY) FROM PATIENTSTUDY");
  // The exam's own modality leads, and that of the other exam in the group comes after the
  // template for all.
  EXPECT_THAT(Offered(), ElementsAre("MG", "General", "US"));
}

TEST_F(TemplateTest, ForABodyPartIsAtHandWhereNothingTellsThePart) {
  std::vector<TTemplateInfo> list = {Template("General", "a.rtf"), Template("Letter", "b.rtf")};
  list[1].IsPatientLevelDocument = true;
  for (const std::string part : {"CHEST", "HEAD"}) {
    list.push_back(Template(part, part + ".rtf"));
    // Both are defaults for their part, so the mark may show only where the part is known.
    list.back().IsDefault = true;
    list.back().BodyParts.Add().InternalCodeID =
        Number("SELECT BODYPARTID FROM BODYPARTS WHERE BODYPARTNAME = '" + part + "'");
  }
  ASSERT_THAT(Post(admin_, list).saved, SizeIs(4));
  // Changes add up from call to call: the last one still has the images that the second one marked
  // as head.
  const auto offered = [&](const std::string& change) {
    Execute(change);
    std::vector<std::string> names;
    for (const TTemplateSummaryInfo& each :
         CoTemplateManagerService(admin_).GetTemplatesForStudy(kStudy, 0, true, true)) {
      names.push_back(each.TemplateName + (each.IsDefault ? " (default)" : ""));
    }
    return names;
  };
  // With the part unknown, both are offered, but behind the others and without the mark, as there
  // is no telling which default would be right.
  EXPECT_THAT(offered("UPDATE GENERALSERIES SET BODYPARTEXAMINED = NULL"),
              ElementsAre("General", "Letter", "CHEST", "HEAD"));
  EXPECT_THAT(offered("UPDATE GENERALSERIES SET BODYPARTEXAMINED = 'Head'"),
              ElementsAre("HEAD (default)", "General", "Letter"));
  // The images still say head, but the order says chest, and the order wins.
  EXPECT_THAT(offered("UPDATE PATIENTSTUDY SET SCHEDULEDBODYPARTEXAMINED = 'CHEST'"),
              ElementsAre("CHEST (default)", "General", "Letter"));
}

TEST_F(TemplateTest, ForWomenIsAtHandWhereNothingTellsTheSex) {
  TTemplateInfo info = Template("Pelvis", "a.rtf");
  info.Sexes = {"F"};
  ASSERT_THAT(Post(admin_, {info}).saved, SizeIs(1));
  // Only a patient known to be male rules the template out. "O" and a missing sex don't, and the
  // empty text stands for the missing one.
  for (const auto& [sex, offered] : {std::pair("F", 1), {"M", 0}, {"O", 1}, {"", 1}}) {
    // NULLIF turns the empty text into NULL, so the last case is a patient without any entry.
    Execute("UPDATE PATIENTMODULE SET SEX = NULLIF(:SEX, '')", {{"SEX", sex}});
    EXPECT_THAT(CoTemplateManagerService(admin_).GetTemplatesForStudy(kStudy, 0, true, true),
                SizeIs(offered))
        << sex;
  }
}

TEST_F(TemplateTest, StandsInItsListWhereAReaderLooksForIt) {
  Post(admin_, {Template("zoster", "a.rtf"), Template("Ärztebrief", "b.rtf"),
                Template("knee", "c.rtf"), Template("Lung", "d.rtf")});
  CoTemplateManagerService templates(admin_);
  const auto names = [](const auto& list) {
    std::string names;
    for (const auto& each : list) names += each.TemplateName + " ";
    return names;
  };
  // Case doesn't count, and "Ä" stands with "A". By the value of their bytes, "Lung" would come
  // before "knee" and "Ärztebrief" after "zoster".
  EXPECT_EQ(names(templates.GetPublicTemplates({}, {}, {}, true, true)),
            "Ärztebrief knee Lung zoster ");
  EXPECT_EQ(names(templates.GetTemplatesForStudy(kStudy, 0, true, true)),
            "Ärztebrief knee Lung zoster ");

  // Set-up forms may leave open whether a type is the patient's.
  Execute("INSERT INTO DOCUMENTTYPE (DOCTYPEID, DOCTYPENAME) VALUES (501, 'referral')");
  Execute("INSERT INTO DOCUMENTTYPE (DOCTYPEID, DOCTYPENAME) VALUES (502, 'Überweisung')");
  std::vector<std::string> types;
  for (const TDocumentTypeInfo& type : templates.GetDocumentTypeList(true, false, false)) {
    types.push_back(type.DocTypeName);
  }
  // The list has two groups, or CLINICAL SUMMARY would come first. The two new types leave their
  // group open and must sort into the first one by name, neither dropping out nor gathering at an
  // end.
  EXPECT_THAT(types, ElementsAre("MESSAGE", "PRIOR REPORT", "RADIATION DOSE REPORT", "referral",
                                 "Überweisung", "CLINICAL SUMMARY"));
}

TEST_F(TemplateTest, ACodeOfTwoSystemsDoesntMultiplyWhenItIsSavedAgain) {
  for (const int id : {501, 502}) {
    // The same code under two coding systems, so a search for its text finds two procedures.
    Insert("PROCCODES", {{"PROCCODEID", id},
                         {"PROCCODENAME", std::string("71250")},
                         {"INTERNALCODINGSYSTEMID", id}});
  }
  TTemplateInfo chest = Template("Chest", "a.rtf");
  chest.ProcCodes.Add().Code = "71250";
  chest = Post(admin_, {chest}).saved[0];
  CoTemplateManagerService templates(admin_);
  for (int i = 0; i < 3; ++i) {
    // Sends back what was read, as a form does. If each of the two entries were looked up by its
    // text again, two would become four and then eight.
    chest.ProcCodes = templates.GetTemplateDetailsInfo(chest.InternalTemplateID).ProcCodes;
    EXPECT_THAT(chest.ProcCodes, SizeIs(2));
    Post(admin_, {chest});
  }
}

TEST_F(TemplateTest, ANameIsTakenOnceHoweverManySaveIt) {
  AtOnce(8, [&](int i) {
    // Each caller has a connection of its own, as separate front ends would.
    const ServiceConnection author = LogIn(TestDatabase::kAdministrator);
    // Blanks around a name don't make it another one. The files have different names, so the
    // template's name is all that the callers compete for.
    Post(author, {Template(i % 2 ? "Chest" : " Chest ", std::to_string(i) + ".rtf")});
  });
  EXPECT_EQ(Number("SELECT COUNT(*) FROM TEMPLATES"), 1);
  // Those who came too late must not leave their documents in the folder.
  EXPECT_THAT(Files(), SizeIs(1));
}

TEST_F(TemplateTest, OneThatCantBeWrittenKeepsNoOtherOut) {
  // Longer than the 255 bytes that common file systems allow for a name, so writing this document
  // has to fail.
  const std::string too_long(300, 'x');
  // No template refers to this file, but its name is the one that the second template below asks
  // for.
  std::ofstream(folder_ / "templates" / "left.rtf") << "half a docu";
  // Keys of -2 and -3 are those of new templates, just like -1.
  const Posted posted =
      Post(admin_, {Template("Hip", too_long, -2), Template("Knee", "left.rtf", -3)});
  ASSERT_EQ(posted.refused.size(), 1u);
  EXPECT_EQ(posted.refused[0].TemplateName, "Hip");
  EXPECT_THAT(posted.result.ErrorMessage, HasSubstr("too long"));
  ASSERT_EQ(posted.saved.size(), 1u);
  const TTemplateInfo& knee = posted.saved[0];
  // The name left.rtf was taken, so the document has to be stored under another one. That is why
  // the test reads it by the UID in the answer.
  EXPECT_EQ(ToText(CoTemplateManagerService(admin_).GetTemplateFile(knee.TemplateFileUID)),
            ToText(MakeTemplate("Knee")));
  EXPECT_EQ(ReadWholeFile(folder_ / "templates" / "left.rtf"), "half a docu") << "whose is it?";
}

TEST_F(TemplateTest, RefusesWhatWouldHarmOthers) {
  AddUser("House");
  AddUser("Wilson");
  Execute("UPDATE ROLELIST SET CANACCESSUSERTEMPLATES = 'Y'");
  const auto house = LogIn("House"), wilson = LogIn("Wilson");
  const Posted own = Post(house, {Template("Mine", "mine.rtf")});
  ASSERT_EQ(own.saved.size(), 1u) << own.result.ErrorMessage;
  EXPECT_GT(own.saved[0].UserID, 0) << "the practice's templates are for others to change";
  Post(admin_, {Template("Chest", "chest.rtf")});
  // Asks for the templates of one user on behalf of another, and tells only how many the caller
  // gets to see.
  const auto templates_of = [](const ServiceConnection& caller, int user) {
    return CoTemplateManagerService(caller).GetUserTemplates(user, true, true).size();
  };
  EXPECT_EQ(templates_of(admin_, own.saved[0].UserID), 1u) << "who may change them";
  EXPECT_EQ(templates_of(wilson, own.saved[0].UserID), 0u);

  // A new template needs a document, as there is no earlier one that it could keep.
  TTemplateInfo empty = Template("New", "new.rtf");
  empty.FileStream.clear();
  // Each case comes with a part of the message that it must cause, so that a refusal for some
  // other reason fails the test. The first two names hold a path that leads out of the template
  // folder; the next two touch a file and a template of House.
  const std::pair<TTemplateInfo, const char*> cases[] = {
      {Template("New", "../new.rtf"), "no name"},
      {Template("New", "/tmp/new.rtf"), "no name"},
      {Template("New", "mine.rtf"), "mine.rtf"},
      {Template("Mine", "new.rtf", own.saved[0].InternalTemplateID), "somebody else"},
      {empty, "no document"}};
  for (const auto& [info, reason] : cases) {
    const Posted posted = Post(wilson, {info});
    EXPECT_EQ(posted.refused.size(), 1u) << reason;
    EXPECT_THAT(posted.result.ErrorMessage, HasSubstr(reason));
  }
  Post(wilson, {}, {own.saved[0].InternalTemplateID});
  // House's template has survived the attempt to delete it, and none of the refused cases has left
  // a file.
  EXPECT_THAT(Files(), UnorderedElementsAre("mine.rtf", "chest.rtf"));
  const Posted twice = Post(admin_, {Template("Chest", "new.rtf")});
  // Callers can tell a name that is taken by this status, without reading the message.
  EXPECT_EQ(twice.result.Status, TDBResultStatus::dbrsKeyViolation) << twice.result.ErrorMessage;

  // The setting is changed last, since each post after it has to fail. The message must name the
  // setting that somebody has to correct.
  ViewerConfiguration().System().TemplateLibraryPath.SetValue("C:\\Templates");
  const Posted posted = Post(admin_, {Template("New", "new.rtf")});
  EXPECT_EQ(posted.refused.size(), 1u);
  EXPECT_THAT(posted.result.ErrorMessage, HasSubstr("Template Library Path"));
}

}  // namespace
}  // namespace station
