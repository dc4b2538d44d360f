// How records travel in binary messages.

#include <gmock/gmock.h>

#include <cstring>

#include "contract/comm_logs_provider_service.h"
#include "contract/report_info_service.h"
#include "contract/tessarondel.h"
#include "contract/tessarondelrodltypes.h"
#include "contract/zrdatasnapmodule.h"
#include "foundation/encoding.h"
#include "platform/rpc/exceptions.h"
#include "platform/rpc/value_reader.h"
#include "tests/contract/samples.h"

namespace station {
namespace {

using testing::ElementsAre;
using testing::ThrowsMessage;

RecordPointer Read(const RecordType& declared, std::string_view message) {
  RecordPointer record;
  ValueReader(AsBytes(message)).Read(Parameter(declared), &record);
  return record;
}

template <class T>
Ref<T> ReadAs(std::string_view message) {
  Ref<T> record;
  ValueReader(AsBytes(message)).Read(Parameter(T::Type), &record);
  return record;
}

std::string Int(std::int32_t value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}
std::string Name(std::string_view text) {
  return Int(text.size()) + std::string(text);
}
std::string Text(std::string_view text) {
  std::string units;
  for (const char c : text) units.append({c, '\0'});
  return Int(text.size()) + units;
}

// Runs in place of the reader, so that a test can state the failure.
auto Reading(const RecordType& declared, std::string message) {
  return [&declared, message] { Read(declared, message); };
}

TEST(Wire, RecordIsItsClassAndItsMembersByName) {
  TStationInfo station;
  station.ID = 7;
  station.Name = "CT1";
  const std::string expected = "\x01" + Name("TStationInfo") + Int(7) + Text("CT1");
  ASSERT_EQ(expected.size(), 31u);
  EXPECT_EQ(Written(Ref<TStationInfo>(station)), expected);
  const auto read = ReadAs<TStationInfo>(expected);
  EXPECT_EQ(read->ID, 7);
  EXPECT_EQ(read->Name, "CT1");
  const std::string filled = "\x01" + Name("TStationInfo") + Int(7) + Text({"CT1\0", 4});
  EXPECT_EQ(ReadAs<TStationInfo>(filled)->Name, "CT1");

  TDicomNetworkInfo network;
  network.AETitle = "AE1";
  network.Port = 104;
  EXPECT_EQ(Written(Ref<TDicomNetworkInfo>(network)),
            "\x01" + Name("TDicomNetworkInfo") + Text("AE1") + Text("") + Int(104) + Int(0));

  TZRCommErrorLogInfo log;
  log.EntryID = 7;
  log.LinkID = 2;
  EXPECT_EQ(
      Written(Ref<TZRCommErrorLogInfo>(log)).substr(5 + 19),
      Int(0) + Int(0) + Int(7) + Int(0) + Int(2) + Int(0) + Int(0) + Int(0) + std::string(8, '\0'));
}

TEST(Wire, NamesAreSortedAsCapitals) {
  const auto order = [](const RecordType& type, std::initializer_list<std::string_view> names) {
    const auto position = [&](std::string_view name) {
      return type.Find(name) - type.members.data();
    };
    for (auto name = names.begin() + 1; name != names.end(); ++name) {
      EXPECT_EQ(position(*name), position(name[-1]) + 1) << *name;
    }
  };
  order(TStudyPlayer::Type,
        {"FirstName", "LastName", "MiddleName", "NamePrefix", "NameSuffix", "PlayerType"});
  order(TReportBookmarkInfo::Type,
        {"CurrentDate", "CurrentDateTime", "CurrentDateTime_1", "CurrentDate_1"});
  order(TReportBookmarkInfo::Type, {"Facility", "FacilityAddress1", "FacilityAddress1_1"});
  order(TReportBookmarkInfo::Type, {"Facility_1", "Facility_10"});
}

TEST(Wire, EveryRecordComesBackAsItWas) {
  int seed = 0;
  for (const RecordType* type : AllRecordTypes()) {
    for (const int depth : {0, 2}) {
      const RecordPointer record = Filled(*type, seed, depth);
      const std::string message = Written(record);
      EXPECT_EQ(Written(Read(*type, message)), message) << type->name;
      EXPECT_EQ(Written(RecordPointer(record)), message) << type->name << ", copied";
    }
  }
}

TEST(Wire, AbsentIsNotEmpty) {
  TGroup group;
  EXPECT_FALSE(std::as_const(group).VisibilitySpecifier->AccessAllPriorStudies);
  const std::string absent = Written(Ref<TGroup>(group));
  EXPECT_FALSE(ReadAs<TGroup>(absent)->VisibilitySpecifier.IsPresent());

  group.VisibilitySpecifier->StatusStart = 1;
  group.VisibilitySpecifier->InstitutionNames.MakePresent();
  const auto read = ReadAs<TGroup>(Written(Ref<TGroup>(group)));
  ASSERT_TRUE(read->VisibilitySpecifier.IsPresent());
  EXPECT_TRUE(read->VisibilitySpecifier->InstitutionNames.IsPresent());
  EXPECT_FALSE(read->VisibilitySpecifier->IssuerOfPatientIDs.IsPresent());

  // Data sets always carry their binaries.
  EXPECT_TRUE(
      ReadAs<TDataSetInput>(Written(Ref<TDataSetInput>(TDataSetInput())))->InputParams.IsPresent());
}

TEST(Wire, DescendantsTravelInPlaceOfTheirBase) {
  TStudyPlayer player;
  player.LastName = "Roe";
  player.PlayerType = TStudyPlayerType::sptTranscriptionist;
  TStudyQueryInfo query;
  query.PatientName = player;
  const auto read = ReadAs<TStudyQueryInfo>(Written(Ref<TStudyQueryInfo>(query)));
  const auto* arrived = dynamic_cast<const TStudyPlayer*>(&*read->PatientName);
  ASSERT_TRUE(arrived);
  EXPECT_EQ(arrived->LastName, "Roe");
  EXPECT_EQ(arrived->PlayerType, TStudyPlayerType::sptTranscriptionist);

  EXPECT_EQ(ReadAs<TStationInfo>("\x02" + Name("tSTATIONinfo") + Int(7) + Int(-1))->ID, 7);
}

TEST(Wire, SaysWhereAMessageIsWrong) {
  const std::string start = "\x01" + Name("TStationInfo") + Int(7);
  const struct {
    std::string message;
    const char* expected;
  } cases[] = {
      {start + Int(3) + "C",
       R"(Exception "EReadError" with message "Stream read error" happens during reading field "Name".)"},
      {start + Int(1000),
       R"(Exception "EROException" with message "Stream read error: Invalid string length "1000"" )"
       R"(happens during reading field "Name".)"},
      {"\x01" + Name("TNobody"), R"(Unknown class "TNobody" found in stream.)"},
      {"\x01" + Name("TUser"),
       R"(Unexpected class found in stream; class "TUser" does not descend from "TStationInfo".)"},
      {"\x01" + Name(std::string(257, 'T')), R"(Stream read error: Invalid string length "257")"},
      {"", "Stream read error"},
  };
  for (const auto& [message, expected] : cases) {
    EXPECT_THAT(Reading(TStationInfo::Type, message), ThrowsMessage<std::exception>(expected));
  }
}

TEST(Wire, SurvivesAnyCut) {
  int seed = 0;
  const std::string message = Written(Filled(TDetailedUser::Type, seed, 2));
  for (std::size_t size = 0; size < message.size(); ++size) {
    EXPECT_ANY_THROW(Read(TDetailedUser::Type, message.substr(0, size))) << size;
  }
}

TEST(Wire, DoesNotTrustCounts) {
  const Member list{"List", ValueKind::RecordList, false, 0, &TStationInfo::Type};
  RecordList stations;
  for (const std::int32_t count : {2, 0x7FFFFFFF, -1}) {
    const std::string message = "\x01" + Int(count) + std::string(1, '\0');
    EXPECT_THROW(ValueReader(AsBytes(message)).Read(list, &stations), EReadError) << count;
  }
  EXPECT_FALSE(stations.IsPresent());
}

}  // namespace
}  // namespace station
