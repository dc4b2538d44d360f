#include "services/base/batch_save.h"

#include "contract/color_mapping_service.h"
#include "services/base/details.h"
#include "tests/services/base/base_test.h"

namespace station {
namespace {

using testing::ElementsAre;

const TableDefinition kMapDefinition{
    .name = "COLORMAPPING",
    .key = "ColorMapID",
    .exchangeable = "ColorMapName",
    .renamed = {{"ColorMapID", "PALETTEID"}, {"ColorMapName", "NAME"}},
    .refusals = {{"U_COLORMAPPING_NAME", 5}}};
const Table<TColorPaletteInfo> kColors{{.name = "COLORPALETTE",
                                        .key = "PaletteID",
                                        .renamed = {{"PaletteID", "COLORPALETTEID"},
                                                    {"ColorMapID", "PALETTEID"},
                                                    {"RedValue", "RED"},
                                                    {"GreenValue", "GREEN"},
                                                    {"BlueValue", "BLUE"}}}};

// Color maps, whose details are the colors of their gray values.
class BatchSaveTest : public BaseTest {
 protected:
  struct Answer {
    TDBPostResultInfo result;
    List<TColorMapInfo> saved;
    List<TColorMapInfo> refused;
    IntArray sent_keys;
  };

  static TColorMapInfo Map(int id, const std::string& name, std::vector<int> grays = {}) {
    TColorMapInfo map;
    map.ColorMapID = id;
    map.ColorMapName = name;
    for (const int gray : grays) map.ColorPalettes.Add().GrayValue = gray;
    return map;
  }

  Answer Save(const Table<TColorMapInfo>& table, const std::vector<TColorMapInfo>& maps,
              const IntArray& deletions = {}) {
    List<TColorMapInfo> list;
    for (const TColorMapInfo& map : maps) list.Add(map);
    Answer answer;
    answer.result =
        BatchSave(*this, table, list, deletions, answer.saved, answer.refused, answer.sent_keys,
                  {.details = [&](TColorMapInfo& map) {
                    Replace(*this, kColors, "PALETTEID", map.ColorMapID, map.ColorPalettes);
                  }});
    return answer;
  }

  static std::vector<std::string> Names(const List<TColorMapInfo>& maps) {
    std::vector<std::string> names;
    for (const TColorMapInfo& map : maps) names.push_back(map.ColorMapName);
    return names;
  }

  StringArray StoredNames() {
    return Column<StringArray>(*this, "SELECT NAME FROM COLORMAPPING ORDER BY NAME");
  }

