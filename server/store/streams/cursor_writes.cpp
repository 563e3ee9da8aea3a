// The rows that a stream writes, from the channel into the database.
#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "base/protocol/row_values.h"
#include "own/layers/layer_index.h"
#include "own/streams/changed_rows.h"
#include "own/streams/client_statements.h"
#include "own/streams/replaced_rows.h"
#include "own/tables/row_id_column.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/session.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/branches.h"

namespace kob::store {

int32_t Cursor::read_row(Session& s) {
  return rows_in_.read_row(s);
}

int32_t Cursor::bind_shape(int16_t column, int place) {
  const int32_t status =
      columns_.shapes[column]->make(static_cast<GX_SHAPE*>(row.values[column]), &writing.shape);
  if (status == GXE_SUCCESS) statement.lend_bytes(place, writing.shape);
  return status;
}

int32_t Cursor::bind_row() {
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const bool is_id = columns_.ends_with_id && i == row.num_columns - 1;
    const int place = i + 1 + (is_id ? num_extras() : 0);
    if (row.indicators[i] != GX_VALUE_PRESENT) {
      statement.bind_null(place);
      continue;
    }
    if (columns_.layers[i]) {
      if (int32_t status = bind_shape(i, place)) return status;
    } else if (columns_.rasters[i]) {
      statement.bind(place, int64_t{writing.raster});
    } else if (is_large_object(columns_.all[i].kob_type)) {
      const GX_BLOB_INFO& object = rows_in_.buffer(i);
      if (columns_.all[i].kob_type == GX_BLOB_TYPE) {
        statement.lend_bytes(place, bytes_of(object));
      } else {
        bind_text(statement, place, object.blob_buffer, object.blob_length);
      }
    } else if (int32_t status = bind_value(statement, place, columns_.all[i], row.values[i],
                                           columns_.declarations[i])) {
      return status;
    }
  }
  if (!columns_.extras.empty()) bind_extras();
  return GXE_SUCCESS;
}

void Cursor::bind_extras() {
  int place = row.num_columns - columns_.ends_with_id;
  for (const int16_t column : columns_.extras) {
    const bool is_there = row.indicators[column] == GX_VALUE_PRESENT;
    const std::string_view extras =
        is_there ? columns_.shapes[column]->extras() : std::string_view();
    if (extras.empty())
      statement.bind_null(++place);
    else
      statement.lend_bytes(++place, extras);
  }
}

int32_t Cursor::write_row(Session& s, int32_t when_none) {
  // What is gathered takes no trip, and must not be gathered twice.
  if (kMomentsTellOfTables || !s.loads.indexes.empty()) return write_on_trust(s, when_none);
  return s.on_trust([&] { return write_on_trust(s, when_none); });
}

int32_t Cursor::write_on_trust(Session& s, int32_t when_none) {
  if (!inserts())
    if (int32_t status = end_bulk(s)) return status;  // as for a block
  const auto write = [&] {
    int32_t status = begin_rows(s);
    std::vector<int64_t> new_id;
    note_new_id(&new_id);
    if (!status) status = check_new_ids(s, writing.target, new_id);
    if (status || !writing.changes_many) return status ? status : store_row(s, when_none);
    ManyChanges changes(s);
    return changes.finish(store_row(s, when_none));
  };
  const bool keeps_reference = kKeepsReferences && shape_column() < row.num_columns,
             gathers = writing.changes_many && ManyChanges::kNeedTransaction,
             needs_whole =
                 !s.database.in_transaction() && (keeps_reference || writing.edits_branch);
  if (!gathers && !needs_whole) return s.despite_changes(write);
  return s.whole_unless(when_none, write);
}

int32_t Cursor::store_row(Session& s, int32_t when_none) {
  if (IndexLoad* load = own_bulk_of(s, writing.target)) return gather(s, *load, row);
  const auto run = [&] {
    const int32_t refused = bind_values(s);
    return refused ? refused : run_row(s, when_none);
  };
  const int32_t status = run();
  return status && follow_columns(s) ? run() : status;
}

