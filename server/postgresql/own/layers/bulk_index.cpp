/*
 * Carries a bulk load of rows from its start to its commit. begin_copy() opens a transaction where
 * there is none and marks the load, after which begin_bulk() may put off the index of a layer.
 * end_copy() has end_bulk() make those indexes before it commits.
 */
#include "own/layers/bulk_index.h"

#include <algorithm>
#include <utility>

#include "own/layers/layer_index.h"
#include "server/store/layers/layers.h"
#include "server/store/session/noted_before.h"
#include "server/store/session/session.h"
#include "server/store/streams/streams.h"

namespace kob::store {

void begin_bulk(Session& s, int32_t layer) {
  const bool is_known =
      std::ranges::find(s.loads.indexes, layer, &IndexLoad::index) != s.loads.indexes.end();
  // Layers that have no entry of their own have ids below zero, so their indexes stay.
  if (s.loads.indexes.empty() || layer <= 0 || is_known) return;
  const LayerPtr found = layer_by_id(s, layer);
  s.loads.indexes.push_back({.index = layer, .is_put_off = found && put_index_off(s, *found)});
}

void begin_copy(Session& s) {
  if (!s.database.in_transaction()) {
    // Where none can begin, each block fails or succeeds by itself.
    const NotedBefore noted(s.database);
    s.loads.have_transaction = s.database.run(Database::kBegin);
    s.database.forget_failure();
  }
  if (s.loads.indexes.empty()) s.loads.indexes.emplace_back();
}

int32_t end_bulk(Session& s) {
  int32_t status = GXE_SUCCESS;
  for (const IndexLoad& load : std::exchange(s.loads.indexes, {})) {
    if (status || !load.is_put_off) continue;
    const LayerPtr layer = layer_by_id(s, load.index);
    status = layer ? make_index(s, layer->info, load.index) : GXE_LAYER_NOT_FOUND;
  }
  if (status) s.database.lose_transaction();
  return status;
}

int32_t end_copy(Session& s) {
  int32_t status = end_bulk(s);
  // Within a client's own transaction nothing is committed here, and a failure noted during the
  // load is told once and then reset.
  if (!std::exchange(s.loads.have_transaction, false))
    return status ? status : std::exchange(s.loads.failure, 0);
  if (!status) status = s.run("COMMIT");
  status ? s.database.roll_back() : settle_rows_of_all(s);
  return status;
}

}  // namespace kob::store
