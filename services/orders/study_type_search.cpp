#include "services/orders/study_type_search.h"

#include <algorithm>

#include "data/access/long_list.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/text.h"
#include "services/base/rows.h"

namespace station {
namespace {

constexpr const char* kTypesSql = R"(
    SELECT S.INTERNALSTUDYTYPEID, S.STUDYTYPECODE, S.DESCRIPTION AS STUDYDESCRIPTION,
           S.MODALITYID AS INTERNALMODALITYID, M.MODALITYNAME AS MODALITY,
           S.BODYPARTID AS INTERNALBODYPARTID, B.BODYPARTNAME AS BODYPART,
           COALESCE(S.LATERALITYID, -1) AS INTERNALLATERALITYID, L.LATERALITYNAME AS LATERALITY
      FROM STUDYTYPES S
      LEFT JOIN MODALITIES M ON M.MODALITYID = S.MODALITYID
      LEFT JOIN BODYPARTS B ON B.BODYPARTID = S.BODYPARTID
      LEFT JOIN LATERALITIES L ON L.LATERALITYID = S.LATERALITYID)";

constexpr const char* kOrderedTypesSql = R"(
    SELECT S.INTERNALSTUDYTYPEID, S.STUDYTYPECODE, S.DESCRIPTION AS STUDYTYPEDESCRIPTION,
           S.DURATION, M.MODALITYNAME AS MODALITY,
           (SELECT FIRST 1 'Y' FROM STUDYTYPEDETAILS D
              JOIN PROCCODES P ON P.PROCCODEID = D.PROCCODEID
             WHERE D.INTERNALSTUDYTYPEID = S.INTERNALSTUDYTYPEID AND P.ISCRITICAL = 'Y') AS CRITICAL
      FROM STUDYTYPES S
      JOIN MODALITIES M ON M.MODALITYID = S.MODALITYID)";

// Users type codes in any letter case.
constexpr SqlName kCode = "S.STUDYTYPECODE COLLATE UNICODE_CI";
constexpr SqlName kCodeOrder = "S.STUDYTYPECODE COLLATE UNICODE_CI_AI";
constexpr SqlName kDescriptionOrder = "S.DESCRIPTION COLLATE UNICODE_CI_AI";

int Limit() {
  return Configuration().System().MetaSearchMaxRecordNumber.GetValue();
}

StringArray WithoutBlanks(const StringArray& names) {
  StringArray named;
  for (const std::string& name : names) {
    if (!Trim(name).empty()) named.push_back(Trim(name));
  }
  return named;
}

}  // namespace

TStudyTypeInfoList FindStudyTypes(DbClient& db, const std::string& text,
                                  const StringArray& modalities, const std::string& laterality) {
  TStudyTypeInfoList found;
  found.MakePresent();
  const std::string wanted = Trim(text);
  if (wanted.empty()) return found;
  const StringArray named = WithoutBlanks(modalities);
  TSQLSubCriteria words;
  for (const std::string& word : ParseTextForWords(wanted)) {
    if (!word.empty()) words.AddCriteria({"S.DESCRIPTION CONTAINING ?", word});
  }

  const auto search = [&](const Sql& condition, SqlName order) {
    TSQLSelect types{Sql(kTypesSql)};
    types.AddCriteria({"S.ISACTIVE = 'Y'"});
    if (!named.empty()) {
      types.AddCriteria({"%s OR M.MODALITYNAME IS NULL", IsIn("M.MODALITYNAME", named)});
    }
    if (!laterality.empty()) {  // of a stored study, forms have the first letter
      types.AddCriteria(
          {"L.LATERALITYNAME STARTING WITH ? OR L.LATERALITYNAME IS NULL", laterality});
    }
    types.AddCriteria(condition);
    types.AddOrder({"%s", order});
    types.AddRowsLimit(Limit());
    return Rows<TStudyTypeInfoList>(db, types);
  };
  // Codes come first, and leave room for descriptions however many they are.
  found = search({"%s STARTING WITH ?", kCode, wanted}, kCodeOrder);
  const Sql described = words.SQLSubCriteria();
  if (described.empty()) return found;
  for (const TStudyTypeInfo& type : search(described, kDescriptionOrder)) {
    const auto is_same = [&](const TStudyTypeInfo& other) {
      return other.InternalStudyTypeID == type.InternalStudyTypeID;
    };
    if (std::ranges::none_of(found, is_same)) found.Add(type);
  }
  return found;
}

TRISStudyTypeSummaryInfoList FindOrderedTypes(DbClient& db, const std::string& text,
                                              const StringArray& modalities) {
  const std::string wanted = Trim(text);
  TSQLSelect types{Sql(kOrderedTypesSql)};
  types.AddCriteria({"S.ISACTIVE = 'Y'"});
  const StringArray named = WithoutBlanks(modalities);
  if (!named.empty()) types.AddCriteria(IsIn("M.MODALITYNAME", named));
  types.AddCriteria({"%s STARTING WITH ? OR S.DESCRIPTION CONTAINING ?", kCode, wanted, wanted});
  types.AddOrder({"%s, %s", kCodeOrder, kDescriptionOrder});
  types.AddRowsLimit(wanted.empty() ? 0 : Limit());
  return Rows<TRISStudyTypeSummaryInfoList>(db, types);
}

}  // namespace station
