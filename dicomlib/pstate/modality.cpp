#include "dicomlib/pstate/modality.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "dcmtk/dcmdata/dcdeftag.h"
#include "dcmtk/dcmdata/dcelem.h"
#include "dcmtk/dcmdata/dcsequen.h"
#include "dicomlib/item_access.h"
#include "dicomlib/logging.h"
#include "dicomlib/pstate/source_image.h"

namespace quennic {
namespace {

// Their table leads to X-ray intensities, not to what is displayed.
constexpr std::string_view kAngiographicClasses[] = {
    "1.2.840.10008.5.1.4.1.1.12.1",
    "1.2.840.10008.5.1.4.1.1.12.2",
    "1.2.840.10008.5.1.4.1.1.12.3",
};

std::string text_of(DcmElement* element) {
  OFString text;
  if (element) element->getOFString(text, 0);
  return {text.c_str(), text.size()};
}

bool has_value(DcmElement* element) {
  return element && element->getLengthField() > 0;
}

bool read_single(DcmElement* element, double& value) {
  double read = 0;
  if (!element || element->getVM() != 1 || ReadDecimal(*element, read).bad()) return false;
  value = read;
  return true;
}

}  // namespace

OFCondition ModalityTransformation::read(DcmItem& dataset) {
  OFCondition result = EC_Normal;
  const auto refuse = [&](const char* fault) {
    OFLOG_INFO(log::state_checks, fault << " in presentation state");
    result = EC_IllegalCall;
  };
  DcmElement* intercept = find_in_image(dataset, DCM_RescaleIntercept);
  const bool has_line = has_value(intercept);
  if (has_line) {
    DcmElement* slope = find_in_image(dataset, DCM_RescaleSlope);
    if (!has_value(slope))
      refuse("rescaleIntercept present but rescaleSlope absent or empty");
    else if (slope->getVM() != 1)
      refuse("rescaleIntercept present but rescaleSlope VM != 1");
    if (intercept->getVM() != 1) refuse("rescaleIntercept present but VM != 1");
  }
  auto* tables = dynamic_cast<DcmSequenceOfItems*>(FindElement(&dataset, DCM_ModalityLUTSequence));
  if (tables && tables->card() != 1) refuse("Modality LUT SQ does not have exactly one item");
  DcmItem* table = GetSequenceItem(&dataset, DCM_ModalityLUTSequence);
  const bool has_table = table && has_value(FindElement(table, DCM_LUTData));
  if (has_table) {
    DcmElement* descriptor = FindElement(table, DCM_LUTDescriptor);
    if (!has_value(descriptor))
      refuse("modalityLUTData present but modalityLUTDescriptor absent or empty");
    else if (descriptor->getVM() != 3)
      refuse("modalityLUTData present but modalityLUTDescriptor VM != 3");
  }
  if (has_line && has_table) refuse("both modality rescale and LUT present");

  take_from_image(dataset);
  if (result.good() && (has_line || has_table) &&
      std::holds_alternative<std::monostate>(transformation_))
    refuse("wrong modality rescale or LUT");
  return result;
}

void ModalityTransformation::take_from_image(DcmItem& image) {
  transformation_ = {};
  Rescale line;
  if (read_single(find_in_image(image, DCM_RescaleIntercept), line.intercept) &&
      read_single(find_in_image(image, DCM_RescaleSlope), line.slope)) {
    line.type = text_of(find_in_image(image, DCM_RescaleType));
    transformation_ = std::move(line);
    return;
  }
  const char* sop_class = GetItem(DCM_SOPClassUID, &image);
  DcmItem* item = GetSequenceItem(&image, DCM_ModalityLUTSequence);
  if (!item ||
      (sop_class && std::find(std::begin(kAngiographicClasses), std::end(kAngiographicClasses),
                              sop_class) != std::end(kAngiographicClasses)))
    return;
  Table table;
  table.table.read(*item);
  table.type = text_of(FindElement(item, DCM_ModalityLUTType));
  if (table.table.usable()) transformation_ = std::move(table);
}

void ModalityTransformation::write(DcmItem& dataset) const {
  for (const DcmTagKey& tag :
       {DCM_RescaleIntercept, DCM_RescaleSlope, DCM_RescaleType, DCM_ModalityLUTSequence})
    delete dataset.remove(tag);
  const auto type_or_unspecified = [](const std::string& type) {
    return type.empty() ? "US" : type.c_str();  // unspecified
  };
  if (const auto* line = std::get_if<Rescale>(&transformation_)) {
    PutStringElement(DCM_RescaleIntercept, DecimalText(line->intercept).c_str(), &dataset);
    PutStringElement(DCM_RescaleSlope, DecimalText(line->slope).c_str(), &dataset);
    PutStringElement(DCM_RescaleType, type_or_unspecified(line->type), &dataset);
  } else if (const auto* table = std::get_if<Table>(&transformation_)) {
    DcmItem* item = AppendSequenceItem(&dataset, DCM_ModalityLUTSequence);
    table->table.write(*item);
    PutStringElement(DCM_ModalityLUTType, type_or_unspecified(table->type), item);
  }
}

}  // namespace quennic
