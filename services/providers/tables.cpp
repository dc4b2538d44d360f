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

}  // namespace
}  // namespace station
