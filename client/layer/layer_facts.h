// What a connection keeps of the layers of its database, until it uses another one.
#ifndef KOB_CLIENT_LAYER_LAYER_FACTS_H_
#define KOB_CLIENT_LAYER_LAYER_FACTS_H_

#include <memory>
#include <vector>

#include "client/connection/connection.h"

namespace kob {

struct LayerFacts {
  std::shared_ptr<void> layers;  // the list, see layer_list.cpp
  // How SQL names the properties of shapes.
  int32_t naming = 0;
  std::vector<Text> names;
};

inline LayerFacts& layer_facts(Connection& connection) {
  if (!connection.layer_list) connection.layer_list = std::make_shared<LayerFacts>();
  return *static_cast<LayerFacts*>(connection.layer_list.get());
}

}  // namespace kob

#endif  // KOB_CLIENT_LAYER_LAYER_FACTS_H_
