/*
 * Builds and corrects single directory records from the objects that they stand for. A SOP class
 * leads through kClassRecords to a record type, and the type through kind_of to the attributes
 * that such a record holds. build_record lets DCMTK make the record, then fills in these
 * attributes and the extras of some types; correct_record later renews them from another object.
 * Texts are passed on as stored bytes, so a record's values and its Specific Character Set have to
 * fit together.
 */
#include "dicomlib/dicomdir/records.h"

#include <algorithm>
#include <iterator>
#include <memory>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/charset.h"
#include "dicomlib/codec/icons.h"
#include "dicomlib/data_object.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"

namespace quennic {
namespace {

struct ClassRecord {
  std::string_view sop_class;
  E_DirRecType type;
};

// A class that is missing here gets no type from record_type, and FileSet::add then lists it as an
// image. A type used here needs an entry in kind_of as well.
constexpr ClassRecord kClassRecords[] = {
    {UID_RETIRED_StandaloneOverlayStorage, ERT_Overlay},
    {UID_RETIRED_StandaloneModalityLUTStorage, ERT_ModalityLut},
    {UID_RETIRED_StandaloneVOILUTStorage, ERT_VoiLut},
    {UID_RETIRED_StandaloneCurveStorage, ERT_Curve},
    {UID_RETIRED_StandalonePETCurveStorage, ERT_Curve},
    {UID_BasicTextSRStorage, ERT_SRDocument},
    {UID_EnhancedSRStorage, ERT_SRDocument},
    {UID_ComprehensiveSRStorage, ERT_SRDocument},
    {UID_MammographyCADSRStorage, ERT_SRDocument},
    {UID_GrayscaleSoftcopyPresentationStateStorage, ERT_Presentation},
    {UID_TwelveLeadECGWaveformStorage, ERT_Waveform},
    {UID_GeneralECGWaveformStorage, ERT_Waveform},
    {UID_AmbulatoryECGWaveformStorage, ERT_Waveform},
    {UID_HemodynamicWaveformStorage, ERT_Waveform},
    {UID_CardiacElectrophysiologyWaveformStorage, ERT_Waveform},
    {UID_BasicVoiceAudioWaveformStorage, ERT_Waveform},
    {UID_RTDoseStorage, ERT_RTDose},
    {UID_RTStructureSetStorage, ERT_RTStructureSet},
    {UID_RTPlanStorage, ERT_RTPlan},
    {UID_RTBeamsTreatmentRecordStorage, ERT_RTTreatRecord},
    {UID_RTBrachyTreatmentRecordStorage, ERT_RTTreatRecord},
    {UID_RTTreatmentSummaryRecordStorage, ERT_RTTreatRecord},
    {UID_RETIRED_StoredPrintStorage, ERT_StoredPrint},
    {UID_KeyObjectSelectionDocumentStorage, ERT_KeyObjectDoc},
};

// build_record writes it as Private Record UID into the private records that it makes.
constexpr const char* kWordReportRecordUID = "1.2.999.424242.1.1.4";

struct RecordKind {
  E_DirRecType type;
  std::vector<DcmTagKey> attributes;  // empty where the object has none
  std::vector<DcmTagKey> optional;    // absent where the object has none
};

const RecordKind& kind_of(E_DirRecType type) {
  // Made once and kept, so references into it stay valid. Where the third list is left out, a kind
  // has no optional attributes.
  static const RecordKind kinds[] = {
      {ERT_Patient,
       {DCM_PatientID, DCM_IssuerOfPatientID, DCM_PatientName, DCM_PatientBirthDate,
        DCM_PatientBirthTime, DCM_PatientSex}},
      {ERT_Study,
       {DCM_StudyDate, DCM_StudyTime, DCM_StudyDescription, DCM_StudyInstanceUID, DCM_StudyID,
        DCM_AccessionNumber, DCM_ReferringPhysicianName, DCM_PerformingPhysicianName,
        DCM_PhysiciansOfRecord, DCM_RETIRED_InterpretationTranscriber,
        DCM_NameOfPhysiciansReadingStudy, DCM_OperatorsName, DCM_InstitutionName}},
      {ERT_Series,
       {DCM_Modality, DCM_SeriesInstanceUID, DCM_SeriesNumber, DCM_SeriesDescription,
        DCM_Laterality, DCM_BodyPartExamined}},
      {ERT_Private, {DCM_InstanceNumber}},
      {ERT_Image, {DCM_InstanceNumber}, {DCM_ImageType, DCM_ReferencedImageSequence}},
      {ERT_Overlay, {DCM_RETIRED_OverlayNumber}},
      {ERT_ModalityLut, {DCM_RETIRED_LUTNumber}},
      {ERT_VoiLut, {DCM_RETIRED_LUTNumber}},
      {ERT_Curve, {DCM_RETIRED_CurveNumber}},
      {ERT_SRDocument,
       {DCM_InstanceNumber, DCM_CompletionFlag, DCM_VerificationFlag, DCM_ContentDate,
        DCM_ContentTime},
       {DCM_ConceptNameCodeSequence}},
      {ERT_Presentation,
       {DCM_InstanceNumber, DCM_ContentLabel, DCM_ContentDescription, DCM_PresentationCreationDate,
        DCM_PresentationCreationTime, DCM_ContentCreatorName},
       {DCM_ReferencedSeriesSequence}},
      {ERT_Waveform, {DCM_InstanceNumber, DCM_ContentDate, DCM_ContentTime}},
      {ERT_RTDose,
       {DCM_InstanceNumber, DCM_DoseSummationType},
       {DCM_DoseComment, DCM_IconImageSequence}},
      {ERT_RTStructureSet,
       {DCM_InstanceNumber, DCM_StructureSetLabel, DCM_StructureSetDate, DCM_StructureSetTime}},
      {ERT_RTPlan, {DCM_InstanceNumber, DCM_RTPlanLabel, DCM_RTPlanDate, DCM_RTPlanTime}},
      {ERT_RTTreatRecord, {DCM_InstanceNumber, DCM_TreatmentDate, DCM_TreatmentTime}},
      {ERT_StoredPrint, {DCM_InstanceNumber}, {DCM_IconImageSequence}},
      {ERT_KeyObjectDoc,
       {DCM_InstanceNumber, DCM_ContentDate, DCM_ContentTime},
       {DCM_ConceptNameCodeSequence}},
  };
  // The result is used without a check for the end, so `type` must be one of those above.
  return *std::find_if(std::begin(kinds), std::end(kinds),
                       [&](const RecordKind& kind) { return kind.type == type; });
}

void put(DcmItem& record, const DcmTagKey& tag, const std::string& text) {
  // An empty text still leaves an element without a value in the record; an element that is
  // already there is replaced.
  record.putAndInsertString(tag, text.c_str());  // as it is: the record declares its set
}

void copy(Dataset& dataset, const DcmTagKey& tag, DcmItem& record) {
  // What the object lacks is not put into the record, unlike with put, which would leave an empty
  // element.
  const DcmElement* element = dataset.find(tag);
  if (!element) return;
  // A sequence has no text to pass on, so it is cloned whole.
  if (element->ident() != EVR_SQ) return put(record, tag, stored_text(dataset, tag));
  std::unique_ptr<DcmObject> sequence(element->clone());
  // The record owns the clone only once insert has succeeded. Until then the unique_ptr does, and
  // deletes it on failure.
  if (record.insert(static_cast<DcmElement*>(sequence.get()), OFTrue).good()) sequence.release();
}

// A study without date or time gets the first one that its object has.
void complete_time(Dataset& dataset, const DcmTagKey& tag, std::initializer_list<DcmTagKey> others,
                   OFCondition (*now)(std::string&), DcmItem& record) {
  // Takes the first value that isn't empty, in the order given. If Study Time and Series Time are
  // empty and Acquisition Time is 0930, the record gets 0930 and Content Time isn't looked at.
  std::string time = stored_text(dataset, tag);
  for (auto other = others.begin(); time.empty() && other != others.end(); ++other)
    time = stored_text(dataset, *other);
  // With no value anywhere, the current date or time stands in, so that the record isn't left
  // without one.
  if (time.empty()) now(time);
  put(record, tag, time);
}

OFCondition time_of_day(std::string& time) {
  // DCMTK's function has further parameters with defaults, so its address does not fit the pointer
  // that complete_time takes. getCurrentDate has none and is passed directly.
  return DcmTime::getCurrentTime(time);
}

void copy_last_verification(Dataset& dataset, DcmItem& record) {
  // Without this flag the record gets no verification time, even if the object names observers.
  if (stored_text(dataset, DCM_VerificationFlag) != "VERIFIED") return;
  DcmItem* last = nullptr;
  // Runs until there is no further item and keeps the one before. With three observers the third
  // one's time is used: the order in the sequence decides, not a comparison of times.
  for (unsigned long i = 0;
       DcmItem* item = GetSequenceItem(&dataset, DCM_VerifyingObserverSequence, i); ++i)
    last = item;
  if (last) put(record, DCM_VerificationDateTime, stored_text(*last, DCM_VerificationDateTime));
}

void copy_concept_modifiers(Dataset& dataset, DcmItem& record) {
  // Looks at the topmost content items, not at those nested in them, and copies the matching ones
  // whole and in their order.
  for (unsigned long i = 0; DcmItem* item = GetSequenceItem(&dataset, DCM_ContentSequence, i); ++i)
    if (stored_text(*item, DCM_RelationshipType) == "HAS CONCEPT MOD")
      *AppendSequenceItem(&record, DCM_ContentSequence) = *item;
}

}  // namespace

std::optional<E_DirRecType> record_type(std::string_view sop_class) {
  // The UID must match in full; stored_text has already cut off the padding for callers that use
  // it.
  const auto found =
      std::find_if(std::begin(kClassRecords), std::end(kClassRecords),
                   [&](const ClassRecord& entry) { return entry.sop_class == sop_class; });
  return found == std::end(kClassRecords) ? std::nullopt : std::optional(found->type);
}

const std::vector<DcmTagKey>& attributes_of(E_DirRecType type) {
  // Without the optional ones, so list and correct_record do not touch those.
  return kind_of(type).attributes;
}

DcmTagKey ordering_of(E_DirRecType type) {
  switch (type) {
    case ERT_Patient:
    case ERT_Study:
      // No record has this element, so Siblings reads the number 0 for all patients and studies,
      // and they stay in the order in which they were added.
      return {0, 0};
    case ERT_Series:
      return DCM_SeriesNumber;
    case ERT_Overlay:
      return DCM_RETIRED_OverlayNumber;
    case ERT_ModalityLut:
    case ERT_VoiLut:
      return DCM_RETIRED_LUTNumber;
    case ERT_Curve:
      return DCM_RETIRED_CurveNumber;
    default:
      return DCM_InstanceNumber;
  }
}

std::unique_ptr<DcmDirectoryRecord> build_record(E_DirRecType type, const ListedFile& file) {
  // Patient, study and series records group others and get no file ID, although `file` supplies
  // their values. All other types refer to the file itself.
  const bool is_file = type != ERT_Patient && type != ERT_Study && type != ERT_Series;
  auto record = std::make_unique<DcmDirectoryRecord>(type, is_file ? file.id.c_str() : nullptr,
                                                     OFFilename(file.path.c_str()), &file.object);
  if (record->error().bad()) {
    OFLOG_ERROR(log::directory_records, "error: cannot create "
                                            << stored_text(*record, DCM_DirectoryRecordType)
                                            << " directory record: " << record->error().text());
    return nullptr;
  }

  Dataset& dataset = file.object.dataset();
  const RecordKind& kind = kind_of(type);
  // Runs after DCMTK's constructor, so the values of the dataset replace any that it has set.
  for (const DcmTagKey& tag : kind.attributes) put(*record, tag, stored_text(dataset, tag));
  for (const DcmTagKey& tag : kind.optional) copy(dataset, tag, *record);
  // Private records get their UID here and the other types the character set, which goes along
  // because the texts above were copied without conversion.
  if (type == ERT_Private)
    put(*record, DCM_PrivateRecordUID, kWordReportRecordUID);
  else
    copy(dataset, DCM_SpecificCharacterSet, *record);
  // Must follow the loop over the attributes, which may have left Study Date and Study Time empty.
  if (type == ERT_Study) {
    complete_time(dataset, DCM_StudyDate, {DCM_SeriesDate, DCM_AcquisitionDate, DCM_ContentDate},
                  DcmDate::getCurrentDate, *record);
    complete_time(dataset, DCM_StudyTime, {DCM_SeriesTime, DCM_AcquisitionTime, DCM_ContentTime},
                  time_of_day, *record);
  }
  if (type == ERT_SRDocument) copy_last_verification(dataset, *record);
  if (type == ERT_SRDocument || type == ERT_KeyObjectDoc) copy_concept_modifiers(dataset, *record);
  // Comes after the optional sequences, as these bring the icons along. FileSet::save writes all
  // records in explicit little endian.
  UncompressIcons(*record, QUENNIC_SYNTAX_EXPLICIT);
  return record;
}

void correct_record(DcmDirectoryRecord& record, Dataset& dataset) {
  const std::vector<DcmTagKey>& tags = attributes_of(record.getRecordType());
  // What the new object leaves empty does not erase what the record knows.
  const auto stays = [&](const DcmTagKey& tag) { return stored_text(dataset, tag).empty(); };
  const auto set_of = [](DcmItem& item) { return stored_text(item, DCM_SpecificCharacterSet); };
  // A record has one character set for all its texts. If one that stays isn't plain, the new set
  // would make it unreadable, so the record is left as it is. Example: the study has an
  // institution "Zürich" in ISO_IR 100, and the new object is in ISO_IR 192 and names no
  // institution.
  if (set_of(record) != set_of(dataset)) {
    if (std::any_of(tags.begin(), tags.end(), [&](const DcmTagKey& tag) {
          return stays(tag) && !is_plain(stored_text(record, tag));
        }))
      return;
    // copy does nothing when the object declares no set, so the old one has to be deleted first.
    record.findAndDeleteElement(DCM_SpecificCharacterSet);
    copy(dataset, DCM_SpecificCharacterSet, record);
  }
  for (const DcmTagKey& tag : tags)
    if (!stays(tag)) put(record, tag, stored_text(dataset, tag));
}

std::string stored_text(DcmItem& item, const DcmTagKey& tag) {
  OFString text;
  const OFCondition result = item.findAndGetOFStringArray(tag, text);
  if (result.good()) {
    // c_str() ends the view at the first zero byte. Then trailing spaces go: "DISC  " becomes
    // "DISC", and a text of spaces alone becomes empty, since npos + 1 is 0. Leading spaces stay.
    const std::string_view used(text.c_str());  // some devices fill it up with zeros
    return std::string(used.substr(0, used.find_last_not_of(' ') + 1));
  }
  // An absent element is an ordinary case and isn't logged. Other errors are, but the caller gets
  // an empty text for both.
  if (result != EC_TagNotFound)
    OFLOG_ERROR(log::directory_records, "dcmFindString: error while finding "
                                            << DcmTag(tag).getTagName() << " " << tag << ": "
                                            << result.text());
  return {};
}

}  // namespace quennic
