// What was done in an object's study, and what was found, by their codes.

#include <algorithm>
#include <iterator>

#include "dicom/import/rows/columns.h"
#include "dicom/import/rows/import_step.h"
#include "foundation/text.h"

namespace station {
namespace {

constexpr CodeSequence TZRStudyAttribute::*Sequence(StudyCodes kind) {
  return kind == StudyCodes::Procedures ? &TZRStudyAttribute::ProcedureCodeSeq
                                        : &TZRStudyAttribute::DiagnosisCodeSeq;
}

// As EMPTIEDCOLUMNS names them.
constexpr const char* TableOf(StudyCodes kind) {
  return kind == StudyCodes::Procedures ? "STUDYTOPROCEDURECODEMAP" : "STUDYTODIAGNOSISMAP";
}

// Many programs keep 16 characters of a code, and some change its case. Where these mean codes that
// the study has, they are those.
std::vector<StoredCode> AsStored(const std::vector<StoredCode>& arrived,
                                 const std::vector<StoredCode>& stored) {
  std::vector<StoredCode> codes;
  for (const StoredCode& code : arrived) {
    const std::string text = ZRUpperCase(code.Code);
    const std::size_t before = codes.size();
    std::ranges::copy_if(stored, std::back_inserter(codes), [&](const StoredCode& known) {
      const std::string whole = ZRUpperCase(known.Code);
      return text == whole || text == Trim(TrimAndTruncate(whole, 16));
    });
    if (codes.size() == before) codes.push_back(code);
  }
  return codes;
}

class CodeStep : public ImportStep {
 public:
  explicit CodeStep(const ImportStep& step) : ImportStep(step) {}

  void Write(const DbRow& study, StudyCodes kind, Precedence precedence,
             const std::function<void()>& before_change) {
    const int key = study.AsInteger("INTERNALSTUDYID");
    const std::vector<StoredCode> stored = ListStudyCodes(connection_, kind, key);
    const std::vector<StoredCode> arrived = AsStored(CodesOf(object_, kind), stored);
    if (std::ranges::equal(stored, arrived, {}, &StoredCode::Code, &StoredCode::Code)) return;
    if (!arrived.empty() && precedence.row_may_change &&
        (precedence.object_wins || (stored.empty() && !IsEmptied(TableOf(kind))))) {
      before_change();
      ReplaceStudyCodes(connection_, kind, key, study.AsInteger("INTERNALPATIENTID"), arrived);
    } else if (!stored.empty()) {
      GiveToObject(stored, kind);
    }
  }

 private:
  void GiveToObject(const std::vector<StoredCode>& stored, StudyCodes kind) {
    CodeSequence& codes = object_.StudyAttribute.*Sequence(kind);
    const std::vector<CodedEntry> old = codes.Items();
    changes_.OnUndo([&codes, old] {
      codes.Clear();
      for (const CodedEntry& entry : old) codes.Add(entry);
    });
    std::vector<CodedEntry> given;
    for (const StoredCode& code : stored) {
      given.push_back({code.Code, code.Description, code.CodingSystem});
    }
    FillCodingSchemes(given, old);
    codes.Clear();
    for (const CodedEntry& entry : given) codes.Add(entry);
  }
};

}  // namespace

void FillCodingSchemes(std::vector<CodedEntry>& codes, const std::vector<CodedEntry>& others) {
  for (CodedEntry& code : codes) {
    if (!code.CodingSchemeDesignator.empty()) continue;
    const auto same = std::ranges::find_if(others, [&](const CodedEntry& other) {
      return ZRUpperCase(other.Code) == ZRUpperCase(code.Code);
    });
    if (same != others.end()) code.CodingSchemeDesignator = same->CodingSchemeDesignator;
  }
}

// Each code once, as the database has them. Half a code would be another one, so what is too long
// for it stays in the object alone.
std::vector<StoredCode> CodesOf(const TZRDicomObject& object, StudyCodes kind) {
  std::vector<StoredCode> codes;
  for (const CodedEntry& entry : (object.StudyAttribute.*Sequence(kind)).Items()) {
    StoredCode code{entry.Code, entry.Description, entry.CodingSchemeDesignator};
    if (kind == StudyCodes::Procedures) {
      code.Code = ZRUpperCase(code.Code);
      code.Description = ZRUpperCase(code.Description);
    }
    const bool is_known = std::ranges::count(codes, code.Code, &StoredCode::Code) > 0;
    if (!is_known && TrimAndTruncate(code.Code, 64) == code.Code) codes.push_back(std::move(code));
  }
  return codes;
}

void WriteStudyCodes(const ImportStep& step, const DbRow& study, StudyCodes kind,
                     Precedence precedence, const std::function<void()>& before_change) {
  CodeStep(step).Write(study, kind, precedence, before_change);
}

}  // namespace station
