#include "contract/language_services.h"
#include "contract/patient_registration_info_service.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

class LanguagesTest : public ServiceTest {};

TEST_F(LanguagesTest, AreToldApartByTheirCodes) {
  const ServiceConnection admin = LogIn(TestDatabase::kAdministrator);
  CoRISLanguageService service(admin);
  TRISLanguageInfoList all = service.GetLanguages(), posted, saved, refused, updated;
  posted.Add(all[0]).LanguageCode = all[1].LanguageCode;
  posted.Add(all[1]).LanguageCode = all[0].LanguageCode;
  for (const auto& [id, code] : {std::pair{-1, all[2].LanguageCode}, {-2, std::string("eo")}}) {
    TRISLanguageInfo& added = posted.Add();
    added.LanguageID = id;
    added.LanguageCode = code;
    added.LanguageName = "New";
  }
  for (const int i : {0, 1}) {
    Execute(
        "INSERT INTO PATIENTMODULE (FAMILYNAME, LANGUAGE, GUARLANGUAGE)"
        " VALUES (:NAME, :CODE, :CODE)",
        {{"NAME", all[i].LanguageName}, {"CODE", all[i].LanguageCode}});
  }
  IntArray keys;
  const auto result =
      service.PostLanguages(posted, {all[3].LanguageID}, saved, refused, keys, updated);
  EXPECT_EQ(result.ErrorCode, 26);
  EXPECT_EQ(keys, (IntArray{all[0].LanguageID, all[1].LanguageID, -2}));
  EXPECT_EQ(refused.size(), 1u);
  EXPECT_EQ(updated.size(), all.size());

  CoPatientDefaultLanguagesService shown(admin);
  EXPECT_EQ(shown.GetLanguage(all[0].LanguageCode).Name, all[1].LanguageName);
  EXPECT_EQ(Number("SELECT COUNT(*) FROM PATIENTMODULE P JOIN LANGUAGES L ON L.CODE = P.LANGUAGE"
                   " WHERE L.NAME = P.FAMILYNAME AND P.GUARLANGUAGE = P.LANGUAGE"),
            2)
      << "patients keep their languages, and their guarantors";
  EXPECT_EQ(shown.GetLanguage("xx").ID, 0);
  TLanguageListInfo hidden;
  TLanguageInfo& language = hidden.Add(shown.GetLanguage("eo"));
  language.DisplayInGUI = false;
  EXPECT_EQ(shown.PostPatientDefaultLanguages(hidden).ErrorMessage, "");
  EXPECT_FALSE(shown.GetLanguage("eo").DisplayInGUI);

  TLanguageListInfo form = shown.GetPatientDefaultLanguages();
  Execute("UPDATE LANGUAGES SET CODE = 'epo' WHERE CODE = 'eo'");
  for (TLanguageInfo& each : form) each.DisplayInGUI = each.Code == "eo";
  EXPECT_EQ(shown.PostPatientDefaultLanguages(form).ErrorMessage, "");
  EXPECT_TRUE(shown.GetLanguage("epo").DisplayInGUI) << "the form shows its former code";
}

TEST_F(LanguagesTest, StayWithTheirPatientsWhenTwoShareAName) {
  Execute("INSERT INTO LANGUAGES (ID, CODE, NAME) VALUES (900, 'zh-TW', 'Chinese')");
  Execute("INSERT INTO PATIENTMODULE (INTERNALPATIENTID, LANGUAGE) VALUES (900, 'zh')");
  Execute("INSERT INTO PATIENTMODULE (INTERNALPATIENTID, LANGUAGE) VALUES (901, 'zh-TW')");
  CoPatientRegistrationInfoService desk(LogIn(TestDatabase::kAdministrator));
  for (const int patient : {900, 901}) {
    TPatientRegistrationInfo form = desk.GetPatientRegistration(patient), saved;
    EXPECT_EQ(form.Language, "Chinese");
    form.FirstName = "Mei";
    EXPECT_EQ(desk.UpdatePatientRegistration(form, "admin", "", saved, {}).ErrorMessage, "");
  }
  EXPECT_EQ(Number("SELECT COUNT(DISTINCT LANGUAGE) FROM PATIENTMODULE"), 2);

  TPatientRegistrationInfo form = desk.GetPatientRegistration(900), saved;
  Execute("UPDATE LANGUAGES SET NAME = 'Mandarin' WHERE CODE = 'zh'");
  form.FirstName = "Li";
  EXPECT_EQ(desk.UpdatePatientRegistration(form, "admin", "", saved, {}).ErrorMessage, "");
  EXPECT_EQ(saved.Language, "Mandarin") << "renamed while the form was open";
  for (const char* typed : {"MANDARIN", "Zh "}) {
    form.Language = typed;
    EXPECT_EQ(desk.UpdatePatientRegistration(form, "admin", "", saved, {}).ErrorMessage, "");
    EXPECT_EQ(saved.Language, "Mandarin") << typed;
  }
}

}  // namespace
}  // namespace station
