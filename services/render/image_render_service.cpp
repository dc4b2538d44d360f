#include <cstring>

#include "contract/wadolibrary.h"
#include "data/dicomtypes/dicom_codes.h"
#include "data/dicomtypes/dicom_errors.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/factory.h"
#include "dicom/import/parent_info.h"
#include "foundation/config/compression_settings.h"
#include "foundation/config/config_main.h"
#include "foundation/log.h"
#include "host/db/queries.h"
#include "host/dll_server.h"
#include "host/services/registration.h"
#include "host/services/secure_data_module.h"
#include "platform/local_memory.h"
#include "services/render/render_image.h"

namespace station {
namespace {

constexpr std::int32_t kNotFound = 404;
constexpr std::int32_t kNotHereYet = 202;  // known, but its file has not arrived
constexpr std::int32_t kFailed = -1;

// LASTUPDATE: when something was changed last that all objects of a series share.
const std::string kObjectSql = R"(
  SELECT O.VOLUMEID, O.LOCALFILEID, O.FILEEXISTS, O.TRANSFERSYNTAXUID,
         MAXVALUE(G.SERIESTIMESTAMP, S.STUDYTIMESTAMP, P.PATIENTTIMESTAMP) LASTUPDATE
  FROM SERIESOBJECTS O
  JOIN GENERALSERIES G ON G.SERIESINSTANCEUID = O.SERIESINSTANCEUID
  JOIN PATIENTSTUDY S ON S.INTERNALSTUDYID = G.INTERNALSTUDYID
  JOIN PATIENTMODULE P ON P.INTERNALPATIENTID = S.INTERNALPATIENTID
  WHERE O.SOPINSTANCEUID = :SOPINSTANCEUID)";

StoredObject ReadStoredObject(const DbStatement& row) {
  return {row["VOLUMEID"].AsString(), row["LOCALFILEID"].AsString(),
          row["TRANSFERSYNTAXUID"].AsString(), row["LASTUPDATE"].AsDateTime()};
}

// An object that the caller asks for, or why there is none.
struct Located {
  std::int32_t error_code = 0;
  StoredObject object;
};

bool IsVideo(const std::string& transfer_syntax_uid) {
  return IsVideoTransferSyntax(GetTransferSyntaxFromUID(transfer_syntax_uid));
}

TReturnError Failure(const char* operation, const std::exception& e) {
  LogMsgFmt("TImageRenderService.%s Exception %s", operation, e.what());
  TReturnError error;
  error.ErrorCode = kFailed;
  error.ErrorString = e.what();
  return error;
}

// Takes over a block that RenderImage handed out.
Binary TakeBlock(std::int64_t address, std::int64_t size) {
  void* block = reinterpret_cast<void*>(address);
  const auto* bytes = static_cast<const std::byte*>(block);
  Binary taken(std::vector<std::byte>(bytes, bytes + size));
  FreeLocal(block);
  return taken;
}

// Shows stored images to the front end: rendered frames, whole objects, the place of a video.
class TImageRenderService : public TZRSecureRemoteDataModule, public IImageRenderService {
 public:
  void Activate(const Guid& client, Message& message, Transport& transport) override {
    // Memory can be handed to callers of this process alone.
    shares_memory_ = message.DirectChannel || dynamic_cast<TZRDLLServer*>(&transport);
    TZRSecureRemoteDataModule::Activate(client, message, transport);
  }

