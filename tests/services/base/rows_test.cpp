#include "services/base/rows.h"

#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "data/access/long_list.h"
#include "foundation/dates.h"
#include "tests/services/base/base_test.h"

namespace station {
namespace {

class RowsTest : public BaseTest {};

TEST_F(RowsTest, ColumnsBecomeMembersOfTheirNames) {
  const auto user = Row<TDetailedUser>(*this, R"(
      SELECT CAST(:ID AS INTEGER) AS USERID, 'smith' AS "UserName", 'Y' AS ADUSER, CAST(NULL AS CHAR(1)) AS SEX,
             TIMESTAMP '2024-02-29 12:00' AS BIRTHDATE, x'00FF' AS SIGNATURE,
             CAST(NULL AS TIMESTAMP) AS PASSWORDTIMESTAMP, CAST(NULL AS INTEGER) AS ROLEID,
             'READERS' AS "Group.GroupName", 'Y' AS "Role.IsAdmin", 'N' AS "Role.IsIT",
             'x' AS NOMEMBER, 'x' AS "Nobody.UserName"
        FROM RDB$DATABASE)",
                                       {{"ID", 7}});
  ASSERT_TRUE(user);
  EXPECT_EQ(user->UserID, 7);
  EXPECT_EQ(user->UserName, "smith");
  EXPECT_TRUE(user->ADUser);
  EXPECT_EQ(user->Sex, "");
  EXPECT_EQ(user->BirthDate, EncodeDate(2024, 2, 29) + 0.5);
  EXPECT_EQ(user->Signature, (Binary{std::byte{0}, std::byte{0xFF}}));
  EXPECT_EQ(user->RoleID, 0);
  EXPECT_EQ(user->Group->GroupName, "READERS");
  EXPECT_EQ(user->Role->IsAdmin, TPrivilegesValueType::pvtYes);
  EXPECT_EQ(user->Role->IsIT, TPrivilegesValueType::pvtNo);
  EXPECT_EQ(user->Role->CanSend, TPrivilegesValueType::pvtNone);
}

TEST_F(RowsTest, AMissingDateIsWhatCallersTakeForNone) {
  const auto missing = [&]<class R>(double R::*date) {
    R record;
    const auto member = std::ranges::find_if(
        R::Type.members, [&](const Member& each) { return each.In(&record) == &(record.*date); });
    OpenQuery row(*this, "SELECT CAST(NULL AS TIMESTAMP) FROM RDB$DATABASE");
    EXPECT_TRUE(row.Fetch());
    RowReader(std::vector{MemberPath{&*member}}).Read(row, record);
    return record.*date;
  };
  EXPECT_EQ(missing(&TPatientVisitInfo::VisitDateTime), 0);
  EXPECT_EQ(missing(&TDetailedUser::PasswordTimeStamp), 0);
  EXPECT_EQ(missing(&TDetailedUser::BirthDate), kNoDate);
  EXPECT_EQ(missing(&TPatientAllergyInfo::OnSetDate), kNoDate);
  EXPECT_EQ(missing(&TPatientAllergyInfo::ModifiedDate), 0);
  EXPECT_EQ(missing(&TStudySourceInfo::StudyDateTime), kNoDate);
}

TEST_F(RowsTest, FindsAnyNumberOfValues) {
  IntArray ids;
  for (int id = 1; id <= 4000; ++id) ids.push_back(id);
  const auto count = [&](const IntArray& wanted) {
    return Value<int>(*this, {"SELECT COUNT(*) FROM ROLELIST WHERE %s", IsIn("ROLEID", wanted)});
  };
  EXPECT_EQ(count(ids), Value<int>(*this, "SELECT COUNT(*) FROM ROLELIST WHERE ROLEID > 0"));
  EXPECT_EQ(count({}), 0);
  std::ranges::reverse(ids);
  EXPECT_EQ(
      Value<int>(*this, {"SELECT COUNT(*) FROM ROLELIST WHERE 1 = 0 AND %s", IsIn("ROLEID", ids)}),
      0);
}

TEST_F(RowsTest, ReadsAllRowsOneValueAndOutputs) {
  const auto groups = Rows<GroupArray>(*this, "SELECT * FROM GROUPLIST WHERE GROUPID < 0");
  EXPECT_TRUE(groups.IsPresent());  // which is not the same as no answer
  EXPECT_TRUE(groups.empty());
  EXPECT_FALSE(Row<TGroup>(*this, "SELECT * FROM GROUPLIST WHERE GROUPID < 0"));

  EXPECT_THAT(Column<StringArray>(*this, "SELECT CODE FROM SEXVALUES ORDER BY CODE"),
              testing::ElementsAre("F", "M", "O"));
  const char* const name_sql = "SELECT NAME FROM SEXVALUES WHERE CODE = :CODE";
  EXPECT_EQ(Value<std::string>(*this, name_sql, {{"CODE", "F"}}), "FEMALE");
  EXPECT_EQ(Value<std::string>(*this, name_sql, {{"CODE", "?"}}), std::nullopt);
  EXPECT_EQ(Value<int>(*this, {"SELECT COUNT(*) FROM SEXVALUES WHERE CODE < ?", "O"}), 2);

  EXPECT_EQ(Execute(*this, "DELETE FROM SEXVALUES WHERE CODE <> :CODE", {{"CODE", "F"}}), 2);
  const int id = Call(*this, "GEN_ALERTID")["RESULT"].AsInteger();
  EXPECT_EQ(Call(*this, "GEN_ALERTID")["RESULT"].AsInteger(), id + 1);
}

}  // namespace
}  // namespace station
