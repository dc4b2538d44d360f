// Set-up lists that differ in more than their columns.

#include <gmock/gmock.h>

#include <chrono>

#include "contract/app_model_init_service.h"
#include "contract/color_mapping_service.h"
#include "contract/dicom_attribute_service.h"
#include "contract/filter_setup_service.h"
#include "contract/hp_prior_selection_service.h"
#include "contract/mouse_preset_service.h"
#include "contract/ris_financial_types_service.h"
#include "contract/service_settings_service.h"
#include "contract/specialty_types_service.h"
#include "contract/window_level_service.h"
#include "foundation/config/system_settings.h"
#include "host/config_viewer.h"
#include "tests/services/service_test.h"
#include "tests/support/at_once.h"

namespace station {
namespace {

using testing::ElementsAre;

// Has no members: each test makes its services itself, on FrontEnd() or on the login of a user.
class SettingsListsTest : public ServiceTest {};

TEST_F(SettingsListsTest, FinancialTypesTellWhyTheyAreRefused) {
  CoRISFinancialTypesService service(FrontEnd());
  // Sends the types as new rows, all active but "Old", and returns only the error code. In the
  // calls below 15 stands for a name in use, 16 for a code in use and 17 for a type that an
  // insurance company refers to.
  const auto post = [&](std::vector<std::pair<std::string, std::string>> types,
                        const IntArray& deletions, TRISFinancialTypeInfoList& saved) {
    TRISFinancialTypeInfoList list;
    for (const auto& [name, code] : types) {
      TRISFinancialTypeInfo& type = list.Add();
      type.FinancialTypeID = -1;
      type.FinancialTypeName = name;
      type.FinancialTypeCode = code;
      type.FinancialTypeActive = name != "Old";
    }
    TRISFinancialTypeInfoList refused;
    IntArray sent_keys;
    return service.PostFinancialTypes(list, deletions, saved, refused, sent_keys).ErrorCode;
  };
  const int pays_himself = ViewerConfiguration().System().SelfPayFinancialTypeID.GetValue();
  for (const TRISFinancialTypeInfo& type : service.GetFinancialTypes()) {
    EXPECT_EQ(type.FinancialTypeID == pays_himself, type.FinancialTypeName == "SELF-PAY");
  }
  TRISFinancialTypeInfoList saved;
  EXPECT_EQ(post({{"Private", "P"}, {"Old", "O"}}, {}, saved), 0);
  EXPECT_EQ(service.GetFinancialTypes().size(), 4u);
  EXPECT_EQ(service.GetActiveFinancialTypes().size(), 3u);

  TRISFinancialTypeInfoList none;
  IntArray keys;
  std::swap(saved[0].FinancialTypeName, saved[1].FinancialTypeName);
  std::swap(saved[0].FinancialTypeCode, saved[1].FinancialTypeCode);
  EXPECT_EQ(service.PostFinancialTypes(saved, {}, saved, none, keys).ErrorMessage, "");
  EXPECT_EQ(saved[0].FinancialTypeCode, "O");
  EXPECT_EQ(post({{"Private", "Q"}}, {}, none), 15);
  EXPECT_EQ(post({{"Public", "P"}}, {}, none), 16);
  post({{" ", "N"}}, {}, none);
  Execute("INSERT INTO INSURANCECOMPANY (FINANCIALTYPEID) VALUES (:ID)",
          {{"ID", saved[1].FinancialTypeID}});
  // Only the second type is in use, yet the first stays too: a refused deletion deletes nothing.
  // The count also shows that the type with a blank name was not added.
  EXPECT_EQ(post({}, {saved[0].FinancialTypeID, saved[1].FinancialTypeID}, none), 17);
  EXPECT_EQ(service.GetFinancialTypes().size(), 4u);

  TRISPhysicianSpecialtyTypeInfoList specialties, saved_specialties, refused;
  specialties.Add().PhysicianSpecialtyTypeID = -1;
  CoRISPhysicianSpecialtyTypesService(FrontEnd())
      .PostPhysicianSpecialtyTypes(specialties, {}, saved_specialties, refused, keys);
  EXPECT_EQ(refused.size(), 1u) << "a specialty without a name";
}

// The database takes ten seconds to notice that they do.
TEST_F(SettingsListsTest, UsersWhoWantEachOthersNamesDontWaitForEachOther) {
  TRISFinancialTypeInfoList types, saved, ignored;
  IntArray ignored_keys;
  for (const char* const name : {"A", "B", "C"}) {
    TRISFinancialTypeInfo& type = types.Add();
    type.FinancialTypeID = -1;
    type.FinancialTypeName = type.FinancialTypeCode = name;
  }
  CoRISFinancialTypesService(FrontEnd())
      .PostFinancialTypes(types, {}, saved, ignored, ignored_keys);
  const auto start = std::chrono::steady_clock::now();
  // The users form a ring: 0 wants the name of 1, 1 that of 2 and 2 that of 0. Each name is still
  // held by its row, so every attempt is refused and done stays empty. Locks taken in the same
  // circle would make each wait for the next.
  const auto save = [&](int user) {
    TRISFinancialTypeInfoList list, done, refused;
    TRISFinancialTypeInfo& type = list.Add();
    type = saved[user];
    type.FinancialTypeName = saved[(user + 1) % 3].FinancialTypeName;
    IntArray keys;
    for (int attempt = 0; attempt < 5; ++attempt) {
      CoRISFinancialTypesService(FrontEnd()).PostFinancialTypes(list, {}, done, refused, keys);
      EXPECT_THAT(done, testing::IsEmpty());
    }
  };
  EXPECT_THAT(AtOnce(3, save), testing::IsEmpty());
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(9));
}

TEST_F(SettingsListsTest, FiltersKeepTheirKernelsWhenTheyExchangeNames) {
  CoFilterSetupService service(FrontEnd());
  const Binary kernel{std::byte{1}, std::byte{0}};
  TFilterInfoList filters, saved, refused;
  for (const char* const name : {"Edges", "Median"}) {
    TFilterInfo& filter = filters.Add();
    // Counted after Add, so the new filters get -1 and -2, and the size below is 1 for the first.
    filter.FilterID = -static_cast<int>(filters.size());
    filter.FilterName = name;
    filter.FilterType = filters.size() == 1 ? 0 : 1;  // only the first type has a kernel
    filter.Kernel = kernel;
  }
  IntArray keys;
  TDBPostResultInfo result;
  service.PostFilterList(filters, {}, saved, refused, keys, result);
  // Only the names move: the row with the kernel becomes "Median" and the other one "Edges".
  std::swap(saved[0].FilterName, saved[1].FilterName);
  service.PostFilterList(saved, {}, saved, refused, keys, result);
  EXPECT_EQ(result.ErrorMessage, "");

  TModalityList modalities;
  TBodyPartList body_parts;
  filters = service.GetFilterList(modalities, body_parts);
  ASSERT_EQ(filters.size(), 2u);
  // In order of names the row of type 1 now comes first. Its kernel was not kept when it was
  // saved, and reads as present but empty.
  EXPECT_EQ(filters[0].FilterType, 1);
  EXPECT_TRUE(filters[0].Kernel.IsPresent() && filters[0].Kernel.empty());
  EXPECT_EQ(filters[1].Kernel, kernel);
}

TEST_F(SettingsListsTest, CountriesComeWithTheirCallingCodes) {
  // Codes are found in either case, and the answer is in order of the country names, with Å sorted
  // as A, not in the order asked: AX, DE, US.
  const TZRCountryInfoList countries =
      CoAppModelInitService(FrontEnd()).GetCountryListInfoByCodes({"us", "DE", "AX"});
  ASSERT_EQ(countries.size(), 3u);
  EXPECT_EQ(countries[0].CountryName, "Åland Islands");
  EXPECT_EQ(countries[1].InternationalCountryCode, "49");
  EXPECT_EQ(countries[2].InternationalCountryCode, "1");
  EXPECT_EQ(countries[2].StateProvinceInfoList[0].Name, "Alabama");
}

TEST_F(SettingsListsTest, FilmSizesOfPrintersComeBeforeThoseOfHangingProtocols) {
  // Film size 907 is used by a hanging protocol and 909 by a print service. Rows come after those
  // whose IDs they name.
  for (const char* sql : {"INSERT INTO DICOMFILMSIZE (FILMSIZEID, FILMSIZE) VALUES (907, 'A')",
                          "INSERT INTO DICOMFILMSIZE (FILMSIZEID, FILMSIZE) VALUES (909, 'B')",
                          "INSERT INTO HANGINGPROTOCOLS (HPID) VALUES (1)",
                          "INSERT INTO HANGINGPROTOCOLPRINTER (HPID, FILMSIZEID) VALUES (1, 907)",
                          "INSERT INTO SERVICELIST (SERVICEID) VALUES (1)",
                          "INSERT INTO PRINTSERVICE (SERVICEID, FILMSIZEID) VALUES (1, 909)"}) {
    Execute(sql);
  }
  CoServiceSettingsService service(FrontEnd());
  // Returns a film size in use and what uses it: 38 for a print service, 39 for a hanging
  // protocol. 907 is asked first below, yet 909 comes back. For an empty list both numbers are -1.
  const auto use = [&](const IntArray& ids) {
    int type = 0;
    const int id = service.GetFilmsizesDependency(ids, type);
    return std::pair(id, type);
  };
  EXPECT_EQ(use({907, 909}), std::pair(909, 38));
  EXPECT_EQ(use({907}), std::pair(907, 39));
  EXPECT_EQ(use({}), std::pair(-1, -1));
  TDicomFilmSetupInfoList saved, refused;
  IntArray sent_keys;
  EXPECT_THROW(service.PostDicomFilmSetups({}, {909}, saved, refused, sent_keys), EROException);

  // Print jobs hold the film size by its text, so renaming one in its table has to change the
  // waiting jobs too. Plain SQL does the rename, which leaves that to the database.
  Execute("INSERT INTO PRINTQUEUE (PRINTJOBID, FILMSIZE) VALUES (1, 'A')");
  Execute("UPDATE DICOMFILMSIZE SET FILMSIZE = '14INX17IN' WHERE FILMSIZE = 'A'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PRINTQUEUE WHERE FILMSIZE = '14INX17IN'"), 1);
}