int32_t Cursor::bind_values(Session& s) {
  statement.reset();
  const int32_t status = bind_row();
  if (status && s.database.has_failure()) return s.dbms_error();  // why a column refuses its value
  return status ? status : bind_parameters(s, statement);
}

// The one whose values are bound.
int32_t Cursor::run_row(Session& s, int32_t when_none) {
  bool has_changed = false;
  const auto run = [&] {
    const int64_t before = s.database.num_changed_ever();
    const int32_t status = run_replacing(s, statement, [&] {
      const int32_t failure = statement.run() ? GXE_SUCCESS : s.dbms_error();
      s.rasters.update.rows = s.database.num_changed();
      has_changed = s.rasters.update.rows > 0;
      statement.reset();
      return failure;
    });
    // What a view's own triggers change are rows of other tables.
    if (!status && !has_changed && s.database.num_changed_ever() != before) {
      const auto found = find_relation(s, meant_.name);
      has_changed = found && found->is_view;
    }
    return status;
  };
  if (int32_t status = run()) return status;
  if (!has_changed && writing.has_callers_id)
    return s.error(GXE_DBMS_ERROR, kIdIsTaken,
                   u"UNIQUE constraint failed: the id of the row is taken");
  if (!has_changed && inserts()) {
    if (const std::optional<int32_t> refused = heed_rules(s, statement, meant_.name))
      return *refused;
    int32_t status = bind_values(s);
    if (!status) status = run();
    if (status) return status;
  }
  if (!has_changed) return when_none;
  return s.loads.silent.layer || s.loads.silent.archive ? gather_row(s) : GXE_SUCCESS;
}

int32_t Cursor::store_row_of_block(Session& s, int32_t when_none) {
  // Another id is free. Who is refused with that, too, has another value that must be the only one.
  constexpr int kMostTries = 3;
  writing.new_ids.has_changed = false;
  int32_t status = store_row(s, when_none);
  for (int i = 0; i < kMostTries && status && takes_another_id(s); ++i) {
    s.has_failed = false;
    status = store_row(s, when_none);
  }
  return status;
}

// The row is as it is in spite of one id that somebody else has taken.
bool Cursor::takes_another_id(Session& s) {
  const bool is_taken = s.has_failed && s.error_number == kIdIsTaken;
  if (!is_taken || writing.new_ids.column < 0 || writing.new_ids.are_told) return false;
  return change_id(another_row_id(s, writing.target));
}

bool Cursor::change_id(int64_t id) {
  void* const buffer = row.buffers[writing.new_ids.column];
  switch (columns_.all[writing.new_ids.column].kob_type) {
    case GX_INT32_TYPE:
      *static_cast<int32_t*>(buffer) = static_cast<int32_t>(id);
      writing.new_ids.has_changed = id > 0 && id <= INT32_MAX;
      break;
    case GX_INT64_TYPE:
      *static_cast<int64_t*>(buffer) = id;
      writing.new_ids.has_changed = id > 0;
      break;
    default:
      return false;
  }
  row.values[writing.new_ids.column] = buffer;
  return writing.new_ids.has_changed;
}

// Of a row that gets it from those that are reserved, and which goes to the changes of its table.
void Cursor::note_new_id(std::vector<int64_t>* ids) const {
  if (!writing.inserts_at_state || writing.has_callers_id || writing.new_ids.column < 0) return;
  ids->push_back(id_in(row, writing.new_ids.column));
}

int16_t Cursor::shape_column() const {
  int16_t i = 0;
  while (i < row.num_columns && !columns_.layers[i]) ++i;
  return i;
}

