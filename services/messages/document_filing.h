#pragma once

#include <string>

#include "contract/tessarondel.h"
#include "platform/rpc/client.h"
#include "services/messages/clinical_documents.h"

namespace station {

// Messages and what is attached to them, as documents of a study.

enum class FiledDocument { OfPatient = 91002, OfMessage = 90003 };

struct Filing {
  std::string patient_id;
  std::string issuer;
  std::string study_uid;
};

// Hands a document to the service that imports reports. Throws with its reason when it refuses.
void FileDocument(const Filing& where, const std::string& title, const std::string& content,
                  int content_type, FiledDocument kind);

// The text of a clinical document.
void FileClinicalDocument(const Filing& where, const ClinicalDocument& document);

// Every attachment of a message whose kind can be filed.
void FileAttachments(DbClient& db, const Filing& where, int message_id);

// The message itself, as a page.
void FileMessage(const Filing& where, const TMessageInfo& message);
std::string MessagePage(const TMessageInfo& message);

}  // namespace station
