// The layers that were asked for.
#ifndef KOB_SERVER_STORE_LAYERS_KNOWN_LAYERS_H_
#define KOB_SERVER_STORE_LAYERS_KNOWN_LAYERS_H_

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "server/store/session/remembered.h"

namespace kob::store {

struct Layer;

struct KnownLayers {
  // Their entries may have changed, or the tables that these name.
  void forget() { by_id.clear(); }
  void forget_undone() {
    forget();
    list_version = 0;  // its number comes again for another one
  }

  std::unordered_map<int32_t, std::shared_ptr<const Layer>> by_id;
  int64_t version = 0;  // of the store, by what others have committed
  Remembered<std::vector<std::shared_ptr<const Layer>>> of_tables;
  // For clients who keep the list of all layers: another stamp whenever the version was another.
  int64_t list_version = 0;
  int32_t list_stamp = 0;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_KNOWN_LAYERS_H_
