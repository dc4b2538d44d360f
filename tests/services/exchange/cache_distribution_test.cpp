// An administrator tells machines where to take their studies from.

#include <gmock/gmock.h>

#include "contract/cache_distribution_service.h"
#include "services/exchange/connection_paths.h"
#include "services/exchange/machine_paths.h"
#include "tests/services/service_test.h"

namespace station {
namespace {

using enum TZRConnectionItemTypes;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

TConnectionItem Item(TZRConnectionItemTypes type, const std::string& name = {},
                     const std::string& location = {}) {
  TConnectionItem item;
  item.ConnectionItemType = type;
  item.ConnectionItemName = name;
  item.Location = location;
  return item;
}

TConnectionPath Path(const std::string& name, const std::vector<TConnectionItem>& items) {
  TConnectionPath path;
  path.ConnectionPathName = name;
  for (const TConnectionItem& item : items) path.ConnectionItemArray.Add(item);
  return path;
}

const TConnectionItem kStation = Item(ctTessarondel);
const TConnectionItem kOwnCache = Item(ctLocalCache);
const TConnectionItem kServer = Item(ctBrandolwick);
const TConnectionItem kShared = Item(ctStandAloneCache, "SHARED", "shared:80");

TEST(ConnectionPaths, LeadFromAStationToTheServer) {
  const struct {
    std::vector<TConnectionItem> items;
    const char* reason;  // the last line; none: it is valid
  } cases[] = {
      {{kStation, kOwnCache, kShared, kServer}, nullptr},
      {{kShared, kServer}, nullptr},
      {{}, "no Connection Items are defined."},
      {{kStation},
       "Tessarondel is not a valid terminating Connection Item. Connection Path is"
       " invalid.\r"},
      {{kStation, kServer, kOwnCache},
       "Brandolwick is not a valid intermediate Connection Item in"
       " Connection Path, P. Connection Path is invalid.\r"},
      {{kOwnCache, kServer},
       "Tessarondel's Local Cache is not a valid starting Connection Item in"
       " Connection Path, P. Connection Path is invalid.\r"},
      {{kStation, kShared, kOwnCache, kServer},
       "Hellandor ( SHARED, shared:80 ) cannot connect to"
       " Tessarondel's Local Cache in Connection Path, P."
       " Connection Path is invalid.\r"},
      {{kStation, kShared, kShared, kServer},
       "is not a unique Connection Item in Connection Path,"
       " P. Connection Path is invalid.\r"},
      {{kStation, Item(ctStandAloneCache), kServer},
       "is not a valid Connection Item in Connection"
       " Path, P. Connection Path is invalid.\r"},
  };
  const auto ends_at_the_cache = [](const std::string&) {
    List<TConnectionPath> paths;
    paths.Add(Path("OTHER", {kStation, kShared}));
    return paths;
  };
  for (const auto& [items, reason] : cases) {
    std::string reasons;
    EXPECT_EQ(IsValidConnectionPath(Path("P", items), ends_at_the_cache, reasons), !reason);
    EXPECT_THAT(reasons, EndsWith(reason ? reason : ""));
  }
}

class CacheDistributionTest : public ServiceTest {
 protected:
  CacheDistributionTest() : caches(LogIn("admin")) {}

  std::vector<std::string> Sources(const std::string& machine) {
    std::string path;
    const StringArray sources = caches.GetConnectionList(machine, path);
    return {sources.begin(), sources.end()};
  }

