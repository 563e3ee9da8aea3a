// All layers of a database. A connection keeps the list for as long as none of them changes.
#include <memory>
#include <optional>
#include <utility>

#include "base/protocol/layer_record.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/layer/driver_layers.h"
#include "client/layer/layer_facts.h"
#include "client/layer/layer_info.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// The list may come from make_layers or from a driver, and both are released here. The records are
// not freed one by one, so they must lie in the same block as the pointers.
void free_list(int32_t count, GX_LAYERINFO** list) {
  if (count < 1 || !list) return;
  for (int32_t i = 0; i < count; ++i) {
    // A temporary takes the reference and frees it at once.
    OwnCoordref(list[i]->coordref);
    OwnCoordref(list[i]->secondary_coordref);
  }
  std::free(list);
}

// The count travels with the pointer, since the references can't be released without it. It must
// be the count the list was made with.
struct FreeLayers {
  int32_t count = 0;
  void operator()(GX_LAYERINFO** list) const { free_list(count, list); }
};
using Layers = std::unique_ptr<GX_LAYERINFO*, FreeLayers>;

// New records. Nothing when there is no memory.
Layers make_layers(int32_t count) {
  Layers layers(make_record_list<GX_LAYERINFO>(count).release(), {count});
  // A reset empties the pointer, which ends the loop. It goes over all records, so those not yet
  // initialized must already hold null references.
  for (int32_t i = 0; layers && i < count; ++i)
    if (GXS_initialize_layerinfo(layers.get()[i])) layers.reset();
  return layers;
}

// Gives a whole copy or none: one record that can't be duplicated drops the rest.
Layers copy(const Layers& from) {
  const int32_t count = from.get_deleter().count;
  Layers to = make_layers(count);
  for (int32_t i = 0; to && i < count; ++i)
    if (GX_layerinfo_duplicate(from.get()[i], to.get()[i])) to.reset();
  return to;
}

// From here on the caller owns the list and frees it with the same count.
void give(Layers layers, GX_LAYERINFO*** list, int32_t* count) {
  *count = layers.get_deleter().count;
  *list = layers.release();
}

// What a connection keeps, with the stamp that the table of layers had.
struct KnownLayers {
  int64_t stamp;
  Layers layers;
};

int32_t receive(Request& r, int32_t count, Layers* layers) {
  *layers = make_layers(count);
  // A second reference is only read into one that is there.
  for (int32_t i = 0; *layers && i < count; ++i)
    if (TqCoordRefCreate(&layers->get()[i]->secondary_coordref)) layers->reset();
  // Without memory for the list, the records that the server sends must still be read off the
  // channel, and they go into this one. If even that can't be made, the connection is given up.
  GX_LAYERINFO scratch{};
  if (!*layers && GXS_initialize_layerinfo(&scratch)) return r.lose(GXE_OUT_OF_MEMORY);
  const int32_t status = receive_records(r.channel(), layers->get(), count, CH_read_layer_list,
                                         CH_read_layer, &scratch);
  // Frees the scratch record's reference on each way out below.
  const OwnCoordref used(scratch.coordref);
  if (status == GXE_NETWORK_IO) return r.lose();
  for (int32_t i = 0; !status && i < count; ++i) {
    // One whose system nobody knows must not hide all others.
    const int32_t finished = finish_coordrefs(layers->get()[i]);
    if (finished && finished != GXE_INVALID_COORDSYS_DESCRIPTION) return finished;
  }
  return status;
}

int32_t receive_all(Request& r, Layers* layers) {
  int32_t size = 0;
  if (r.driver()) {
    GX_LAYERINFO** made = nullptr;
    // The list gets its owner before the status is returned, so that whatever came with a failure
    // is freed too.
    const int32_t status = get_layers(*r.driver(), &made, &size);
    *layers = Layers(made, {size});
    return status;
  }
  if (int32_t status = r.call(Command::GetAllFeatureTypes, out(&size))) return status;
  return size < 1 ? GXE_SUCCESS : receive(r, size, layers);
}

// Nothing where no stamp tells of changes.
int32_t ask_stamp(Request& r, std::optional<int64_t>* stamp) {
  if (!r.connection().has_engine_tables) return GXE_SUCCESS;
  if (r.driver()) {
    int64_t told = 0;
    // A driver that can't tell is no failure: the stamp stays empty, and the list is fetched but
    // not kept.
    if (!r.driver()->layers_table_last_modified.ask(&told)) *stamp = told;
    return GXE_SUCCESS;
  }
  int32_t told = 0;
  if (int32_t status = r.send(Command::LayersTableLastModified)) return status;
  if (int32_t status = r.receive(out(&told))) return status;
  *stamp = told;
  return GXE_SUCCESS;
}

int32_t get_list(GX_CONNECTION* handle, GX_LAYERINFO*** list, int32_t* count) {
  empty_list(count, list);
  return any_request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    std::shared_ptr<void>& kept = layer_facts(r.connection()).layers;
    // The stamp is asked before the list. If a layer changes in between, the kept list is newer
    // than its stamp and is merely fetched once more; the other way round the change would stay
    // hidden.
    std::optional<int64_t> stamp;
    if (int32_t status = ask_stamp(r, &stamp)) return status;
    const auto* known = static_cast<const KnownLayers*>(kept.get());
    if (known && stamp && known->stamp == *stamp) {
      // The caller will free what it gets, so it gets a copy and the kept list stays whole.
      Layers layers = copy(known->layers);
      if (!layers) return GXE_OUT_OF_MEMORY;
      give(std::move(layers), list, count);
      return GXE_SUCCESS;
    }
    // Dropped before asking again, so that a failure below leaves no old list behind.
    kept.reset();
    Layers layers;
    if (int32_t status = receive_all(r, &layers)) return status;
    if (layers && stamp) {
      Layers copied = copy(layers);
      // When the copy fails the caller still gets its list, and the next call fetches anew. An
      // empty answer has no list and isn't kept either.
      if (copied) kept = std::make_shared<KnownLayers>(KnownLayers{*stamp, std::move(copied)});
    }
    give(std::move(layers), list, count);
    return GXE_SUCCESS;
  });
}

// The value doesn't matter; initializing it runs the lambda, which sets the hook at program start.
const bool hook_is_set = [] {
  connection_hooks.forget_layers = [](GX_CONNECTION* handle) { handle->state->layer_list.reset(); };
  return true;
}();

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_layer_get_info_list(GX_CONNECTION* handle, GX_LAYERINFO*** ft_list, int32_t* count) {
  return TRACED(get_list(handle, ft_list, count), ADR(handle), ADR(ft_list), OUT(count),
                OUT_EACH(*ft_list, *count));
}
void GX_layer_free_info_list(int32_t count, GX_LAYERINFO** ft_list) {
  TRACED(free_list(count, ft_list), IN(count), ADR(ft_list));
}
