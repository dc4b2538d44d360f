#include "data/access/provider_messages.h"

#include <stdexcept>

#include "data/access/row_set_codec.h"

namespace station {
namespace {

// An answer must fit what was asked, or rows would end up in the wrong place.
void CheckCount(std::size_t answers, std::size_t questions) {
  if (answers != questions) {
    throw std::runtime_error("The provider service answers " + std::to_string(answers) + " of " +
                             std::to_string(questions) + " requests");
  }
}

RecordsRequest ToRequest(const TDataSetInput& input) {
  return {.ProviderName = input.ProviderName,
          .Count = input.Count,
          .CommandText = input.CommandText,
          .Params = Decode<std::vector<DbParam>>(input.InputParams),
          .OwnerData = Decode<OwnerData>(input.InputOwnerData),
          .ServiceName = input.ServiceName};
}

}  // namespace

Binary ProviderOperations::AS_ApplyUpdates(const std::string& ProviderName, const Binary& Delta,
                                           std::int32_t MaxErrors, std::int32_t& ErrorCount,
                                           Binary&) {
  const RowSet result = DirectAS_ApplyUpdates(ProviderName, Decode<RowSet>(Delta), MaxErrors);
  ErrorCount = static_cast<std::int32_t>(result.refusals.size());
  return Encode(result);
}

Binary ProviderOperations::AS_GetRecords(const std::string& ProviderName, std::int32_t Count,
                                         std::int32_t& RecsOut, std::int32_t Options,
                                         const std::string& CommandText, Binary& Params,
                                         Binary& OwnerData) {
  TDataSetInput input;
  input.ProviderName = ProviderName;
  input.Count = Count;
  input.Options = Options;
  input.CommandText = CommandText;
  input.InputParams = Params;
  input.InputOwnerData = OwnerData;
  TDataSetsInput inputs;
  inputs.Add(std::move(input));
  TDataSetsOutput outputs;
  GetDataSetsRecords(inputs, outputs);
  RecsOut = outputs[0].RecsOut;
  OwnerData = std::move(outputs[0].OutputOwnerData);
  return std::move(outputs[0].OutputResultSet);
}

void ProviderOperations::GetDataSetsRecords(const TDataSetsInput& DataSetsInput,
                                            TDataSetsOutput& DataSetsOutput) {
  std::vector<RecordsRequest> requests;
  for (const TDataSetInput& input : DataSetsInput) requests.push_back(ToRequest(input));
  std::vector<RecordsAnswer> answers = DirectGetDataSetsRecords(requests);
  for (std::size_t i = 0; i < answers.size(); ++i) {
    TDataSetOutput& output = DataSetsOutput.Add();
    output.RecsOut = static_cast<std::int32_t>(answers[i].Records.rows.size());
    output.OutputParams = DataSetsInput[i].InputParams;
    output.OutputOwnerData =
        Encode(OwnerData{std::move(requests[i].OwnerData.Values), std::move(answers[i].Position)});
    output.OutputResultSet = Encode(answers[i].Records);
  }
}

void ProviderOperations::DataSetsDataRequest(const TDataSetsInput& DataSetsInput,
                                             TDataSetsOutput& DataSetsOutput) {
  std::vector<ProviderQueryText> queries;
  for (const TDataSetInput& input : DataSetsInput) {
    const auto text = Decode<DbValue>(input.InputOwnerData);
    const auto* sql = std::get_if<std::string>(&text.Get());
    queries.push_back({input.ProviderName, sql ? *sql : std::string()});
  }
  for (const RowSet& records : DirectDataSetsDataRequest(queries)) {
    DataSetsOutput.Add().OutputOwnerData = Encode(records);
  }
}

Binary ProviderOperations::AS_DataRequest(const std::string& ProviderName, const Binary& Data) {
  return Encode(DirectAS_DataRequest(ProviderName, Decode<std::vector<std::string>>(Data)));
}

TProviderNames ProviderOperations::AS_GetProviderNames() {
  return DirectAS_GetProviderNames();
}

Binary ProviderOperations::AS_GetParams(const std::string& ProviderName, Binary&) {
  return Encode(DirectAS_GetParams(ProviderName));
}

Binary ProviderOperations::AS_RowRequest(const std::string& ProviderName, const Binary& Row,
                                         std::int32_t, Binary&) {
  return Encode(DirectAS_RowRequest(ProviderName, Decode<RowSet>(Row)));
}

void ProviderOperations::AS_Execute(const std::string& ProviderName, const std::string& CommandText,
                                    Binary& Params, Binary&) {
  Params =
      Encode(DirectAS_Execute(ProviderName, CommandText, Decode<std::vector<DbParam>>(Params)));
}

std::string ProviderOperations::CDS_ApplyUpdates(Binary& DeltaArray, const Binary& ProviderArray,
                                                 bool IgnoreErrors) {
  auto changes = Decode<std::vector<std::optional<RowSet>>>(DeltaArray);
  const auto providers = Decode<std::vector<std::string>>(ProviderArray);
  CheckCount(providers.size(), changes.size());
  std::vector<ProviderDelta> deltas;
  for (std::size_t i = 0; i < changes.size(); ++i) {
    deltas.push_back({providers[i], std::move(changes[i])});
  }
  const std::string failure = DirectCDS_ApplyUpdates(deltas, IgnoreErrors);
  for (std::size_t i = 0; i < changes.size(); ++i) changes[i] = std::move(deltas[i].Delta);
  DeltaArray = Encode(changes);
  return failure;
}

std::vector<std::string> RemoteProviders::DirectAS_GetProviderNames() {
  return service_.AS_GetProviderNames();
}

std::vector<RecordsAnswer> RemoteProviders::DirectGetDataSetsRecords(
    const std::vector<RecordsRequest>& requests) {
  TDataSetsInput inputs;
  for (const RecordsRequest& request : requests) {
    TDataSetInput& input = inputs.Add();
    input.ProviderName = request.ProviderName;
    input.Count = request.Count;
    input.CommandText = request.CommandText;
    input.InputParams = Encode(request.Params);
    input.InputOwnerData = Encode(request.OwnerData);
    input.ServiceName = request.ServiceName;
  }
  TDataSetsOutput outputs;
  service_.GetDataSetsRecords(inputs, outputs);
  CheckCount(outputs.size(), requests.size());
  std::vector<RecordsAnswer> answers;
  for (const TDataSetOutput& output : outputs) {
    answers.push_back({Decode<RowSet>(output.OutputResultSet),
                       Decode<OwnerData>(output.OutputOwnerData).Position});
  }
  return answers;
}

std::vector<RowSet> RemoteProviders::DirectDataSetsDataRequest(
    const std::vector<ProviderQueryText>& queries) {
  TDataSetsInput inputs;
  for (const ProviderQueryText& query : queries) {
    TDataSetInput& input = inputs.Add();
    input.ProviderName = query.ProviderName;
    input.InputOwnerData = Encode(DbValue(query.Sql));
  }
  TDataSetsOutput outputs;
  service_.DataSetsDataRequest(inputs, outputs);
  CheckCount(outputs.size(), queries.size());
  std::vector<RowSet> answers;
  for (const TDataSetOutput& output : outputs) {
    answers.push_back(Decode<RowSet>(output.OutputOwnerData));
  }
  return answers;
}

RowSet RemoteProviders::DirectAS_ApplyUpdates(const std::string& provider, const RowSet& delta,
                                              int max_errors) {
  std::int32_t errors = 0;
  Binary owner_data;
  return Decode<RowSet>(
      service_.AS_ApplyUpdates(provider, Encode(delta), max_errors, errors, owner_data));
}

std::string RemoteProviders::DirectCDS_ApplyUpdates(std::vector<ProviderDelta>& deltas,
                                                    bool ignore_errors) {
  std::vector<std::optional<RowSet>> changes;
  std::vector<std::string> providers;
  for (const ProviderDelta& delta : deltas) {
    changes.push_back(delta.Delta);
    providers.push_back(delta.ProviderName);
  }
  Binary bytes = Encode(changes);
  const std::string failure = service_.CDS_ApplyUpdates(bytes, Encode(providers), ignore_errors);
  changes = Decode<std::vector<std::optional<RowSet>>>(bytes);
  CheckCount(changes.size(), deltas.size());
  for (std::size_t i = 0; i < changes.size(); ++i) deltas[i].Delta = std::move(changes[i]);
  return failure;
}

std::vector<DbParam> RemoteProviders::DirectAS_Execute(const std::string& provider,
                                                       const std::string& command_text,
                                                       const std::vector<DbParam>& params) {
  Binary bytes = Encode(params);
  Binary owner_data;
  service_.AS_Execute(provider, command_text, bytes, owner_data);
  return Decode<std::vector<DbParam>>(bytes);
}

std::vector<DbParam> RemoteProviders::DirectAS_GetParams(const std::string& provider) {
  Binary owner_data;
  return Decode<std::vector<DbParam>>(service_.AS_GetParams(provider, owner_data));
}

RowSet RemoteProviders::DirectAS_RowRequest(const std::string& provider, const RowSet& rows) {
  Binary owner_data;
  return Decode<RowSet>(service_.AS_RowRequest(provider, Encode(rows), 0, owner_data));
}

DataAnswer RemoteProviders::DirectAS_DataRequest(const std::string& provider,
                                                 const std::vector<std::string>& data) {
  return Decode<DataAnswer>(service_.AS_DataRequest(provider, Encode(data)));
}

}  // namespace station
