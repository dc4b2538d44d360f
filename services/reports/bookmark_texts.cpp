#include "services/reports/bookmark_texts.h"

#include <algorithm>

namespace station {
namespace {

constexpr std::size_t kConsultingPhysicians = 5;
constexpr std::size_t kLinks = 5;  // at least: a template may have those of another exam

// Adds each text of a record under the name of its member.
void AddTexts(decltype(DocumentJob::texts)& texts, const RecordType& type, const Record& record,
              const std::string& prefix = {}) {
  for (const Member& member : type.members) {
    if (member.kind != ValueKind::Text) continue;
    texts.push_back({{prefix + std::string(member.name)},
                     *static_cast<const std::string*>(member.In(&record))});
  }
}

}  // namespace

decltype(DocumentJob::texts) BookmarkTexts(const TReportBookmarkInfo& info) {
  decltype(DocumentJob::texts) texts;
  AddTexts(texts, TReportBookmarkInfo::Type, info);
  for (const char* name : {"ExamDesc_3", "ExamDesc_4", "ExamDesc_5"}) {
    texts.push_back({{name}, info.ExamDesc});
  }
  const auto& links = info.ProcedureEducationResourceURLList;
  for (std::size_t i = 0; i < std::max(links.size(), kLinks); ++i) {
    texts.push_back({{"ProcedureEducationResourceURL" + std::to_string(i + 1)},
                     i < links.size() ? links[i].ProcedureEducationResourceURL : std::string()});
  }
  const auto& physicians = info.ConsultingPhysicianList;
  for (std::size_t i = 0; i < kConsultingPhysicians; ++i) {
    AddTexts(texts, TConsultingPhysician::Type,
             i < physicians.size() ? physicians[i] : TConsultingPhysician(),
             "ConsultingPhysician" + std::to_string(i + 1));
  }
  // Whoever signs or amends it does so later.
  for (const char* place :
       {"Addendum", "Signature", "Signature_1", "AmendSignature", "AmendSignature_1",
        "SignatureImage", "AmendSignatureImage", "UserNotes1", "UserNotes2", "UserNotes3"}) {
    texts.push_back({{place}, {}});
  }
  return texts;
}

}  // namespace station
