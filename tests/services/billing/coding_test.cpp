// Codes are kept by administrators, found by everybody, and stay as long as something has them.

#include <gmock/gmock.h>

#include "contract/billing_and_coding_info_service.h"
#include "contract/ris_study_types_service.h"
#include "tests/services/worklist/worklist_test.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using enum TDBResultStatus;

// Runs the coding and study type services against a test database and compares their answers with
// exact lists. Rows get there by a post through a service, or directly by Insert and Execute where
// a test needs given keys or columns left unset. A post takes entries whose key is zero or
// negative as new, sorts what it was given into saved and refused, and the saved ones carry the
// real keys that later steps build on. Queries for dependants return the position in the passed
// list of a key that is in use, or -1, and set a kind.
class CodingTest : public WorklistTest {
 protected:
  template <class List, class Member>
  static auto Column(const List& list, Member member) {
    // The decltype expression is a const reference, so remove_cvref_t is needed to get a type that
    // a vector can hold. It is never evaluated, so an empty list is fine here.
    std::vector<std::remove_cvref_t<decltype(list[0].*member)>> values;
    for (const auto& record : list) values.push_back(record.*member);
    return values;
  }

  // Must stay above both services: members are initialized in the order of their declaration, and
  // both take this connection.
  const ServiceConnection admin_ = LogIn(TestDatabase::kAdministrator);
  CoBillingAndCodingInfoService codes_{admin_};
  CoRISStudyTypesService types_{admin_};
  IntArray keys_;
};

TEST_F(CodingTest, CodesAreFoundPageByPage) {
  TDiagCodeList codes, saved, refused;
  for (const auto& [name, text, system] : {std::tuple{"A1", "Pain of knee, left", 1},
                                           {"A2", "Left hip", 1},
                                           {"A2", "Knee", 2},
                                           {"B1", "Knee, right", 1},
                                           {"C1", "Elbow", 1}}) {
    TDiagCodeInfo& code = codes.Add();
    // The new entry is counted already, so the placeholders run from -2 to -6, and each is
    // different.
    code.InternalDiagCodeID = -1 - static_cast<int>(codes.size());
    code.DiagCodeName = name;
    code.Description = text;
    code.CodingSytemID = system;
    code.Sex = "FM";
  }
  // A fatal check, because the next line and the later exchange of names index into saved.
  ASSERT_EQ(codes_.PostDiagCodes(codes, {}, saved, refused, keys_).ErrorMessage, "");
  // "FM" was posted, but a single letter comes back.
  EXPECT_EQ(saved[0].Sex, "M");
  // Gives just the names of one page. An empty last name makes the second argument true, as for a
  // first page; otherwise the page starts after that name.
  const auto page = [&](const char* text, const char* last, int count) {
    return Column(codes_.GetDiagCodeList(text, *last == 0, last, count),
                  &TDiagCodeInfo::DiagCodeName);
  };
  // Both systems' A2 are on the page that ends with the first of them.
  EXPECT_THAT(page("a", "", 2), ElementsAre("A1", "A2", "A2"));
  // A1 lies before the bound, and the A2 described as "Knee" lies on it, so B1 alone is left
  // although two were allowed.
  EXPECT_THAT(page("knee", "A2", 2), ElementsAre("B1"));
  // An empty text matches everything; asking for more than there is gives the rest.
  EXPECT_THAT(page("", "A2", 9), ElementsAre("B1", "C1"));
  EXPECT_THAT(page("", "", 0), IsEmpty());

  // Frequent words are looked for in another way than rare ones.
  const std::string numbers =
      " FROM (SELECT ROW_NUMBER() OVER () + 999 AS N FROM RDB$FIELDS ROWS 600)";
  // ROW_NUMBER starts at 1, so the names run from M1000 to M1599. RDB$FIELDS only supplies rows to
  // count and has to hold at least 600 of them.
  Execute("INSERT INTO DIAGCODES (DIAGCODENAME, DESCRIPTION) SELECT 'M' || N, 'Common cold'" +
          numbers);
  // The number in the description falls as the name rises: M1000 gets 8999 and M1599 gets 8400. So
  // an order by description can be told from one by name.
  Execute(
      "INSERT INTO PROBCODES (PROBCODENAME, DESCRIPTION, ISACTIVE)"
      " SELECT 'M' || N, 'Common cold ' || (9999 - N), 'Y'" +
      numbers);
  EXPECT_THAT(page("common", "", 2), ElementsAre("M1000", "M1001"));
  // M1598 and M1599 are all that follows M1597, so the last page is shorter than the 9 asked for.
  EXPECT_THAT(page("common", "M1597", 9), ElementsAre("M1598", "M1599"));
  // The words match in either order, and the lowest description, "Common cold 8400", comes first.
  EXPECT_EQ(codes_.FindProbCodesObjectWithProbDesp("cold common")[0].ProbCodeName, "M1599");

  // Two exchange their names, a third one wants a name that is taken.
  std::swap(saved[0].DiagCodeName, saved[3].DiagCodeName);
  // This is the elbow's C1 in system 1, where "Left hip" has the name A2 and keeps it.
  saved[4].DiagCodeName = "A2";
  TDiagCodeList changed;
  IntArray changed_keys;
  // The status reports the one clash, yet the other four are saved. A1 and B1 can only change
  // places if neither is refused because the other still has its name.
  EXPECT_EQ(codes_.PostDiagCodes(saved, {}, changed, refused, changed_keys).Status,
            dbrsKeyViolation);
  EXPECT_EQ(changed.size(), 4u);
  EXPECT_THAT(Column(refused, &TDiagCodeInfo::Description), ElementsAre("Elbow"));

  for (const auto& [name, text, active] : {std::tuple{"P1", "Pain of knee, left", "Y"},
                                           {"P2", "Left hip", "Y"},
                                           {"P3", "Left knee", "N"}}) {
    Insert("PROBCODES", {{"PROBCODENAME", name}, {"DESCRIPTION", text}, {"ISACTIVE", active}});
  }
  const auto names = [](const TProbCodeList& found) {
    return Column(found, &TProbCodeInfo::ProbCodeName);
  };
  // P2 lacks "knee", and P3 has both words but isn't active.
  EXPECT_THAT(names(codes_.FindProbCodesObjectWithProbDesp("left knee")), ElementsAre("P1"));
  EXPECT_THAT(names(codes_.FindProbCodesObjectWithProbCodeOrDesp("left")), ElementsAre("P1", "P2"));
  // Unlike the two searches above, this list includes the inactive P3.
  EXPECT_THAT(names(codes_.GetProbCodeList("knee", true, "", 9)), ElementsAre("P1", "P3"));
}

