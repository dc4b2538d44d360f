#pragma once

#include <string>

#include "dicom/import/receive_module.h"
#include "services/storage/store_headers.h"
#include "services/storage/stored_objects.h"

namespace station {

// The part of ObjectStorageService that other stations call, to have their copies here.
class ObjectCopies : public StoredObjects {
 public:
  bool IsReplicaDB() override;
  bool IsUsingRemoteVolume() override;
  void GetReplicationInfo(bool& IsReplicatDB, bool& IsUsingRemoteVolume) override;
  TEchoStatus PerformReplicationEcho(const std::string& SrcAETitle,
                                     const std::string& DestAETitle) override;

  TStoreResult ReplicateObject(const Binary& ObjectData, const std::string& UserName,
                               const std::string& SrcAETitle,
                               const std::string& DestAETitle) override {
    return ReplicateObjectWithOptions(ObjectData, UserName, SrcAETitle, DestAETitle, true);
  }
  TStoreResult ReplicateObjectWithOptions(const Binary& ObjectData, const std::string& UserName,
                                          const std::string& SrcAETitle,
                                          const std::string& DestAETitle,
                                          bool ProcessObject) override;
  TStoreResult ReplicateObjectWithPriority(const Binary& ObjectData, const std::string& UserName,
                                           int Priority, const std::string& SrcAETitle,
                                           const std::string& DestAETitle) override {
    return ReplicateObjectWithPriorityEx(ObjectData, UserName, Priority, SrcAETitle, DestAETitle,
                                         true);
  }
  TStoreResult ReplicateObjectWithPriorityEx(const Binary& ObjectData, const std::string& UserName,
                                             int Priority, const std::string& SrcAETitle,
                                             const std::string& DestAETitle,
                                             bool ProcessObject) override;

  void ReplicateObjectHeaders(const Binary& NewHeaderData, const std::string& SrcAETitle,
                              const std::string& DestAETitle, const std::string& HostIP,
                              Binary& RefreshedHeaderData, std::string& ObjectFileName,
                              TStoreResult& StoreResult) override {
    bool exists;
    ReplicateObjectHeadersEx(NewHeaderData, SrcAETitle, DestAETitle, HostIP, RefreshedHeaderData,
                             ObjectFileName, StoreResult, exists);
  }
  void ReplicateObjectHeadersEx(const Binary& NewHeaderData, const std::string& SrcAETitle,
                                const std::string& DestAETitle, const std::string& HostIP,
                                Binary& RefreshedHeaderData, std::string& ObjectFileName,
                                TStoreResult& StoreResult, bool& ObjectExists) override {
    std::string url;
    ReplicateObjectHeadersWithFileURL(NewHeaderData, "", SrcAETitle, DestAETitle, HostIP,
                                      RefreshedHeaderData, ObjectFileName, ObjectExists,
                                      StoreResult, url);
  }
  void ReplicateObjectHeadersWithFileURL(const Binary& NewHeaderData,
                                         const std::string& InputObjectFileName,
                                         const std::string& SrcAETitle,
                                         const std::string& DestAETitle, const std::string& HostIP,
                                         Binary& RefreshedHeaderData, std::string& ObjectFileName,
                                         bool& ObjectExists, TStoreResult& StoreResult,
                                         std::string& ObjectFileURL) override {
    bool needs_processing;
    ReplicateObjectHeadersWithFileURLEx(NewHeaderData, InputObjectFileName, SrcAETitle, DestAETitle,
                                        HostIP, RefreshedHeaderData, ObjectFileName, ObjectExists,
                                        StoreResult, ObjectFileURL, needs_processing);
  }
  void ReplicateObjectHeadersWithFileURLEx(
      const Binary& NewHeaderData, const std::string& InputObjectFileName,
      const std::string& SrcAETitle, const std::string& DestAETitle, const std::string& HostIP,
      Binary& RefreshedHeaderData, std::string& ObjectFileName, bool& ObjectExists,
      TStoreResult& StoreResult, std::string& ObjectFileURL, bool& ObjectNeedsProcessing) override;

  bool ReplicateMarkObjectAsSaved(const std::string& SOPInstanceUID,
                                  const std::string& ObjectFileURL, const std::string& UserName,
                                  const std::string& SrcAETitle,
                                  const std::string& DestAETitle) override;
  void ReplicateGetFileWriteURL(const std::string& ObjectFileName,
                                const std::string& ObjectVolumeID,
                                std::string& ObjectFileURL) override;
  bool DeleteFileInReplica(const std::string& BasePath, const std::string& FileName,
                           const std::string& SrcAETitle, const std::string& DestAETitle) override;

 protected:
  // Takes an object in by the rules for the station that has sent it. `document` gets the UID of a
  // report or document.
  TStoreResult Receive(const Binary& data, const std::string& user, ImportOptions options,
                       TDicomReceiveModule& sender, std::string* document = nullptr);
  // A report or document that has arrived for one study is for all that are read together with it.
  void CopyToGroup(const std::string& uid, const std::string& user, const std::string& source);

 private:
  // Why this station may send nothing here; empty when it may. What is refused stands in the log of
  // communication.
  std::string Refuse(const TDicomReceiveModule& sender, const std::string& source,
                     const std::string& destination, const std::string& host);
  // Takes over what another station has corrected, or the patient whom a newer version names.
  TStoreResult HearOfCorrection(const Binary& data, const std::string& source_title,
                                TDicomReceiveModule& sender);
  TStoreResult SaveFileOf(const Binary& data, const std::string& user, TDicomReceiveModule& sender);
};

}  // namespace station
