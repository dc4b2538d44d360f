#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/charset.h"
#include "dicomlib/data_object.h"
#include "dicomlib/item_access.h"
#include "quennic/modules.h"
#include "quennic/tags.h"

using namespace quennic;

namespace {

// One attribute of a module, in the dataset or in the only item of a sequence.
struct Field {
  DcmTagKey tag;
  DcmTagKey sequence = DCM_UndefinedTagKey;

  bool is_nested() const { return sequence != DCM_UndefinedTagKey; }
};

// The modules, each attribute in the place that its argument has. Where reading knows more than
// writing does, the rest follows at the end.

const Field kPatient[] = {{DCM_PatientName},
                          {DCM_PatientID},
                          {DCM_IssuerOfPatientID},
                          {DCM_PatientBirthDate},
                          {DCM_PatientSex},
                          {DCM_PatientAddress},
                          {DCM_CountryOfResidence},
                          {DCM_PatientTelephoneNumbers},
                          {DCM_CodeValue, DCM_PatientPrimaryLanguageCodeSequence},
                          {DCM_CodeValue, DCM_PatientInsurancePlanCodeSequence},
                          {DCM_RETIRED_OtherPatientIDs}};
const Field kStudy[] = {{DCM_StudyInstanceUID},
                        {DCM_StudyDate},
                        {DCM_StudyTime},
                        {DCM_StudyID},
                        {DCM_AccessionNumber},
                        {DCM_ReferringPhysicianName},
                        {DCM_StudyDescription},
                        {DCM_RETIRED_StudyStatusID},
                        {DCM_RETIRED_StudyComments},
                        {DCM_RETIRED_StudyPriorityID},
                        {DCM_RouteOfAdmissions},
                        {DCM_RETIRED_StudyComments},
                        {DCM_CurrentPatientLocation},
                        {DCM_RETIRED_InterpretationTranscriber},
                        {DCM_PhysiciansOfRecord},
                        {DCM_PerformingPhysicianName},
                        {DCM_NameOfPhysiciansReadingStudy},
                        {DCM_OperatorsName}};
const Field kSeries[] = {{DCM_Modality},   {DCM_SeriesInstanceUID}, {DCM_SeriesNumber},
                         {DCM_Laterality}, {DCM_SeriesDescription}, {DCM_BodyPartExamined}};
const Field kMPPSStudy[] = {{DCM_ReferencedSOPClassUID, DCM_ReferencedStudySequence},
                            {DCM_ReferencedSOPInstanceUID, DCM_ReferencedStudySequence},
                            {DCM_RequestedProcedureID}};
const Field kMPPSSeries[] = {{DCM_ScheduledProcedureStepID},
                             {DCM_ScheduledProcedureStepDescription},
                             {DCM_CodeValue, DCM_ScheduledProtocolCodeSequence},
                             {DCM_CodingSchemeDesignator, DCM_ScheduledProtocolCodeSequence},
                             {DCM_PerformedProcedureStepID},
                             {DCM_PerformedProcedureStepStartDate},
                             {DCM_PerformedProcedureStepStartTime},
                             {DCM_PerformedProcedureStepDescription},
                             {DCM_PerformedStationAETitle},
                             {DCM_PerformedStationName}};
const Field kEquipment[] = {
    {DCM_Manufacturer}, {DCM_InstitutionName}, {DCM_ManufacturerModelName}, {DCM_SoftwareVersions}};
const Field kGeneralImage[] = {{DCM_InstanceNumber},  {DCM_ContentDate},
                               {DCM_ContentTime},     {DCM_AcquisitionNumber},
                               {DCM_AcquisitionDate}, {DCM_AcquisitionTime}};
const Field kSOPCommon[] = {{DCM_SOPClassUID},
                            {DCM_SOPInstanceUID},
                            {DCM_InstanceCreationDate},
                            {DCM_InstanceCreationTime},
                            {DCM_InstanceCreatorUID},
                            {DCM_NumberOfFrames},
                            {DCM_FrameTime}};
const Field kUSFrameOfReference[] = {{DCM_RegionLocationMinX0},     {DCM_RegionLocationMinY0},
                                     {DCM_RegionLocationMaxX1},     {DCM_RegionLocationMaxY1},
                                     {DCM_PhysicalUnitsXDirection}, {DCM_PhysicalUnitsYDirection},
                                     {DCM_PhysicalDeltaX},          {DCM_PhysicalDeltaY}};
const Field kImageLevel[] = {{DCM_SOPInstanceUID}, {DCM_InstanceNumber}, {DCM_SOPClassUID}};
const Field kImageComments[] = {{DCM_ImageComments}};
const Field kReferencedRecord[] = {{DCM_ReferencedSOPClassUIDInFile},
                                   {DCM_ReferencedSOPInstanceUIDInFile},
                                   {DCM_ReferencedFileID}};

const Field kBasicTextReport[] = {{DCM_PatientName},
                                  {DCM_PatientID},
                                  {DCM_IssuerOfPatientID},
                                  {DCM_StudyID},
                                  {DCM_AccessionNumber},
                                  {DCM_InstanceNumber},
                                  {DCM_ObservationDateTime},
                                  {DCM_CompletionFlag},
                                  {DCM_CodeValue, DCM_VerifyingObserverIdentificationCodeSequence},
                                  {DCM_VerifyingObserverName},
                                  {DCM_TextValue, DCM_ContentSequence}};

using Output = std::variant<const char**, std::int32_t*, std::uint32_t*, std::uint16_t*, double*>;

struct Read {
  DcmItem* item;
  DcmTagKey tag;

