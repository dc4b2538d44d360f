#include "services/exchange/scripted_correction.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "dcmtk/dcmdata/dctk.h"
#include "dicom/factory.h"
#include "dicom/identity.h"
#include "dicom/import/object_update.h"
#include "dicom/parent_info_object.h"
#include "foundation/log.h"
#include "services/base/rows.h"
#include "services/exchange/emptied_values.h"

namespace station {
namespace {

// The last and the first one of each class: some series begin with images of another kind.
constexpr const char* kObjectsSql = R"(
  SELECT SOPINSTANCEUID, SOPCLASSUID, VOLUMEID, LOCALFILEID
    FROM (SELECT SOPINSTANCEUID, SOPCLASSUID, VOLUMEID, LOCALFILEID,
                 ROW_NUMBER() OVER (PARTITION BY SOPCLASSUID
                                    ORDER BY OBJECTNUMBER, SOPINSTANCEUID) AS FROMFIRST,
                 ROW_NUMBER() OVER (PARTITION BY SOPCLASSUID
                                    ORDER BY OBJECTNUMBER DESC, SOPINSTANCEUID DESC) AS FROMLAST
            FROM SERIESOBJECTS
           WHERE SERIESINSTANCEUID = ? AND FILEEXISTS = 'Y')
   WHERE FROMFIRST = 1 OR FROMLAST = 1
   ORDER BY FROMLAST)";

struct Stored {
  std::string uid, sop_class, volume_id, file;
};

std::vector<Stored> FindObjects(DbClient& db, const std::string& series) {
  std::vector<Stored> objects;
  for (OpenQuery row(db, {kObjectsSql, series}); row.Fetch();) {
    objects.push_back({row[0].AsString(), row[1].AsString(), row[2].AsString(), row[3].AsString()});
  }
  return objects;
}

// Without its file, an object still has what the database knows of it.
std::shared_ptr<TZRDicomObject> Read(const Stored& stored) {
  try {
    return Identified(ReadStoredDicomObject(stored.volume_id, stored.file), stored.uid);
  } catch (const std::exception& failure) {
    LogMsgFmt("PassAsImages - Cannot read %s - %s", stored.uid, failure.what());
  }
  auto object = CreateEmptyDicomObject(stored.sop_class);
  object->SeriesObjectAttribute.SetSOPInstanceUID(stored.uid);
  return object;
}

// Lends the correction what only the object has, but for its pixels. Returns the tags.
std::vector<DcmTagKey> Lend(const TZRDicomObject& object, TZRDicomObject& shown) {
  ::DcmItem& from = *object.DicomInfo().Dataset();
  ::DcmItem& to = *shown.DicomInfo().Dataset();
  std::vector<DcmTagKey> lent;
  for (unsigned long i = 0; i < from.card(); ++i) {
    ::DcmElement& element = *from.getElement(i);
    const DcmTagKey tag{element.getGTag(), element.getETag()};
    if (tag.Group == 0x7FE0 || shown.DicomInfo().TagExists(tag)) continue;
    to.insert(static_cast<::DcmElement*>(element.clone()));
    lent.push_back(tag);
  }
  shown.SeriesObjectAttribute.SOPClassUID = object.SeriesObjectAttribute.SOPClassUID();
  return lent;
}

// What is lent goes again, so that the correction tells no more than before.
bool PassAs(DbClient& db, const Stored& stored, TZRDicomObject& info, const PassObject& pass) {
  const auto object = Read(stored);
  RemoveEmptiedValues(db, info.SeriesAttribute.SeriesInstanceUID(), *object);
  UpdateObject(*db.Connection(), *object);
  const auto shown = info.Clone();
  const std::vector<DcmTagKey> lent = Lend(*object, *shown);
  if (!PassWithFormerPatients(*shown, pass)) return false;
  for (const DcmTagKey tag : lent) shown->DicomInfo().RemoveTag(tag);
  shown->SeriesObjectAttribute.SOPClassUID = TZRDicomParentInfo::kSOPClassUID;
  DCMCopyItem(shown->DicomInfo().Dataset(), info.DicomInfo().Dataset());
  info.File()->SetModified();
  return true;
}

}  // namespace

bool PassAsImages(DbClient& db, const std::string& script, TZRDicomObject& info,
                  const PassObject& pass) {
  if (script.empty() || script.find(TZRDicomParentInfo::kSOPClassUID) != script.npos) {
    return PassWithFormerPatients(info, pass);
  }
  const auto objects = FindObjects(db, info.SeriesAttribute.SeriesInstanceUID());
  if (objects.empty()) return PassWithFormerPatients(info, pass);
  return std::ranges::any_of(objects,
                             [&](const Stored& stored) { return PassAs(db, stored, info, pass); });
}

}  // namespace station
