/*
 * Stores a presentation state's image filters in private DICOM sequences and checks them on the
 * way in and out. The list looks for its private creator in the dataset and passes the sequence to
 * ItemList; each filter nests its values one sequence deeper, under a second creator. On both
 * levels a missing creator counts as no data and reads successfully. A filter keeps its values in
 * one attribute set, which setFilter replaces only once the new values have passed its checks.
 */
#include "dicomlib/pstate/filter_objects.h"

#include <memory>

#include "dcmtk/dcmdata/dctk.h"
#include "dicomlib/identity.h"
#include "dicomlib/item_access.h"

namespace quennic {
namespace {

constexpr Attribute kType{0x310B, 0x1020, "filterType"};
constexpr Attribute kSize{0x310B, 0x1030};
constexpr Attribute kName{0x310B, 0x1040, "filterName"};
constexpr Attribute kKernelSum{0x310B, 0x1050};
constexpr Attribute kKernel{0x310B, 0x1060};
constexpr Attribute kFilter[] = {kType, kSize, kName, kKernelSum, kKernel};

constexpr std::int32_t kConvolution = 0;
constexpr std::int32_t kLastType = 4;

// Creator and sequence: that of the filters, and within each of its items that of its values.
struct PrivateSequence {
  DcmTag creator;
  const char* owner;
  DcmTag sequence;
};
// In DICOM a creator at element 0x0010 reserves elements 0x1000 to 0x10FF of its group, which is
// why the sequence at 0x1010 belongs to it. Changing one number means changing the other.
const PrivateSequence kFilters{
    {0x3109, 0x0010, EVR_LO}, "TolVane Filter", {0x3109, 0x1010, EVR_SQ}};
const PrivateSequence kValues{
    {0x310B, 0x0010, EVR_LO}, "TolVane Sequence Filter", {0x310B, 0x1010, EVR_SQ}};

}  // namespace

OFCondition PSFilterObject::read(DcmItem& item) {
  if (!IsPrivateCreator(&item, kValues.creator, kValues.owner)) return EC_Normal;
  // A creator without its sequence is an error, unlike a missing creator.
  if (!dynamic_cast<DcmSequenceOfItems*>(FindElement(&item, kValues.sequence)))
    return EC_TagNotFound;
  OFCondition result = EC_Normal;
  for (unsigned long i = 0; result.good(); ++i) {
    DcmItem* values = GetSequenceItem(&item, kValues.sequence, i);
    if (!values) break;
    result = values_.take_from(*values, kFilter, "a filter");
  }
  return result;
}

OFCondition PSFilterObject::write(DcmItem& item) const {
  item.putAndInsertString(kValues.creator, kValues.owner);
  // DCMTK's remove hands over ownership, hence the delete. Without it, a rewritten item would keep
  // its old values beside the new ones.
  delete item.remove(kValues.sequence);
  values_.copy_to(*AppendSequenceItem(&item, kValues.sequence), kFilter);
  return EC_Normal;
}

OFCondition PSFilterObject::setFilter(std::int16_t type, const char* name, std::int32_t kernel_sum,
                                      std::int16_t size, const std::int32_t* kernel) {
  // Changes go to a copy, so each refusal below leaves the filter as it was.
  Attributes values = values_;
  values.set_text(kName, name);
  PutSint16Element(known_tag(kType), &values, type);
  PutSint16Element(known_tag(kSize), &values, size);
  if (type == kConvolution) {
    if (size <= 0 || !kernel) return EC_IllegalCall;
    PutSint32Element(known_tag(kKernelSum), &values, kernel_sum);
    auto weights = std::make_unique<DcmSignedLong>(known_tag(kKernel));
    // The array is copied, so the caller keeps its kernel; size 3 reads 9 weights from it.
    weights->putSint32Array(kernel, static_cast<unsigned long>(size) * size);
    values.insert(weights.release(), OFTrue);
  }
  // Without exactly one name it could not be read again.
  if (values.count(kName) != 1) return EC_IllegalCall;
  values_ = values;
  return EC_Normal;
}

OFCondition PSFilterObject::getFilter(std::int32_t& type, const char*& name,
                                      std::int32_t& kernel_sum, std::int16_t& size,
                                      const std::int32_t*& kernel) const {
  const std::int32_t stored_type = values_.integer(kType);
  // Checked before any output is written: only types 0 to 4 pass.
  if (stored_type < kConvolution || stored_type > kLastType) return EC_IllegalCall;
  type = stored_type;
  name = values_.text(kName);
  size = static_cast<std::int16_t>(values_.integer(kSize));
  // Types other than convolution report a sum of 1 and leave the kernel output untouched.
  kernel_sum = 1;
  if (type != kConvolution) return EC_Normal;

  // Callers read size x size weights.
  const std::span<const std::int32_t> weights = values_.integers(kKernel);
  // Size 3 with 8 weights is refused here, though type, name, size and sum have already been
  // written.
  if (size <= 0 || weights.size() != static_cast<std::size_t>(size) * size) return EC_IllegalCall;
  kernel_sum = values_.integer(kKernelSum);
  kernel = weights.data();
  return EC_Normal;
}

OFCondition PSFilterObject_PList::read(DcmItem& dataset) {
  if (!IsPrivateCreator(&dataset, kFilters.creator, kFilters.owner)) return EC_Normal;
  return ItemList::read(dataset, kFilters.sequence);
}

OFCondition PSFilterObject_PList::write(DcmItem& dataset) {
  // Removing the creator first means that an emptied list leaves none behind.
  delete dataset.remove(kFilters.creator);
  if (!empty()) dataset.putAndInsertString(kFilters.creator, kFilters.owner);
  return ItemList::write(dataset, kFilters.sequence);
}

}  // namespace quennic
