#pragma once

#include <exception>
#include <string>
#include <utility>

#include "contract/object_storage_service.h"
#include "contract/template_manager_service.h"
#include "foundation/log.h"
#include "foundation/text.h"
#include "host/channels/tcp_server.h"
#include "host/exceptions.h"
#include "host/services/secure_data_module.h"
#include "services/base/rows.h"
#include "services/base/users.h"
#include "services/base/visibility.h"
#include "services/reading/study_players.h"
#include "services/records/record_access.h"
#include "services/records/record_delete.h"
#include "services/storage/delete_object.h"
#include "services/storage/fetch_object.h"
#include "services/storage/report_for_disc.h"
#include "services/storage/store_object.h"
#include "services/storage/study_description.h"

namespace station {

// The first part of ObjectStorageService: finding, reading and deleting what is stored.
class StoredObjects : public TZRSecureRemoteADODataModule, public IObjectStorageService {
 public:
  // The import works on connections of its own.
  StoredObjects() : TZRSecureRemoteADODataModule({.join_caller = false}) {}

  void Activate(const Guid& client, Message& message, Transport& transport) override {
    const auto* tcp = dynamic_cast<const TCPTransport*>(&transport);
    host_ = tcp ? tcp->ClientAddress : "";
    TZRSecureRemoteADODataModule::Activate(client, message, transport);
  }

  Binary GetObject(const TSeriesObjectDescriptor&) override {
    LogMsgFmt(
        "TObjectStorageService.GetObject is not available since 5.0. Please use"
        " TObjectStorageService.GetObjectByEnhancedDescriptor");
    return {};
  }
  Binary GetObjectByEnhancedDescriptor(
      const TEnhancedSeriesObjectDescriptor& ObjectDescription) override {
    Ref<TEnhancedSeriesObjectDescriptor> found;
    return GetObjectAndDBInfo(ObjectDescription, found);
  }
  Binary GetObjectAndDBInfo(const TEnhancedSeriesObjectDescriptor& ObjectDescription,
                            Ref<TEnhancedSeriesObjectDescriptor>& Found) override {
    return Fetch(ObjectDescription, Found, [this](TEnhancedSeriesObjectDescriptor& object) {
      return FetchObject(*this, object);
    });
  }
  Binary GetObjectInBackground(const TEnhancedSeriesObjectDescriptor& ObjectDescription, int,
                               Ref<TEnhancedSeriesObjectDescriptor>& Found) override {
    return GetObjectAndDBInfo(ObjectDescription, Found);
  }
  Binary GetObjectAndCheckDicomObjectExists(
      const TEnhancedSeriesObjectDescriptor& ObjectDescription, bool& DicomObjectExists) override {
    Binary object = GetObjectByEnhancedDescriptor(ObjectDescription);
    DicomObjectExists = !object.empty() ||
                        Value<int>(*this, {"SELECT 1 FROM SERIESOBJECTS WHERE SOPINSTANCEUID = ?",
                                           ObjectDescription.SOPInstanceUID});
    return object;
  }
  Binary GetVODederoObjectInBackground(const TEnhancedSeriesObjectDescriptor& ObjectDescription,
                                       int, Ref<TEnhancedSeriesObjectDescriptor>& Found) override {
    return Fetch(ObjectDescription, Found, [this](TEnhancedSeriesObjectDescriptor& object) {
      return ReportForDisc(*this, Neighbours(), SessionUserID(), object);
    });
  }
  Binary GetTemplate(const std::string& FileName) override {
    return CoTemplateManagerService(Neighbours()).GetTemplateFile(FileName);
  }

  bool FindObject(const std::string& SOPInstanceUID) override {
    return HasFile(*this, SOPInstanceUID);
  }
  bool FindStudy(const std::string& StudyInstanceUID) override {
    return PresentStudyUID(*this, StudyInstanceUID).has_value();
  }
  bool IsObjectOnRemoteVolume(const std::string& SOPInstanceUID) override {
    return IsOnRemoteVolume(*this, SOPInstanceUID);
  }
  bool FindCacheObjects(const TSOPInstanceUIDArray& SOPInstanceUIDArray,
                        TSOPInstanceUIDArray& CacheNotHaveUIDList) override {
    CacheNotHaveUIDList.MakePresent();
    for (const std::string& uid : SOPInstanceUIDArray) {
      const auto exists = Value<std::string>(
          *this,
          {"SELECT COALESCE(FILEEXISTS, 'N') FROM SERIESOBJECTS WHERE SOPINSTANCEUID = ?", uid});
      if (exists == "N") CacheNotHaveUIDList.push_back(uid);
    }
    return CacheNotHaveUIDList.empty();
  }
  bool LoadObjectInCache(const std::string& SOPInstanceUID) override {
    TEnhancedSeriesObjectDescriptor object;
    object.SOPInstanceUID = SOPInstanceUID;
    return !GetObjectByEnhancedDescriptor(object).empty();
  }
  TStoreResult CopyObjectsToFolder(const TSOPInstanceUIDArray& SOPInstanceUIDArray,
                                   const std::string& FolderPath, bool SendUncompressedImage,
                                   TSOPInstanceUIDArray& SuccessUIDList,
                                   TSOPInstanceUIDArray& FailureUIDList) override {
    SuccessUIDList.MakePresent();
    FailureUIDList.MakePresent();
    return CopyToFolder(*this, SOPInstanceUIDArray, FolderPath, SendUncompressedImage,
                        SuccessUIDList, FailureUIDList);
  }