// What could be gathered of a block's rows without triggers: the entries of their layer's index,
// and their history.
Gathering Cursor::to_gather(Session& s) const {
  const int16_t shape = shape_column();
  const bool has_shapes = shape < row.num_columns;
  if (writing.inserts_at_state || (!has_shapes && inserts())) return {};
  const int32_t layer = has_shapes ? columns_.layers[shape]->info.layer_id : 0;
  const std::vector<std::string>& writes = statement.prepared().writes;
  if (writes.empty()) return {};
  const std::u16string table = from_utf8(writes.front());
  const Listeners listeners = listeners_of(s, table);
  if (listeners.others) return {};
  if (inserts()) return {layer, listeners.history()};
  if (listeners.foreign_keys || !std::string_view(statement.sql()).starts_with("UPDATE")) return {};
  const auto is_id = [&](const GX_COLUMN_DEF& column) {
    return s.database.key_column(table, view(column.column_name)).is_key != 0;
  };
  // The last column says which row is changed.
  return std::any_of(columns_.all.begin(), columns_.all.end() - 1, is_id)
             ? Gathering()
             : Gathering{layer, listeners.archive, listeners.branches};
}

// The last column says which one it is.
int64_t Cursor::changed_row() const {
  int64_t id;
  memcpy(&id, row.values[row.num_columns - 1], sizeof id);
  return id;
}

// The layer of which the triggers are silent is the only one of its table, or no shape has changed.
int32_t Cursor::gather_row(Session& s) {
  const int64_t id = inserts() ? s.database.last_id() : changed_row();
  if (s.loads.silent.archive) add_row(s.loads.histories[s.loads.silent.archive], id);
  if (!s.loads.silent.layer) return GXE_SUCCESS;
  const int16_t column = shape_column();
  const bool is_there = row.indicators[column] == GX_VALUE_PRESENT;
  return gather(s, *bulk_of(s, s.loads.silent.layer), id, is_there ? writing.shape.data() : nullptr,
                static_cast<int32_t>(writing.shape.size()));
}

bool Cursor::inserts() const {
  return statement.ok() && std::string_view(statement.sql()).starts_with("INSERT");
}

// New rows of a transaction can have their index later: nobody else sees them before the commit.
int32_t Cursor::prepare_bulk(Session& s, const Gathering& gathering) {
  if (!inserts()) {
    // Rows that are changed are gathered as long as nothing else happens. Otherwise rows that are
    // new may be changed now.
    const IndexLoad* load = gathering.layer ? bulk_of(s, gathering.layer) : nullptr;
    const bool goes_on = s.loads.indexes.size() == (load && load->is_alone) &&
                         s.loads.histories.size() == s.loads.histories.count(gathering.archive);
    return goes_on ? write_full_loads(s) : end_bulk(s);
  }
  if (int32_t status = write_full_loads(s)) return status;
  if (!s.database.in_transaction()) return GXE_SUCCESS;
  for (const LayerPtr& layer : columns_.layers)
    if (layer) begin_bulk(s, writing.inserts_at_state ? -layer->id() : layer->id());
  if (const int32_t archive =
          writing.target.empty() ? 0 : listeners_of(s, writing.target).history())
    s.loads.histories[archive];
  begin_own_bulk(s, writing.target, row);
  return GXE_SUCCESS;
}