  CoCacheDistributionService caches;
};

TEST_F(CacheDistributionTest, MachinesRegisterUnderNamesAndKeysOfTheirOwn) {
  std::string name, key, second_key;
  ASSERT_TRUE(caches.AddNewClientMachine(Item(ctLocalCache, "ws1 (CACHE)"), name, key));
  EXPECT_EQ(name, "WS1");
  ASSERT_TRUE(caches.AddNewClientMachine(Item(ctLocalCache, "ws1 (CACHE)"), name, second_key));
  EXPECT_EQ(name, "WS11");
  EXPECT_THAT(key, SizeIs(16));
  EXPECT_NE(key, second_key);
  EXPECT_THAT(caches.ReturnAllClients(ctUnknown), ElementsAre("WS1 (CACHE)", "WS11 (CACHE)"));

  AddUser("smith");
  CoCacheDistributionService user(LogIn("smith"));
  EXPECT_EQ(caches.GetClientMachineItem("ws1 (cache)")->ClientKey, key);
  EXPECT_EQ(user.GetClientMachineItem("ws1 (cache)")->ClientKey, "") << "a secret";

  std::string kept;
  EXPECT_EQ(caches.UpdateClientMachine("ws1 (cache)", Item(ctLocalCache, "ws2 (cache)"), kept)
                .ErrorMessage,
            "");
  EXPECT_EQ(kept, key);
  EXPECT_THAT(caches.UpdateClientMachine("ws1 (cache)", Item(ctLocalCache, "x"), kept).ErrorMessage,
              HasSubstr("no machine"));
  ASSERT_TRUE(caches.UpdateClientKey("ws2 (cache)", kept));
  EXPECT_NE(kept, key);
}

TEST_F(CacheDistributionTest, StationsFindTheirStudiesAlongTheirPath) {
  std::string name;
  EXPECT_THAT(Sources("ws1"), ElementsAre("BRANDOLWICK"));
  caches.AddConnectionPath(Path("EAST", {kStation, kOwnCache, kShared, kServer}));
  caches.UpdateClientConnectionPathMapping(Item(ctTessarondel, "ws1"), "", "EAST");
  EXPECT_THAT(Sources("ws1"), ElementsAre("shared:80", "BRANDOLWICK"));
  EXPECT_THAT(caches.GetMappedClientsForConnectionPath("EAST", ctUnknown),
              ElementsAre("SHARED", "WS1", "WS1 (CACHE)"));
  EXPECT_THAT(caches.GetClientsConnectedHellandor(), SizeIs(3));
  EXPECT_THROW(caches.RemoveConnectionPath("EAST"), ECacheDistribution) << "it is used";
  EXPECT_THROW(caches.RemoveConnectionPath("DEFAULT"), ECacheDistribution);

  // Another path in its place takes along whom it has a place for. The cache keeps its key.
  const std::string key = caches.GetClientMachineItem("SHARED")->ClientKey;
  bool all = true;
  const TErrorResult result = caches.UpdateConnectionPathWithValidate(
      *caches.GetConnectionPath("EAST"), Path("WEST", {kStation, kShared, kServer}), all);
  EXPECT_EQ(result.ErrorMessage, "");
  EXPECT_FALSE(all) << "the station's own cache has no place there";
  EXPECT_THAT(caches.ReturnAllConnectionPaths(), ElementsAre("DEFAULT", "WEST"));
  EXPECT_THAT(Sources("ws1"), ElementsAre("shared:80", "BRANDOLWICK"));
  EXPECT_EQ(caches.GetClientMachineItem("SHARED")->ClientKey, key);

  const TConnectionPath west = *caches.GetConnectionPath("WEST");
  const TConnectionItem readdressed = Item(ctStandAloneCache, "SHARED", "other:80");
  caches.UpdateConnectionPath(west, Path("WEST", {kStation, readdressed, kServer}), all);
  EXPECT_THAT(Sources("ws1"), ElementsAre("other:80", "BRANDOLWICK")) << "at its new address";
  caches.UpdateConnectionPath(west, west, all);
  EXPECT_THAT(Sources("ws1"), ElementsAre("other:80", "BRANDOLWICK")) << "whatever old forms say";

  std::string kept;
  caches.UpdateClientMachine("SHARED", Item(ctStandAloneCache, "moved", "moved:80"), kept);
  EXPECT_THAT(Sources("ws1"), ElementsAre("moved:80", "BRANDOLWICK")) << "under its new name";
  Execute(
      "UPDATE CLIENTMACHINELIST SET CLIENTMACHINENAME = 'BACK' WHERE CLIENTMACHINENAME = 'MOVED'");
  EXPECT_THAT(Sources("ws1"), ElementsAre("moved:80", "BRANDOLWICK")) << "as lists rename it";

  caches.RemoveClientMachine("ws1");
  caches.RemoveConnectionPath("WEST");
  EXPECT_THAT(caches.ReturnAllMappedClients(ctStandAloneCache), IsEmpty());
}

TEST_F(CacheDistributionTest, MachinesShareAPathThatHasAPlaceForEachOfThem) {
  caches.AddConnectionPath(Path("EAST", {kStation, kShared, kServer}));
  const auto path_of = [&](const StringArray& machines, TZRConnectionItemTypes type) {
    return caches.GetConnectionPathForClients(machines, type);
  };
  std::string key;
  caches.AddClientMachine(Item(ctStandAloneCache, "OTHER"), key);
  caches.AddClientConnectionPathMapping("other", "EAST");
  EXPECT_EQ(path_of({"shared"}, ctStandAloneCache), "EAST");
  EXPECT_EQ(path_of({"other"}, ctStandAloneCache), "");
  EXPECT_EQ(path_of({"shared", "other"}, ctStandAloneCache), "");
  const std::string longest(64, 'w');  // and that of its cache is longer
  for (const std::string& station : {std::string("ws1"), std::string("ws2"), longest}) {
    caches.UpdateClientConnectionPathMapping(Item(ctTessarondel, station), "", "EAST");
  }
  EXPECT_EQ(path_of({"ws1", "ws2", longest}, ctTessarondel), "EAST");
}

TEST_F(CacheDistributionTest, APathThatBeginsWithACacheCanBeChanged) {
  caches.AddConnectionPath(Path("THERE", {kStation, kShared}));
  const TConnectionPath onwards = Path("ONWARDS", {kShared, kServer});
  const auto replace = [&](const TConnectionPath& old, const TConnectionPath& path) {
    bool all = false;
    return caches.UpdateConnectionPathWithValidate(old, path, all).ErrorMessage;
  };
  EXPECT_EQ(replace({}, onwards), "");
  const TConnectionItem other = Item(ctStandAloneCache, "OTHER", "other:80");
  EXPECT_EQ(replace(onwards, Path("FARTHER", {kShared, other, kServer})), "");
  EXPECT_THAT(Sources("shared"), ElementsAre("other:80", "BRANDOLWICK"));
  EXPECT_THAT(replace({}, onwards), HasSubstr("appears as a starting")) << "there is one already";
  const TConnectionPath renamed = Path("RENAMED", {kStation, kServer});
  EXPECT_THAT(replace(renamed, renamed), HasSubstr("has deleted RENAMED"));
  EXPECT_THAT(replace({}, Path(" ", {kStation, kServer})), HasSubstr("needs a name"));
}

TEST_F(CacheDistributionTest, CachesDontTakeStudiesFromEachOtherInARing) {
  const TConnectionItem other = Item(ctStandAloneCache, "OTHER", "other:80");
  caches.AddConnectionPath(Path("THERE", {kShared, other}));
  EXPECT_FALSE(caches.DoesConnectionPathConnectToBrandolwick("THERE"));
  caches.AddConnectionPath(Path("BACK", {other, kShared}));
  EXPECT_THAT(caches.ReturnAllMappedClients(ctStandAloneCache), ElementsAre("SHARED"));
  const TErrorResult refusal = caches.AddClientConnectionPathMappingWithValidate("other", "BACK");
  EXPECT_THAT(refusal.ErrorMessage, HasSubstr("from itself"));
  EXPECT_FALSE(caches.DoesConnectionPathConnectToBrandolwick("BACK"));
  EXPECT_THAT(Sources("other"), ElementsAre("BRANDOLWICK"));
  EXPECT_EQ(caches.AddClientConnectionPathMappingWithValidate("nobody", "BACK").ErrorCode, 2);

  caches.AddConnectionPath(Path("EAST", {kStation, other, kShared, kServer}));
  caches.RemoveClientMachine("other");
  EXPECT_THAT(Sources("shared"), ElementsAre("BRANDOLWICK")) << "not from itself";
}

}  // namespace
}  // namespace station
