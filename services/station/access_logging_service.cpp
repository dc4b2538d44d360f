#include "contract/zraccessmanagement.h"
#include "host/services/registration.h"

namespace station {
namespace {

using Text = const std::string&;

// Servers of whole practices record by this interface who looked at what. A station accepts the
// calls and records nothing: its own audit has services of its own.
class TLogUserAccessService : public ILogUserAccessService {
 public:
  void LogUserSaveObjectAction(Text, Text, Text) override {}
  void LogViewStudyInfo(Text, Text) override {}
  void LogViewPatientInfo(Text, Text, Text) override {}
  void LogPatientAccess(Text, Text, Text, Text, TDateTime, Text, Text, Text, int, int) override {}
  void LogStudyAccess(Text, Text, Text, Text, Text, Text, Text, TDateTime, TDateTime, Text, Text,
                      Text, int, int, int) override {}
  void LogSimpleStudyAccess(Text, Text, TDateTime, Text, Text, Text, int, int, int) override {}
  void LogStudyByStudyInstanceUID(Text, Text, TDateTime, Text, Text, Text, int, int) override {}

  TEntryValidationResult ValidateStudyAccess(int) override {
    return TEntryValidationResult::vrUnknown;
  }
  TEntryValidationResult ValidatePatientAccess(int) override {
    return TEntryValidationResult::vrUnknown;
  }
  TEntryValidationResult ValidateActivityAudit(int) override {
    return TEntryValidationResult::vrUnknown;
  }
  bool ProcessUpdateAccessAuthentication(int) override { return true; }

  void AddActivityAudit(int, Text, Text, TDateTime, Text, int, Text) override {}
  void LogWADOViewReport(Text, Text, TDateTime, Text, bool) override {}
  void LogWADOViewImage(Text, Text, TDateTime, Text, bool) override {}
  void LogWADOAccessAudio(Text, Text, TDateTime, Text, bool) override {}
};

const ServiceRegistration<TLogUserAccessService> registration{"LogUserAccessService"};

}  // namespace
}  // namespace station