TEST_F(CodingTest, SystemsComeByNameAndAreOpenWhereTheyHaveNoDate) {
  const TCodingSystemList systems = codes_.GetAllCodingSystem();
  // The order is that of text, not of numbers: "1" sorts before "9", so ICD10 precedes ICD9.
  EXPECT_THAT(Column(systems, &TCodingSystemInfo::CodingSystemName), ElementsAre("ICD10", "ICD9"));
  // The largest 32-bit integer stands for a missing end, and -1 below for a missing start, so a
  // comparison with any date between them holds.
  EXPECT_EQ(systems[0].EndDate, 2147483647);
  EXPECT_EQ(systems[1].StartDate, -1);
}

TEST_F(CodingTest, CodesOfLaboratoryResultsAndOfSingleProceduresStay) {
  Insert("PROBCODES", {{"PROBCODEID", 700}, {"PROBCODENAME", "119297000"}});
  Insert("PATIENTLABRESULT", {{"SPECIMENTYPE", 700}});
  int kind = 0;
  // The result is a position, not a count: nothing uses 7, and 700 is at index 1.
  EXPECT_EQ(codes_.DependantsExistByProbCode({7, 700}, kind), 1);
  TProbCodeList problems, refused_problems;
  // The second argument lists keys to delete. The post has to find the laboratory result by itself
  // and refuse.
  EXPECT_EQ(codes_.PostProbCodes({}, {700}, problems, refused_problems, keys_).ErrorCode, 4);

  // Some lists of results name what was examined by a procedure.
  Insert("PROCCODES", {{"PROCCODEID", 900}, {"PROCCODENAME", "36415"}});
  Insert("PATIENTLABRESULT", {{"SPECIMEN_INTERNAL_PROCCODEID", 900}});
  EXPECT_EQ(codes_.DependantsExistByProcCode({7, 900}, kind), 1);
  TProcCodeList procedures, refused_procedures;
  EXPECT_EQ(codes_.PostProcCodes({}, {900}, procedures, refused_procedures, keys_).ErrorCode, 4);

  Insert("DIAGCODES", {{"DIAGCODEID", 800}, {"DIAGCODENAME", "S82.0"}});
  // Here the diagnosis is tied to a procedure of a study, and this row alone must be enough to
  // keep it.
  Insert("STUDYTOPROCDIAGNOSISMAP", {{"DIAGCODEID", 800}});
  EXPECT_EQ(codes_.DependantsExistByDiagCode({7, 800}, kind), 1);
  TDiagCodeList diagnoses, refused_diagnoses;
  EXPECT_EQ(codes_.PostDiagCodes({}, {800}, diagnoses, refused_diagnoses, keys_).ErrorCode, 4);
}