  void operator()(const char** text) const { *text = GetItem(tag, item); }
  void operator()(std::int32_t* number) const { *number = GetSint32Element(item, tag); }
  void operator()(std::uint32_t* number) const { *number = GetUint32Element(item, tag); }
  void operator()(std::uint16_t* number) const { *number = GetUint16Element(item, tag); }
  void operator()(double* number) const { *number = GetFloat64Element(item, tag); }
};

// Where there is no object or item to read, the outputs are cleared. Those from `optional` on keep
// what the caller has preset.
bool read(_DcmFileFormatHnd* object, std::span<const Field> fields,
          std::initializer_list<Output> outputs, std::size_t optional = SIZE_MAX) {
  const auto read_from = [&](DcmItem* dataset) {
    std::size_t i = 0;
    for (const Output& output : outputs) {
      const Field& field = fields[i];
      DcmItem* item = field.is_nested() ? GetSequenceItem(dataset, field.sequence) : dataset;
      if (item || i < optional) std::visit(Read{item, field.tag}, output);
      ++i;
    }
    return true;
  };
  return call(
             false, [&](DataObject& o) { return read_from(&o.dataset()); }, object) ||
         (read_from(nullptr), false);
}

bool is_set(const char* text) {
  return text && *text;
}

// What callers write back are often texts that the object itself has handed out. They go with the
// first attribute that is replaced.
std::string copy(const char* text) {
  return text ? text : "";
}

// What stands in a sequence is written together, and only where there is a text. The item is made
// ready even without one: an item that holds its main attribute, named `check`, is kept, any other
// is replaced.
bool write(_DcmFileFormatHnd* object, std::span<const Field> fields,
           std::initializer_list<const char*> given, const DcmTagKey& check = DCM_CodeValue) {
  std::vector<std::string> texts(given.size());
  std::ranges::transform(given, texts.begin(), copy);
  const auto is_given = [&](const DcmTagKey& sequence) {
    const Field* field = fields.data();
    return std::ranges::any_of(texts, [&](const std::string& text) {
      return (field++)->sequence == sequence && !text.empty();
    });
  };
  return call(
      false,
      [&](DataObject& o) {
        const Field* field = fields.data();
        DcmTagKey ready = DCM_UndefinedTagKey;
        for (const std::string& text : texts) {
          DcmItem* item = &o.dataset();
          if (field->is_nested()) {
            item = field->sequence == ready ? GetSequenceItem(item, ready)
                                            : GetOrCreateSequenceItem(item, field->sequence, check);
            ready = field->sequence;
          }
          if (!field->is_nested() || is_given(field->sequence))
            PutStringElement(field->tag, text.c_str(), item);
          ++field;
        }
        return true;
      },
      object);
}

}  // namespace