// All rows of a block or none. Of rows that are copied more than a block may be under way, and what
// becomes of it is told later.
int32_t Cursor::write_block(Session& s, bool is_last) {
  rows_in_.receive_block(s);
  const int64_t before_block = writing.rows.count;
  Gathering gathering = s.database.in_transaction() ? to_gather(s) : Gathering();
  RowRanges changed;
  const auto note_id = [&] { add_row(changed, changed_row()); };
  if (gathering.branches && !rows_in_.look_ahead(note_id)) gathering = {};
  int32_t status = prepare_bulk(s, gathering);
  if (!status) {
    const SilentTriggers silent(s, gathering, rows_in_.num_left());
    // The trigger of a changed row takes its entry out of the index, not out of what was gathered.
    if (!inserts() && !silent.are_silent()) status = end_bulk(s);
    const GatheredBefore before(s);
    CopiedRows copied(s, *this, status ? 0 : rows_in_.num_left(), writing.copies && !is_last);
    const auto write = [&] {
      if (inserts() || silent.are_silent()) {
        const int32_t refused = silent.enter_old_rows(std::move(changed));
        return refused ? refused : write_received(s, copied);
      }
      ManyChanges changes(s);
      return changes.finish(write_received(s, copied));
    };
    if (!status) status = copied.are_whole() ? s.heed(write()) : s.whole(write);
    if (status) before.restore();
    status = copied.end(status);
  }
  // All went well until the commit, as on a disk that is full.
  if (status && writing.rows.lost.empty() && writing.rows.count > before_block)
    writing.rows.lost.push_back(
        {before_block + 1, writing.rows.count, 0, s.has_failed ? s.error_message : u""});
  if (!status) status = write_full_loads(s);
  // Of a block for which not even a transaction could begin.
  LostRows rest{.first = writing.rows.count + 1, .reason = s.has_failed ? s.error_message : u""};
  for (int32_t ignored = GXE_SUCCESS; rows_in_.next_row(s, &ignored);)
    rest.last = ++writing.rows.count;
  if (rest.last) writing.rows.lost.push_back(std::move(rest));
  return status;
}

// Is the table still the one that was defined, and may the client write there? All rows that a
// stream writes go by here, in the work that is done when nobody else can change the table
// (Session::whole), or anew when somebody has (Session::despite_changes).
int32_t Cursor::begin_rows(Session& s) {
  int32_t status = check_names(s);
  if (!status) status = check_layers(s);
  if (!status) status = follow_types(s);
  if (!status && writing.edits_branch) status = begin_edit(s, settings.sight);
  return status;
}

int32_t Cursor::write_received(Session& s, CopiedRows& copied) {
  if (!rows_in_.has_next()) return copied.finish();  // the end of a stream refuses nothing
  const bool may_have_rasters = raster_column() != 0;
  // Nothing of the block is stored then: a warning, as for a single row, would say that it did its
  // work.
  const int32_t when_none = inserts() ? GXE_SUCCESS : GXE_ROW_NOT_FOUND;
  int32_t status = begin_rows(s), got = GXE_SUCCESS;
  if (!status && change_.write && columns_.ends_with_id) status = keep_columns(s);
  ChangedRows changed(s, *this, [&] { return run_row(s, when_none); });
  const auto store = [&] {
    if (changed.are_gathered()) {
      const int32_t refused = bind_values(s);
      return refused ? refused : changed.add(writing.rows.count);
    }
    const GX_RASTERATTR* raster = may_have_rasters ? raster_value() : nullptr;
    const auto write = [&] { return store_row_of_block(s, when_none); };
    return raster ? write_row_with_blob(s, *this, *raster, write) : write();
  };
  LostRows lost{.first = writing.rows.count + 1};
  std::vector<int64_t> ids;
  while (rows_in_.next_row(s, &got)) {
    ++writing.rows.count;
    if (status) continue;
    status = got ? got : store();
    if (status) status = changed.finish(status);
    if (status) lost.row = changed.failed_row(writing.rows.count);
    if (!status) note_new_id(&ids);
  }
  if (!status && (status = changed.finish())) lost.row = changed.failed_row(writing.rows.count);
  if (!status) {
    if (int32_t refused = copied.finish()) return refused;
    status = check_new_ids(s, writing.target, ids);
    if (!status) return GXE_SUCCESS;
  } else if (!lost.row) {
    return status;  // none of them was to blame
  }
  lost.last = writing.rows.count;
  lost.reason = s.has_failed ? s.error_message : u"";
  writing.rows.lost.push_back(std::move(lost));
  return status;
}

}  // namespace kob::store