  TReturnError GetImage(
      const TImageRequestInfo& ImageRequest, const Ref<TZRCachedImageInfo>& CachedImageInfoIn,
      const Ref<TZRDicomHeader>& DicomHeaderIn, double& WindowWidthOut, double& WindowCenterOut,
      std::int32_t& ImageLossyRatio, Binary& ImageData, Ref<TZRCachedImageInfo>& CachedImageInfoOut,
      TZRAnnotationCalcInfoArray& AnnotationList,
      TUSRegionCalibrationInfoArray& USRegionCalibrationList, Ref<TRulerInfoItem>& RulerInfo,
      TZRLineInfoArray& MeasureLineInfoList, TZRAngleInfoArray& AngleInfoList,
      bool& IsCineLoopImage, double& CineDuration, double& PresentationPixelSpacingX,
      double& PresentationPixelSpacingY, double& ImageScaleX, double& ImageScaleY,
      TPresentationAlignment& ImageAlignment, TImageRequestOutInfo& ImageRequestOutInfo,
      Ref<TZRDicomHeader>& DicomHeaderOut, TVOILUTInfoArray& VOILUTInfoList) override {
    const bool has_pixels = CachedImageInfoIn->PixelDataPtr != 0;
    const bool has_header = DicomHeaderIn->ImageHeaderPtr != 0;
    RenderedImage image;
    const TReturnError error = Render(ImageRequest, shares_memory_ && !has_pixels,
                                      shares_memory_ && DicomHeaderIn && !has_header, image);
    WindowWidthOut = image.WindowWidth;
    WindowCenterOut = image.WindowCenter;
    ImageLossyRatio = image.ImageLossyRatio;
    ImageData = std::move(image.ImageData);
    CachedImageInfoOut = std::move(image.CachedImageInfo);
    AnnotationList = std::move(image.AnnotationList);
    USRegionCalibrationList = std::move(image.USRegionCalibrationList);
    RulerInfo = std::move(image.RulerInfo);
    MeasureLineInfoList = std::move(image.MeasureLineInfoList);
    AngleInfoList = std::move(image.AngleInfoList);
    IsCineLoopImage = image.IsCineLoopImage;
    CineDuration = image.CineDuration;
    PresentationPixelSpacingX = image.PresentationPixelSpacingX;
    PresentationPixelSpacingY = image.PresentationPixelSpacingY;
    ImageScaleX = image.ImageScaleX;
    ImageScaleY = image.ImageScaleY;
    ImageAlignment = image.ImageAlignment;
    ImageRequestOutInfo = std::move(image.ImageRequestOutInfo);
    DicomHeaderOut = std::move(image.DicomHeader);
    VOILUTInfoList = std::move(image.VOILUTInfoList);
    return error;
  }

  // The same for callers elsewhere, who get contents in place of addresses.
  TReturnError GetImageDebug(
      const TImageRequestInfo& ImageRequest, const Ref<TZRCachedImageInfoDebug>& CachedImageInfoIn,
      const Ref<TZRDicomHeaderDebug>& DicomHeaderIn, double& WindowWidthOut,
      double& WindowCenterOut, std::int32_t& ImageLossyRatio, Binary& ImageData,
      Ref<TZRCachedImageInfoDebug>& CachedImageInfoOut, TZRAnnotationCalcInfoArray& AnnotationList,
      TUSRegionCalibrationInfoArray& USRegionCalibrationList, Ref<TRulerInfoItem>& RulerInfo,
      TZRLineInfoArray& MeasureLineInfoList, TZRAngleInfoArray& AngleInfoList,
      bool& IsCineLoopImage, double& CineDuration, double& PresentationPixelSpacingX,
      double& PresentationPixelSpacingY, double& ImageScaleX, double& ImageScaleY,
      TPresentationAlignment& ImageAlignment, TImageRequestOutInfo& ImageRequestOutInfo,
      Ref<TZRDicomHeaderDebug>& DicomHeaderOut, TVOILUTInfoArray& VOILUTInfoList) override {
    // What the caller holds already is not sent again; a 1 stands for its address.
    Ref<TZRCachedImageInfo> pixels_in;
    if (CachedImageInfoIn && !CachedImageInfoIn->PixelData.empty()) pixels_in->PixelDataPtr = 1;
    Ref<TZRDicomHeader> header_in;
    if (DicomHeaderIn) header_in->ImageHeaderPtr = DicomHeaderIn->ImageHeader.empty() ? 0 : 1;

    Ref<TZRCachedImageInfo> pixels;
    Ref<TZRDicomHeader> header;
    const bool shares_memory = std::exchange(shares_memory_, true);
    const TReturnError error =
        GetImage(ImageRequest, pixels_in, header_in, WindowWidthOut, WindowCenterOut,
                 ImageLossyRatio, ImageData, pixels, AnnotationList, USRegionCalibrationList,
                 RulerInfo, MeasureLineInfoList, AngleInfoList, IsCineLoopImage, CineDuration,
                 PresentationPixelSpacingX, PresentationPixelSpacingY, ImageScaleX, ImageScaleY,
                 ImageAlignment, ImageRequestOutInfo, header, VOILUTInfoList);
    shares_memory_ = shares_memory;
    if (pixels) {
      CachedImageInfoOut->AttrInfo = pixels->AttrInfo;
      if (pixels->PixelDataPtr) {
        CachedImageInfoOut->PixelData = TakeBlock(pixels->PixelDataPtr, pixels->PixelDataSize);
      }
      if (pixels->LUTDataPtr) {
        CachedImageInfoOut->LUTData = TakeBlock(pixels->LUTDataPtr, pixels->LUTDataSize);
      }
    }
    if (header && header->ImageHeaderPtr) {
      DicomHeaderOut->ImageHeader = TakeBlock(header->ImageHeaderPtr, header->ImageHeaderSize);
    }
    return error;
  }

