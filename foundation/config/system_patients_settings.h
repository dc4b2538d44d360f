#pragma once

#include "foundation/config/config_section.h"

namespace station {

// Patients: their data, how it is typed in, what they pay, and what they are told.
// clang-format off
struct PatientSettings : ConfigSection {
  using ConfigSection::ConfigSection;

  IZRBoolean EnablePatientLink{station, "Enable patient link", true};
  IZRBoolean AllowInstitutionEditing{station, "Allow Free Text Entering of Institution Name", true};
  IZRBoolean AllowDepartmentEditing{station, "Allow Free Text Entering of Department Field", true};
  IZRBoolean AllowRoomEditing{station, "Allow Free Text Entering of Room Field", true};
  IZRBoolean AllowBodyPartEditing{station, "Allow Free Text Entering of Body Part", true};
  IZRBoolean AllowAssignedPersonnelEditing{station, "Allow Free Text Entering of Assigned Personnel", true};
  IZRBoolean AllowStudyDescriptionEditing{station, "Allow Free Text Entering of Study Description", true};
  IZRBoolean AllowPatientLanguageEditing{station, "Allow Free Text Entering of Patient Language", true};
  IZRBoolean AutoFillPhysicianName{station, "Auto-fill physician name", true};
  IZRBoolean OpenNewStudyAfterNewPatientRegistration{station, "Open New Study after New Patient Info", true};
  IZRBoolean UseSSNFieldForPatientConflict{station, "Use SSN Field for Patient Conflict Matching", false};
  IZRBoolean LockIssuerOfPatientID{station, "Lock Issuer of PatientID", false};
  IZRBoolean AutoUpdateOnPatientIDIssuerAndLastNameConflict{station, "Automatically update patient info if PatientID, Issuer and LastName match", false};
  IZRBoolean AllowMUNoRecorded{station, R"(Allow MU "No Recorded" Item Values)", false};
  IZRBoolean AllowCaseSensitivePersonName{station, "Allow Case Sensitive Person Name", false};
  IZRInteger MaxNumPatientsOnLink{station, "Max number of patients on a link", 10, {2}};
  IZRInteger RequiredFieldColor{station, "Required Field Color", 16711680};
  IZRInteger RequiredFieldStyle{station, "Required Field Style", 1, {0, 1}};
  IZRInteger PatientConflictProcessingRule{station, "Patient Conflict Processing Rule", 0, {0, 1}};
  IZRInteger PatientStudyTrackerRetryInterval{station, "Patient Study Tracker Retry Interval(s)", 30, {1, 1800}};
  IZRInteger PatientListTaskTaskProcess{station, "Patient List Task Max records to process", 500, {1, 50000}};
  IZRInteger PatientListTaskRefreshInterval{station, "Patient List Task Refresh Interval (s)", 30, {1, 1800}};
  IZRInteger MaxPatientRemindersDisplayed{station, "Max Patient Reminders to Display", 100, {1, 100000}};
  IZRInteger MaxPatientReminderEmailsToProcess{station, "Max Patient Reminder Emails to Process", 10, {1, 100}};
  IZRInteger PatientReminderTaskRefreshInterval{station, "Patient Reminder Task Refresh Interval (s)", 30, {1, 1800}};
  IZRInteger PatientReminderTrackerRefreshInterval{station, "Patient Reminder Tracker Task Refresh Interval (s)", 30, {1, 1800}};
  IZRInteger PatientReminderTrackerListTimeout{station, "Patient Reminder Tracker List Timeout (m)", 5, {1, 1800}};
  IZRInteger MaxPatientVisitStatsProcessRecords{station, "Patient Visit Stats Task Max Records to process", 100, {1, 50000}};
  IZRInteger PatientVisitStatsQueueProcessInterval{station, "Patient Visit Stats Queue Process Retry Interval(s)", 30, {1, 1800}};
  IZRString PhysicianDisplayNameFormat{station, "Physician Display Name Format", "%LASTNAME%, %FIRSTNAME% %MIDDLENAME% %SUFFIX% %PREFIX%"};
  IZRString DisplayNameFormat{station, "Display Name Format", "%LASTNAME%, %FIRSTNAME% %MIDDLENAME% %SUFFIX% %PREFIX%"};
  IZRString DisplayNameInitialsFormat{station, "Display Name Initials Format", "%FIRSTNAME%.%LASTNAME%."};
  IZRString InstitutionCountry{station, "Institution Country", "USA"};
  IZRString TolvaneIDPrefix{station, "TolVane ID Prefix", "TLV"};
  IZRString TolvaneStudyIDPrefix{station, "TolVane Study ID Prefix", "TLV"};
  IZRString DefaultIssuerOfPatientID{station, "Default Issuer of PatientID"};
  IZRString DefaultCountry{station, "Default Country", "US"};
  IZRString PatientDefaultLanguage{station, "Patient Default Language", "DECLINED"};
  IZRBoolean NeverConfirmReopenPE{user, "Never ask me to close and reopen Patient Explorer", false};
  IZRBoolean ShowInactiveProblems{user, "Show Only Inactive Problems", false};

