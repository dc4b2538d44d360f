/* The attributes of a whole module in one call, each in an argument of its own.
 *
 * Reading: texts are null and numbers 0 where the attribute is missing. Texts belong to the library
 * and stay until the element changes or is asked for again. Optional ones, the last of each list,
 * keep what was preset where there is no object, or no item of their sequence.
 * Writing replaces; a null or empty text leaves an empty one. A null object gives false. */
#ifndef QUENNIC_MODULES_H
#define QUENNIC_MODULES_H

#include "base.h"

#ifdef __cplusplus
extern "C" {
#endif

QUENNIC_API bool DCMGetPatient(_DcmFileFormatHnd* object, const char** name, const char** id,
                               const char** issuer_of_id, const char** birth_date, const char** sex,
                               const char** address, const char** country, const char** telephone,
                               const char** language_code, const char** insurance_plan_code,
                               const char** other_ids);
QUENNIC_API bool DCMSetPatient(_DcmFileFormatHnd* object, const char* name, const char* id,
                               const char* issuer_of_id, const char* birth_date, const char* sex,
                               const char* address, const char* country, const char* telephone,
                               const char* language_code, const char* insurance_plan_code,
                               const char* other_ids);

/* `comments` and `comments_again` are the same attribute; when writing, the later one holds. */
QUENNIC_API bool DCMGetStudy(_DcmFileFormatHnd* object, const char** study_uid, const char** date,
                             const char** time, const char** study_id,
                             const char** accession_number, const char** referring_physician,
                             const char** description, const char** status_id,
                             const char** comments, const char** priority_id,
                             const char** route_of_admissions, const char** comments_again,
                             const char** current_location, const char** transcriber,
                             const char** physicians_of_record, const char** performing_physician,
                             const char** reading_physicians, const char** operators);
QUENNIC_API bool DCMSetStudy(_DcmFileFormatHnd* object, const char* study_uid, const char* date,
                             const char* time, const char* study_id, const char* accession_number,
                             const char* referring_physician, const char* description,
                             const char* status_id, const char* comments, const char* priority_id,
                             const char* route_of_admissions, const char* comments_again,
                             const char* current_location, const char* transcriber);

QUENNIC_API bool DCMGetSeries(_DcmFileFormatHnd* object, const char** modality,
                              const char** series_uid, int32_t* series_number,
                              const char** laterality, const char** description,
                              const char** body_part);
QUENNIC_API bool DCMSetSeries(_DcmFileFormatHnd* object, const char* modality,
                              const char* series_uid, const char* series_number,
                              const char* laterality, const char* description,
                              const char* body_part);

QUENNIC_API bool DCMGetMPPSStudy(_DcmFileFormatHnd* object, const char** study_sop_class_uid,
                                 const char** study_sop_instance_uid,
                                 const char** requested_procedure_id);
QUENNIC_API bool DCMSetMPPSStudy(_DcmFileFormatHnd* object, const char* study_sop_class_uid,
                                 const char* study_sop_instance_uid,
                                 const char* requested_procedure_id);

QUENNIC_API bool DCMGetMPPSSeries(_DcmFileFormatHnd* object, const char** scheduled_step_id,
                                  const char** scheduled_step_description,
                                  const char** protocol_code, const char** protocol_coding_scheme,
                                  const char** performed_step_id, const char** start_date,
                                  const char** start_time, const char** performed_step_description,
                                  const char** station_ae_title, const char** station_name);
QUENNIC_API bool DCMSetMPPSSeries(_DcmFileFormatHnd* object, const char* scheduled_step_id,
                                  const char* scheduled_step_description, const char* protocol_code,
                                  const char* protocol_coding_scheme, const char* performed_step_id,
                                  const char* start_date, const char* start_time,
                                  const char* performed_step_description,
                                  const char* station_ae_title, const char* station_name);

QUENNIC_API bool DCMGetEquipment(_DcmFileFormatHnd* object, const char** manufacturer,
                                 const char** institution, const char** model,
                                 const char** software_versions);
QUENNIC_API bool DCMSetEquipment(_DcmFileFormatHnd* object, const char* manufacturer,
                                 const char* institution, const char* model,
                                 const char* software_versions);

/* Writing fills only what the object does not say yet. */
QUENNIC_API bool DCMGetGeneralImage(_DcmFileFormatHnd* object, int32_t* instance_number,
                                    const char** content_date, const char** content_time,
                                    int32_t* acquisition_number, const char** acquisition_date,
                                    const char** acquisition_time);
QUENNIC_API bool DCMSetGeneralImage(_DcmFileFormatHnd* object, const char* instance_number,
                                    const char* content_date, const char* content_time,
                                    const char* acquisition_number, const char* acquisition_date,
                                    const char* acquisition_time);

/* Writing also brings all texts to ISO_IR 100, or to UTF-8 when that lacks a character of them. */
QUENNIC_API bool DCMGetSOPCommon(_DcmFileFormatHnd* object, const char** sop_class_uid,
                                 const char** sop_instance_uid, const char** creation_date,
                                 const char** creation_time, const char** creator_uid,
                                 int32_t* number_of_frames, double* frame_time);
QUENNIC_API bool DCMSetSOPCommon(_DcmFileFormatHnd* object, const char* sop_class_uid,
                                 const char* sop_instance_uid, const char* creation_date,
                                 const char* creation_time, const char* creator_uid);

/* The region as attributes of the dataset itself, not those of the Sequence of Ultrasound Regions.
 * Writing refuses a physical unit of 0. */
QUENNIC_API bool DCMGetUSFrameofReference(_DcmFileFormatHnd* object, uint32_t* min_x0,
                                          uint32_t* min_y0, uint32_t* max_x1, uint32_t* max_y1,
                                          uint16_t* units_x, uint16_t* units_y, double* delta_x,
                                          double* delta_y);
QUENNIC_API bool DCMSetUSFrameofReference(_DcmFileFormatHnd* object, uint32_t min_x0,
                                          uint32_t min_y0, uint32_t max_x1, uint32_t max_y1,
                                          uint16_t units_x, uint16_t units_y, double delta_x,
                                          double delta_y);

/* False without an Instance Number. */
QUENNIC_API bool DCMGetImageLevel(_DcmFileFormatHnd* object, const char** sop_instance_uid,
                                  int32_t* instance_number, const char** sop_class_uid);
QUENNIC_API bool DCMSetImageLevel(_DcmFileFormatHnd* object, const char* sop_instance_uid,
                                  const char* instance_number);
QUENNIC_API bool DCMSetImageComments(_DcmFileFormatHnd* object, const char* comments);

/* `record_type` is that of a directory record; the instance number is read for 4 (image) and 12
 * (private). */
QUENNIC_API bool DCMGetReferencedRecord(_DcmFileFormatHnd* object, int32_t record_type,
                                        const char** sop_class_uid, const char** sop_instance_uid,
                                        const char** file_id, int32_t* instance_number);

/* A width that is not above 0 leaves the window as it is. */
QUENNIC_API bool DCMSetWindowLevel(_DcmFileFormatHnd* object, double center, double width,
                                   double slope, double intercept);

/* The first look-up table of its kind; 0 `entries` stand for 65,536. Its values have 16 bits each,
 * whatever `bits` says; `first_mapped` is the pixel value that gets the first one. They belong to
 * the data object, and stay until the element changes or is asked for again. False when there is no
 * usable table. */
QUENNIC_API bool DCMGetModalityLUTSequence(_DcmFileFormatHnd* object, uint16_t* entries,
                                           int16_t* first_mapped, uint16_t* bits,
                                           const uint16_t** data);
QUENNIC_API bool DCMGetVOILUTSequence(_DcmFileFormatHnd* object, uint16_t* entries,
                                      int16_t* first_mapped, uint16_t* bits, const uint16_t** data);
QUENNIC_API bool DCMGetPresentationLUTSequence(_DcmFileFormatHnd* object, uint16_t* entries,
                                               int16_t* first_mapped, uint16_t* bits,
                                               const uint16_t** data);
QUENNIC_API bool DCMGetRealWorldValueLUTData(DcmItem* item, uint16_t* entries,
                                             int16_t* first_mapped, uint16_t* bits,
                                             const uint16_t** data);

/* Replace the sequence by one table; `data` as above. */
QUENNIC_API bool DCMSetVOILUTSequence(_DcmFileFormatHnd* object, uint32_t entries,
                                      int32_t first_mapped, uint32_t bits, const uint16_t* data);
QUENNIC_API bool DCMSetPresentationLUTSequence(_DcmFileFormatHnd* object, uint32_t entries,
                                               int32_t first_mapped, uint32_t bits,
                                               const uint16_t* data);

/* Copies the texts of a structured report, each followed by two line feeds, into a buffer of `size`
 * bytes; what does not fit is left out. */
QUENNIC_API bool DCMGetSRText(_DcmFileFormatHnd* object, uint32_t size, char* buffer);

/* Turns the object into a basic text report with this text. */
QUENNIC_API bool DCMSetSRText(_DcmFileFormatHnd* object, const char* text);

/* A basic text report with one text. Reading gives false when the first content item is no text. */
QUENNIC_API bool DCMGetBasicTextReport(_DcmFileFormatHnd* object, const char** patient_name,
                                       const char** patient_id, const char** issuer_of_patient_id,
                                       const char** study_id, const char** accession_number,
                                       const char** instance_number,
                                       const char** observation_date_time,
                                       const char** completion_flag, const char** observer_code,
                                       const char** observer_name, const char** text);
QUENNIC_API bool DCMSetBasicTextReport(_DcmFileFormatHnd* object, const char* patient_name,
                                       const char* patient_id, const char* issuer_of_patient_id,
                                       const char* study_id, const char* accession_number,
                                       const char* instance_number,
                                       const char* observation_date_time,
                                       const char* completion_flag, const char* observer_code,
                                       const char* observer_name, const char* text);

/* These two have no effect and give false. */
QUENNIC_API bool DCMGetGeneralReport(_DcmFileFormatHnd* object, const char** first,
                                     const char** second, const char** third, const char** fourth);
QUENNIC_API bool DCMSetGeneralReport(_DcmFileFormatHnd* object, const char* first,
                                     const char* second, const char* third, const char* fourth);

#ifdef __cplusplus
}
#endif

#endif
