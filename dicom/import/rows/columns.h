#pragma once

#include <string>
#include <utility>
#include <vector>

#include "data/dicomtypes/address.h"
#include "data/dicomtypes/person_name.h"
#include "dicom/object.h"

namespace station {

// Which columns hold the same text as which attributes, or as which part of a name or an address.

template <class Whole>
using PartColumns = std::pair<const char*, std::string Whole::*>;

inline constexpr PartColumns<TZRDicomName> kNameColumns[] = {
    {"FAMILYNAME", &TZRDicomName::FamilyName},
    {"GIVENNAME", &TZRDicomName::GivenName},
    {"MIDDLENAME", &TZRDicomName::MiddleName},
    {"NAMESUFFIX", &TZRDicomName::Suffix},
    {"NAMEPREFIX", &TZRDicomName::Prefix}};

inline constexpr PartColumns<TZRDicomName> kMotherColumns[] = {
    {"MOTHERMAIDENLASTNAME", &TZRDicomName::FamilyName},
    {"MOTHERMAIDENFIRSTNAME", &TZRDicomName::GivenName}};

inline constexpr PartColumns<TDicomAddress> kAddressColumns[] = {
    {"ADDRESS", &TDicomAddress::StreetAddress},
    {"CITY", &TDicomAddress::City},
    {"STATE", &TDicomAddress::State},
    {"ZIPCODE", &TDicomAddress::ZipCode}};

inline constexpr std::pair<const char*, Text TZRPatientAttribute::*> kPatientColumns[] = {
    {"COUNTRY", &TZRPatientAttribute::CountryOfResidence},
    {"LANGUAGE", &TZRPatientAttribute::PatientsPrimaryLanguage},
    {"ETHNICITY", &TZRPatientAttribute::EthnicGroup},
    {"ACCOUNTNUMBER", &TZRPatientAttribute::InsuranceAccountNumber},
    {"NOTES", &TZRPatientAttribute::PatientComments}};

inline constexpr std::pair<const char*, Text TZRVisitAttribute::*> kVisitColumns[] = {
    {"PATIENTCLASS", &TZRVisitAttribute::RouteOfAdmissions},
    {"VISITDESCRIPTION", &TZRVisitAttribute::VisitComments},
    {"AMBULATORYSTATUS", &TZRVisitAttribute::AmbulatoryStatus}};

inline constexpr std::pair<const char*, Text TZRStudyAttribute::*> kStudyColumns[] = {
    {"STUDYDESCRIPTION", &TZRStudyAttribute::StudyDescription},
    {"STUDYID", &TZRStudyAttribute::StudyID},
    {"ACCESSIONNUMBER", &TZRStudyAttribute::AccessionNumber},
    {"INSTITUTIONNAME", &TZRStudyAttribute::InstitutionName},
    {"REQPROCEDUREID", &TZRStudyAttribute::RequestedProcedureID},
    {"COMMENTS", &TZRStudyAttribute::StudyComments},
    {"PATLOCDESC", &TZRStudyAttribute::CurrentPatientLocation},
    {"CLINICALNOTES", &TZRStudyAttribute::AdditionalPatientHistory},
    {"SCHEDULEDEXAMROOM", &TZRStudyAttribute::ScheduledStudyLocation},
    {"PATLOCROOMDESC", &TZRStudyAttribute::PatientsInstitutionResidence}};

// Of these, what stations make of the study's key where no object tells it.
inline constexpr std::pair<const char*, Text TZRStudyAttribute::*> kStudyNumbers[] = {
    {"ACCESSIONNUMBER", &TZRStudyAttribute::AccessionNumber},
    {"STUDYID", &TZRStudyAttribute::StudyID},
    {"REQPROCEDUREID", &TZRStudyAttribute::RequestedProcedureID}};

inline constexpr std::pair<const char*, Text TZRSeriesAttribute::*> kSeriesColumns[] = {
    {"SERIESDESCRIPTION", &TZRSeriesAttribute::SeriesDescription},
    {"BODYPARTEXAMINED", &TZRSeriesAttribute::BodyPartExamined},
    {"LATERALITY", &TZRSeriesAttribute::Laterality}};

// By PLAYERTYPE.
inline constexpr Text TZRStudyAttribute::*kPlayerNames[] = {
    &TZRStudyAttribute::ReadingPhysicianName, &TZRStudyAttribute::ReferringPhysicianName,
    &TZRStudyAttribute::PerformingPhysicianName, &TZRStudyAttribute::OperatorName,
    &TZRStudyAttribute::TranscriptionistName};

// An object may name several people in one role, such as two technologists; a study knows one of
// them: whom it has already, or else the first.
TZRDicomName PersonInRole(const std::string& names, const TZRDicomName& known);

// Gives codes that lack their scheme the one that the same code has among others. The database
// doesn't know the schemes of codes that came with images, and without it a code means nothing
// elsewhere.
void FillCodingSchemes(std::vector<CodedEntry>& codes, const std::vector<CodedEntry>& others);

}  // namespace station