  IZRBoolean EnableCountryListMasks{station, "Enable Country List Masks", false};
  IZRString MaskPhone{station, "Mask Phone Number", R"(!999\-000\-0000;1;_)"};
  IZRString MaskZipCode{station, "Mask Zip Code", R"(00000\-9999;1;_)"};
  IZRString MaskSSN{station, "Mask SSN", R"(000\-00\-0000;1;_)"};
  IZRString MaskPatientID{station, "Mask Patient ID"};
  IZRString MaskAccountNumber{station, "Mask Account Number"};
  IZRString MaskState{station, "Mask State", "LL;1;_"};
  IZRString MaskAccessionNumber{station, "Mask Accession Number"};
  IZRString MaskCurrency{station, "Mask (uses the Regular Expression language) Currency", R"([0-9]{0,3}\.{1,1}[0-9]{0,2})"};
  IZRString MaskAmount{station, "Mask (uses the Regular Expression language) Amount", R"(([1-9]{1,1}\,?)?[0-9]{0,3}\.{1,1}[0-9]{0,2})"};
  IZRString VaccineAmount{station, "Immunization Vaccine Amount", R"([0-9]{0,4}\.{1,1}[0-9]{0,2})"};
  IZRString MaskLargeCurrency{station, "Mask (uses the Regular Expression language) Large Currency", R"([0-9]{0,13}\.{1,1}[0-9]{0,2})"};
  IZRString MaskCount{station, "Mask (Uses the Regular Expression Language) Count", "[1-9]|[1-9][0-9]|[1-9][0-9][0-9]"};
  IZRString CoPayPercentMask{station, "CoPay Percentage Mask (Uses the Regular Expression Language)", "[0-9]|[1-9][0-9]|[1-9][0-9][0-9]"};
  IZRString MaskWindowLevel{station, "Mask (uses the Regular Expression language) Window Level", R"([0-9]{0,5}\.{1,1}[0-9]{0,2})"};
  IZRString MaskWindowCenter{station, "Mask (uses the Regular Expression language) Window Center", R"((-[0-9]{0,5} | [0-9]{0,5})\.{1,1}[0-9]{0,2})"};
  IZRString MaskWindowLower{station, "Mask (uses the Regular Expression language) Window Lower", R"((-[0-9]{0,5} | [0-9]{0,5})\.{1,1}[0-9]{0,2})"};
  IZRString MaskWindowUpper{station, "Mask (uses the Regular Expression language) Window Upper", R"((-[0-9]{0,5} | [0-9]{0,5})\.{1,1}[0-9]{0,2})"};
  IZRString DicomFilmSizeMask{station, "Dicom Film Size Mask", R"([0-9]{0,4}\.{1,1}[0-9]{0,4})"};
  IZRString HomePhoneMaskSimple{station, "Home Phone Simple Mask", R"(!\(000\)000-0000;0;_)"};
  IZRString HomePhoneMaskExtended{station, "Home Phone Extended Mask"};
  IZRString BusinessPhoneMaskSimple{station, "Business Phone Simple Mask", R"(!\(000\)000-0000;0;_)"};
  IZRString BusinessPhoneMaskExtended{station, "Business Phone Extended Mask", R"(\(000\)000-0000\X99999;0;_)"};
  IZRString CellPhoneMaskSimple{station, "Cell Phone Simple Mask", R"(!\(000\)000-0000;0;_)"};
  IZRString CellPhoneMaskExtended{station, "Cell Phone Extended Mask"};
  IZRString FaxMaskSimple{station, "Fax Phone Simple Mask", R"(!\(000\)000-0000;0;_)"};
  IZRString FaxMaskExtended{station, "Fax Phone Extended Mask"};
  IZRString SSNMaskSimple{station, "SSN Simple Mask", R"(000\-00\-0000;0;_)"};
  IZRString SSNMaskExtended{station, "SSN Extended Mask"};
  IZRString ZipCodeMaskSimple{station, "Zip Code Simple Mask", "00000;0;_"};
  IZRString ZipCodeMaskExtended{station, "Zip Code Extended Mask", "00000;0;_"};
  IZRString QuantityMask{station, "Quantity Mask(Uses the Regular Expression Language) Count", "[1-9]|[1-9][0-9]"};
  IZRString SSNTitle{station, "SSN Title", "SSN:"};
  IZRString WebPortalSSNMask{station, "WebPortal SSN Mask", "###-##-####"};
  IZRString MobilePortalPhoneMask{station, "Mobile Portal Phone Mask", "(###)###-####"};
  IZRString OHIPNumberMask{station, "OHIP Number Mask", R"(0000\-000\-000;0;_)"};
  IZRString MaskGroupNPI{station, "Mask Group NPI", "!0000000000;1;_"};

