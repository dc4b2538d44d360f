/*
 * Runs operations over several client datasets. Opening them, writing their changes in one call
 * and adding rows gather one request per dataset, send them together and hand the answers back by
 * index, so requests and answers must keep the same order. Closing, refreshing and writing one by
 * one walk datasets_ instead, a list that datasets enter in their constructor and leave in their
 * destructor.
 */
#include "data/access/cds_module.h"

#include "data/access/client_dataset.h"

namespace station {

void TZRCDSModule::OpenDataSets(const std::vector<TCDSRecord>& datasets) {
  if (datasets.empty()) return;
  std::vector<RecordsRequest> requests;
  for (const TCDSRecord& record : datasets) {
    // PrepareForOpen closes the dataset, so when the call fails, the datasets stay closed.
    requests.push_back(record.ClientDataSet->PrepareForOpen());
    requests.back().ServiceName = record.ServiceName;
  }
  std::vector<RecordsAnswer> answers =
      connection_.Call("GetDataSetsRecords", [&](IZRInternalDataSnapModule& providers) {
        return providers.DirectGetDataSetsRecords(requests);
      });
  for (std::size_t i = 0; i < datasets.size(); ++i) {
    datasets[i].ClientDataSet->CompleteAfterOpen(std::move(answers[i]));
  }
}

void TZRCDSModule::CloseAll() {
  for (TZRClientDataSet* dataset : datasets_) dataset->Close();
}

void TZRCDSModule::RefreshAll() {
  for (TZRClientDataSet* dataset : datasets_) {
    // Refresh throws while there are changes, and it would open a dataset that is closed.
    if (dataset->Active() && dataset->ChangeCount() == 0) dataset->Refresh();
  }
}

void TZRCDSModule::ApplyMultipleUpdates(const std::vector<TZRClientDataSet*>& datasets,
                                        ApplyOptions options) {
  std::vector<ProviderDelta> deltas;
  for (const TZRClientDataSet* dataset : datasets) {
    // A dataset without changes still takes its place here, so that the indexes match afterwards.
    deltas.push_back({dataset->ProviderName, dataset->Delta()});
  }
  const std::string failure =
      connection_.Call("CDS_ApplyUpdates", [&](IZRInternalDataSnapModule& providers) {
        return providers.DirectCDS_ApplyUpdates(deltas, options.ignore_errors);
      });
  if (!failure.empty()) throw EZRClientDSError("Apply multiple updates failed - " + failure);
  // First of all, so that nothing is written again after a refresh that has failed.
  for (std::size_t i = 0; i < datasets.size(); ++i) datasets[i]->Reconcile(deltas[i].Delta);
  if (!options.refresh) return;
  for (TZRClientDataSet* dataset : datasets) {
    if (dataset->ChangeCount() == 0) dataset->Refresh();
  }
}

void TZRCDSModule::ApplyAllUpdates() {
  std::string refusal;
  for (TZRClientDataSet* dataset : datasets_) {
    // A later refusal replaces an earlier one, so the exception carries the last.
    if (dataset->ApplyUpdates() > 0) refusal = dataset->Data().refusals.back().message;
  }
  if (!refusal.empty()) throw EZRClientDSError(refusal);
}

void TZRCDSModule::DataSetsDataRequest(const std::vector<TZRClientDataSet*>& datasets,
                                       const std::vector<std::string>& queries) {
  if (datasets.empty()) return;
  std::vector<ProviderQueryText> requests;
  for (std::size_t i = 0; i < datasets.size(); ++i) {
    // Throws std::out_of_range when there are fewer queries than datasets, before anything is
    // sent.
    requests.push_back({datasets[i]->ProviderName, queries.at(i)});
  }
  const std::vector<RowSet> answers =
      connection_.Call("DataSetsDataRequest", [&](IZRInternalDataSnapModule& providers) {
        return providers.DirectDataSetsDataRequest(requests);
      });
  for (std::size_t i = 0; i < datasets.size(); ++i) datasets[i]->AppendData(answers[i]);
}

}  // namespace station