TEST_F(SettingsListsTest, ColorsComeWithTheirNewMap) {
  TColorMapInfoList maps;
  maps.Add().ColorMapID = -1;
  // 74 characters, of which the last 64 are kept: the ten x are cut off in front.
  maps[0].ColorMapName = std::string(10, 'x') + std::string(64, 'n');
  TColorPaletteInfoList colors;
  for (const int gray : {255, 0}) {
    TColorPaletteInfo& color = colors.Add();
    color.PaletteID = -gray - 1;
    // The color names its map by the temporary ID from the same post; the service has to put the
    // real one in its place.
    color.ColorMapID = -1;
    color.GrayValue = gray;
  }
  TColorMapInfoList saved, refused;
  TColorPaletteInfoList saved_colors, refused_colors;
  IntArray sent_keys, sent_color_keys;
  TDBPostResultInfo result;
  CoColorMappingService service(FrontEnd());
  service.PostData(maps, {}, saved, refused, sent_keys, colors, {}, saved_colors, refused_colors,
                   sent_color_keys, result);
  ASSERT_EQ(result.Status, TDBResultStatus::dbrsSuccess) << result.ErrorMessage;
  EXPECT_THAT(sent_color_keys, ElementsAre(-256, -1));

  TColorMapInfoList stored;
  service.GetAllColorMapAndPalette(stored);
  ASSERT_EQ(stored.size(), 1u);
  EXPECT_EQ(stored[0].ColorMapName, std::string(64, 'n'));
  ASSERT_EQ(stored[0].ColorPalettes.size(), 2u);
  EXPECT_EQ(stored[0].ColorPalettes[1].GrayValue, 255);

  TColorPaletteInfoList lost;
  lost.Add().ColorMapID = -7;
  service.PostData({}, {}, saved, refused, sent_keys, lost, {}, saved_colors, refused_colors,
                   sent_color_keys, result);
  EXPECT_EQ(refused_colors.size(), 1u);
  EXPECT_NE(result.Status, TDBResultStatus::dbrsSuccess) << "there is no such map";

  // Presets go on to use a map that gets another name.
  Execute("INSERT INTO WINDOWLEVEL (PRESET, COLORMAPPING) SELECT 'BRAIN', NAME FROM COLORMAPPING");
  // Presets refer to a map by its name, not by its ID, so a rename has to reach them as well.
  stored[0].ColorMapName = "Hot iron";
  service.PostData(stored, {}, saved, refused, sent_keys, {}, {}, saved_colors, refused_colors,
                   sent_color_keys, result);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM WINDOWLEVEL WHERE COLORMAPPING = 'Hot iron'"), 1);
  Execute("UPDATE WINDOWLEVEL SET COLORMAPPING = 'None'");
  EXPECT_EQ(Number("SELECT COUNT(*) FROM WINDOWLEVEL WHERE COLORMAPPING = 'None'"), 1)
      << "front ends may have words of their own";

  // Colors change places.
  colors = stored[0].ColorPalettes;
  // Each color takes a gray value that the other row still has. Afterwards the former second one
  // has the 0 and comes first.
  std::swap(colors[0].GrayValue, colors[1].GrayValue);
  saved_colors.clear();
  service.PostData({}, {}, saved, refused, sent_keys, colors, {}, saved_colors, refused_colors,
                   sent_color_keys, result);
  EXPECT_EQ(saved_colors.size(), 2u) << result.ErrorMessage;
  EXPECT_EQ(service.GetColorPalettes(stored[0].ColorMapID)[0].PaletteID, colors[1].PaletteID);

  // Maps for CT begin far below 0.
  colors[0].GrayValue = -colors[1].PaletteID;
  // The first color now stands at minus the ID of the second, where a row set aside under its own
  // negated ID would run into it. The first pass sends both; the second sends only the color at
  // index 1, which is the other one, as the negative value sorts first.
  for (int times = 0; times < 2; ++times) {
    service.PostData({}, {}, saved, refused, sent_keys, colors, {}, saved_colors, refused_colors,
                     sent_color_keys, result);
    EXPECT_EQ(result.ErrorMessage, "");
    colors = {};
    colors.Add(service.GetColorPalettes(stored[0].ColorMapID)[1]);
  }
}