  IZRBoolean RequireDiagnosisCodeToPostCharge{station, "Require Diagnosis Code to Post Charge", true};
  IZRBoolean CheckInsurance{station, "Check Patient's Insurance on Order Placement/Scheduling", true};
  IZRBoolean CheckInsuranceCarrierID{station, "Check Insurance Company's Carrier ID", true};
  IZRBoolean CompleteChargePostingWithoutHL7{station, "Complete Charge Posting Without HL7", true};
  IZRBoolean InsuranceStatusMonthlyReset{station, "Insurance Status Monthly Reset", true};
  IZRBoolean CheckSelfPayFinancialType{station, "Check Self Pay Financial Type", true};
  IZRBoolean EnableWaiver{station, "Enable Waiver", false};
  IZRBoolean VerifyFeeSchedule{station, "Verify Fee Schedule For Study", false};
  IZRBoolean EnablePatientFinancialType{station, "Enable Patient Financial Type Modification", false};
  IZRInteger BillingIDCustomEditNumber{station, "Billing ID Custom Edit Number", 1, {1, 6}};
  IZRInteger InsuranceCoverageInspectionInterval{station, "Insurance Coverage Inspection Interval(s)", 600, {300, 1800}};
  IZRInteger InsuranceCoverageInspectionMaxRecord{station, "Insurance Coverage Inspection Max Record", 500, {100}};
  IZRInteger SelfPayFinancialTypeID{station, "Financial Type ID of Self-Pay", 2, {1, 99}};
  IZRInteger DefaultFinancialTypeID{station, "Default Financial Type ID", 2, {1, 99}};
  IZRInteger InsuranceCompanyDefaultFinancialTypeID{station, "Financial Type Default ID of Insurance Company", 3, {1, 99}};
  IZRString DefaultFeeSchedule{station, "Default Fee Schedule"};
  IZRString DefaultSelfPayFeeSchedule{station, "Default SelfPay Fee Schedule"};