  const Table<TColorMapInfo> maps_{kMapDefinition};
};

TEST_F(BatchSaveTest, RecordsAreSavedWithTheirDetailsOrRefusedWithThem) {
  const Answer answer =
      Save(maps_, {Map(-1, "HEAT", {0, 255}), Map(-2, "TWICE", {7, 7}), Map(-3, "HEAT", {9})});
  EXPECT_THAT(Names(answer.saved), ElementsAre("HEAT"));
  EXPECT_THAT(answer.sent_keys, ElementsAre(-1));
  const TColorMapInfo& heat = answer.saved[0];
  EXPECT_GT(heat.ColorMapID, 0);
  EXPECT_EQ(heat.ColorPalettes[1].ColorMapID, heat.ColorMapID);
  EXPECT_GT(heat.ColorPalettes[1].PaletteID, 0);

  EXPECT_THAT(Names(answer.refused), ElementsAre("TWICE", "HEAT"));
  EXPECT_EQ(answer.refused[0].ColorMapID, -2);
  EXPECT_EQ(answer.refused[0].ColorPalettes[0].PaletteID, 0);  // as it came
  EXPECT_EQ(answer.result.Status, TDBResultStatus::dbrsKeyViolation);
  EXPECT_EQ(answer.result.ErrorCode, 5);
  EXPECT_EQ(answer.result.ErrorMessage, "There is already an entry \"HEAT\".");
  EXPECT_THAT(StoredNames(), ElementsAre("HEAT"));
  EXPECT_EQ(Value<int>(*this, "SELECT COUNT(*) FROM COLORPALETTE"), 2);

  // One that is refused for its details isn't in the way of two that exchange their names.
  const auto stored = Save(maps_, {Map(-1, "A"), Map(0, "B"), Map(-1, "C")}).saved;
  const auto id = [&](int i) { return stored[i].ColorMapID; };
  EXPECT_THAT(
      Names(Save(maps_, {Map(id(0), "C", {7, 7}), Map(id(1), "C"), Map(id(2), "B")}).refused),
      ElementsAre("C"));
}

TEST_F(BatchSaveTest, RowsInUseKeepAllOthersFromBeingDeleted) {
  TableDefinition definition = kMapDefinition;
  definition.uses = {{38, "COLORPALETTE", "PALETTEID"}};
  const Table<TColorMapInfo> used_maps(definition);
  const List<TColorMapInfo> stored = Save(used_maps, {Map(-1, "A"), Map(-1, "B", {0})}).saved;

  const Answer answer =
      Save(used_maps, {Map(-1, "C")}, {stored[0].ColorMapID, stored[1].ColorMapID});
  EXPECT_EQ(answer.result.Status, TDBResultStatus::dbrsCustomError);
  EXPECT_EQ(answer.result.ErrorCode, 38);
  EXPECT_THAT(StoredNames(), ElementsAre("A", "B"));
}

TEST_F(BatchSaveTest, UsersSaveTheirOwnRowsAlone) {
  // The name serves as the column of the owner.
  TableDefinition definition = kMapDefinition;
  definition.exchangeable = {};
  definition.owner = "NAME";
  const Table<TColorMapInfo> owned(definition);
  const int of_jones = maps_.Insert(*this, Map(-1, "jones"));
  const auto save = [&](const TColorMapInfo& map, const IntArray& deletions) {
    List<TColorMapInfo> list;
    list.Add(map);
    Answer answer;
    answer.result = BatchSave(*this, owned, list, deletions, answer.saved, answer.refused,
                              answer.sent_keys, {.owner = std::string("smith")});
    return answer;
  };

  EXPECT_EQ(save(Map(-1, "jones"), {of_jones}).result.Status, TDBResultStatus::dbrsCustomError);
  EXPECT_THAT(Names(save(Map(of_jones, "jones"), {}).refused), ElementsAre("jones"));
  EXPECT_THAT(Names(save(Map(-1, "jones"), {}).saved), ElementsAre("smith"));
  EXPECT_THAT(StoredNames(), ElementsAre("jones", "smith"));
}

TEST_F(BatchSaveTest, DetailsOfNewMastersFindThem) {
  const Answer masters = Save(maps_, {Map(-1, "A"), Map(-2, "A"), Map(0, "B")});
  List<TColorPaletteInfo> colors;
  for (const int master : {-1, -2, 44, 0}) colors.Add().ColorMapID = master;
  List<TColorPaletteInfo> refused;
  const auto ready = Renumber(colors, &TColorPaletteInfo::ColorMapID, maps_, masters.saved,
                              masters.sent_keys, refused);
  ASSERT_EQ(ready.size(), 3u);
  EXPECT_EQ(ready[0].ColorMapID, masters.saved[0].ColorMapID);
  EXPECT_EQ(ready[1].ColorMapID, 44);
  EXPECT_EQ(ready[2].ColorMapID, masters.saved[1].ColorMapID) << "the one without a key";
  ASSERT_EQ(refused.size(), 1u);
  EXPECT_EQ(refused[0].ColorMapID, -2);
}

TEST_F(BatchSaveTest, ReplacedListsKeepWhatTheirRecordsDontCarry) {
  const int map = Save(maps_, {Map(-1, "A", {0, 9, 20})}).saved[0].ColorMapID;
  const int other = Save(maps_, {Map(-1, "B", {0})}).saved[0].ColorMapID;
  const Table<TColorPaletteInfo> grays(
      {.name = "COLORPALETTE",
       .key = "PaletteID",
       .renamed = {{"PaletteID", "COLORPALETTEID"}},
       .not_saved = {"ColorMapID", "RedValue", "GreenValue", "BlueValue"}});
  Execute(*this, "UPDATE COLORPALETTE SET RED = GRAYVALUE");
  List<TColorPaletteInfo> list =
      ReadAll(*this, grays, {"WHERE T.PALETTEID = ? ORDER BY T.GRAYVALUE", map});
  const int kept = list[1].PaletteID;
  list[1].GrayValue = 10;
  list[2].PaletteID = -1;  // the row goes, and a new one takes its place
  list.Delete(0);

  Replace(*this, grays, "PALETTEID", map, list);
  EXPECT_EQ(list[0].PaletteID, kept);
  EXPECT_GT(list[1].PaletteID, kept);
  const std::string colors_sql =
      "SELECT GRAYVALUE || '/' || COALESCE(RED, '') FROM COLORPALETTE WHERE PALETTEID = ";
  EXPECT_THAT(Column<StringArray>(*this, colors_sql + std::to_string(map) + " ORDER BY GRAYVALUE"),
              ElementsAre("10/9", "20/"));

  Replace(*this, grays, "PALETTEID", map, List<TColorPaletteInfo>(), {"GRAYVALUE > ?", 15});
  EXPECT_THAT(
      Column<IntArray>(*this, {"SELECT GRAYVALUE FROM COLORPALETTE WHERE PALETTEID = ?", map}),
      ElementsAre(10));
  EXPECT_EQ(Value<int>(*this, {"SELECT COUNT(*) FROM COLORPALETTE WHERE PALETTEID = ?", other}), 1);
}

TEST_F(BatchSaveTest, TheFirstKeyInUseIsFoundByUseOrByKey) {
  const List<TColorMapInfo> maps = Save(maps_, {Map(-1, "A"), Map(-1, "B", {0})}).saved;
  const int a = maps[0].ColorMapID;
  const int b = maps[1].ColorMapID;
  const Use uses[] = {{1, "COLORPALETTE", "PALETTEID"}, {2, "COLORMAPPING", "PALETTEID"}};
  const auto by_use = FirstInUse(*this, {a, b}, uses);
  EXPECT_EQ(std::tuple(by_use->index, by_use->key, by_use->type), std::tuple(1, b, 1));
  const auto by_key = FirstInUse(*this, {a, b}, uses, UseOrder::ByKey);
  EXPECT_EQ(std::tuple(by_key->index, by_key->key, by_key->type), std::tuple(0, a, 2));
  EXPECT_FALSE(FirstInUse(*this, {-5}, uses));
  EXPECT_FALSE(FirstInUse(*this, {}, uses));
}

}  // namespace
}  // namespace station