bool DCMGetPatient(_DcmFileFormatHnd* object, const char** name, const char** id,
                   const char** issuer_of_id, const char** birth_date, const char** sex,
                   const char** address, const char** country, const char** telephone,
                   const char** language_code, const char** insurance_plan_code,
                   const char** other_ids) {
  return read(object, kPatient,
              {name, id, issuer_of_id, birth_date, sex, address, country, telephone, language_code,
               insurance_plan_code, other_ids},
              /*optional=*/5);
}

bool DCMSetPatient(_DcmFileFormatHnd* object, const char* name, const char* id,
                   const char* issuer_of_id, const char* birth_date, const char* sex,
                   const char* address, const char* country, const char* telephone,
                   const char* language_code, const char* insurance_plan_code,
                   const char* other_ids) {
  return write(object, kPatient,
               {name, id, issuer_of_id, birth_date, sex, address, country, telephone, language_code,
                insurance_plan_code, other_ids});
}

bool DCMGetStudy(_DcmFileFormatHnd* object, const char** study_uid, const char** date,
                 const char** time, const char** study_id, const char** accession_number,
                 const char** referring_physician, const char** description, const char** status_id,
                 const char** comments, const char** priority_id, const char** route_of_admissions,
                 const char** comments_again, const char** current_location,
                 const char** transcriber, const char** physicians_of_record,
                 const char** performing_physician, const char** reading_physicians,
                 const char** operators) {
  return read(
      object, kStudy,
      {study_uid, date, time, study_id, accession_number, referring_physician, description,
       status_id, comments, priority_id, route_of_admissions, comments_again, current_location,
       transcriber, physicians_of_record, performing_physician, reading_physicians, operators},
      /*optional=*/14);
}

bool DCMSetStudy(_DcmFileFormatHnd* object, const char* study_uid, const char* date,
                 const char* time, const char* study_id, const char* accession_number,
                 const char* referring_physician, const char* description, const char* status_id,
                 const char* comments, const char* priority_id, const char* route_of_admissions,
                 const char* comments_again, const char* current_location,
                 const char* transcriber) {
  return write(object, kStudy,
               {study_uid, date, time, study_id, accession_number, referring_physician, description,
                status_id, comments, priority_id, route_of_admissions, comments_again,
                current_location, transcriber});
}

bool DCMGetSeries(_DcmFileFormatHnd* object, const char** modality, const char** series_uid,
                  int32_t* series_number, const char** laterality, const char** description,
                  const char** body_part) {
  return read(object, kSeries,
              {modality, series_uid, series_number, laterality, description, body_part});
}

bool DCMSetSeries(_DcmFileFormatHnd* object, const char* modality, const char* series_uid,
                  const char* series_number, const char* laterality, const char* description,
                  const char* body_part) {
  return write(object, kSeries,
               {modality, series_uid, series_number, laterality, description, body_part});
}

bool DCMGetMPPSStudy(_DcmFileFormatHnd* object, const char** study_sop_class_uid,
                     const char** study_sop_instance_uid, const char** requested_procedure_id) {
  return read(object, kMPPSStudy,
              {study_sop_class_uid, study_sop_instance_uid, requested_procedure_id});
}

bool DCMSetMPPSStudy(_DcmFileFormatHnd* object, const char* study_sop_class_uid,
                     const char* study_sop_instance_uid, const char* requested_procedure_id) {
  return write(object, kMPPSStudy,
               {study_sop_class_uid, study_sop_instance_uid, requested_procedure_id},
               DCM_ReferencedSOPInstanceUID);
}

bool DCMGetMPPSSeries(_DcmFileFormatHnd* object, const char** scheduled_step_id,
                      const char** scheduled_step_description, const char** protocol_code,
                      const char** protocol_coding_scheme, const char** performed_step_id,
                      const char** start_date, const char** start_time,
                      const char** performed_step_description, const char** station_ae_title,
                      const char** station_name) {
  return read(object, kMPPSSeries,
              {scheduled_step_id, scheduled_step_description, protocol_code, protocol_coding_scheme,
               performed_step_id, start_date, start_time, performed_step_description,
               station_ae_title, station_name},
              /*optional=*/8);
}

