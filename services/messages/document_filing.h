#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "services/messages/clinical_documents.h"

namespace station {

// Messages and what is attached to them, as documents of a study: each as a PDF document of its
// own, whatever it was written with.

struct Filing {
  int patient_id;
  std::string study_uid;  // a study of the patient, or a new one
  int user_id;            // of the user who files it
  std::string user_name;
};

// Throws EZRRemoteException unless the user may enter something for the patient, and EROException
// without a study or when it belongs to another patient.
void CheckMayFile(DbClient& db, const Filing& where);

// The following throw EROException with the reason when a document can't be stored, EXMLError or
// EInvalidPicture when it can't be read.

// The clinical document itself, which is kept with the patient.
void FileClinicalDocument(DbClient& db, const Filing& where, const ClinicalDocument& document);

// Every attachment of a message that has pages.
void FileAttachments(DbClient& db, const Filing& where, int message_id);

// The message itself.
void FileMessage(DbClient& db, const Filing& where, const TMessageInfo& message);

}  // namespace station