TEST_F(SettingsListsTest, DeletedColorMapsTakeNoOthersAlong) {
  Execute("INSERT INTO COLORMAPPING (PALETTEID, NAME) VALUES (801, 'Hot')");
  Execute("INSERT INTO COLORMAPPING (PALETTEID, NAME) VALUES (802, 'Cold')");
  Execute("INSERT INTO COLORPALETTE (COLORPALETTEID, PALETTEID) VALUES (1, 801)");
  Execute("INSERT INTO WINDOWLEVEL (PRESET, COLORMAPPING) VALUES ('PET', 'Hot')");
  CoColorMappingService service(FrontEnd());
  // Posts a map and a color in one go: the color with ID 1 moves to map, and renamed is the ID of
  // the map record sent along. The color has to be saved in each case, whatever becomes of the
  // maps.
  const auto save_color = [&](int map, int renamed, const IntArray& deletions) {
    TColorMapInfoList maps, saved, refused;
    maps.Add().ColorMapID = renamed;
    TColorPaletteInfoList colors, saved_colors, refused_colors;
    colors.Add().PaletteID = 1;
    colors[0].ColorMapID = map;
    IntArray sent_keys, sent_color_keys;
    TDBPostResultInfo result;
    service.PostData(maps, deletions, saved, refused, sent_keys, colors, {}, saved_colors,
                     refused_colors, sent_color_keys, result);
    EXPECT_EQ(saved_colors.size(), 1u) << result.ErrorMessage;
    return result.Status;
  };
  constexpr int kDeletedByColleague = 803;
  // No map 803 exists, so the post as a whole does not succeed, but the color is saved.
  EXPECT_NE(save_color(801, kDeletedByColleague, {}), TDBResultStatus::dbrsSuccess);
  // Color 1 leaves map 801 in the very post that deletes it, and has to arrive in 802 rather than
  // go with the old map.
  EXPECT_EQ(save_color(802, 802, {801}), TDBResultStatus::dbrsSuccess);
  EXPECT_EQ(service.GetColorPalettes(802).size(), 1u);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM WINDOWLEVEL WHERE COLORMAPPING = 'Hot'"), 1)
      << "there may be a new map of this name";
}

