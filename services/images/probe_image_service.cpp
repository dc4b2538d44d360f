// The value under the cursor.

#include "contract/wadolibrary.h"
#include "database/connection/db_statement.h"
#include "dicom/import/parent_info.h"
#include "foundation/config/config_main.h"
#include "foundation/config/system_settings.h"
#include "foundation/log.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "imaging/pixel_probe.h"
#include "imaging/read_frame.h"
#include "imaging/window_level.h"
#include "services/base/return_error.h"
#include "services/images/frame_store.h"
#include "services/images/kept_image.h"
#include "services/images/load_image.h"
#include "services/records/record_access.h"

namespace station {
namespace {

std::string Value(const TProbeImageRequestInfo& request, const ImageFrame& frame,
                  const TZRCachedImageAttrInfo& facts) {
  const bool prefers_real_world_values =
      Configuration().System().DisplayMeasurementByRealWorldValueMappingSeqWhenProbing.GetValue();
  return PixelValueToStr(frame, facts, {request.X, request.Y}, request.SUVType,
                         prefers_real_world_values);
}

// The first probe of a frame reads it and gives the caller its pixels. The caller sends them along
// with the next probes, which then need neither database nor file.
class TProbeImageService : public TZRSecureRemoteDataModule, public IProbeImageService {
 public:
  void Activate(const Guid& client, Message& message, Transport& transport) override {
    shares_memory_ = SharesMemory(message, transport);
    TZRSecureRemoteDataModule::Activate(client, message, transport);
  }

  TReturnError GetPixelData(const TProbeImageRequestInfo& ProbeImageRequestInfo,
                            const Ref<TZRCachedImageInfo>& CachedImageInfo,
                            Ref<TZRCachedImageInfo>& CachedImageInfoOut,
                            std::string& PixelValue) override {
    KeptImage kept;
    std::span<const std::byte> table;
    if (shares_memory_) {
      const TZRCachedImageInfo& pixels = *CachedImageInfo;
      kept.Pixels = Block(pixels.PixelDataPtr, pixels.PixelDataSize);
      kept.AttrInfo = &*pixels.AttrInfo;
      table = Block(pixels.LUTDataPtr, pixels.LUTDataSize);
    }
    return Probe(ProbeImageRequestInfo, kept, table, CachedImageInfoOut, PixelValue);
  }

  TReturnError GetPixelDataDebug(const TProbeImageRequestInfo& ProbeImageRequestInfo,
                                 const Ref<TZRCachedImageInfoDebug>& CachedImageInfoInDebug,
                                 Ref<TZRCachedImageInfoDebug>& CachedImageInfoOutDebug,
                                 std::string& PixelValue) override {
    const TZRCachedImageInfoDebug& pixels = *CachedImageInfoInDebug;
    const KeptImage kept{.Pixels = pixels.PixelData, .AttrInfo = &*pixels.AttrInfo};
    return Probe(ProbeImageRequestInfo, kept, pixels.LUTData, CachedImageInfoOutDebug, PixelValue);
  }

 private:
  template <class CachedImageInfo>
  TReturnError Probe(const TProbeImageRequestInfo& request, const KeptImage& kept,
                     std::span<const std::byte> modality_table, Ref<CachedImageInfo>& pixels,
                     std::string& value) {
    TReturnError error;
    try {
      if (const auto frame = MakeKeptFrame(kept, modality_table, request.FrameNumber)) {
        value = Value(request, *frame, *kept.AttrInfo);
        return error;
      }
      image_query_.Open(
          {{"SOPINSTANCEUID", ObjectUIDIfVisible(*this, SessionUserID(), request.ObjectUID)},
           {"SERIESINSTANCEUID", request.SeriesUID},
           {"STUDYINSTANCEUID", request.StudyUID}});
      if (!image_query_.Fetch()) return error;
      const StoredObject object{image_query_["VOLUMEID"].AsString(),
                                image_query_["LOCALFILEID"].AsString(), "", request.ObjectUID};
      const LoadedImage loaded = LoadImage(object, [](const auto&) { return std::nullopt; });
      // The file tells what was known when it was stored, of the patient's weight, for example.
      ParentInfos().UpdateDicomFile(
          *loaded.Image, request.SeriesUID, image_query_["STATE"].AsString(),
          [this](const std::string& series) { return ReadParentInfo(*Connection(), series); });
      const TZRDicomImage& image = *loaded.Image;
      const int number = request.FrameNumber;
      const auto frame = GlobalFrameStore().Get(loaded.Version, number,
                                                [&] { return ReadImageFrame(image, number); });
      TZRCachedImageAttrInfo facts =
          DescribePixels(image, *frame, number, DefaultPresentation(image, number));
      if (request.ClampMode) {  // as for PET
        facts.ImageSensitivityFactor =
            CalcSensitivityFactor(*frame, ValueRange{facts.MinPixelValue, facts.MaxPixelValue},
                                  facts.WindowWidth, /*clamped=*/true);
      }
      value = Value(request, *frame, facts);
      if (shares_memory_ || std::is_same_v<CachedImageInfo, TZRCachedImageInfoDebug>) {
        HandOut(*frame, *pixels);
      }
      pixels->AttrInfo = std::move(facts);
    } catch (const std::exception& e) {
      LogMsgFmt("TProbeImageService.GetPixelData - Exception: %s", e.what());
      value.clear();
      pixels = {};
      SetReturnErrorFailure(error, e.what());
    }
    return error;
  }

  DbStatement image_query_{this, std::string(R"(
    SELECT O.VOLUMEID, O.LOCALFILEID, STATE_OF_SERIES(O.SERIESINSTANCEUID) STATE
    FROM SERIESOBJECTS O
    JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
    JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
    WHERE O.SOPINSTANCEUID = :SOPINSTANCEUID AND G.SERIESINSTANCEUID = :SERIESINSTANCEUID
      AND O.FILEEXISTS = 'Y')") + kOfOpenStudy};
  bool shares_memory_ = false;
};

const ServiceRegistration<TProbeImageService> registration{"ProbeImageService"};

}  // namespace
}  // namespace station
