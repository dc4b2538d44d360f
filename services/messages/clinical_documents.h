#pragma once

#include <string>

#include "contract/ccdinterfacelibrary.h"
#include "contract/message_service.h"
#include "services/messages/message_store.h"

namespace station {

// Documents about a patient that other practices attach to their messages. An outside service reads
// them; the station turns the result into patients and orders.

struct ClinicalDocument {
  int message_id = -1;
  int attachment_id = -1;
  std::string file_name;
  std::string kind;  // "CCDA", "CCD", "CCR", or the extension of the file in capitals
  std::string text;  // in UTF-8; empty when there is no such file
};

// Reads an attachment of a message that the reader may see. The text is empty if there is none.
ClinicalDocument ReadClinicalDocument(DbClient& db, const std::string& message_guid,
                                      const std::string& attachment_guid,
                                      const MessageReader& reader);

// The kind of an attachment, as above, by its FILETYPE and the name of its file.
std::string KindOfAttachment(int file_type, const std::string& file_name);

// The service that reads and writes such documents. Throws where the practice has none.
CCDInterfaceLibrary::CoCCDInterfaceService ClinicalDocumentService();
bool Succeeded(const CCDInterfaceLibrary::ZRWSCCDReturn& result);

// Patients with the names, sex and birth date of the document whom the user may find. None for a
// document without a name.
TPatientSummaryInfoList FindNamesakes(DbClient& db, int user_id,
                                      const CCDInterfaceLibrary::ZRWSCCDDemographics& person,
                                      std::string issuer);

// The only patient with this identifier. Throws when there is none, or more than one.
struct IdentifiedPatient {
  int id = 0;
  std::string issuer;
};
IdentifiedPatient FindPatientByID(DbClient& db, const std::string& patient_id,
                                  const std::string& issuer = {});

// What the document asks for, as an order for the front end.
void FillOrder(DbClient& db, const CCDInterfaceLibrary::ZRWSCCDDemographics& person,
               const CCDInterfaceLibrary::ZRWSCCDReferral& referral,
               const CCDInterfaceLibrary::ArrayOfZRWSCCDStudyTypeData& examinations, int message_id,
               TRefInboxOrderInfo& order);

}  // namespace station