TEST_F(SettingsListsTest, OfSeveralFirstListsOfAnnotationsOneStands) {
  // Nine rounds give the four threads several chances to meet on the empty table. Each posts the
  // same three names, so if all of them were stored there would be twelve rows.
  for (int times = 0; times < 9; ++times) {
    Execute("DELETE FROM ANATOMICSTRUCTURE");
    EXPECT_THAT(AtOnce(4,
                       [](int) {
                         TDBPostResultInfo result;
                         CoDicomAttributeService(FrontEnd())
                             .PostAnnotationList({"Liver", "Spleen", "Kidney"}, result);
                       }),
                testing::IsEmpty());
    EXPECT_EQ(Number("SELECT COUNT(*) FROM ANATOMICSTRUCTURE"), 3);
  }
}

TEST_F(SettingsListsTest, UsersSeeAndSaveTheirOwnPriorSelections) {
  const int smith_id = AddUser("smith");
  const int jones_id = AddUser("jones");
  Execute("INSERT INTO QUERYMODELDEFS (MODELID, MODELNAME) VALUES (1, 'Last year')");
  CoHPPriorSelectionService admin(LogIn("admin"));
  CoHPPriorSelectionService smith(LogIn("smith"));
  CoHPPriorSelectionService jones(LogIn("jones"));
  // Posts a single rule and returns its ID, or 0 when it was refused. An ID of -1 makes a new
  // rule; the ID of an existing one changes that.
  const auto post = [](CoHPPriorSelectionService& service, int id, int user_id) {
    TPriorSelectionInfoList rules;
    rules.Add().SelectionID = id;
    rules[0].ModelID = 1;
    rules[0].UserID = user_id;
    rules[0].ModalityID = -1;
    TPriorSelectionInfoList saved, refused;
    IntArray sent_keys;
    service.PostPriorSelections(user_id, rules, {}, saved, refused, sent_keys);
    return saved.empty() ? 0 : saved[0].SelectionID;
  };
  const auto read = [](CoHPPriorSelectionService& service, int user_id, std::size_t& users) {
    TPriorSelectionInfoList rules;
    TUserSummaryList user_list;
    service.GetUserPriorSelections(user_id, true, rules, user_list);
    users = user_list.size();
    return rules;
  };

  // With -1 as the user an administrator makes the rule for everybody, which reads back below with
  // "%" as its user name, while smith gets a rule for smith alone.
  post(admin, -1, -1);
  const int of_smith = post(smith, -1, -1);
  EXPECT_GT(of_smith, 0);
  EXPECT_EQ(post(smith, -1, -1), 0) << "the first one would go on to count";
  EXPECT_EQ(post(admin, -1, -1), 0);
  EXPECT_EQ(post(smith, of_smith, -1), of_smith);
  // Naming the right rule and the right user does not let jones change what belongs to smith.
  EXPECT_EQ(post(jones, of_smith, smith_id), 0);

  std::size_t users = 0;
  // Without an administrator's login only one's own rules are seen: jones gets none for smith, and
  // smith sees neither the rule for everybody nor the list of users.
  EXPECT_TRUE(read(jones, smith_id, users).empty());
  const TPriorSelectionInfoList own = read(smith, smith_id, users);
  ASSERT_EQ(own.size(), 1u);
  EXPECT_EQ(own[0].UserName, "smith");
  EXPECT_EQ(own[0].ModelName, "Last year");
  EXPECT_EQ(own[0].ModalityID, -1);
  EXPECT_EQ(own[0].ModalityName, "%");
  EXPECT_EQ(users, 0u);
  // With the flag that read sets to true, an administrator gets the rule for everybody too, not
  // just that of the user named.
  TPriorSelectionInfoList all = read(admin, smith_id, users);
  ASSERT_EQ(all.size(), 2u);
  EXPECT_GE(users, 3u);

  // A form that gives the rule for everybody to one user changes the number alone.
  std::ranges::find(all, "%", &TPriorSelectionInfo::UserName)->UserID = jones_id;
  TPriorSelectionInfoList saved, refused;
  IntArray sent_keys;
  // The changed record still has "%" as its user name; the ID decides whose rule it becomes.
  EXPECT_EQ(admin.PostPriorSelections(0, all, {}, saved, refused, sent_keys).ErrorMessage, "");
  EXPECT_EQ(read(jones, jones_id, users).size(), 1u);
}

