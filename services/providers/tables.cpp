// Provider services that are their lists and nothing else.

#include "contract/provider_services.h"
#include "data/access/datasnap_module.h"
#include "host/services/registration.h"

namespace station {
namespace {

const std::vector<ProviderDefinition> kCacheDistribution{
    {.name = "ClientMachineListProvider", .sql = "SELECT * FROM CLIENTMACHINELIST"},
    {.name = "ConnectionPathsProvider", .sql = "SELECT * FROM CONNECTIONPATHS"},
    {.name = "ConnectionPathDetailsProvider",
     .sql = "SELECT * FROM CONNECTIONPATHDETAILS ORDER BY CONNECTIONPATHNAME, CONNECTIONITEMORDER"},
    {.name = "ClientConnectionPathMappingsProvider",
     .sql = "SELECT * FROM CLIENTCONNECTIONPATHMAPPINGS"},
};

class TCacheDistributionProviderService : public TZRADODataSnapModule,
                                          public ICacheDistributionProviderService {
 public:
  TCacheDistributionProviderService() { Publish(kCacheDistribution); }
};

const ServiceRegistration<TCacheDistributionProviderService> cache_distribution{
    "CacheDistributionProviderService"};

const std::vector<ProviderDefinition> kColorMapping{
    {.name = "ColorMappingProvider", .sql = "SELECT * FROM COLORMAPPING ORDER BY NAME"},
    {.name = "ColorPaletteProvider",
     .sql = "SELECT * FROM COLORPALETTE WHERE PALETTEID = :PALETTEID ORDER BY GRAYVALUE"},
    {.name = "ColorPaletteDisplayProvider",
     .sql = "SELECT * FROM COLORPALETTE ORDER BY PALETTEID, GRAYVALUE",
     .client_sql = true},
    {.name = "GenPaletteIDProvider", .sql = "GEN_PALETTEID"},
    {.name = "GenColorPaletteIDProvider", .sql = "GEN_COLORPALETTEID"},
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
