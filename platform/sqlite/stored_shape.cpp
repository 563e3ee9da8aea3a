#include "platform/sqlite/stored_shape.h"

#include "client/shape/feature/feature.h"
#include "client/shape/feature/sqlite_blob.h"
#include "client/stream/input_shape.h"
#include "kob/shape_relations.h"
#include "platform/shape/tq.h"

namespace kob::sqlite {

StoredShape::~StoredShape() {
  GX_shape_free(shape_);
}

int32_t StoredShape::read(const Statement& row, int column) {
  if (!shape_)
    if (int32_t status = GX_shape_create(layer_->info.coordref, &shape_)) return status;
  uint32_t type = 0;
  int32_t status =
      GXS_sqliteblob_to_comp_feature(sqlite3_column_blob(row.get(), column),
                                     sqlite3_column_bytes(row.get(), column), shape_, 0, &type);
  if (!status) status = GXS_feature_uncompress(1, shape_, &layer_->info);
  if (!status) TqsShapeSetCalcFlags(shape_, 0);  // what was computed is of the last shape
  return status;
}

int32_t move_shapes(Session& s, const LayerPtr& from, const LayerPtr& to) {
  const std::string table = quoted(view(to->info.table)),
                    column = quoted(view(to->info.spatial_column));
  Statement row = s.database.prepare("SELECT rowid, " + column + " FROM " + table + " WHERE " +
                                     column + " IS NOT NULL");
  Statement update =
      s.database.prepare("UPDATE " + table + " SET " + column + " = ? WHERE rowid = ?");
  if (!row.ok() || !update.ok()) return s.dbms_error();
  // Annotation and CAD data would be lost.
  if ((from->info.eflags & (GX_ANNO_MASK | GX_CAD_MASK)) && row.step()) return GXE_DBMS_UNSUPPORTED;
  row.reset();
  StoredShape source(from);
  GX_SHAPE* moved = nullptr;
  if (int32_t status = GX_shape_create(to->info.coordref, &moved)) return status;
  const std::unique_ptr<GX_SHAPE, decltype(&GX_shape_free)> owner(moved, GX_shape_free);
  void* blob = nullptr;
  uint64_t allocated = 0;
  int32_t status = GXE_SUCCESS;
  while (!status && row.step()) {
    int32_t length = 0;
    status = source.read(row, 1);
    if (!status)
      status = GX_shape_change_coordref(source.shape(), to->info.coordref, nullptr, moved);
    // An area may fall apart, in a layer without multipart shapes.
    if (!status) status = GXS_verify_allowable_features(nullptr, moved, to->info.eflags);
    if (!status) status = GXS_feature_compress(moved, to->info.eflags);
    if (!status)
      status = GXS_comp_feature_to_sqliteblob(
          moved, 0, [](void* buffer, int64_t size) { return std::realloc(buffer, size); }, &blob,
          &allocated, &length);
    if (status) {
      const std::string row_id = std::to_string(row.number(0));
      s.error(status, 0, u"row " + from_utf8(row_id) + u" can't be moved");
      break;
    }
    sqlite3_bind_blob(update.get(), 1, blob, length, SQLITE_STATIC);
    if (!update.bind(2, row.number(0)).run()) status = s.dbms_error();
    update.reset();
  }
  std::free(blob);
  if (!status && row.code() != SQLITE_DONE) status = s.dbms_error();
  return status;
}

}  // namespace kob::sqlite
