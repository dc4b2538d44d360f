#pragma once

#include <optional>
#include <string>
#include <vector>

#include "data/access/row_set.h"

namespace station {

// What provider services and their callers tell each other.

// Where the next packet begins, for a caller who fetches rows in packets.
struct PacketPosition {
  std::vector<std::string> Fields;  // that tell the rows apart; none: the provider's key
  std::vector<DbValue> Values;      // of the row to begin with; none: the first
};

// What travels beside a request.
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
  std::optional<PacketPosition> Position;  // for a caller in packets who has not got all
};

struct ProviderDelta {
  std::string ProviderName;
  std::optional<RowSet> Delta;  // none: nothing was changed
};

struct ProviderQueryText {
  std::string ProviderName;
  std::string Sql;  // a SELECT
};

// What a provider tells beside its own rows: lists of several kinds, and of each kind any number.
using DataAnswer = std::vector<std::vector<RowSet>>;

// A provider service as its callers within the process see it. Everybody else reaches the same by
// the operations of IZRDataSnapModule.
struct IZRInternalDataSnapModule {
  virtual ~IZRInternalDataSnapModule() = default;

  virtual std::vector<std::string> DirectAS_GetProviderNames() = 0;

  // One answer a request, all read in one transaction.
  virtual std::vector<RecordsAnswer> DirectGetDataSetsRecords(
      const std::vector<RecordsRequest>& requests) = 0;
  virtual std::vector<RowSet> DirectDataSetsDataRequest(
      const std::vector<ProviderQueryText>& queries) = 0;

  // Writes changed rows. Returns them unchanged, with the values that the database gave them; those
  // that were refused are as they came, and `refusals` tells why. With more refusals than
  // `max_errors` nothing is written; -1: no limit.
  virtual RowSet DirectAS_ApplyUpdates(const std::string& provider, const RowSet& delta,
                                       int max_errors) = 0;
  // Writes the changes of several providers in one transaction, each provider's all or not at all.
  // Returns why nothing was written at all, or an empty text; then the deltas are as above. The
  // first failure is the end, unless `ignore_errors`.
  virtual std::string DirectCDS_ApplyUpdates(std::vector<ProviderDelta>& deltas,
                                             bool ignore_errors) = 0;

  // Runs the provider's procedure; answers the parameters with the outputs among them.
  virtual std::vector<DbParam> DirectAS_Execute(const std::string& provider,
                                                const std::string& command_text,
                                                const std::vector<DbParam>& params) = 0;
  virtual std::vector<DbParam> DirectAS_GetParams(const std::string& provider) = 0;
  // Reads the only row of the set anew.
  virtual RowSet DirectAS_RowRequest(const std::string& provider, const RowSet& row) = 0;
  // What is asked, and what the answer holds, is up to the provider; most of them answer nothing.
  virtual DataAnswer DirectAS_DataRequest(const std::string& provider,
                                          const std::vector<std::string>& data) = 0;
};

}  // namespace station
