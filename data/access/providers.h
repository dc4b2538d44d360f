#pragma once

#include <optional>
#include <string>
#include <vector>

#include "data/access/row_set.h"

namespace station {

// The requests and answers that provider services and their callers exchange.

// Where the next packet begins, for a caller that fetches rows in packets.
struct PacketPosition {
  std::vector<std::string> Fields;  // that tell the rows apart; none: the provider's key
  std::vector<DbValue> Values;      // of the row to begin with; none: the first
};

// Additional data of a request.
struct OwnerData {
  std::vector<DbValue> Values;  // for the provider's handlers
  std::optional<PacketPosition> Position;
};

struct RecordsRequest {
  std::string ProviderName;
  int Count = -1;           // of rows at most; -1: all
  std::string CommandText;  // a SELECT in place of the provider's query, where that is allowed
  std::vector<DbParam> Params;
  station::OwnerData OwnerData;
  std::string ServiceName;  // another provider service that has the provider
};

struct RecordsAnswer {
  RowSet Records;
  std::optional<PacketPosition> Position;  // unless the caller has all packets
};

struct ProviderDelta {
  std::string ProviderName;
  std::optional<RowSet> Delta;  // none: nothing was changed
};

struct ProviderQueryText {
  std::string ProviderName;
  std::string Sql;  // a SELECT
};

// Row sets that a provider returns beside its own rows: any number of each of several kinds.
using DataAnswer = std::vector<std::vector<RowSet>>;

// A provider service for callers within the process. All others use the operations of
// IZRDataSnapModule.
struct IZRInternalDataSnapModule {
  virtual ~IZRInternalDataSnapModule() = default;

  virtual std::vector<std::string> DirectAS_GetProviderNames() = 0;

  // Returns one answer for each request, all read in one transaction.
  virtual std::vector<RecordsAnswer> DirectGetDataSetsRecords(
      const std::vector<RecordsRequest>& requests) = 0;
  virtual std::vector<RowSet> DirectDataSetsDataRequest(
      const std::vector<ProviderQueryText>& queries) = 0;

  // Writes the changed rows of `delta` and returns them as stored, with the values that the
  // database gave them. Refused rows are returned as they came, with the reasons in `refusals`.
  // With more refusals than `max_errors` nothing is written; -1: no limit.
  virtual RowSet DirectAS_ApplyUpdates(const std::string& provider, const RowSet& delta,
                                       int max_errors) = 0;
  // Writes the changes of several providers in one transaction, all of a provider's or none of
  // them. Returns an empty text and the deltas as above, or the reason why nothing was written. One
  // refused provider is such a reason, unless `ignore_errors` is set.
  virtual std::string DirectCDS_ApplyUpdates(std::vector<ProviderDelta>& deltas,
                                             bool ignore_errors) = 0;

  // Runs the provider's procedure. Returns the parameters with the outputs among them.
  virtual std::vector<DbParam> DirectAS_Execute(const std::string& provider,
                                                const std::string& command_text,
                                                const std::vector<DbParam>& params) = 0;
  virtual std::vector<DbParam> DirectAS_GetParams(const std::string& provider) = 0;
  // Reads the only row of the set anew.
  virtual RowSet DirectAS_RowRequest(const std::string& provider, const RowSet& row) = 0;
  // The provider decides what the request and the answer mean. Most return nothing.
  virtual DataAnswer DirectAS_DataRequest(const std::string& provider,
                                          const std::vector<std::string>& data) = 0;
};

}  // namespace station
