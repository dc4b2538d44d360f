#pragma once

#include <algorithm>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

#include "dicomlib/pstate/image_references.h"

namespace quennic {

// Items that each hold for some of the images, named by their member `images`, so that every frame
// has at most one: displayed areas, VOI transformations. Only this list changes `images`.
template <class Item>
class ApplicableList {
 public:
  ApplicableList() = default;
  ApplicableList(const ApplicableList&) = delete;
  ApplicableList& operator=(const ApplicableList&) = delete;

  template <class... More>
  OFCondition read(DcmItem& dataset, const DcmTagKey& sequence, const More&... more) {
    clear();
    const OFCondition result = items_.read(dataset, sequence, more...);
    stale_ = true;
    return result;
  }
  OFCondition write(DcmItem& dataset, const DcmTag& sequence) {
    return items_.write(dataset, sequence);
  }

  std::size_t size() const { return items_.size(); }
  bool empty() const { return items_.empty(); }
  auto begin() { return items_.begin(); }
  auto end() { return items_.end(); }

  void clear() {
    items_.clear();
    stale_ = true;
  }

  // The item for this frame; for frame 0 that of the image, or of one of its frames. Null when
  // there is none.
  Item* find(std::string_view sop_instance_uid, std::uint32_t frame) {
    if (stale_) build_index();
    for (const std::string& key : {key_of(sop_instance_uid, frame), key_of(sop_instance_uid, 0)}) {
      const auto found = index_.find(key);
      if (found != index_.end() && found->second->images.isApplicable(sop_instance_uid, frame))
        return found->second;
    }
    return for_all_images_;
  }

  // The item that holds for exactly this frame, this image or all images. A new one begins as a
  // copy of the one that held for it so far, which goes on for the other images.
  Item& create(const DVPSReferencedSeries_PList& all_references, const ImageFrame& image,
               Applicability applicability) {
    Item* old = find(image.sop_instance_uid, image.frame);
    if (old && old->images.matchesApplicability(image.sop_instance_uid, image.frame, applicability))
      return *old;
    auto created = old ? std::make_unique<Item>(*old) : std::make_unique<Item>();
    created->images.clear();
    created->images.addImageReference(image.sop_class_uid, image.sop_instance_uid, image.frame,
                                      applicability);
    remove(all_references, image, applicability);
    return append(std::move(created));
  }

  // The item that names this frame; null where at most one for all images holds.
  Item* findOwn(std::string_view sop_instance_uid, std::uint32_t frame) {
    Item* found = find(sop_instance_uid, frame);
    return found && !found->images.empty() ? found : nullptr;
  }

  // The state is no longer for this image. What holds for all images goes on for the others, and
  // for those to come.
  void forget(std::string_view sop_instance_uid) {
    if (!findOwn(sop_instance_uid, 0)) return;
    items_.remove_if([&](Item& item) {
      if (item.images.empty()) return false;
      item.images.removeImageReference(sop_instance_uid);
      return item.images.empty();
    });
    stale_ = true;
  }

  // Adds an item for images that have none yet.
  Item& append(std::unique_ptr<Item> item) {
    Item& added = items_.append(std::move(item));
    if (!stale_) index(added);
    return added;
  }

  // Lets no item hold for this frame, this image or any image. One that is left without images
  // goes.
  void remove(const DVPSReferencedSeries_PList& all_references, const ImageFrame& image,
              Applicability applicability) {
    remove(all_references, std::span(&image, 1), applicability);
  }
  // The same for several at once, which takes hardly longer.
  void remove(const DVPSReferencedSeries_PList& all_references, std::span<const ImageFrame> images,
              Applicability applicability) {
    if (applicability == Applicability::AllImages) return clear();
    // Most often there is nothing to remove: a state is made by adding one frame after the other.
    const bool by_frame = applicability == Applicability::CurrentFrame;
    if (std::ranges::none_of(images, [&](const ImageFrame& image) {
          return find(image.sop_instance_uid, by_frame ? image.frame : 0);
        }))
      return;
    items_.remove_if([&](Item& item) {
      return std::ranges::any_of(images, [&](const ImageFrame& image) {
        item.images.removeImageReference(all_references, image.sop_instance_uid, image.frame,
                                         image.number_of_frames, applicability);
        return item.images.empty();
      });
    });
    stale_ = true;
  }

 private:
  static std::string key_of(std::string_view sop_instance_uid, std::uint32_t frame) {
    std::string key(sop_instance_uid);
    return frame == 0 ? key : key + ':' + std::to_string(frame);
  }

  void build_index() {
    index_.clear();
    for_all_images_ = nullptr;
    for (Item& item : items_) index(item);
    stale_ = false;
  }

  void index(Item& item) {
    if (item.images.empty() && !for_all_images_) for_all_images_ = &item;
    for (const DVPSReferencedImage& image : item.images) {
      if (image.frames.empty()) index_[image.sop_instance_uid] = &item;
      for (const std::int32_t frame : image.frames) {
        index_[key_of(image.sop_instance_uid, static_cast<std::uint32_t>(frame))] = &item;
        index_.try_emplace(image.sop_instance_uid, &item);
      }
    }
  }

  ItemList<Item> items_;
  std::unordered_map<std::string, Item*> index_;
  Item* for_all_images_ = nullptr;
  bool stale_ = true;
};

}  // namespace quennic
