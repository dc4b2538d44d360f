#pragma once

#include <string>
#include <vector>

#include "contract/zrdatasnapmodule.h"
#include "data/access/providers.h"

namespace station {

// Both ends of a call to a provider service outside of the process. They only turn row sets into
// bytes and back.

// The service's end.
class ProviderOperations : public IZRInternalDataSnapModule, public virtual IZRDataSnapModule {
 public:
  Binary AS_ApplyUpdates(const std::string& ProviderName, const Binary& Delta,
                         std::int32_t MaxErrors, std::int32_t& ErrorCount,
                         Binary& OwnerData) override;
  Binary AS_GetRecords(const std::string& ProviderName, std::int32_t Count, std::int32_t& RecsOut,
                       std::int32_t Options, const std::string& CommandText, Binary& Params,
                       Binary& OwnerData) override;
  Binary AS_DataRequest(const std::string& ProviderName, const Binary& Data) override;
  TProviderNames AS_GetProviderNames() override;
  Binary AS_GetParams(const std::string& ProviderName, Binary& OwnerData) override;
  Binary AS_RowRequest(const std::string& ProviderName, const Binary& Row, std::int32_t RequestType,
                       Binary& OwnerData) override;
  void AS_Execute(const std::string& ProviderName, const std::string& CommandText, Binary& Params,
                  Binary& OwnerData) override;
  std::string CDS_ApplyUpdates(Binary& DeltaArray, const Binary& ProviderArray,
                               bool IgnoreErrors) override;
  void GetDataSetsRecords(const TDataSetsInput& DataSetsInput,
                          TDataSetsOutput& DataSetsOutput) override;
  void DataSetsDataRequest(const TDataSetsInput& DataSetsInput,
                           TDataSetsOutput& DataSetsOutput) override;
};

// The caller's end.
class VEXDRA_EXPORTED RemoteProviders : public IZRInternalDataSnapModule {
 public:
  RemoteProviders(const ServiceConnection& connection, std::string_view service)
      : service_(connection, service) {}

  std::vector<std::string> DirectAS_GetProviderNames() override;
  std::vector<RecordsAnswer> DirectGetDataSetsRecords(
      const std::vector<RecordsRequest>& requests) override;
  std::vector<RowSet> DirectDataSetsDataRequest(
      const std::vector<ProviderQueryText>& queries) override;
  RowSet DirectAS_ApplyUpdates(const std::string& provider, const RowSet& delta,
                               int max_errors) override;
  std::string DirectCDS_ApplyUpdates(std::vector<ProviderDelta>& deltas,
                                     bool ignore_errors) override;
  std::vector<DbParam> DirectAS_Execute(const std::string& provider,
                                        const std::string& command_text,
                                        const std::vector<DbParam>& params) override;
  std::vector<DbParam> DirectAS_GetParams(const std::string& provider) override;
  RowSet DirectAS_RowRequest(const std::string& provider, const RowSet& rows) override;
  DataAnswer DirectAS_DataRequest(const std::string& provider,
                                  const std::vector<std::string>& data) override;

 private:
  CoZRDataSnapModule service_;
};

}  // namespace station