TEST_F(CodingTest, StudyTypesAreSavedWithWhatTheyAreBilledBy) {
  Insert("PROCCODES", {{"PROCCODEID", 501}, {"PROCCODENAME", "71250"}, {"ISACTIVE", "Y"}});
  TRISStudyTypeInfoList types, saved, refused;
  TRISStudyTypeDetailInfoList details, saved_details, refused_details;
  IntArray detail_keys;
  // Adds a type together with one detail. The detail refers to its type by the same placeholder,
  // which the post has to replace by the real key once the type is saved.
  const auto add = [&](int type, const char* code, int procedure) {
    TRISStudyTypeInfo& added = types.Add();
    added.InternalStudyTypeID = type;
    added.StudyTypeCode = code;
    added.BodyPartID = added.LateralityID = -1;
    TRISStudyTypeDetailInfo& detail = details.Add();
    detail.InternalStudyDetailID = type;
    detail.InternalStudyTypeID = type;
    detail.ProcCodeID = procedure;
  };
  // Empties the outputs before each call, so that the sizes checked afterwards belong to that call
  // alone. The inputs stay as they are, and a test resets them itself.
  const auto post = [&] {
    saved = refused = {};
    saved_details = refused_details = {};
    keys_ = detail_keys = {};
    return types_.PostStudyTypesAndDetails(types, {}, saved, refused, keys_, details, {},
                                           saved_details, refused_details, detail_keys);
  };
  add(-1, "CT CHEST", 501);
  add(-2, "CT CHEST", 501);
  // Both types have the same code, so one is saved and the other refused, and each detail shares
  // the fate of its type.
  EXPECT_EQ(post().Status, dbrsKeyViolation);
  ASSERT_EQ(saved.size(), 1u);
  ASSERT_EQ(saved_details.size(), 1u);
  // The detail was posted with -1 as its type and must now have the key that the type was given.
  EXPECT_EQ(saved_details[0].InternalStudyTypeID, saved[0].InternalStudyTypeID);
  EXPECT_EQ(refused_details.size(), 1u);

  types = {};
  details = {};
  // No procedure 999 exists. Only the detail is refused: the type itself is saved, which is why
  // "MR" is taken further down.
  add(-1, "MR", 999);
  const TDBPostResultInfo missing = post();
  EXPECT_EQ(missing.ErrorCode, 4);
  EXPECT_THAT(missing.StringReturnArray, ElementsAre("Procedure Code"));
  EXPECT_EQ(refused_details.size(), 1u);

  types = {};
  // The detail left over from the last post is used again, now with a procedure that exists and a
  // type that doesn't.
  details[0].InternalStudyTypeID = 4711;
  details[0].ProcCodeID = 501;
  EXPECT_THAT(post().StringReturnArray, ElementsAre("Study Type")) << "deleted meanwhile";
  EXPECT_EQ(refused_details.size(), 1u);

  // Of two new types, one has a code that is taken, and both a procedure that isn't there.
  types = {};
  details = {};
  add(-1, "MR", 999);
  add(-2, "US", 999);
  post();
  ASSERT_EQ(saved.size(), 1u);
  // The detail of the refused "MR" keeps its placeholder, while that of the saved "US" already has
  // the real key, though it is refused as well.
  EXPECT_THAT(Column(refused_details, &TRISStudyTypeDetailInfo::InternalStudyTypeID),
              ElementsAre(-1, saved[0].InternalStudyTypeID));

  TModalityList modalities;
  TBodyPartList body_parts;
  TLateralityList lateralities;
  types_.GetAllStudyTypesAndDetails(types, details, modalities, body_parts, lateralities);
  // CT CHEST, MR and US are there, and the -1 for no laterality survives the way through the
  // database. Only CT CHEST has kept a detail.
  EXPECT_THAT(Column(types, &TRISStudyTypeInfo::LateralityID), ElementsAre(-1, -1, -1));
  EXPECT_EQ(details.size(), 1u);

  // What is in use stays, whether or not somebody has asked before.
  const int type = types[0].InternalStudyTypeID;
  int kind = -1;
  EXPECT_EQ(codes_.DependantsExistByProcCode({7, 501}, kind), 1);
  EXPECT_EQ(kind, 14);
  // A study type's own details don't count as dependants; it takes the referral inserted next.
  EXPECT_EQ(types_.DependantsExistByStudyType({-1, type}, kind), -1);
  Insert("REFERRALINBOX", {{"STUDYTYPEID", type}});
  EXPECT_EQ(types_.DependantsExistByStudyType({-1, type}, kind), 1);
  EXPECT_EQ(kind, 7);
  TProcCodeList codes, refused_codes;
  EXPECT_EQ(codes_.PostProcCodes({}, {501}, codes, refused_codes, keys_).ErrorCode, 4);
  EXPECT_EQ(types_.GetProcCodes("712", false).size(), 1u);
  EXPECT_EQ(types_.GetProcCodes("712", true).size(), 0u);
}

