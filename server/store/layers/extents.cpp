#include "server/store/layers/extents.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

#include "base/geometry/box_tree.h"
#include "base/geometry/tq.h"
#include "base/protocol/query_record.h"
#include "base/protocol/release_query.h"
#include "own/layers/layer_index.h"
#include "own/versions/versioned_tables.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/query_sql.h"
#include "server/store/streams/streams.h"

namespace kob::store {
namespace {

constexpr uint32_t kMoreThanPlane = GX_3D_MASK | GX_MEASURE_MASK;

void extend(double* min, double* max, double low, double high) {
  if (low > high) return;  // nothing in it
  *min = std::min(*min, low);
  *max = std::max(*max, high);
}

void extend(Extent* extent, const GX_SHAPE* shape, const GX_ENVELOPE* window) {
  GX_ENVELOPE e{};
  if (TqShapeIsNil(shape) || TqShapeGetExtent(shape, 0, &e)) return;
  if (window && !shape::boxes_meet(e, *window)) return;
  extend(&extent->envelope.minx, &extent->envelope.maxx, e.minx, e.maxx);
  extend(&extent->envelope.miny, &extent->envelope.maxy, e.miny, e.maxy);
  double min = 0, max = 0;
  if (TqShapeIs3D(shape) && !TqShapeGetZRange(shape, 0, &min, &max))
    extend(&extent->min_z, &extent->max_z, min, max);
  if (TqShapeIsMeasured(shape) && !TqShapeGetMRange(shape, 0, &min, &max))
    extend(&extent->min_m, &extent->max_m, min, max);
}

}  // namespace

int32_t measure(Session& s, Statement& row, const LayerPtr& layer, Extent* extent,
                const GX_ENVELOPE* window) {
  return for_each_shape(s, row, layer,
                        [&](const GX_SHAPE* shape) { extend(extent, shape, window); });
}

namespace {

std::string shape_column(const Layer& layer) {
  return quoted_table(view(layer.info.table)) + "." + quoted(view(layer.info.spatial_column));
}

// With the rows of all versions, as indexed_envelope() has them.
int32_t measure_all(Session& s, const LayerPtr& layer, Extent* extent) {
  const std::u16string_view table = view(layer->info.table);
  std::string sql = "SELECT " + shape_column(*layer) + " FROM " + quoted_table(table);
  if (const VersionedPtr versions = versioned_table(s, table); versions && !versions->hides_rows)
    sql += " UNION ALL SELECT " + quoted(view(layer->info.spatial_column)) + " FROM " +
           versions->changes() + " WHERE kob_gone = 0";
  Statement row = s.database.prepare(sql);
  return measure(s, row, layer, extent);
}

// The tables besides `first`.
std::string other_tables(const GX_SQL_CONSTRUCT& construct, std::u16string_view first) {
  std::string sql;
  for (int32_t i = 0; i < construct.num_tables; ++i) {
    const std::u16string table = table_name(construct.tables[i]);
    if (!is_same_name(table, first)) sql += ", " + quoted_table(table);
  }
  return sql;
}

enum class Ranges { kNone, kZ, kZAndM };
void answer(Session& s, int32_t status, const Extent& x, Ranges ranges) {
  const GX_ENVELOPE& e = x.envelope;
  s.answer(status, e.minx, e.miny, e.maxx, e.maxy);
  if (status || ranges == Ranges::kNone) return;
  s.write(x.min_z);
  s.write(x.max_z);
  if (ranges == Ranges::kZ) return;
  s.write(x.min_m);
  s.write(x.max_m);
}

// What a view shows may reach less far than the layer of its table, whose id it has.
bool read_stored(Session& s, const Layer& layer, Extent* x) {
  if (layer.is_of_view) return false;
  Statement row = s.database.prepare(
      "SELECT minx, miny, maxx, maxy, minz, maxz, minm, maxm FROM kob_layers WHERE layer_id = ? "
      "AND minx IS NOT NULL");
  if (!row.ok() || !row.bind(1, int64_t{layer.id()}).step()) return false;
  x->envelope = {row.real(0), row.real(1), row.real(2), row.real(3)};
  x->min_z = row.real(4);
  x->max_z = row.real(5);
  x->min_m = row.real(6);
  x->max_m = row.real(7);
  return true;
}

}  // namespace

Extent known_extent(Session& s, const Layer& layer) {
  Extent x;
  if (!read_stored(s, layer, &x)) x.envelope = indexed_envelope(s, layer);
  return x;
}

void get_layer_extent(Session& s, const ShownLayer& layer, int32_t by_index,
                      const GX_SQL_CONSTRUCT& construct) {
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  Extent x;
  // The index does not know how high shapes reach.
  if (by_index && !(layer->info.eflags & GX_3D_MASK)) {
    x.envelope = indexed_envelope(s, *layer);
    return answer(s, GXE_SUCCESS, x, Ranges::kZ);
  }
  const std::u16string_view table = view(layer->info.table);
  if (view(construct.where).empty() && construct.num_tables <= 1) {
    const int32_t status = measure_all(s, layer, &x);
    return answer(s, status, x, Ranges::kZ);
  }
  const Condition condition(view(construct.where));
  Statement row = prepare_clause(
      s.database, "SELECT " + shape_column(*layer) + " FROM " + quoted_table(table) +
                      other_tables(construct, table) + condition.where() + condition.tail());
  const int32_t status = measure(s, row, layer, &x);
  answer(s, status, x, Ranges::kZ);
}

void get_log_extent(Session& s, const Text& name, const GX_SQL_CONSTRUCT& construct) {
  const LogFile log = find_log(s, name);
  if (!log.id) return s.answer(why_not_found(s, GXE_LOGFILE_NOT_FOUND));
  const std::vector<LayerPtr> layers = shown_layers(s, log.table);
  if (layers.empty()) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const LayerPtr named = layer_of(layers, log.column), layer = named ? named : layers[0];
  const std::string table = quoted_table(log.table);
  Condition condition(view(construct.where));
  ListedRows listed;
  if (int32_t status = make_condition(s, log, log.table, table, &listed)) return s.answer(status);
  condition.also(listed.sql);
  Statement row = prepare_clause(s.database, "SELECT " + shape_column(*layer) + " FROM " + table +
                                                 other_tables(construct, log.table) +
                                                 condition.where() + condition.tail());
  Extent x;
  const int32_t status = measure(s, row, layer, &x);
  answer(s, status, x, Ranges::kZ);
}

// The first of the query's tables that has a layer tells. The stream's spatial filters hold.
void get_stream_extent(Session& s) {
  Cursor& cursor = cursor_of(s);
  OwnQuery given;
  read_question(s, cursor, &given);
  Query query;
  int32_t status = take_query(s, given, cursor.settings.sight.seen, &query);
  LayerPtr layer;
  ask_instead(view(given.prefixclause), first_layer(s, query, &layer), &query);
  if (!limits_rows(query.tail)) query.tail.clear();
  if (!status && !layer) status = why_not_found(s, GXE_LAYER_NOT_FOUND);
  if (!status) status = prepare_question(s, cursor, std::move(query), layer);
  Extent x;
  if (!status) status = measure(s, cursor.statement, layer, &x);
  status = end_question(s, cursor, status);
  answer(s, status, x, Ranges::kZ);
}

// The statement can only be one that reads, since it stands within another. There is one spatial
// type, and a column has one reference.
void get_query_extent(Session& s, const Text& query, const Text& column, int32_t /* type */,
                      int32_t /* srid */) {
  Statement row = prepare_clause(s.database, "SELECT " + quoted(new_column_name(u"", column)) +
                                                 " FROM (" + piece_of_sql(query) + "\n) given");
  if (!row.ok()) return s.answer(s.dbms_error());
  const Origin origin = row.origin(0);
  const LayerPtr layer = origin ? find_layer(s, origin.table, origin.column) : nullptr;
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  Extent x;
  const int32_t status = measure(s, row, layer, &x);
  answer(s, status, x, Ranges::kZAndM);
}

void get_table_extent(Session& s, const ShownLayer& layer, int32_t /* type */, int32_t /* srid */) {
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  Extent x;
  int32_t status = GXE_SUCCESS;
  if (!read_stored(s, *layer, &x)) {
    if (layer->info.eflags & kMoreThanPlane) {
      status = measure_all(s, layer, &x);
    } else {
      x.envelope = present_envelope(s, *layer);
    }
  }
  answer(s, status, x, Ranges::kZAndM);
}

void get_selection_extent(Session& s, const ShownLayer& layer, double minx, double miny,
                          double maxx, double maxy) {
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const std::string table = quoted_table(view(layer->info.table));
  const std::string shapes = "SELECT " + shape_column(*layer) + " FROM " + table;
  Statement row = s.database.prepare(
      layer->is_of_view ? shapes : shapes + " WHERE " + rows_in_windows(s, *layer, table, 1));
  if (!layer->is_of_view) row.bind(1, minx).bind(2, miny).bind(3, maxx).bind(4, maxy);
  Extent x;
  const GX_ENVELOPE window{minx, miny, maxx, maxy};  // the index has it rounded outwards
  const int32_t status = measure(s, row, layer, &x, &window);
  answer(s, status, x, Ranges::kNone);
}

// As clients send and the store keeps it: x and y, then the ranges of z and m.
using Sides = std::array<double, 8>;
template <>
Sides Session::read<Sides>() {
  Sides sides;
  for (double& side : sides) side = read<double>();
  return sides;
}

int32_t store_extent(Session& s, const LayerPtr& layer, const Sides& sides) {
  if (!layer || !is_registered(*layer)) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  Statement row = s.database.prepare(
      "UPDATE kob_layers SET (minx, miny, maxx, maxy, minz, maxz, minm, maxm) = "
      "(?, ?, ?, ?, ?, ?, ?, ?) WHERE layer_id = ?");
  for (int i = 0; i < 8; ++i) row.bind(i + 1, sides[i]);
  return row.bind(9, int64_t{layer->id()}).run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t clear_extent(Session& s, const LayerPtr& layer) {
  if (!layer) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  Statement row = s.database.prepare("UPDATE kob_layers SET minx = NULL WHERE layer_id = ?");
  return row.bind(1, int64_t{layer->id()}).run() ? GXE_SUCCESS : s.dbms_error();
}

const Commands kCommands = {
    {Command::LayerGetEnvelope, served<get_layer_extent>},
    {Command::GetEnvelopeByLog, served<get_log_extent>},
    {Command::StreamCalcLayerEnvelope, served<get_stream_extent>},
    {Command::QueryGetEnvelope, served<get_query_extent>},
    {Command::TableGetEnvelope, served<get_table_extent>},
    {Command::TableGetSpatEnvelope, served<get_selection_extent>},
    {Command::TableSetStoredEnvelope, served<store_extent>},
    {Command::TableClearStoredEnvelope, served<clear_extent>},
};

}  // namespace kob::store