  // Files are read when somebody wants to see them.
  void PrepareToLoadStudy(const std::string&, const std::string&, int, int, int) override {}

  TStudyDescriptor GetStudyDescription(const std::string& StudyInstanceUID, const std::string& Name,
                                       int PrimaryStudyID) override {
    const std::string user_name = UserName(Name);
    const Ref<TDetailedUser> user = GetDetailedUserWithUserName(*this, user_name);
    if (!user) throw EZRParamInvalidException("Could not find user with Username " + user_name);
    const std::string uid = OpenStudyUIDIfVisible(*this, SessionUserID(), StudyInstanceUID);
    TStudyDescriptor study =
        DescribeStudy(*this, *user->Role, uid,
                      FirstOfGroupIfVisible(*this, SessionUserID(), uid, PrimaryStudyID));
    if (study.StudyInstanceUID.empty()) study.StudyInstanceUID = StudyInstanceUID;
    return study;
  }
  TStudyDescriptorArray GetStudyDescriptions(
      const TStudyUIDList& StudyUIDList, const std::string& Name,
      const TInternalStudyIDArray& PrimaryStudyIDs) override {
    TStudyDescriptorArray studies;
    studies.MakePresent();
    for (std::size_t i = 0; i < StudyUIDList.size(); ++i) {
      studies.Add(GetStudyDescription(StudyUIDList[i], Name, PrimaryStudyIDs[i]));
    }
    return studies;
  }
  Ref<TEnhancedSeriesObjectDescriptor> GetSeriesObjectDescription(
      const std::string& SOPInstanceUID) override {
    return DescribeObject(*this, ObjectUIDIfVisible(*this, SessionUserID(), SOPInstanceUID));
  }

  bool DeleteObject(const std::string& ObjectID, const std::string& Name) override {
    return DeleteStoredObject(*this, ObjectID, UserName(Name), SessionUserID(), may_);
  }
  bool DeleteSRObject(const std::string& SOPInstanceUID, const std::string& Name) override {
    return DeleteReport(*this, SOPInstanceUID, UserName(Name), SessionUserID(), may_);
  }
  void DeleteSeries(const std::string& SeriesInstanceUID, const std::string& Name) override {
    const std::string uid = Trim(SeriesInstanceUID);
    const auto study = Value<int>(
        *this, {"SELECT INTERNALSTUDYID FROM GENERALSERIES WHERE SERIESINSTANCEUID = ?", uid});
    if (study && !SeesPatientOfStudy(*this, SessionUserID(), *study)) {
      throw EZRRemoteException("The series isn't there, or you may not see its patient.");
    }
    station::DeleteSeries(*this, uid, UserName(Name));
  }
  void DeleteMultiSeries(const TSeriesInstanceUIDArray& SeriesInstanceUIDList,
                         const std::string& Name) override {
    // One that has to stay keeps no other.
    std::exception_ptr refusal;
    for (const std::string& uid : SeriesInstanceUIDList) {
      try {
        DeleteSeries(uid, Name);
      } catch (const std::exception&) {
        if (!refusal) refusal = std::current_exception();
      }
    }
    if (refusal) std::rethrow_exception(refusal);
  }

 protected:
  // Users who have logged in store under their own name, whatever the request says.
  std::string UserName(const std::string& named) const {
    return SessionUserID() > 0 ? SessionUserName() : TrimAndTruncate(named, 64);
  }

  ImportOptions Completed(ImportOptions options) {
    options.save_user = UserName(options.save_user);
    options.session_guid = SessionUserID() > 0 ? SessionGUID() : "";
    options.is_from_reader = !HasRight("CANIMPORTDICOM");
    options.check_patient = PatientCheck(*this, SessionUserID(), SessionUserName(), may_);
    return options;
  }

  const MayStore may_ = [this](std::string_view right) { return HasRight(right); };
  const CheckObject check_ = [this](const TZRDicomObject& object) {
    CheckMayStore(*this, SessionUserID(), SessionUserName(), object, may_);
  };
  std::string host_;  // of a caller at another computer

 private:
  // What can't be read is not available, and the log says why.
  template <class Work>
  Binary Fetch(const TEnhancedSeriesObjectDescriptor& wanted,
               Ref<TEnhancedSeriesObjectDescriptor>& found, Work&& fetch) {
    try {
      if (!SeesObject(*this, SessionUserID(), wanted.SOPInstanceUID)) {
        throw EZRRemoteException("The user may not see its patient.");
      }
      TEnhancedSeriesObjectDescriptor object = wanted;
      Binary bytes = fetch(object);
      found = std::move(object);
      return bytes;
    } catch (const std::exception& failure) {
      LogMsgFmt("TObjectStorageService.GetObject - %s - %s", wanted.SOPInstanceUID, failure.what());
      found = nullptr;
      return {};
    }
  }
};

}  // namespace station
