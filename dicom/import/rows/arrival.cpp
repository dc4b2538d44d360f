#include "dicom/import/rows/arrival.h"

#include "data/dicomtypes/dicom_dates.h"
#include "foundation/config/config_main.h"
#include "foundation/config/dicom_settings.h"
#include "foundation/config/system_settings.h"
#include "foundation/dates.h"
#include "foundation/files.h"
#include "foundation/text.h"
#include "foundation/utc_offset.h"

namespace station {
namespace {

// Times without an offset are those of the station's clock, as it went on the day of the object or,
// where it doesn't tell that, of its study.
int OffsetWhenMade(const TZRDicomObject& object) {
  const auto& instance = object.SeriesObjectAttribute;
  const auto& study = object.StudyAttribute;
  for (const auto& time :
       {TryDicomDAAndTMToDateTime(instance.InstanceCreationDate(), instance.InstanceCreationTime()),
        TryDicomDAAndTMToDateTime(study.StudyDate(), study.StudyTime())}) {
    if (time && *time > 0) return GetLocalUTCOffset(*time);
  }
  return GetLocalUTCOffset();
}

}  // namespace

Arrival::Arrival(DbConnection& connection, TZRDicomObject& object, const ImportOptions& options,
                 ImportRules& rules)
    : connection(connection),
      object(object),
      options(options),
      rules(rules),
      station(rules.GetSendingStation()),
      user_name(options.save_user.empty() ? "SYSTEM" : options.save_user),
      study_uid(object.StudyAttribute.StudyInstanceUID()),
      accession_number(object.StudyAttribute.AccessionNumber()),
      changes(object),
      names_issuer(SettleIssuer()),
      names_offset(SettleOffset()),
      made(ReadTime()),
      revised(Revise()) {}

bool Arrival::SettleIssuer() {
  auto& patient = object.PatientAttribute;
  for (Text* text : {&patient.PatientID, &patient.IssuerOfPatientID}) {
    changes.Set(*text, TrimAndTruncate((*text)(), 64));  // as DICOM and the database have them
  }
  if (!patient.IssuerOfPatientID().empty()) return true;
  const std::string issuer = Configuration().Dicom().DefaultIssuerOfPID.GetValue();
  changes.Set(patient.IssuerOfPatientID, issuer.empty() ? "UNKNOWN" : issuer);
  return false;
}

bool Arrival::SettleOffset() {
  Text& offset = object.SeriesObjectAttribute.UTCOffset;
  if (TryGetTimeBias(offset())) return true;
  changes.Set(offset, GetTimeBiasStr(OffsetWhenMade(object)));
  return false;
}

TimeOfMaking Arrival::ReadTime() const {
  const auto& instance = object.SeriesObjectAttribute;
  return {instance.InstanceCreationDate(), instance.InstanceCreationTime(),
          Time(instance.InstanceCreationDate, instance.InstanceCreationTime)};
}

std::optional<TDateTime> Arrival::Revise() {
  if (!station.OverwriteExistingObject && !options.is_changed) return made.here;
  auto& instance = object.SeriesObjectAttribute;
  const TDateTime now = GetNowInUTCOffset(GetTimeBiasInt(instance.UTCOffset()));
  changes.Set(instance.InstanceCreationDate, ConvertDateTimeToDicomDA(now));
  changes.Set(instance.InstanceCreationTime, ConvertDateTimeToDicomTM(now));
  return Time(instance.InstanceCreationDate, instance.InstanceCreationTime);
}

PatientIdentity Arrival::Patient() const {
  return {object.PatientAttribute.PatientID(), object.PatientAttribute.IssuerOfPatientID()};
}

bool Arrival::BearsIDOf(const DbRow& row) const {
  const PatientIdentity own = Patient();
  return own.PatientID == row.AsString("PATIENTID") &&
         (!names_issuer || own.IssuerOfPatientID == row.AsString("ISSUEROFPATIENTID"));
}

int Arrival::StoredKey(int folder) const {
  constexpr std::size_t kFolderLength = 9;  // "\\AAAAAAAB"
  const std::string& name = object.SeriesObjectAttribute.FileName();
  const std::size_t begin = folder * kFolderLength + 1;
  return name.size() > begin ? static_cast<int>(Base26ToInt(name.substr(begin))) : 0;
}

std::optional<TDateTime> Arrival::Time(const Text& date, const Text& time,
                                       std::optional<int> utc_offset) const {
  auto value = ConvertDicomDAAndTMToDateTime(
      date(), time(), object.SeriesObjectAttribute.UTCOffset(), utc_offset.value_or(0));
  if (value && !utc_offset) value = LocalTimeFromUTC(*value);
  if (value && (*value <= 0 || *value >= kLastDay)) value.reset();  // no image is that old or new
  return value;
}

bool Arrival::IsNewer(std::optional<TDateTime> told, TDateTime time_stamp) const {
  return options.process_all || (told && station::IsNewer(*told, time_stamp));
}

bool Arrival::TrustsDatabase() const {
  return !options.update_rows ||
         (!options.process_all &&
          Configuration().System().RelyUponDBInfoWhenProcessingDicomObject.GetValue());
}

}  // namespace station