  IZRString DiagCodeEducationConnectURL{station, "Diag Code Education Connect URL", "https://apps.nlm.nih.gov/medlineplus/services/mpconnect.cfm"};
  IZRString DiagCodeEducationMainSearchCriteriaICD9{station, "Diag Code Education Main Search Criteria - ICD9", "?mainSearchCriteria.v.cs=2.16.840.1.113883.6.103"};
  IZRString DiagCodeEducationMainSearchCriteriaICD10{station, "Diag Code Education Main Search Criteria - ICD10", "?mainSearchCriteria.v.cs=2.16.840.1.113883.6.90"};
  IZRString DiagCodeEducationCodeSearchMacro{station, "Diag Code Education Code Search Macro", "&mainSearchCriteria.v.c=%CODE%"};
  IZRString DiagCodeEducationLanguageSettingMacro{station, "Diag Code Education Language Setting Macro", "&mainSearchCriteria.v.dn=&informationRecipient.languageCode.c=%LANGUAGE%"};
  IZRString ProblemCodeEducationConnectURL{station, "Problem Code Education Connect URL", "https://apps.nlm.nih.gov/medlineplus/services/mpconnect.cfm"};
  IZRString ProblemCodeEducationMainSearchCriteria{station, "Problem Code Education Main Search Criteria", "?mainSearchCriteria.v.cs=2.16.840.1.113883.6.96"};
  IZRString ProblemCodeEducationCodeSearchMacro{station, "Problem Code Education Code Search Macro", "&mainSearchCriteria.v.c=%CODE%"};
  IZRString ProblemCodeEducationLanguageSettingMacro{station, "Problem Code Education Language Setting Macro", "&mainSearchCriteria.v.dn=&informationRecipient.languageCode.c=%LANGUAGE%"};
  IZRString EducationConnectURL{station, "Education Connect URL", "https://apps.nlm.nih.gov/medlineplus/services/mpconnect.cfm"};
  IZRString EducationRXCUIMainSearchCriteria{station, "Education RXCUI Main Search Criteria", "?mainSearchCriteria.v.cs=2.16.840.1.113883.6.88"};
  IZRString EducationSNOMEDCTMainSearchCriteria{station, "Education SNOMED CT Main Search Criteria", "?mainSearchCriteria.v.cs=2.16.840.1.113883.6.96"};
  IZRString EducationLONICMainSearchCriteria{station, "Education LONIC Main Search Criteria", "?mainSearchCriteria.v.cs=2.16.840.1.113883.6.1"};
  IZRString EducationCodeSearchMacro{station, "Education Code Search Macro", "&mainSearchCriteria.v.c=%CODE%"};
  IZRString EducationLanguageSettingMacro{station, "Education Language Setting Macro", "&mainSearchCriteria.v.dn=&informationRecipient.languageCode.c=%LANGUAGE%"};
  IZRString LabResultCodeEducationConnectURL{station, "Lab Result Code Education Connect URL", "https://apps.nlm.nih.gov/medlineplus/services/mpconnect.cfm"};
  IZRString LabResultCodeEducationMainSearchCriteria{station, "Lab Result Code Education Main Search Criteria", "?mainSearchCriteria.v.cs=2.16.840.1.113883.6.1"};
  IZRString LabResultCodeEducationCodeSearchMacro{station, "Lab Result Code Education Code Search Macro", "&mainSearchCriteria.v.c=%LOINCCODE%"};
  IZRString LabResultCodeEducationLanguageSettingMacro{station, "Lab Result Code Education Language Setting Macro", "&informationRecipient.languageCode.c=%LANGUAGE%"};
  IZRString DefaultProcCodeEducationResourceURL{station_memo, "Default ProcCodes Education Resource URL", "https://www.radiologyinfo.org"};

  IZRBoolean MobilePortalUseEmbeddedPDFViewer{station, "Mobile Portal Use Embedded PDF Viewer", true};
  IZRBoolean MobilePortalDateCompUse24Hours{station, "Mobile Portal Date Component Uses 24 Hours", false};
  IZRInteger EmergencyAccessTimeout{station, "Emergency Access Time out(hr)", 24, {1, 6360}};
  IZRInteger MobilePortalDateCompStartYear{station, "Mobile Portal Date Component Start Year", 1900, {1799, 3000}};
  IZRInteger MobilePortalImagesToPreCache{station, "Mobile Portal Number of Images to Precache", 100, {10, 1000}};
  IZRString PortalSupportTitle{station, "Portal Support Title", "Tolvane Support"};
  IZRString WebNotice{station_memo, "Web Notice", "Welcome to Tessarondel!"};
  IZRString TermsOfUse{station_memo, "Terms of Use"};
  IZRString IndicationsForUse{station_memo, "Indications for Use"};
  IZRString PortalSupportURL{station_memo, "Portal Support URL"};
  IZRString EmergencyAccessWarningMsg{station_memo, "Emergency Access Warning", "You must have authorization from the Patient prior to viewing Protected Health Information. This access will be recorded in the Audit Trail and reviewed for compliance with the law. Do you want to continue?"};
};
// clang-format on

}  // namespace station
