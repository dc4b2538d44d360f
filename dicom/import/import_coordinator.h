#pragma once

#include <memory>

#include "dicom/import/rows/import_module.h"
#include "platform/exceptions.h"

namespace station {

// The object would take its study back behind a status that protects it.
class EProcessAttributeException : public EStationError {
 public:
  using EStationError::EStationError;
};

// The station's rules for an object that is imported here. TDicomReceiveModule adds the settings of
// the station that has sent it. Any number of threads may use one.
class TImportCoordinatorModule : public ImportRules {
 public:
  // Refuses an object that comes with an earlier status than the protected one its study has.
  // Reports are taken at any time.
  void ProcessStatusAttribute(int study_status, int object_status,
                              const TZRDicomObject& object) override;

  // Makes of an arriving object what the station wants to have. Returns whether that is another one
  // than was stored of it before (ImportOptions::is_changed). Throws ESkipObject for one that it
  // doesn't want, and EDicomScript when a script has failed, which may have left the object half
  // changed.
  virtual bool PreprocessObject(TZRDicomObject&) { return false; }
  // The last chance to change an object: its rows are written, its file is not. Throws the same.
  virtual void PostProcessObject(TZRDicomObject&) {}
  // The same rules for an object that comes once more because its script has failed. Null where
  // there are no scripts.
  virtual std::unique_ptr<TImportCoordinatorModule> WithoutScript() const { return nullptr; }
};

// The one that the options name, or else the station's own.
TImportCoordinatorModule& Coordinator(const ImportOptions& options);

}  // namespace station
