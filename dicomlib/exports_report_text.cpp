#include <cstring>
#include <string>

#include "dcmtk/dcmdata/dctk.h"
#include "dcmtk/dcmsr/dsrdoc.h"
#include "dicomlib/charset.h"
#include "dicomlib/data_object.h"
#include "dicomlib/identity.h"
#include "dicomlib/item_access.h"
#include "dicomlib/sr/content_tree.h"
#include "quennic/modules.h"

using namespace quennic;

namespace {

bool is_text(DcmItem& content) {
  const char* type = GetItem(DCM_ValueType, &content);
  return type && std::strcmp(type, "TEXT") == 0;
}

// The texts of a report in the order in which it is read.
void collect_texts(DcmItem& item, std::string& texts) {
  if (is_text(item))
    if (const char* text = GetItem(DCM_TextValue, &item)) texts.append(text).append("\n\n");
  for (unsigned long i = 0; DcmItem* content = GetSequenceItem(&item, DCM_ContentSequence, i); ++i)
    collect_texts(*content, texts);
}

// Replaces the identity and the report modules of the dataset by those of a new report with one
// text. `describe` fills in what else the caller knows.
template <class Describe>
OFCondition write_report(Dataset& dataset, const char* text, Describe describe) {
  constexpr const char* kScheme = "99_OFFIS_DCMTK";
  DSRDocument report;
  OFCondition result = report.createNewDocument(DSRTypes::DT_BasicTextSR);
  if (result.good()) result = report.setSpecificCharacterSetType(DSRTypes::CS_UTF8);
  describe(report);
  const auto lock = lockItemNumbers();
  DSRDocumentTree& tree = report.getTree();
  tree.addContentItem(DSRTypes::RT_isRoot, DSRTypes::VT_Container);
  tree.getCurrentContentItem().setConceptName(DSRCodedEntryValue("DT.04", kScheme, "Report"));
  tree.addContentItem(DSRTypes::RT_contains, DSRTypes::VT_Text, DSRTypes::AM_belowCurrent);
  tree.getCurrentContentItem().setConceptName(DSRCodedEntryValue("RE.05", kScheme, "Finding"));
  if (result.good()) result = tree.getCurrentContentItem().setStringValue(text ? text : "");
  if (result.good()) result = report.completeDocument();
  if (result.good() && convert_texts(dataset, CharacterSet("ISO_IR 192")))
    result = report.write(dataset);
  if (result.bad()) return result;
  // DCMTK has made identifiers of its own.
  PutStringElement(DCM_StudyInstanceUID, generate_uid(kStudyUIDPrefix).c_str(), &dataset);
  PutStringElement(DCM_SeriesInstanceUID, generate_uid(kSeriesUIDPrefix).c_str(), &dataset);
  PutStringElement(DCM_SOPInstanceUID, generate_uid().c_str(), &dataset);
  PutStringElement(DCM_InstanceCreatorUID, kImplementationClassUID, &dataset);
  return result;
}

// Most readers expect reports in ISO_IR 100; one that needs more characters stays in UTF-8.
bool finish_texts(Dataset& dataset) {
  convert_texts(dataset, CharacterSet("ISO_IR 100"));
  return true;
}

}  // namespace

bool DCMGetSRText(_DcmFileFormatHnd* object, uint32_t size, char* buffer) {
  if (!buffer || size == 0) return false;
  return call(
      false,
      [&](DataObject& o) {
        std::string texts;
        collect_texts(o.dataset(), texts);
        const std::string_view copied = beginning(texts, size - 1);
        std::memset(buffer, 0, size);
        std::memcpy(buffer, copied.data(), copied.size());
        return true;
      },
      object);
}

bool DCMSetSRText(_DcmFileFormatHnd* object, const char* text) {
  return call(
      false,
      [&](DataObject& o) {
        return write_report(o.dataset(), text, [](DSRDocument&) {}).good() &&
               finish_texts(o.dataset());
      },
      object);
}

bool DCMSetBasicTextReport(_DcmFileFormatHnd* object, const char* patient_name,
                           const char* patient_id, const char* issuer_of_patient_id,
                           const char* study_id, const char* accession_number,
                           const char* instance_number, const char* observation_date_time,
                           const char* completion_flag, const char* observer_code,
                           const char* observer_name, const char* text) {
  const auto given = [](const char* value) { return OFString(value ? value : ""); };
  // These may be the object's own texts, which go when the report is written.
  const OFString issuer = given(issuer_of_patient_id), time = given(observation_date_time),
                 flag = given(completion_flag), code = given(observer_code),
                 name = given(observer_name);
  return call(
      false,
      [&](DataObject& o) {
        DcmItem* dataset = &o.dataset();
        const OFCondition result = write_report(o.dataset(), text, [&](DSRDocument& report) {
          report.setPatientName(given(patient_name));
          report.setPatientID(given(patient_id));
          report.setStudyID(given(study_id));
          report.setAccessionNumber(given(accession_number));
          report.setInstanceNumber(given(instance_number));
        });
        if (result.bad()) return false;
        PutStringElement(DCM_IssuerOfPatientID, issuer.c_str(), dataset);
        PutStringElement(DCM_ObservationDateTime, time.c_str(), dataset);
        PutStringElement(DCM_CompletionFlag, flag.c_str(), dataset);
        PutStringElement(DCM_VerifyingObserverName, name.c_str(), dataset);
        DcmItem* observer = GetOrCreateSequenceItem(
            dataset, DCM_VerifyingObserverIdentificationCodeSequence, DCM_CodeValue);
        if (!code.empty()) PutStringElement(DCM_CodeValue, code.c_str(), observer);
        return finish_texts(o.dataset());
      },
      object);
}
