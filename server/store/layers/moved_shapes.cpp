#include "server/store/layers/moved_shapes.h"

#include <string>
#include <string_view>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "client/stream/input_shape.h"
#include "kob/shape_relations.h"
#include "own/layers/shape_column.h"
#include "own/tables/row_key.h"
#include "server/store/layers/stored_shape.h"

namespace kob::store {
namespace {

class MovedShape {
 public:
  MovedShape(Session& s, const LayerPtr& from, const LayerPtr& to)
      : to_(to->info), source_(s, from), values_(s, *to) {}
  ~MovedShape() { GX_shape_free(shape_); }
  MovedShape(const MovedShape&) = delete;

  int32_t create() { return GX_shape_create(to_.coordref, &shape_); }
  // The value that a column of a row gets. It lasts until the next one.
  int32_t take(const Statement& row, int column, std::string_view* value) {
    int32_t status = source_.read(row, column);
    if (!status) status = GX_shape_change_coordref(source_.shape(), to_.coordref, nullptr, shape_);
    // An area may fall apart, in a layer without multipart shapes.
    if (!status) status = GXS_verify_allowable_features(nullptr, shape_, to_.eflags);
    if (!status) status = compress_feature(shape_, to_.eflags);
    return status ? status : values_.make(shape_, value);
  }

 private:
  const GX_LAYERINFO& to_;
  StoredShape source_;
  ShapeColumn values_;
  GX_SHAPE* shape_ = nullptr;
};

int32_t refuse_row(Session& s, int64_t row, int32_t status) {
  char reason[200] = "";
  TqsGetReason(status, reason, sizeof reason);
  return s.error(status, 0,
                 from_utf8("row " + std::to_string(row) + " can't be moved" +
                           (reason[0] ? ": " : "") + reason));
}

}  // namespace

int32_t move_shapes(Session& s, const LayerPtr& from, const LayerPtr& to) {
  const std::u16string_view name = view(to->info.table);
  const std::string table = quoted_table(name), column = quoted(view(to->info.spatial_column)),
                    rows = " FROM " + table + " WHERE " + column + " IS NOT NULL";
  Statement any = s.database.prepare("SELECT 1" + rows + " LIMIT 1");
  if (!any.step()) return any.is_done() ? GXE_SUCCESS : s.dbms_error();
  any.reset();
  if (!has_row_ids(s, name)) return GXE_INVALID_ROW_ID_COLUMN;
  const bool loses_some = from->info.eflags & (GX_ANNO_MASK | GX_CAD_MASK);
  if (loses_some) return GXE_DBMS_UNSUPPORTED;
  const std::string id = row_id_of(s, name);
  Statement row = s.database.prepare("SELECT " + id + ", " + column + rows);
  Statement update =
      s.database.prepare("UPDATE " + table + " SET " + column + " = ? WHERE " + id + " = ?");
  if (!row.ok() || !update.ok()) return s.dbms_error();
  MovedShape moved(s, from, to);
  if (int32_t status = moved.create()) return status;
  TqsForgetReason();
  while (row.step()) {
    std::string_view value;
    if (int32_t status = moved.take(row, 1, &value)) return refuse_row(s, row.number(0), status);
    update.lend_bytes(1, value);
    if (!update.bind(2, row.number(0)).run()) return s.dbms_error();
    update.reset();
  }
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

}  // namespace kob::store