bool DCMSetMPPSSeries(_DcmFileFormatHnd* object, const char* scheduled_step_id,
                      const char* scheduled_step_description, const char* protocol_code,
                      const char* protocol_coding_scheme, const char* performed_step_id,
                      const char* start_date, const char* start_time,
                      const char* performed_step_description, const char* station_ae_title,
                      const char* station_name) {
  return write(
      object, kMPPSSeries,
      {scheduled_step_id, scheduled_step_description, protocol_code,
       is_set(protocol_code) ? protocol_coding_scheme : nullptr, performed_step_id, start_date,
       start_time, performed_step_description, station_ae_title, station_name});
}

bool DCMGetEquipment(_DcmFileFormatHnd* object, const char** manufacturer, const char** institution,
                     const char** model, const char** software_versions) {
  return read(object, kEquipment, {manufacturer, institution, model, software_versions});
}

bool DCMSetEquipment(_DcmFileFormatHnd* object, const char* manufacturer, const char* institution,
                     const char* model, const char* software_versions) {
  return write(object, kEquipment, {manufacturer, institution, model, software_versions});
}

bool DCMGetGeneralImage(_DcmFileFormatHnd* object, int32_t* instance_number,
                        const char** content_date, const char** content_time,
                        int32_t* acquisition_number, const char** acquisition_date,
                        const char** acquisition_time) {
  return read(object, kGeneralImage,
              {instance_number, content_date, content_time, acquisition_number, acquisition_date,
               acquisition_time});
}

bool DCMSetGeneralImage(_DcmFileFormatHnd* object, const char* instance_number,
                        const char* content_date, const char* content_time,
                        const char* acquisition_number, const char* acquisition_date,
                        const char* acquisition_time) {
  return call(
      false,
      [&](DataObject& o) {
        const Field* field = kGeneralImage;
        for (const char* text : {instance_number, content_date, content_time, acquisition_number,
                                 acquisition_date, acquisition_time}) {
          if (!GetItem(field->tag, &o.dataset())) PutStringElement(field->tag, text, &o.dataset());
          ++field;
        }
        return true;
      },
      object);
}

bool DCMGetSOPCommon(_DcmFileFormatHnd* object, const char** sop_class_uid,
                     const char** sop_instance_uid, const char** creation_date,
                     const char** creation_time, const char** creator_uid,
                     int32_t* number_of_frames, double* frame_time) {
  return read(object, kSOPCommon,
              {sop_class_uid, sop_instance_uid, creation_date, creation_time, creator_uid,
               number_of_frames, frame_time});
}

bool DCMSetSOPCommon(_DcmFileFormatHnd* object, const char* sop_class_uid,
                     const char* sop_instance_uid, const char* creation_date,
                     const char* creation_time, const char* creator_uid) {
  const std::string class_uid = copy(sop_class_uid), instance_uid = copy(sop_instance_uid);
  return write(object, kSOPCommon,
               {sop_class_uid, sop_instance_uid, creation_date, creation_time, creator_uid}) &&
         call(
             false,
             [&](DataObject& o) {
               PutStringElement(DCM_MediaStorageSOPClassUID, class_uid.c_str(), &o.meta());
               PutStringElement(DCM_MediaStorageSOPInstanceUID, instance_uid.c_str(), &o.meta());
               return convert_texts(o.dataset(), CharacterSet("ISO_IR 100")) ||
                      convert_texts(o.dataset(), CharacterSet("ISO_IR 192"));
             },
             object);
}

bool DCMGetUSFrameofReference(_DcmFileFormatHnd* object, uint32_t* min_x0, uint32_t* min_y0,
                              uint32_t* max_x1, uint32_t* max_y1, uint16_t* units_x,
                              uint16_t* units_y, double* delta_x, double* delta_y) {
  return read(object, kUSFrameOfReference,
              {min_x0, min_y0, max_x1, max_y1, units_x, units_y, delta_x, delta_y});
}

