#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "data/access/cds_module.h"
#include "platform/exceptions.h"

namespace station {

// What a provider could not do for a client.
struct EZRClientDSError : EStationError {
  using EStationError::EStationError;
};

// Likewise, but nobody needs to be told: somebody else was faster.
struct EZRClientDSAbort : EAbort {
  using EAbort::EAbort;
};

struct LocateOptions {
  bool case_insensitive = false;
  bool partial_key = false;  // the last value is the beginning of a text
};

// A client's copy of a provider's rows. The client walks through them, searches and edits them, and
// sends back the changes.
//
//   TZRClientDataSet studies(&module, "StudyProvider");
//   if (studies.Open({{"STUDYINSTANCEUID", uid}})) {
//     studies.Set("STUDYDESCRIPTION", text);
//     studies.ApplyUpdates();
//   }
//
// Whatever asks the provider throws EZRClientDSError or EZRClientDSAbort; EZRSessionNotFound, once
// the user's session has ended.
class VEXDRA_EXPORTED TZRClientDataSet {
 public:
  TZRClientDataSet(TZRCDSModule* module, std::string provider_name);
  ~TZRClientDataSet();
  TZRClientDataSet(const TZRClientDataSet&) = delete;
  TZRClientDataSet& operator=(const TZRClientDataSet&) = delete;

  const std::string ProviderName;

  // What goes with each request for rows.
  std::string CommandText;
  std::vector<DbParam> Params;
  std::vector<DbValue> OwnerData;

  // How many rows are fetched at a time, each packet when the walk gets there; -1: all at once.
  int PacketRecords = -1;
  bool IgnoreIncFetching = false;  // the walk ends with the rows that are there
  // The columns that tell the rows apart. With them the dataset finds its place again after it was
  // closed or refreshed, and the provider finds the beginning of the next packet. If there are
  // none, the provider uses its key.
  std::vector<std::string> PacketFields;

  // True when there is a row.
  bool Open();
  bool Open(std::vector<DbParam> params);
  void Close();
  bool Active() const { return active_; }
  // Returns how many rows have come.
  int GetNextPacket();
  // Fetches all rows anew. Throws EZRClientDSError while there are changes.
  void Refresh();
  // Applies the changes before that, and gives up those that are refused.
  void RefreshCDS();
  // Fetches the current row anew.
  void RefreshRecord();

  // The walk: over rows that are not deleted and that the filter lets pass.
  bool First();
  bool Next();
  bool Eof() const { return current_ >= data_.rows.size(); }
  // Goes to the first row. Without a filter all rows pass.
  bool ApplyFilter(std::function<bool(const DataRow&)> filter);
  // Goes to the first row with these values; without one it stays where it is.
  bool Locate(const std::vector<std::string>& fields, const std::vector<DbValue>& values,
              LocateOptions options = {});
  // Some fields of the first row with these values; nothing without one.
  std::vector<DbValue> Lookup(const std::vector<std::string>& fields,
                              const std::vector<DbValue>& values,
                              const std::vector<std::string>& result_fields) const;

  // The current row: studies->AsString("STUDYID"). Throws EZRClientDSError when there is none.
  const DataRow& operator*() const;
  const DataRow* operator->() const { return &**this; }

  // New rows become the current one.
  void Append();
  void Duplicate();
  // A text may also be a number or a date, as a user types them. An empty one becomes null.
  void Set(std::string_view field, DbValue value);
  void Delete();
  // Gives up the changes of the current row. A new one is gone, and the next one current.
  void Cancel();

  int ChangeCount() const { return static_cast<int>(data_.Changes().rows.size()); }
  // Returns how many rows were refused; Data().refusals tells why. With more than `max_errors` of
  // them nothing is written at all; -1: no limit.
  int ApplyUpdates(int max_errors = -1);
  void CancelUpdates();
  const RowSet& Data() const { return data_; }

  // Runs the provider's procedure with Params, which then have its outputs, too.
  void Execute();
  // Params become those that the provider knows.
  void FetchParams();

  // The halves of Open and ApplyUpdates, for calls that deal with several datasets at once.
  RecordsRequest PrepareForOpen();
  void CompleteAfterOpen(RecordsAnswer answer);
  std::optional<RowSet> Delta() const;
  void Reconcile(const std::optional<RowSet>& result);
  // More rows, as they are stored.
  void AppendData(const RowSet& records);

 private:
  template <class F>
  auto Ask(std::string_view operation, F&& run) const;
  RecordsRequest Request(int count) const;
  RecordsAnswer GetRecords(const RecordsRequest& request);
  // The next packet, and those behind it as long as they begin with rows that are here.
  int FetchPackets();
  // A row that somebody has moved further on since it came is in a later packet again. It stays
  // where it is, with the values that it has by now.
  void LeaveOutKnown(RowSet& packet);

  // Goes to the first row from there on that passes, and fetches packets until there is one. Where
  // that fails, the current row stays.
  bool GoOn(std::size_t from);
  // The first row from there on that passes, or that has the values.
  std::size_t Find(std::size_t from) const;
  std::size_t Find(const std::vector<std::string>& fields, const std::vector<DbValue>& values,
                   LocateOptions options) const;
  DataRow& Current();
  void SavePlace();
  void FindPlace();

  TZRCDSModule& module_;
  RowSet data_;
  std::size_t current_ = 0;
  bool active_ = false;
  std::optional<PacketPosition> next_packet_;  // none: all rows are there
  std::vector<DbValue> place_;                 // PacketFields of the row that was the current one
  std::function<bool(const DataRow&)> filter_;
};

}  // namespace station