TEST_F(CodingTest, AStudyTypeMayHaveOneProcedureForEitherKnee) {
  Insert("PROCCODES", {{"PROCCODEID", 501}, {"PROCCODENAME", "73560"}});
  Insert("STUDYTYPES", {{"INTERNALSTUDYTYPEID", 7}, {"STUDYTYPECODE", "KNEES"}});
  TRISStudyTypeInfoList types, refused;
  TRISStudyTypeDetailInfoList details, saved, refused_details;
  IntArray detail_keys;
  for (const char* side : {"LT", "RT"}) {
    TRISStudyTypeDetailInfo& detail = details.Add();
    detail.InternalStudyDetailID = -static_cast<int>(details.size());
    detail.InternalStudyTypeID = 7;
    detail.ProcCodeID = 501;
    detail.Modifier1 = side;
  }
  // The types are left empty, as the details belong to a type that is in the database already.
  types_.PostStudyTypesAndDetails({}, {}, types, refused, keys_, details, {}, saved,
                                  refused_details, detail_keys);
  EXPECT_THAT(Column(saved, &TRISStudyTypeDetailInfo::CombinedModifier), ElementsAre("LT", "RT"));

  // One is for both sides from now on.
  TRISStudyTypeDetailInfoList changes = types_.GetStudyTypeDetails(7);
  ASSERT_EQ(changes.size(), 2);
  changes[1].Modifier1 = "50";
  // This is the posted RT with its placeholder key, so it counts as new. It needs the side that
  // changes[1] gives up in the same post.
  changes.Add() = details[1];
  types_.PostStudyTypesAndDetails({}, {}, types, refused, keys_, changes, {}, saved,
                                  refused_details, detail_keys);
  // The saved list wasn't emptied in between, so exactly three elements also means that a post
  // replaces its former contents.
  EXPECT_THAT(Column(saved, &TRISStudyTypeDetailInfo::CombinedModifier),
              ElementsAre("LT", "50", "RT"));

  // Two exchange their sides.
  changes = types_.GetStudyTypeDetails(7);
  std::swap(changes[0].Modifier1, changes[2].Modifier1);
  types_.PostStudyTypesAndDetails({}, {}, types, refused, keys_, changes, {}, saved,
                                  refused_details, detail_keys);
  EXPECT_THAT(Column(saved, &TRISStudyTypeDetailInfo::CombinedModifier),
              ElementsAre("RT", "50", "LT"));
}

TEST_F(CodingTest, ManyCodesAreSavedAtOnce) {
  TProcCodeList codes, saved, refused;
  for (int i = 0; i < 1100; ++i) {
    TProcCodeInfo& code = codes.Add();
    code.InternalProcCodeID = -2 - i;
    code.ProcCodeName = "N" + std::to_string(i);
    code.CodingSytemID = 1;
  }
  ASSERT_EQ(codes_.PostProcCodes(codes, {}, saved, refused, keys_).ErrorMessage, "");
  // With the keys from the first post, the same 1100 entries are now updates.
  codes = saved;
  for (TProcCodeInfo& code : codes) code.Description = "This year's text";
  EXPECT_EQ(codes_.PostProcCodes(codes, {}, saved, refused, keys_).ErrorMessage, "");
  // The apostrophe has to get through the service unharmed; in the SQL here it is doubled.
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PROCCODES WHERE DESCRIPTION = 'This year''s text'"), 1100);

  codes[700].Description = std::string(501, 'x');
  EXPECT_EQ(
      codes_.PostProcCodes(codes, {}, saved, refused, keys_).ErrorMessage,
      codes[700].ProcCodeName + ": Description is too long: it has 501 characters, and 500 fit");

  codes[700].Description.clear();
  // A blank counts as no code at all. Only this entry fails, so 1099 of the 1100 are saved.
  codes[700].ProcCodeName = " ";
  EXPECT_EQ(codes_.PostProcCodes(codes, {}, saved, refused, keys_).ErrorMessage,
            "An entry needs a code");
  EXPECT_EQ(saved.size(), 1099);
}

