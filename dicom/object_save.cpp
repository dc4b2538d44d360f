#include <cerrno>
#include <filesystem>
#include <system_error>

#include "data/dicomtypes/dicom_codes.h"
#include "data/storage/dicom_file_system.h"
#include "dicom/object.h"
#include "dicom/video.h"
#include "foundation/files.h"
#include "foundation/log.h"

namespace station {
namespace {

std::vector<std::byte> Encode(_DcmFileFormatHnd* file) {
  std::vector<std::byte> bytes(DCMPutBufferPrepare(file));
  const std::uint64_t written = DCMPutBuffer(file, bytes.data(), bytes.size());
  if (written == 0) throw ESaveDicom("The DICOM object can't be written");
  bytes.resize(written);
  return bytes;
}

bool IsUncompressed(int syntax) {
  return (syntax >= QUENNIC_SYNTAX_IMPLICIT && syntax <= QUENNIC_SYNTAX_BIG_ENDIAN) ||
         syntax == QUENNIC_SYNTAX_DEFLATED;
}

// Pixels are encoded anew; an object without any can only be written another way.
void ChangeTransferSyntax(TZRDicomObject& object, int syntax, const CompressionOptions& options,
                          bool force) {
  if (DCMHasImagePixels(object.Handle(), 0)) {
    if (!DCMCompressDDO(object.Handle(), syntax, options.JPEGQuality, options.JP2CompRatio, force,
                        /*new_identity=*/false)) {
      LogMsgFmt("TZRDicomObject.Compress - %s stays in transfer syntax %d, not %d",
                object.SeriesObjectAttribute.SOPInstanceUID(), object.TransferSyntax(), syntax);
    }
  } else if (IsUncompressed(syntax)) {
    object.SetTransferSyntax(syntax);
  }
}

}  // namespace

void TZRDicomObject::Compress(const CompressionOptions& options) {
  int wanted = GetTransferSyntaxFromUID(options.TransferSyntaxUID);
  if (wanted == QUENNIC_SYNTAX_UNKNOWN) {
    const int current = TransferSyntax();
    wanted = GetDefaultTransferSyntax();
    const bool is_deflated_movie = current == QUENNIC_SYNTAX_DEFLATED &&
                                   DicomInfo().GetTagIS({0x0028, 0x0008}) > 1 &&
                                   DCMHasImagePixels(Handle(), 0);
    const bool both_lossless =
        IsLosslessCompressedTransferSyntax(current) && IsLosslessCompressedTransferSyntax(wanted);
    if (!is_deflated_movie && (both_lossless || IsLossyTransferSyntax(current))) wanted = current;
  }
  ChangeTransferSyntax(*this, AdjustTransferSyntax(wanted), options, /*force=*/false);
}

void TZRDicomObject::ForceCompressionChange(const CompressionOptions& options) {
  const int wanted = GetTransferSyntaxFromUID(options.TransferSyntaxUID);
  if (wanted == QUENNIC_SYNTAX_UNKNOWN || AdjustTransferSyntax(wanted) != wanted) {
    LogMsgFmt("TZRDicomObject.ForceCompressionChange - Invalid transfer syntax %s, do nothing",
              options.TransferSyntaxUID);
    return;
  }
  ChangeTransferSyntax(*this, wanted, options, /*force=*/true);
}

std::string TZRDicomObject::Save(const CompressionOptions& options) {
  Write();
  ConvertToOriginalCharacterSet();
  Compress(options);

  const std::filesystem::path path = ZRGetTempFileNameWithPrefix("ZRSAVEDICOM", "DCM");
  const TZRFileStream file(path, {}, {}, /*delete_file_on_free=*/true);
  if (!DCMSaveDDO(Handle(), path.c_str())) {
    const int reason = errno;
    throw ESaveDicom("Could not save file into temp location " + path.string() +
                     (reason ? ": " + std::generic_category().message(reason) : ""));
  }
  std::string volume_id =
      GlobalDICOMFileSystem().Save(path, SeriesObjectAttribute.VolumeID,
                                   SeriesObjectAttribute.FileName(), TransferUrgency::Foreground);
  SetAsOld();
  return volume_id;
}

void TZRDicomObject::SaveToFile(const std::string& path) const {
  Write();
  if (!DCMSaveDDO(Handle(), path.c_str())) {
    throw ESaveDicom("Could not save file into location " + path);
  }
}

std::string TZRDicomObject::ExportPath(const std::string& folder) const {
  return FileBelow(folder, SeriesObjectAttribute.FileName());
}

void TZRDicomObject::ExportToFileSystem(const std::string& folder,
                                        const CompressionOptions& options) {
  Write();
  Compress(options);
  SaveToFile(ExportPath(folder));
  SetAsOld();
}

void TZRDicomObject::UnCompressionExportToFileSystem(const std::string& folder) {
  const std::string path = ExportPath(folder);
  Write();
  const DicomFile copy(DCMCopyFileFormat(Handle()));
  if (IsVideoTransferSyntax(TransferSyntax())) SplitVideo(copy.Handle());
  if (DCMHasImagePixels(copy.Handle(), 0)) {
    DCMCompressDDO(copy.Handle(), QUENNIC_SYNTAX_EXPLICIT, 0, 0, /*force=*/true,
                   /*new_identity=*/false);
  } else {
    DCMSetDICOMXferEnum(copy.Handle(), QUENNIC_SYNTAX_EXPLICIT);
  }
  if (DCMGetDICOMXferEnum(copy.Handle()) != QUENNIC_SYNTAX_EXPLICIT ||
      !DCMSaveDDO(copy.Handle(), path.c_str())) {
    throw ESaveDicom("Could not save dicom object " + SeriesObjectAttribute.FileName());
  }
  SetAsOld();
}

void TZRDicomObject::ExportCurrentStateToFileSystem(const std::string& path,
                                                    const std::string& character_set,
                                                    const CompressionOptions& options) {
  Write();
  if (!DCMConvertToCharacterSet(Handle(), character_set.c_str())) {
    LogMsgFmt("TZRDicomObject.ExportCurrentStateToFileSystem - %s can't hold all texts",
              character_set);
  }
  if (!options.TransferSyntaxUID.empty() && options.TransferSyntaxUID != TransferSyntaxUID()) {
    ForceCompressionChange(options);
  }
  SaveToFile(path);
}

std::vector<std::byte> TZRDicomObject::ToBytes() const {
  Write();
  return Encode(Handle());
}

std::vector<std::byte> TZRDicomObject::ConvertToStream(const CompressionOptions& options,
                                                       bool recompress) {
  int syntax = GetTransferSyntaxFromUID(options.TransferSyntaxUID);
  const int bits = DicomInfo().GetTagUint16({0x0028, 0x0100});
  if (syntax != QUENNIC_SYNTAX_UNKNOWN && !IsVideoTransferSyntax(TransferSyntax()) && bits != 1) {
    // Whoever wants images compressed may not be able to read a deflated report.
    if (bits == 0 && !IsUncompressed(syntax)) syntax = QUENNIC_SYNTAX_EXPLICIT;
    ChangeTransferSyntax(*this, syntax, options, recompress);
  }
  return ToBytes();
}

std::vector<std::byte> TZRDicomObject::HeaderToBytes() const {
  Write();
  const DicomFile copy(DCMCopyFileFormat(Handle()));
  DCMRemoveDICOMTag(DCMGetDICOMDataset(copy.Handle()), 0x7FE0, 0x0010);
  return Encode(copy.Handle());
}

}  // namespace station
