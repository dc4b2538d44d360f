// The languages that patients can be registered with, and which of them forms offer.

#include <algorithm>
#include <utility>

#include "contract/language_services.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"
#include "services/base/shown_forms.h"

namespace station {
namespace {

const Table<TRISLanguageInfo> kLanguages{
    {.name = "LANGUAGES",
     .key = "LanguageID",
     .exchangeable = "LanguageCode",
     .renamed = {{"LanguageID", "ID"}, {"LanguageName", "NAME"}, {"LanguageCode", "CODE"}},
     .refusals = {{"U_Language", 26}}}};

class TRISLanguageService : public TZRSecureRemoteADODataModule, public IRISLanguageService {
 public:
  TRISLanguageInfoList GetLanguages() override {
    return ReadAll(*this, kLanguages, {"ORDER BY T.NAME COLLATE UNICODE_CI_AI"});
  }

  TDBPostResultInfo PostLanguages(const TRISLanguageInfoList& AUpdatesAndInserts,
                                  const IntArray& ADeletionIDs, TRISLanguageInfoList& SuccessModels,
                                  TRISLanguageInfoList& FailureModels, IntArray& OldSuccessIDs,
                                  TRISLanguageInfoList& UpdatedLanguageInfoList) override {
    const TRISLanguageInfoList former = GetLanguages();
    TDBPostResultInfo result = BatchSave(
        *this, kLanguages, AUpdatesAndInserts, ADeletionIDs, SuccessModels, FailureModels,
        OldSuccessIDs,
        {.details = RequireName(&TRISLanguageInfo::LanguageName, "A language needs a name")});
    UpdatedLanguageInfoList = GetLanguages();
    const TDBPostResultInfo followed = FollowCodes(former, UpdatedLanguageInfoList);
    return followed.Status == TDBResultStatus::dbrsSuccess ? result : followed;
  }

 private:
  // Patients and their guarantors know their language by its code. Two languages may have exchanged
  // theirs.
  TDBPostResultInfo FollowCodes(const TRISLanguageInfoList& former,
                                const TRISLanguageInfoList& present) {
    StringArray changed, codes;
    for (const TRISLanguageInfo& old : former) {
      const auto now = std::ranges::find(present, old.LanguageID, &TRISLanguageInfo::LanguageID);
      if (now == present.end() || now->LanguageCode == old.LanguageCode) continue;
      if (old.LanguageCode.empty() || now->LanguageCode.empty()) continue;
      changed.push_back(old.LanguageCode);
      codes.push_back(now->LanguageCode);
    }
    if (changed.empty()) return {};
    return WriteBesideOthers([&](TDBPostResultInfo&) {
      // Their studies follow in the background.
      Value<int>(*this, {"SELECT RDB$SET_CONTEXT('USER_TRANSACTION', 'MANYSTUDIES', 'Y')"
                         " FROM RDB$DATABASE"});
      for (const SqlName column : {SqlName("LANGUAGE"), SqlName("GUARLANGUAGE")}) {
        Sql code("%s", column);
        for (std::size_t i = 0; i < changed.size(); ++i) {
          code = Sql("IIF(%s = ?, ?, %s)", column, changed[i], codes[i], code);
        }
        Execute(*this, {"UPDATE PATIENTMODULE SET %s = %s WHERE %s IN %s", column, code, column,
                        InList(changed)});
      }
    });
  }
};

ShownLists language_lists{TLanguageInfo::Type, "ID"};

class TPatientDefaultLanguagesService : public TZRSecureRemoteADODataModule,
                                        public IPatientDefaultLanguagesService {
 public:
  TLanguageListInfo GetPatientDefaultLanguages() override {
    const TLanguageListInfo languages = ReadLanguages();
    language_lists.Note(SessionGUID(), languages);
    return languages;
  }

  TDBPostResultInfo PostPatientDefaultLanguages(
      const TLanguageListInfo& ALanguageListInfo) override {
    TLanguageListInfo stored;
    const TDBPostResultInfo result = WriteBesideOthers([&](TDBPostResultInfo&) {
      Value<int>(*this, "SELECT FIRST 1 1 FROM LANGUAGES ORDER BY ID WITH LOCK");
      stored = ReadLanguages();
      TLanguageListInfo languages = ALanguageListInfo;
      language_lists.Update(SessionGUID(), languages, stored);
      for (const TLanguageInfo& language : std::as_const(languages)) {
        Execute(*this, {"UPDATE LANGUAGES SET DISPLAYINGUI = ? WHERE ID = ?", language.DisplayInGUI,
                        language.ID});
      }
    });
    if (result.Status == TDBResultStatus::dbrsSuccess) {
      language_lists.NoteAgain(SessionGUID(), ALanguageListInfo, stored);
    }
    return result;
  }

  TLanguageInfo GetLanguage(const std::string& LanguageCode) override {
    return *Row<TLanguageInfo>(*this, {"SELECT * FROM LANGUAGES WHERE CODE = ?", LanguageCode});
  }

 private:
  TLanguageListInfo ReadLanguages() {
    return Rows<TLanguageListInfo>(*this,
                                   "SELECT * FROM LANGUAGES ORDER BY NAME COLLATE UNICODE_CI_AI");
  }
};

const ServiceRegistration<TRISLanguageService> languages{"RISLanguageService"};
const ServiceRegistration<TPatientDefaultLanguagesService> shown{"PatientDefaultLanguagesService"};

}  // namespace
}  // namespace station
