#include "services/clinical/reminder_templates.h"

#include <algorithm>

#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "services/base/batch_save.h"
#include "services/messages/email_message.h"

namespace station {
namespace {

const Table<TPatientReminderTemplate> kTemplates{
    {.name = "PATIENTREMINDERTEMPLATES",
     .key = "TemplateID",
     .exchangeable = "TemplateName",
     .not_saved = {"HTMLBody"},
     // Both bodies lie in one column.
     .joined = {{"PlainTextBody", "T.TEMPLATEBODY"}},
     .uses = {{4, "PATIENTREMINDERS", "PATIENTREMINDERTEMPLATEID"}}}};

// XML has no place for them.
std::string WithoutControlCharacters(std::string text) {
  std::erase_if(text,
                [](unsigned char c) { return (c < 0x20 && c != '\n' && c != '\r') || c == 0x7F; });
  return text;
}

void ReadBodies(TPatientReminderTemplate& message) {
  TZREmailMessage bodies;
  try {
    bodies.SetSerializedStr(WithoutControlCharacters(message.PlainTextBody));
  } catch (const std::exception& failure) {
    LogMsgFmt("The reminder template %s has no readable text: %s", message.TemplateName,
              failure.what());
    bodies.Clear();
  }
  message.PlainTextBody = bodies.MessageBodyPlainText();
  message.HTMLBody = bodies.MessageBodyHtml();
}

void SaveBodies(DbClient& db, const TPatientReminderTemplate& message) {
  TZREmailMessage bodies;
  bodies.SetMessageBodyPlainText(WithoutControlCharacters(message.PlainTextBody));
  bodies.SetMessageBodyHtml(WithoutControlCharacters(message.HTMLBody));
  Execute(db, {"UPDATE PATIENTREMINDERTEMPLATES SET TEMPLATEBODY = ? WHERE TEMPLATEID = ?",
               bodies.SerializedStr(), message.TemplateID});
}

class TPatientReminderTemplateService : public TZRSecureRemoteADODataModule,
                                        public IPatientReminderTemplateService {
 public:
  TPatientReminderTemplateInfoList GetReminderTemplates() override {
    return ReadReminderTemplates(*this, {"ORDER BY T.TEMPLATENAME COLLATE UNICODE_CI_AI"});
  }

  TDBPostResultInfo PostReminderTemplates(
      const TPatientReminderTemplateInfoList& PatientReminderTemplateList,
      const IntArray& DeletionIDs, TPatientReminderTemplateInfoList& SuccessModels,
      TPatientReminderTemplateInfoList& FailureModels, IntArray& OldSuccessIDs) override {
    return BatchSave(
        *this, kTemplates, PatientReminderTemplateList, DeletionIDs, SuccessModels, FailureModels,
        OldSuccessIDs,
        {.details = [this](const TPatientReminderTemplate& saved) { SaveBodies(*this, saved); }});
  }
};

const ServiceRegistration<TPatientReminderTemplateService> registration{
    "PatientReminderTemplateService"};

}  // namespace

TPatientReminderTemplateInfoList ReadReminderTemplates(DbClient& db, const Sql& rest) {
  auto templates = ReadAll(db, kTemplates, rest);
  for (TPatientReminderTemplate& message : templates) ReadBodies(message);
  return templates;
}

}  // namespace station
