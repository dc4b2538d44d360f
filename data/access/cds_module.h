#pragma once

#include <string>
#include <vector>

#include "data/access/datasnap_connection.h"

namespace station {

class TZRClientDataSet;

// A dataset to be opened together with others, perhaps from another provider service.
struct TCDSRecord {
  TCDSRecord(TZRClientDataSet& dataset, std::string service = {})
      : ClientDataSet(&dataset), ServiceName(std::move(service)) {}

  TZRClientDataSet* ClientDataSet;
  std::string ServiceName;  // empty: that of the module
};

struct ApplyOptions {
  bool refresh = false;        // the datasets afterwards
  bool ignore_errors = false;  // write what can be written, dataset by dataset
};

// The client datasets of one provider service, and operations on several of them in one call. Only
// one thread at a time may use a module.
//
//   struct TColorModule : TZRCDSModule {
//     using TZRCDSModule::TZRCDSModule;
//     TZRClientDataSet Mappings{this, "ColorMappingProvider"};
//     TZRClientDataSet Palettes{this, "ColorPaletteProvider"};
//   };
//   TColorModule colors(ServerConnection(), "ColorMappingProviderService");
class VEXDRA_EXPORTED TZRCDSModule {
 public:
  // The connection is the module's alone, as a copy of the station's is.
  TZRCDSModule(const ServiceConnection& connection, const std::string& server_name)
      : connection_(connection, server_name) {}
  TZRCDSModule(const TZRCDSModule&) = delete;
  TZRCDSModule& operator=(const TZRCDSModule&) = delete;

  // Opens the datasets with the rows that one call to the provider services returns.
  void OpenDataSets(const std::vector<TCDSRecord>& datasets);
  void CloseAll();
  // Leaves out datasets with changes.
  void RefreshAll();

  // Writes the changes of the datasets in one transaction. Throws EZRClientDSError when that fails;
  // then they have their changes still.
  void ApplyMultipleUpdates(const std::vector<TZRClientDataSet*>& datasets,
                            ApplyOptions options = {});
  // Writes what can be written of all datasets, one after the other. Throws EZRClientDSError at the
  // end when rows were refused.
  void ApplyAllUpdates();

  // Adds to each dataset what a SELECT of the caller's finds.
  void DataSetsDataRequest(const std::vector<TZRClientDataSet*>& datasets,
                           const std::vector<std::string>& queries);

 private:
  friend class TZRClientDataSet;

  TZRDataSnapConnection connection_;
  std::vector<TZRClientDataSet*> datasets_;
};

}  // namespace station