TEST_F(CodingTest, ACodeThatImagesHaveBroughtIsCompletedRatherThanAddedAgain) {
  Execute("INSERT INTO PROCCODES (PROCCODENAME, DESCRIPTION) VALUES ('CT01', 'CT head')");
  TProcCodeList codes, saved, refused;
  // The key 0 is treated as new just like the negative ones. Names are compared without regard to
  // case, so both "ct01" clash with CT01, even though that row has no coding system yet.
  for (const auto& [key, name] : {std::pair{-1, "ct01"}, {0, "ct01"}, {-2, "CT02"}}) {
    TProcCodeInfo& code = codes.Add();
    code.InternalProcCodeID = key;
    code.ProcCodeName = name;
    code.CodingSytemID = 1;
    code.Active = true;
  }
  const auto posted = codes_.PostProcCodes(codes, {}, saved, refused, keys_);
  EXPECT_EQ(posted.Status, dbrsKeyViolation);
  EXPECT_THAT(posted.ErrorMessage, testing::HasSubstr("ct01 is in the list already"));
  EXPECT_THAT(Column(refused, &TProcCodeInfo::InternalProcCodeID), ElementsAre(-1, 0));
  EXPECT_THAT(Column(saved, &TProcCodeInfo::ProcCodeName), ElementsAre("CT02"));

  codes = codes_.GetAllProcCodes();
  ASSERT_EQ(codes[0].ProcCodeName, "CT01");
  // The entry keeps the key it was read with, so filling in the system and the active flag updates
  // CT01 and doesn't clash with it.
  codes[0].CodingSytemID = 1;
  codes[0].Active = true;
  EXPECT_EQ(codes_.PostProcCodes(codes, {}, saved, refused, keys_).ErrorMessage, "");
  // Now the same name is posted as a new entry. It is accepted because its system is 2 and the
  // existing one has 1.
  codes[0].InternalProcCodeID = -1;
  codes[0].CodingSytemID = 2;
  EXPECT_EQ(codes_.PostProcCodes(codes, {}, saved, refused, keys_).ErrorMessage, "")
      << "another system may have it, too";
}

TEST_F(CodingTest, RoomsWithStudiesComeBeforeThoseWithResources) {
  AddPatient("P1");
  Insert("FACILITIES", {{"INTERNALFACILITYID", 1}, {"FACILITYNAME", "North"}});
  Insert("DEPARTMENTS", {{"INTERNALDEPTID", 2}, {"INTERNALFACILITYID", 1}, {"DEPTNAME", "X"}});
  for (const int room : {4, 5}) {
    Insert("ROOMS", {{"INTERNALROOMID", room}, {"INTERNALDEPTID", 2}, {"ROOM", room}});
  }
  Insert("RESOURCES", {{"INTERNALRESOURCEID", 6},
                       {"INTERNALFACILITYID", 1},
                       {"INTERNALROOMID", 4},
                       {"RESOURCENAME", "CT"}});
  int kind = -1;
  // Room 4, at index 0, has the resource. The kind tells what was found: 30 for a resource here,
  // 29 for a study below.
  EXPECT_EQ(types_.RoomDependentsExistByStudy({4, 5}, kind), 0);
  EXPECT_EQ(kind, 30);
  EXPECT_EQ(types_.DepartmentDependentsExistByStudy({2}, kind), 0);
  EXPECT_EQ(kind, 32);
  // A department and a resource in the facility aren't enough to make it count as used.
  EXPECT_EQ(types_.FacilityDependentsExistByStudy({1}, kind), -1);
  EXPECT_EQ(types_.CheckResourceDependents({6}, kind), -1);
  // The study names its room by the text "5", which together with department 2 leads to the second
  // room.
  AddStudy(1, "P1",
           {{"INTERNALDEPARTMENTID", 2}, {"PATLOCROOMDESC", "5"}, {"INSTITUTIONNAME", "North"}});
  Insert("APPOINTMENTS", {{"RESOURCEID", 6}, {"INTERNALSTUDYID", 1}});
  // Room 4 still has its resource and comes first in the list, but the study in room 5 wins, so
  // the position changes from 0 to 1.
  EXPECT_EQ(types_.RoomDependentsExistByStudy({4, 5}, kind), 1);
  EXPECT_EQ(kind, 29);
  // With a single department the position can't change, so only the kind, 31 instead of 32, shows
  // that the study now comes first.
  EXPECT_EQ(types_.DepartmentDependentsExistByStudy({2}, kind), 0);
  EXPECT_EQ(kind, 31);
  EXPECT_EQ(types_.CheckResourceDependents({6}, kind), 0);
  EXPECT_EQ(kind, 35);
}

}  // namespace
}  // namespace station
