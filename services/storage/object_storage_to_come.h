#pragma once

#include "contract/object_storage_service.h"
#include "platform/rpc/exceptions.h"

namespace station {

// What is still to be written. Each operation leaves this list for the service.
// clang-format off
struct ObjectStorageToCome : virtual IObjectStorageService {
  Binary GetObject(const TSeriesObjectDescriptor&) override { throw EROException("GetObject is not there yet"); }
  Binary GetObjectAndDBInfo(const TEnhancedSeriesObjectDescriptor&, Ref<TEnhancedSeriesObjectDescriptor>&) override { throw EROException("GetObjectAndDBInfo is not there yet"); }
  Binary GetObjectInBackground(const TEnhancedSeriesObjectDescriptor&, std::int32_t, Ref<TEnhancedSeriesObjectDescriptor>&) override { throw EROException("GetObjectInBackground is not there yet"); }
  Binary GetObjectAndCheckDicomObjectExists(const TEnhancedSeriesObjectDescriptor&, bool&) override { throw EROException("GetObjectAndCheckDicomObjectExists is not there yet"); }
  Binary GetVODederoObjectInBackground(const TEnhancedSeriesObjectDescriptor&, std::int32_t, Ref<TEnhancedSeriesObjectDescriptor>&) override { throw EROException("GetVODederoObjectInBackground is not there yet"); }
  Binary GetTemplate(const std::string&) override { throw EROException("GetTemplate is not there yet"); }
  bool IsObjectOnRemoteVolume(const std::string&) override { throw EROException("IsObjectOnRemoteVolume is not there yet"); }
  bool FindCacheObjects(const TSOPInstanceUIDArray&, TSOPInstanceUIDArray&) override { throw EROException("FindCacheObjects is not there yet"); }
  bool LoadObjectInCache(const std::string&) override { throw EROException("LoadObjectInCache is not there yet"); }
  TStoreResult CopyObjectsToFolder(const TSOPInstanceUIDArray&, const std::string&, bool, TSOPInstanceUIDArray&, TSOPInstanceUIDArray&) override { throw EROException("CopyObjectsToFolder is not there yet"); }
  void PrepareToLoadStudy(const std::string&, const std::string&, std::int32_t, std::int32_t, std::int32_t) override { throw EROException("PrepareToLoadStudy is not there yet"); }
  TStudyDescriptor GetStudyDescription(const std::string&, const std::string&, std::int32_t) override { throw EROException("GetStudyDescription is not there yet"); }
  TStudyDescriptorArray GetStudyDescriptions(const TStudyUIDList&, const std::string&, const TInternalStudyIDArray&) override { throw EROException("GetStudyDescriptions is not there yet"); }
  Ref<TEnhancedSeriesObjectDescriptor> GetSeriesObjectDescription(const std::string&) override { throw EROException("GetSeriesObjectDescription is not there yet"); }
  bool MarkObjectAsSaved(const std::string&, const std::string&, const std::string&) override { throw EROException("MarkObjectAsSaved is not there yet"); }
  void StoreObjectHeaders(const Binary&, Binary&, std::string&, std::string&) override { throw EROException("StoreObjectHeaders is not there yet"); }
  void StoreObjectHeadersWithoutDBUpdate(const Binary&, Binary&, std::string&, std::string&) override { throw EROException("StoreObjectHeadersWithoutDBUpdate is not there yet"); }
  void StoreObjectHeadersWithSession(const Binary&, const std::string&, const std::string&, bool, bool, Binary&, std::string&, std::string&) override { throw EROException("StoreObjectHeadersWithSession is not there yet"); }
  void ProcessAndRefreshHeaders(const Binary&, Binary&, std::string&, bool&, std::string&) override { throw EROException("ProcessAndRefreshHeaders is not there yet"); }
  bool DeleteSRObject(const std::string&, const std::string&) override { throw EROException("DeleteSRObject is not there yet"); }
  void DeleteSeries(const std::string&, const std::string&) override { throw EROException("DeleteSeries is not there yet"); }
  void DeleteMultiSeries(const TSeriesInstanceUIDArray&, const std::string&) override { throw EROException("DeleteMultiSeries is not there yet"); }
  bool IsUsingRemoteVolume() override { throw EROException("IsUsingRemoteVolume is not there yet"); }
  void GetReplicationInfo(bool&, bool&) override { throw EROException("GetReplicationInfo is not there yet"); }
  void ReplicateObjectHeaders(const Binary&, const std::string&, const std::string&, const std::string&, Binary&, std::string&, TStoreResult&) override { throw EROException("ReplicateObjectHeaders is not there yet"); }
  void ReplicateObjectHeadersEx(const Binary&, const std::string&, const std::string&, const std::string&, Binary&, std::string&, TStoreResult&, bool&) override { throw EROException("ReplicateObjectHeadersEx is not there yet"); }
  void ReplicateObjectHeadersWithFileURL(const Binary&, const std::string&, const std::string&, const std::string&, const std::string&, Binary&, std::string&, bool&, TStoreResult&, std::string&) override { throw EROException("ReplicateObjectHeadersWithFileURL is not there yet"); }
  void ReplicateObjectHeadersWithFileURLEx(const Binary&, const std::string&, const std::string&, const std::string&, const std::string&, Binary&, std::string&, bool&, TStoreResult&, std::string&, bool&) override { throw EROException("ReplicateObjectHeadersWithFileURLEx is not there yet"); }
  bool ReplicateMarkObjectAsSaved(const std::string&, const std::string&, const std::string&, const std::string&, const std::string&) override { throw EROException("ReplicateMarkObjectAsSaved is not there yet"); }
  void ReplicateGetFileWriteURL(const std::string&, const std::string&, std::string&) override { throw EROException("ReplicateGetFileWriteURL is not there yet"); }
  bool DeleteFileInReplica(const std::string&, const std::string&, const std::string&, const std::string&) override { throw EROException("DeleteFileInReplica is not there yet"); }
};
// clang-format on

}  // namespace station
