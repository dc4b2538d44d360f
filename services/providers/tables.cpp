// Provider services that are their lists and nothing else.

#include "contract/provider_services.h"
#include "data/access/datasnap_module.h"
#include "host/services/registration.h"

namespace station {
namespace {

const std::vector<ProviderDefinition> kCacheDistribution{
    // Has the keys of the machines.
    {.name = "ClientMachineListProvider",
     .sql = "SELECT * FROM CLIENTMACHINELIST",
     .read_right = "ISADMIN",
     .write_right = "ISADMIN"},
    {.name = "ConnectionPathsProvider",
     .sql = "SELECT * FROM CONNECTIONPATHS",
     .write_right = "ISADMIN"},
    {.name = "ConnectionPathDetailsProvider",
     .sql = "SELECT * FROM CONNECTIONPATHDETAILS ORDER BY CONNECTIONPATHNAME, CONNECTIONITEMORDER",
     .write_right = "ISADMIN"},
    {.name = "ClientConnectionPathMappingsProvider",
     .sql = "SELECT * FROM CLIENTCONNECTIONPATHMAPPINGS",
     .write_right = "ISADMIN"},
};

class TCacheDistributionProviderService : public TZRADODataSnapModule,
                                          public ICacheDistributionProviderService {
 public:
  TCacheDistributionProviderService() { Publish(kCacheDistribution); }
};

const ServiceRegistration<TCacheDistributionProviderService> cache_distribution{
    "CacheDistributionProviderService"};

const std::vector<ProviderDefinition> kColorMapping{
    {.name = "ColorMappingProvider",
     .sql = "SELECT * FROM COLORMAPPING ORDER BY NAME",
     .write_right = "ISADMIN"},
    {.name = "ColorPaletteProvider",
     .sql = "SELECT * FROM COLORPALETTE WHERE PALETTEID = :PALETTEID ORDER BY GRAYVALUE",
     .write_right = "ISADMIN"},
    {.name = "ColorPaletteDisplayProvider",
     .sql = "SELECT * FROM COLORPALETTE ORDER BY PALETTEID, GRAYVALUE",
     .write_right = "ISADMIN",
     .client_sql = true},
    {.name = "GenPaletteIDProvider",
     .sql = "GEN_PALETTEID",
     .read_right = "ISADMIN",
     .write_right = "ISADMIN"},
    {.name = "GenColorPaletteIDProvider",
     .sql = "GEN_COLORPALETTEID",
     .read_right = "ISADMIN",
     .write_right = "ISADMIN"},
};

class TColorMappingProviderService : public TZRADODataSnapModule,
                                     public IColorMappingProviderService {
 public:
  TColorMappingProviderService() { Publish(kColorMapping); }
};

const ServiceRegistration<TColorMappingProviderService> color_mapping{
    "ColorMappingProviderService"};

const std::vector<ProviderDefinition> kStudyMatch{
    {.name = "CharacterizeStudyProvider",
     .sql = "SELECT * FROM CHARACTERIZE_STUDY(:STUDYINSTANCEUID)",
     .write_right = "ISADMIN"},
    {.name = "ModelInfoProvider",
     .sql = "SELECT MODELID, MODELNAME, QUERYTAGS FROM QUERYMODELDEFS",
     .key = {"MODELID"},
     .write_right = "ISADMIN"},
    {.name = "StudyMatchJobsProvider",
     .sql = "SELECT * FROM STUDYMATCHJOBS WHERE STUDYUID = :TESTSTUDYUID ORDER BY JOBID",
     .key = {"JOBID"},
     .write_right = "ISADMIN"},
    {.name = "DicomQueryInfoProvider",
     .sql =
         "SELECT P.GIVENNAME, P.MIDDLENAME, P.FAMILYNAME, P.NAMESUFFIX, P.NAMEPREFIX, P.PATIENTID,"
         " P.ISSUEROFPATIENTID, S.STUDYDATETIME, S.STUDYID, S.ACCESSIONNUMBER, S.SCHEDULEDMODALITY,"
         " S.PRIORITY, S.INSTITUTIONNAME, V.STATUS"
         " FROM PATIENTSTUDY S"
         " JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID"
         " JOIN STUDYSTATUSVALUES V ON V.STATUSORDER = S.STATUSORDER"
         " WHERE S.STUDYINSTANCEUID = :STUDYINSTANCEUID",
     .write_right = "ISADMIN"},
    {.name = "ConstraintFieldProvider",
     .sql = "SELECT * FROM CONSTRAINTFIELDDEFS WHERE CONSTRAINTFIELDID = :CONSTRAINTFIELDID",
     .key = {"CONSTRAINTFIELDID"},
     .write_right = "ISADMIN",
     .client_sql = true},
    {.name = "ConstraintProvider",
     .sql = "SELECT * FROM CONSTRAINTDEFS WHERE CONSTRAINTID = :CONSTRAINTID",
     .key = {"CONSTRAINTID"},
     .write_right = "ISADMIN",
     .client_sql = true},
    {.name = "MatchingGroupProvider",
     .sql = "SELECT * FROM CONSTRAINTGROUPDEFS WHERE GROUPID = :GROUPID",
     .key = {"GROUPID"},
     .write_right = "ISADMIN",
     .client_sql = true},
    {.name = "ConstraintMapProvider",
     .sql = "SELECT * FROM CONSTRAINTMAP WHERE CONSTRAINTID = :CONSTRAINTID",
     .write_right = "ISADMIN"},
    {.name = "GroupMapProvider",
     .sql = "SELECT * FROM CONSTRAINTGROUPMAP WHERE GROUPID = :GROUPID",
     .write_right = "ISADMIN"},
    {.name = "QueryModelMapProvider",
     .sql = "SELECT * FROM QUERYMODELMAP WHERE MODELID = :MODELID",
     .write_right = "ISADMIN"},
    {.name = "QueryModelProvider",
     .sql = "SELECT * FROM QUERYMODELDEFS WHERE MODELID = :MODELID",
     .key = {"MODELID"},
     .write_right = "ISADMIN",
     .client_sql = true},
    {.name = "StudyMatchesMapProvider",
     .sql = "SELECT * FROM STUDYMATCHESMAP WHERE PRIMARYUID = :PRIMARYUID",
     .key = {"PRIMARYUID", "MATCHEDUID"},
     .client_sql = true},
};

class TStudyMatchProviderService : public TZRADODataSnapModule, public IStudyMatchProviderService {
 public:
  TStudyMatchProviderService() { Publish(kStudyMatch); }
};

const ServiceRegistration<TStudyMatchProviderService> study_match{"StudyMatchProviderService"};

}  // namespace
}  // namespace station
