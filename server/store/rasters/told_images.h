// What a client was told of the images in the rows that he may be at. By it the server sees that an
// image has changed since.
#ifndef KOB_SERVER_STORE_RASTERS_TOLD_IMAGES_H_
#define KOB_SERVER_STORE_RASTERS_TOLD_IMAGES_H_

#include <cstddef>
#include <cstdint>
#include <optional>
#include <unordered_map>
#include <utility>

namespace kob::store {

// The bands of an image, each with its id and the time of its last change.
class ImageStamp {
 public:
  void add(int32_t band, int32_t modified) {
    for (const int32_t number : {band, modified})
      value_ = (value_ ^ static_cast<uint32_t>(number)) * 0x100000001b3;
  }
  bool operator==(const ImageStamp&) const = default;

 private:
  uint64_t value_ = 0xcbf29ce484222325;
};

class ToldImages {
 public:
  void add(int32_t raster, ImageStamp stamp) {
    if (last_.size() == kMost) before_ = std::exchange(last_, {});
    last_[raster] = stamp;
  }
  // Nothing for one that was never told.
  std::optional<ImageStamp> find(int32_t raster) const {
    for (const Stamps* stamps : {&last_, &before_})
      if (const auto found = stamps->find(raster); found != stamps->end()) return found->second;
    return {};
  }
  void clear() {
    last_.clear();
    before_.clear();
  }

 private:
  using Stamps = std::unordered_map<int32_t, ImageStamp>;
  // The client is in the block before the one that is filled, and blocks hold fewer rows with
  // images.
  static constexpr size_t kMost = 20'000;
  Stamps last_, before_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_RASTERS_TOLD_IMAGES_H_