bool DCMSetUSFrameofReference(_DcmFileFormatHnd* object, uint32_t min_x0, uint32_t min_y0,
                              uint32_t max_x1, uint32_t max_y1, uint16_t units_x, uint16_t units_y,
                              double delta_x, double delta_y) {
  if (units_x == 0 || units_y == 0) return false;
  return call(
      false,
      [&](DataObject& o) {
        DcmItem* dataset = &o.dataset();
        PutUint32Element(DCM_RegionLocationMinX0, dataset, min_x0);
        PutUint32Element(DCM_RegionLocationMinY0, dataset, min_y0);
        PutUint32Element(DCM_RegionLocationMaxX1, dataset, max_x1);
        PutUint32Element(DCM_RegionLocationMaxY1, dataset, max_y1);
        PutUint16Element(DCM_PhysicalUnitsXDirection, dataset, units_x);
        PutUint16Element(DCM_PhysicalUnitsYDirection, dataset, units_y);
        PutFloat64Element(DCM_PhysicalDeltaX, dataset, delta_x);
        PutFloat64Element(DCM_PhysicalDeltaY, dataset, delta_y);
        return true;
      },
      object);
}

bool DCMGetImageLevel(_DcmFileFormatHnd* object, const char** sop_instance_uid,
                      int32_t* instance_number, const char** sop_class_uid) {
  return read(object, kImageLevel, {sop_instance_uid, instance_number, sop_class_uid},
              /*optional=*/2) &&
         DCMTagItemPresent(DCMGetDICOMDataset(object), 0x0020, 0x0013);
}

bool DCMSetImageLevel(_DcmFileFormatHnd* object, const char* sop_instance_uid,
                      const char* instance_number) {
  const std::string uid = copy(sop_instance_uid);
  return write(object, kImageLevel, {sop_instance_uid, instance_number}) &&
         DCMSetDicomHeaderTagStr(object, 0x0002, 0x0003, uid.c_str());
}

bool DCMSetImageComments(_DcmFileFormatHnd* object, const char* comments) {
  return write(object, kImageComments, {comments});
}

bool DCMGetReferencedRecord(_DcmFileFormatHnd* object, int32_t record_type,
                            const char** sop_class_uid, const char** sop_instance_uid,
                            const char** file_id, int32_t* instance_number) {
  *instance_number = 0;
  if (!read(object, kReferencedRecord, {sop_class_uid, sop_instance_uid, file_id})) return false;
  constexpr std::int32_t kImage = 4, kPrivate = 12;
  if (record_type == kImage || record_type == kPrivate)
    *instance_number = GetSint32Element(DCMGetDICOMDataset(object), DCM_InstanceNumber);
  return true;
}

bool DCMSetWindowLevel(_DcmFileFormatHnd* object, double center, double width, double slope,
                       double intercept) {
  return call(
      false,
      [&](DataObject& o) {
        DcmItem* dataset = &o.dataset();
        if (width > 0) {
          PutDecimalString(DCM_WindowWidth, width, dataset);
          PutDecimalString(DCM_WindowCenter, center, dataset);
        }
        PutDecimalString(DCM_RescaleSlope, slope, dataset);
        PutDecimalString(DCM_RescaleIntercept, intercept, dataset);
        if (!GetItem(DCM_RescaleType, dataset)) PutStringElement(DCM_RescaleType, "US", dataset);
        return true;
      },
      object);
}

bool DCMGetGeneralReport(_DcmFileFormatHnd*, const char**, const char**, const char**,
                         const char**) {
  return false;
}

bool DCMSetGeneralReport(_DcmFileFormatHnd*, const char*, const char*, const char*, const char*) {
  return false;
}

bool DCMGetBasicTextReport(_DcmFileFormatHnd* object, const char** patient_name,
                           const char** patient_id, const char** issuer_of_patient_id,
                           const char** study_id, const char** accession_number,
                           const char** instance_number, const char** observation_date_time,
                           const char** completion_flag, const char** observer_code,
                           const char** observer_name, const char** text) {
  if (!read(object, kBasicTextReport,
            {patient_name, patient_id, issuer_of_patient_id, study_id, accession_number,
             instance_number, observation_date_time, completion_flag, observer_code, observer_name,
             text}))
    return false;
  const char* type =
      GetItem(DCM_ValueType, GetSequenceItem(DCMGetDICOMDataset(object), DCM_ContentSequence));
  if (!type || std::string_view(type) != "TEXT") *text = nullptr;
  return *text != nullptr;
}