  TReturnError GetDICOMObject(const TImageRequestInfo& ImageRequest,
                              Binary& DicomObjectOut) override {
    try {
      const Located located = Locate(ImageRequest);
      TReturnError error;
      error.ErrorCode = located.error_code;
      if (error.ErrorCode != 0) return error;
      const auto object =
          ReadStoredDicomObject(located.object.VolumeID, located.object.LocalFileID);
      Correct(*object, located.object.LastUpdate);
      CompressionOptions options;
      options.TransferSyntaxUID = ImageRequest.TransferSyntaxUID.empty()
                                      ? "1.2.840.10008.1.2.1"
                                      : ImageRequest.TransferSyntaxUID;
      options.JPEGQuality = ImageRequest.ImageQuality == -1
                                ? Configuration().Compression().JPEGQuality.GetValue()
                                : ImageRequest.ImageQuality;
      if (!IsVideo(object->TransferSyntaxUID())) object->Compress(options);
      DicomObjectOut = Binary(object->ToBytes());
      return error;
    } catch (const std::exception& e) {
      return Failure("GetDICOMObject", e);
    }
  }

  TReturnError GetVideoInfo(const TImageRequestInfo& ImageRequest,
                            TImageRequestOutInfo& ImageRequestOutInfo) override {
    try {
      const Located located = Locate(ImageRequest);
      TReturnError error;
      error.ErrorCode = located.error_code;
      if (error.ErrorCode != 0) return error;
      auto& files = GlobalDICOMFileSystem();
      const StoredObject& object = located.object;
      const auto file = files.ReadFileAndReturnStream(object.VolumeID, object.LocalFileID);
      if (!file) {
        error.ErrorCode = kNotFound;
        return error;
      }
      std::uint64_t length = 0, position = 0;
      std::uint64_t *lengths = &length, *positions = &position;
      std::uint32_t count = 0;
      if (!DCMGetLengthAndOffsetPixelsData(file->Path().c_str(), 1, &lengths, &positions, &count)) {
        throw EInvalidDICOM("Error of <DCMGetLengthAndOffsetPixelsData> DICOM API");
      }
      ImageRequestOutInfo.FileName =
          files.GetReadFileURL(object.VolumeID, object.LocalFileID, /*has_no_expiry=*/false);
      if (ImageRequestOutInfo.FileName.empty()) ImageRequestOutInfo.FileName = file->Path();
      ImageRequestOutInfo.PixelsLength = length;
      ImageRequestOutInfo.PixelsOffset = position;
      return error;
    } catch (const std::exception& e) {
      return Failure("GetVideoInfo", e);
    }
  }

