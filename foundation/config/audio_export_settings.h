/*
 * Declares the settings for exporting dictations: how often to query, where files go and how their
 * names are put together. All of them lie in the station store, which holds one value for all
 * users. Work types come in pairs, an ordinary one and a STAT one, each with an ID and a
 * description.
 */
#pragma once

#include "foundation/config/config_section.h"

namespace station {

// Export of dictations to a transcription service.
// clang-format off
struct TConfigMDIntouch : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRInteger MDIntouchQueryWaitTicks{station, "Audio Export Query Interval", 5000, {1000, 300000}};
  IZRString MDIntouchOutputDir{station, "Audio Export Output Directory", R"(C:\program files\tolvane\mdintouch)"};
  // Kept as text, not as an IZRBoolean, so callers get "N" and not false.
  IZRString MDIntouchEnabled{station, "Audio Export Enabled", "N"};
  IZRString MDIntouchWorktypeDescription{station, "Audio Export Worktype Description", "Worktype Description"};
  IZRString MDIntouchSTATWorktypeDescription{station, "Audio Export STAT Worktype Description", "STAT Worktype Description"};
  IZRInteger MDIntouchStudyReadStatus{station, "Audio Export Study Read Status", 180, {0, 200000}};
  IZRString MDIntouchTransAccount{station, "Audio Export Transcription Account", "trans"};
  IZRString MDIntouchWorktypeID{station, "Audio Export Worktype ID", "1"};
  IZRString MDIntouchSTATWorktypeID{station, "Audio Export STAT Worktype ID", "2"};
  // Names between percent signs are placeholders; the ^ between them is literal and separates the
  // parts of the file name.
  IZRString MDIntouchFileNameFormat{station, "Audio Export File Name Format", "%WORKTYPEID%^%WORKTYPEDESC%^%TRANS%^%READPHYID%^%FILESIZE%^%CURRENTDATETIME%^%PATIENTID%"};
  IZRString MDIntouchPhysicianNameFormat{station, "Audio Export Physician Name Format", "%LASTNAME%, %FIRSTNAME% %MIDDLENAME% %SUFFIX% %PREFIX%"};
};
// clang-format on

}  // namespace station