TEST_F(SettingsListsTest, AdministratorsSetUpOthersWithoutChangingTheirOwn) {
  const int smith_id = AddUser("smith");
  AddUser("jones");
  const ServiceConnection admin = LogIn("admin");
  const ServiceConnection jones = LogIn("jones");
  Execute("INSERT INTO QUERYMODELDEFS (MODELID, MODELNAME) VALUES (1, 'Last year')");
  Execute("INSERT INTO USERPRIORSELECTIONS (MODELID, USERID) VALUES (1, :ID)", {{"ID", smith_id}});
  Execute("INSERT INTO WINDOWLEVEL (PRESET, USERID) VALUES ('BRAIN', :ID)", {{"ID", smith_id}});
  TUserMousePresetInfo mouse;
  mouse.UserID = smith_id;
  mouse.ResetDefaultTool = true;
  CoMousePresetService(admin).PostUserMousePreset(mouse);

  // Of the user who is named, or else of the caller.
  const auto has_all = [&](const ServiceConnection& caller, int user_id) {
    TPriorSelectionInfoList rules;
    TUserSummaryList summaries;
    CoHPPriorSelectionService(caller).GetUserPriorSelections(user_id, false, rules, summaries);
    TColorMapInfoList colors;
    TUserInfoList users;
    const TWindowLevelInfoList presets =
        CoWindowLevelService(caller).GetWindowLevelList(user_id, false, false, colors, users);
    const bool resets = CoMousePresetService(caller).GetUserMousePreset(user_id).ResetDefaultTool;
    // All three services have to agree on whose settings are meant: one rule, one preset and the
    // mouse flag for smith, or nothing at all.
    EXPECT_EQ(rules.size(), presets.size());
    EXPECT_EQ(rules.size(), resets ? 1u : 0u);
    return resets;
  };
  EXPECT_TRUE(has_all(admin, smith_id));
  EXPECT_FALSE(has_all(admin, -1));
  // jones is no administrator, so naming smith brings nothing of what smith has.
  EXPECT_FALSE(has_all(jones, smith_id));
}

}  // namespace
}  // namespace station