 private:
  TReturnError Render(const TImageRequestInfo& request, bool wants_pixels, bool wants_headers,
                      RenderedImage& image) {
    if (request.DoCacheImageOutput) *image.CachedImageInfo;
    if (request.GenerateAnnotationList) image.AnnotationList.MakePresent();
    if (request.GenerateAnnotationList || request.GenerateGraphicObjectList) {
      image.AngleInfoList.MakePresent();
    }
    if (request.GenerateGraphicObjectList) image.MeasureLineInfoList.MakePresent();
    if (request.GenerateUSRegionList) image.USRegionCalibrationList.MakePresent();
    if (request.GenerateRuler) *image.RulerInfo;
    image.VOILUTInfoList.MakePresent();
    try {
      const Located located = Locate(request);
      if (located.error_code != 0) {
        TReturnError error;
        error.ErrorCode = located.error_code;
        return error;
      }
      if (IsVideo(located.object.TransferSyntaxUID)) {
        throw EInvalidDICOM("Single frames of videos can't be shown");
      }
      LoadedImage loaded =
          LoadImage(located.object, [&](const std::string& uid) { return LocateReferenced(uid); });
      Correct(*loaded.Image, loaded.LastUpdate);
      if (!request.ColorMapName.empty()) loaded.ColorMap = GetColorPalette(request.ColorMapID);
      RenderImage(loaded, request, wants_pixels && request.DoCacheImageOutput, wants_headers,
                  image);
      return {};
    } catch (const std::exception& e) {
      image = {};
      return Failure("GetImage", e);
    }
  }

  Located Locate(const TImageRequestInfo& request) {
    return ReadScope([&]() -> Located {
      image_query_.Open({{"SOPINSTANCEUID", request.ImageSOPInstanceUID},
                         {"STUDYINSTANCEUID", request.StudyInstanceUID}});
      if (!image_query_.Fetch()) return {kNotFound, {}};
      StoredObject object = ReadStoredObject(image_query_);
      if (image_query_["FILEEXISTS"].AsString() != "Y") {
        const auto& files = GlobalDICOMFileSystem();
        if (!files.FileExists(object.VolumeID, object.LocalFileID)) {
          object.VolumeID = files.GetVolumeIDFromFileName(object.LocalFileID);
          if (object.VolumeID.empty()) return {kNotHereYet, {}};
        }
        LogMsgFmt(
            "TImageRenderService - Found object %s in volume %s even though DB states that file "
            "doesn't exist",
            object.LocalFileID, object.VolumeID);
      }
      return {0, object};
    });
  }

  std::optional<StoredObject> LocateReferenced(const std::string& sop_instance_uid) {
    return ReadScope([&]() -> std::optional<StoredObject> {
      referenced_query_.Open({{"SOPINSTANCEUID", sop_instance_uid}});
      if (!referenced_query_.Fetch()) return std::nullopt;
      return ReadStoredObject(referenced_query_);
    });
  }

  // The file tells what was known when it was stored.
  void Correct(TZRDicomObject& object, TDateTime last_update) {
    ParentInfos().UpdateDicomFile(object, last_update, [this](const std::string& series) {
      return ReadParentInfo(*Connection(), series);
    });
  }

  std::vector<TZRColorMapEntry> GetColorPalette(int color_map_id) {
    return ReadScope([&] {
      std::vector<TZRColorMapEntry> palette;
      for (palette_query_.Open({{"PALETTEID", color_map_id}}); palette_query_.Fetch();) {
        const auto value = [this](const char* column) {
          return static_cast<std::uint16_t>(palette_query_[column].AsInteger());
        };
        palette.push_back({value("GRAYVALUE"), value("RED"), value("GREEN"), value("BLUE")});
      }
      return palette;
    });
  }

  TZRIBQuery image_query_{this, kObjectSql + " AND S.STUDYINSTANCEUID = :STUDYINSTANCEUID"};
  TZRIBQuery referenced_query_{this, kObjectSql + " AND O.FILEEXISTS = 'Y'"};
  TZRIBQuery palette_query_{this, "SELECT * FROM COLORPALETTE WHERE PALETTEID = :PALETTEID"};
  bool shares_memory_ = false;
};

const ServiceRegistration<TImageRenderService> registration{"ImageRenderService"};

}  // namespace
}  // namespace station
