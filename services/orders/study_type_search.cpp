#include "services/orders/study_type_search.h"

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
  const std::string wanted = Trim(text);
  const StringArray named = WithoutBlanks(modalities);
  TSQLSelect types{Sql(kTypesSql)};
  types.AddCriteria({"S.ISACTIVE = 'Y'"});
  if (!named.empty()) {
    types.AddCriteria({"%s OR M.MODALITYNAME IS NULL", IsIn("M.MODALITYNAME", named)});
  }
  if (!laterality.empty()) {
    types.AddCriteria({"L.LATERALITYNAME = ? OR L.LATERALITYNAME IS NULL", laterality});
  }
  TSQLSubCriteria words;
  for (const std::string& word : ParseTextForWords(wanted)) {
    if (!word.empty()) words.AddCriteria({"S.DESCRIPTION CONTAINING ?", word});
  }
  const Sql described = words.SQLSubCriteria();
  types.AddCriteria({"S.STUDYTYPECODE STARTING WITH ? OR (%s)", wanted,
                     described.empty() ? Sql("1 = 0") : described});
  types.AddOrder(
      {"IIF(S.STUDYTYPECODE STARTING WITH ?, S.STUDYTYPECODE, NULL) NULLS LAST,"
       " S.DESCRIPTION",
       wanted});
  types.AddRowsLimit(wanted.empty() ? 0 : 2 * Limit());
  return Rows<TStudyTypeInfoList>(db, types);
}

TRISStudyTypeSummaryInfoList FindOrderedTypes(DbClient& db, const std::string& text,
                                              const StringArray& modalities) {
  const std::string wanted = Trim(text);
  TSQLSelect types{Sql(kOrderedTypesSql)};
  types.AddCriteria({"S.ISACTIVE = 'Y'"});
  if (!modalities.empty()) types.AddCriteria(IsIn("M.MODALITYNAME", modalities));
  types.AddCriteria(
      {"S.STUDYTYPECODE STARTING WITH ? OR S.DESCRIPTION CONTAINING ?", wanted, wanted});
  types.AddOrder({"S.STUDYTYPECODE, S.DESCRIPTION"});
  types.AddRowsLimit(wanted.empty() ? 0 : Limit());
  return Rows<TRISStudyTypeSummaryInfoList>(db, types);
}

}  // namespace station
