/*
 * Reads a file's shapes on a second thread, turns their extents into an R-tree in a separate
 * SQLite store, and later moves that tree's tables into the store of the copy. The constructor
 * opens the separate store and starts the thread, which sets up a query and an insert and hands
 * both to index_rows. The thread writes status_, and move_to reads it only after joining, so it
 * needs no lock; the flag that stops the loop is atomic because both threads use it at once. Ids
 * in the tree must equal those of the copied rows, so index_rows skips and counts rows as the copy
 * does.
 */
#include "client/files/mobile_index.h"

#include <system_error>

#include "base/system/names.h"
#include "client/files/mobile_rows.h"
#include "client/shape/shape.h"
#include "kob/shape_queries.h"

namespace kob {
namespace {

struct FreeFile {
  void operator()(GX_FILEINFO* file) const { GX_fileinfo_free(file); }  // closes it, too
};
using OwnFile = std::unique_ptr<GX_FILEINFO, FreeFile>;

// A record of the thread's own.
int32_t open_file(const Text& name, OwnFile* file) {
  GX_FILEINFO* made = nullptr;
  if (int32_t status = GX_fileinfo_create(&made)) return status;
  // Owned from here on, so the record is freed even if naming or opening the file fails.
  file->reset(made);
  int32_t status = GX_fileinfo_set_nameW(made, name.c_str());
  if (!status) status = GX_fileinfo_set_type(made, GX_FILEINFO_OBJECT_TYPE_PARQUET, "");
  return status ? status : GX_file_open(made);
}

// How the server finds the tree of a layer.
Text tree_name(const MobileTable& table) {
  // A table "roads" with its shapes in "shape" gives "st_spindex__roads_shape".
  return u"st_spindex__" + Text(view(table.layer().table)) + u"_" +
         Text(view(table.shape_column()));
}
Text make_tree(TextView name) {
  return u"CREATE VIRTUAL TABLE " + sql_name(name) + u" USING RTREE(id, minX, maxX, minY, maxY);";
}

}  // namespace

MobileIndex::MobileIndex(const MobileTable& table, const WChar* file, const std::string& store)
    : table_(table), file_(file), tree_(tree_name(table)), store_(store) {
  // Without a connection no thread starts, and status_ keeps its initial GXE_FAILED for move_to to
  // return.
  if (open_for_load(store, nullptr, &connection_)) return;
  try {
    thread_ = std::thread([this] {
      try {
        status_ = GXS_mmvl_build_spatial_index();
      } catch (const std::bad_alloc&) {
        // An exception that left the thread's function would end the process.
        status_ = GXE_OUT_OF_MEMORY;
      }
    });
  } catch (const std::system_error&) {  // no more threads
  }
}

MobileIndex::~MobileIndex() {
  // The flag is set before the join, so that the loop stops at its next row instead of reading the
  // whole file.
  is_cancelled_ = true;
  if (thread_.joinable()) thread_.join();
}

int32_t MobileIndex::GXS_mmvl_build_spatial_index() {
  const MobileColumns& columns = table_.columns();
  OwnFile file;
  OwnStream query, insert;
  GX_SHAPE* made = nullptr;
  int32_t status = open_file(file_, &file);
  if (!status) status = GX_shape_create(file->layer.coordref, &made);
  const OwnShape shape(made);
  if (!status) status = run_sql(connection_.get(), make_tree(tree_));
  if (!status) status = create_stream(connection_.get(), &query);
  if (!status) status = create_stream(connection_.get(), &insert);
  if (status) return status;

  std::vector<const WChar*> names = {columns.in_file[columns.shape].column_name};
  // The id has to come second, as index_rows reads it from column 2.
  if (!table_.counts_rows()) names.push_back(columns.in_file[columns.row_id].column_name);
  const WChar* sides[] = {u"id", u"minX", u"maxX", u"minY", u"maxY"};
  status = GX_stream_query_from_fileW(query.get(), file.get(), static_cast<int16_t>(names.size()),
                                      names.data());
  if (!status) status = GX_stream_execute(query.get());
  // In one transaction: the server packs the tree at its end.
  if (!status) status = GX_connection_start_transaction(connection_.get());
  if (!status)
    status = GX_stream_insert_tableW(insert.get(), tree_.c_str(), std::size(sides), sides);
  if (!status) status = GX_stream_set_write_mode(insert.get(), 1);
  if (!status) status = index_rows(query.get(), insert.get(), shape.get());
  // Rows may still wait in the insert, so it is closed before the commit.
  if (!status) status = GX_stream_close(insert.get(), 1);
  return status ? status : GX_connection_commit_transaction(connection_.get());
}

// The rows that the copy takes, with the ids that they get there.
int32_t MobileIndex::index_rows(GX_STREAM* query, GX_STREAM* insert, GX_SHAPE* shape) {
  int64_t id = 0;
  uint16_t shape_indicator = GX_VALUE_NULL, present = GX_VALUE_PRESENT;
  int32_t row = 0;
  GX_ENVELOPE box{};
  int32_t status = GX_stream_bind_output_columnW(query, 1, shape, &shape_indicator);
  if (!status) status = GX_stream_bind_input_columnW(insert, 1, &row, &present);
  double* const sides[] = {&box.minx, &box.maxx, &box.miny, &box.maxy};
  for (int16_t i = 0; i < 4 && !status; ++i)
    status = GX_stream_bind_input_columnW(insert, i + 2, sides[i], &present);
  while (!status && !is_cancelled_) {
    status = fetch_row(query);
    if (status) return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
    const bool has_shape = shape_indicator == GX_VALUE_PRESENT;
    // Such a row is skipped before it is counted: if the second of three is refused, the third
    // gets id 2.
    if (has_shape && !takes(table_.layer(), *shape)) continue;
    if (table_.counts_rows()) {
      ++id;
    } else {
      status = GX_stream_get_int64(query, 2, &id);
    }
    // A null or empty shape has used up its id by now, but has no box for the tree.
    if (status || !has_shape || shape->entity_type == GX_NIL) continue;
    // The tree itself holds them all, but its columns tell 32 bits.
    if (id != static_cast<int32_t>(id)) return GXE_OVERFLOW_32BIT;
    // The insert is bound to row and box, so filling them is all that it needs before it executes.
    row = static_cast<int32_t>(id);
    status = GX_shape_get_extent(shape, 0, &box);
    if (!status) status = GX_stream_execute(insert);
  }
  // Reached only after an error or a cancellation; a tree that lacks rows must not pass for a
  // whole one.
  return status ? status : GXE_FAILED;
}

int32_t MobileIndex::move_to(GX_CONNECTION* store) {
  if (thread_.joinable()) thread_.join();
  if (status_) return status_;
  constexpr WChar kSchema[] = u"new_index";
  const Text attach =
      u"ATTACH DATABASE " + as_literal(widen(store_).value_or(Text())) + u" AS " + kSchema;
  if (int32_t status = run_sql(store, attach)) return status;
  // After a failure the partial tree is dropped, and the detach follows either way. The copy's
  // error takes precedence over that of the detach.
  const int32_t status = copy_tree(store);
  if (status) remove_left(store);
  const int32_t detached = GXS_mmvl_detach(store, kSchema);
  return status ? status : detached;
}

int32_t MobileIndex::remove_left(GX_CONNECTION* store) const {
  return run_sql(store, u"DROP TABLE IF EXISTS main." + sql_name(tree_));
}

int32_t MobileIndex::copy_tree(GX_CONNECTION* store) const {
  if (int32_t status = run_sql(store, make_tree(tree_))) return status;
  // SQLite gives a new R-tree an empty root node, whose number would clash with that of the copied
  // root.
  if (int32_t status = run_sql(store, u"DELETE FROM " + sql_name(tree_ + u"_node"))) return status;
  for (const WChar* part : {u"_node", u"_parent", u"_rowid"}) {
    const Text table = sql_name(tree_ + part);
    if (int32_t status =
            run_sql(store, u"INSERT INTO main." + table + u" SELECT * FROM new_index." + table))
      return status;
  }
  return GXE_SUCCESS;
}

}  // namespace kob
