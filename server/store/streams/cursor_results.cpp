// The rows that a stream reads, from the database to the channel.
#include <algorithm>
#include <optional>
#include <utility>

#include "base/feature/feature.h"
#include "base/protocol/row_values.h"
#include "own/database/columns.h"
#include "own/layers/layer_index.h"
#include "own/streams/client_statements.h"
#include "own/streams/replaced_rows.h"
#include "server/store/layers/anno_text.h"
#include "server/store/layers/layers.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/session/session.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/declared_columns.h"
#include "server/store/tables/registered_ids.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

GX_BLOB_INFO as_object(std::string_view bytes) {
  return {static_cast<int32_t>(bytes.size()), const_cast<char*>(bytes.data())};
}

// Rows that can't be stored must not come with a status that programs take for a warning, where
// there is a better one.
int32_t refuse_other_table(Session& s, std::u16string_view table) {
  if (!table.empty() && !exists(s, table))
    return s.error(GXE_TABLE_NOT_FOUND, kSchemaChanged,
                   u"the table " + std::u16string(table) + u" of the stream is not there any more");
  return s.error(GXE_SCHEMA_CHANGED, kSchemaChanged,
                 u"tables or columns have other names than when the stream was defined");
}

}  // namespace

int32_t refuse_other_reference(Session& s) {
  return s.error(GXE_SCHEMA_CHANGED, kSchemaChanged,
                 u"a layer has another coordinate reference than when the stream was defined");
}

int32_t Cursor::bind_parameters(Session& s, Statement& to) const {
  if (row.num_parameters) tell_types(s, to, marker_types(*this));
  for (int16_t i = 0; i < row.num_parameters; ++i) {
    const GX_PARAMETER_SLOT& slot = row.parameters[i];
    const int place = i + 1 + markers.offset;
    const GX_INPUT_DESC& marker = row.parameter_descs[i];
    GX_COLUMN_DEF type{};
    type.kob_type = marker.kob_type;
    if (marker.kob_type == GX_DATE_TYPE)
      type.size = size_of_date(marker.flags & GX_DATE_ONLY_PARAMETER,
                               marker.flags & GX_TIME_ONLY_PARAMETER);
    if (!slot.indicator || *slot.indicator != GX_VALUE_PRESENT) {
      to.bind_null(place);
    } else if (int32_t status = bind_value(to, place, type, slot.value)) {
      return status;
    }
  }
  return GXE_SUCCESS;
}

// In some databases the words of a statement depend on the types of its columns, which others may
// have changed since it was prepared.
int32_t Cursor::word_anew(Session& s) {
  result_.close();
  Statement former = std::exchange(statement, {});
  statement = prepare_for(s, former.sql(), marker_types(*this));
  if (!statement.ok()) {
    statement = std::move(former);  // the table may be there again the next time
    return s.dbms_error();
  }
  if (change_.id) bind_id(*change_.id);
  return GXE_SUCCESS;
}

// Values are bound by the types of their columns, which others may have changed. The client has
// been told of these, and gives his values by them.
int32_t Cursor::follow_types(Session& s) {
  if (columns_.question.empty() || !s.database.has_outdated_words(statement)) return GXE_SUCCESS;
  const Statement now = s.database.prepare(columns_.question);
  if (!now.ok()) return GXE_SUCCESS;  // what is missing is told when the row is written
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const char* const given = now.declaration(i);
    const std::string declaration = given ? given : "";
    if (type_of(declaration).kob_type != type_of(columns_.declarations[i]).kob_type)
      return s.error(GXE_SCHEMA_CHANGED, kSchemaChanged,
                     now.column_name(i) + u" has another type than when the stream was defined");
    columns_.declarations[i] = declaration;
  }
  // A statement that names columns which have gone is written anew when it fails (follow_columns).
  if (word_anew(s)) s.forget_refusal();
  return GXE_SUCCESS;
}

// The statement as the filters and the state want it, with all that is bound.
int32_t Cursor::make_ready(Session& s, bool has_lines) {
  // Before filters follow their layer: they would also take its new system.
  if (int32_t status = kKeepsReferences ? GXE_SUCCESS : check_systems(s)) return status;
  if (plan.has_query()) settings.filters.follow_layer(settings.sight);
  const bool needs_words = statement.ok() && s.database.has_outdated_words(statement);
  const bool is_planned_anew = plan.has_query() && (settings.filters.have_changed || needs_words);
  if (needs_words && meant_.is_own_sql)
    if (int32_t status = word_anew(s)) return status;
  if (is_planned_anew) {
    if (int32_t status = prepare_query(s, std::move(plan.query))) return status;
    // Another layer may have taken the place of the one that was described to the client.
    if (int32_t status = check_layers_read(s)) return status;
  }
  prepared_.has_other_tables |= needs_words;  // which a new plan forgets
  if (!statement.get())
    return GXE_OUT_OF_SEQUENCE;  // nothing was prepared, or nothing but a comment
  // PostgreSQL is asked each time, and a new plan has just done it.
  if (has_lines && !is_planned_anew)
    if (int32_t status = settings.sight.look(s)) return status;
  rows_out_.begin();
  return bind_parameters(s, statement);
}

int32_t Cursor::run_ready(Session& s, int turn) {
  if (int32_t status = plan.test.begin(s, settings, statement, result_)) return status;
  row.num_masks = plan.test.num_masks;
  masks_.assign(static_cast<size_t>(row.num_masks), 0);
  row.masks = masks_.data();
  // Statements that give no rows have done their work then.
  return run_replacing(s, statement, [&] {
    result_.run(meant_.is_own_sql || plan.has_query(), turn);
    return result_.has_failed() ? s.dbms_error({result_.code(), result_.message()}) : GXE_SUCCESS;
  });
}

int32_t Cursor::run(Session& s) {
  statement.reset();
  if (int32_t status = check_names(s)) return status;
  // Others may write meanwhile: the state and its rows are read as of one moment.
  const bool has_lines = !settings.sight.seen.is_file() && !meant_.is_own_sql;
  std::optional<OneLook> look;
  if (has_lines) look.emplace(s.database);
  Moment before{};
  int32_t status = GXE_SUCCESS;
  const auto run_once = [&](int turn) -> int32_t {
    if (int32_t unready = make_ready(s, has_lines)) return unready;
    before = kKeepsReferences ? Moment() : s.database.moment();
    status = s.at_one_moment(plan.test.asks_first(), [&] { return run_ready(s, turn); });
    return GXE_SUCCESS;
  };
  if (int32_t unready = run_once(0)) return unready;
  // The look may have begun after others have exchanged tables. Within the client's transaction
  // there is no other one.
  if (kMomentsTellOfTables && has_lines && have_tables_changed(s) &&
      (!do_names_fit(s) || means_other_tables(s))) {
    result_.close();
    look.reset();
    s.forget_refusal();
    if (s.database.in_transaction()) return refuse_other_table(s, u"");
    look_anew(s);
    return run(s);
  }
  // Others may change tables until the very moment when the statement begins.
  constexpr int kMostTurns = 100;
  for (int turn = 1; turn < kMostTurns && result_.needs_other_words(); ++turn) {
    s.forget_refusal();
    if (int32_t unready = run_once(turn)) return unready;
  }
  // The rows of a state have all columns of their table, also those that the client has not named.
  if (status && has_lines && may_try_again(s, [&] { return means_other_tables(s); }))
    return refuse_other_table(s, u"");
  prepared_.has_other_tables |= result_.is_of_other_tables();
  // Or another table got the name of the one that was described, just before it was read.
  if (!kKeepsReferences) prepared_.has_other_tables |= s.database.moment() != before;
  if (!prepared_.has_other_tables) return status;
  if (int32_t changed = check_description(s)) {
    result_.close();
    return changed;
  }
  prepared_.has_other_tables = false;
  return status;
}

void Cursor::serve_since(const Moment& moment) {
  const bool serves = kMomentsTellOfTables && !settings.log && RowWriter::knows(row);
  if (!serves) return;
  prepared_.since = moment;
  prepared_.seen = settings.sight.seen;
}

bool Cursor::serves_next() const {
  return prepared_.since != Moment{} && prepared_.seen == settings.sight.seen && !settings.log;
}

// Whatever is wrong is found again, and told, by who defines it anew.
bool Cursor::fetch_next(Session& s, int64_t id) {
  if (!serves_next() || !writing.row.table.empty()) return false;
  prepared_.is_resting = false;
  result_.close();
  statement.bind(1, id);
  // Only behind the first step one knows as of which moment the row is read.
  if (run(s) == GXE_SUCCESS && s.database.moment_of_tables() == prepared_.since) return true;
  s.has_failed = false;
  s.database.forget_failure();
  return false;
}

// A session for a branch may forbid what was allowed before, and a state or a branch is looked at
// anew for each row.
bool Cursor::change_next(Session& s, const NamedRow& row, int64_t id) {
  if (!serves_next() || writing.row != row || !settings.sight.seen.is_file() || s.branch.is_set ||
      s.database.moment_of_tables() != prepared_.since || s.database.has_outdated_words(statement))
    return false;
  prepared_.is_resting = false;
  markers.are_known = false;
  bind_id(id);
  return true;
}

int32_t Cursor::check_description(Session& s) const {
  bool is_same =
      statement.num_columns() == row.num_columns + plan.query.has_row_ids + plan.test.num_columns();
  // With other words the same column may be computed, or no longer.
  const std::vector<DeclaredType> computed = find_computed(s);
  const auto type_in = [](const std::vector<DeclaredType>& all, const std::string& declaration,
                          int16_t i) {
    const auto place = static_cast<size_t>(i);
    return place < all.size() && all[place].kob_type ? all[place].kob_type
                                                     : type_of(declaration).kob_type;
  };
  for (int16_t i = 0; is_same && i < row.num_columns; ++i) {
    const std::u16string name = statement.column_name(i);
    const char* const given = statement.declaration(i);
    const std::string declaration = given ? given : "", &before = columns_.declarations[i];
    is_same = view(columns_.all[i].column_name) == std::u16string_view(name).substr(0, 128) &&
              (declaration == before || declaration.empty() || before.empty()) &&
              type_in(computed, declaration, i) == type_in(columns_.computed, before, i);
  }
  if (!is_same)
    return s.error(GXE_SCHEMA_CHANGED, kSchemaChanged,
                   u"the tables have other columns than when the statement was defined");
  return check_layers_read(s);
}

// In a database where others can give a column another system, its shapes are told in the present
// one. Statements don't always tell of it: not those with a window alone.
int32_t Cursor::check_systems(Session& s) const {
  const auto has_moved = [&s](const LayerPtr& layer) {
    const LayerPtr now = layer ? present_layer(s, layer) : nullptr;
    return now && now->info.coordref->srid != layer->info.coordref->srid;
  };
  if (!has_moved(settings.filters.layer()) && std::ranges::none_of(columns_.layers, has_moved))
    return s.has_failed ? s.error_status : GXE_SUCCESS;
  return refuse_other_reference(s);
}

// The client has row ids of its table, and the statement names what the server keeps beside it:
// both would be another table's when two have taken each other's names.
int32_t Cursor::check_names(Session& s) {
  // Some databases forget with a rollback what was told of the state (show_lines), and rows that
  // are written don't look at it anew.
  Sight& sight = settings.sight;
  if (meant_.registration && !sight.seen.is_file() && !sight.has_looked(s))
    if (int32_t status = sight.look(s)) return status;
  // Of names that others change PostgreSQL tells nobody. Whoever writes looks at the table by this.
  if (!kMomentsTellOfTables && meant_.registration && !change_.sql.empty()) table_name(meant_.name);
  if (prepared_.names_stamp == s.names_stamp) return GXE_SUCCESS;
  const bool is_other = (meant_.registration &&
                         row_id_column(s, meant_.name).registration_id != meant_.registration) ||
                        (!writing.id.empty() && row_id_of(s, meant_.name) != writing.id) ||
                        means_other_tables(s) || means_other_columns(s);
  if (s.has_failed) return s.error_status;
  if (is_other) {
    const std::vector<Source>& sources = plan.query.sources;
    const auto lost = std::ranges::find_if(
        sources, [&](const Source& source) { return !exists(s, source.table); });
    return refuse_other_table(s, lost == sources.end() ? meant_.name : lost->table);
  }
  prepared_.names_stamp = s.names_stamp;
  return GXE_SUCCESS;
}

// Where a column has got the name of another one it would get the values of that, or choose the
// rows that go. A view may be made anew with its columns in any order.
bool Cursor::means_other_columns(Session& s) const {
  const std::vector<std::u16string>& then = meant_.columns;
  if (then.empty()) return false;
  const std::vector<std::u16string> now = names_of_columns(s, meant_.name);
  if (now == then) return false;
  if (const auto relation = find_relation(s, meant_.name); relation && relation->is_view)
    return false;
  return std::ranges::any_of(then, [&](const std::u16string& name) {
    const ColumnPlace place = name.empty() ? ColumnPlace() : place_among(now, name);
    // Who writes to one that is not there is told by the database.
    return place.place && !is_same_column(place_among(then, name), place);
  });
}

// For a query whose rows are those of a state or a moment: they come from tables that are named in
// its text.
bool Cursor::means_other_tables(Session& s) {
  const Seen& seen = settings.sight.seen;
  if (seen.is_file() || !plan.has_query()) return false;
  for (Source& source : plan.query.sources) source.others = other_rows(s, seen, source.table);
  if (settings.filters.have_changed) return false;  // the statement is about to be another
  QueryPlan now;
  now.query = plan.query;
  return !plan_query(s, settings, ReadBy::kResult, &now) && now.sql != plan.sql;
}

// The client has the references of the columns, and packs its shapes by them.
int32_t Cursor::check_layers(Session& s) const {
  int32_t status = GXE_SUCCESS;
  for (size_t i = 0; !status && i < columns_.layers.size(); ++i)
    status = check_layer(s, columns_.layers[i]);
  return status;
}
// The same for those that the statement gives, and the one that the filters mean.
int32_t Cursor::check_layers_read(Session& s) const {
  int32_t status = check_layer(s, settings.filters.layer());
  if (!status) status = check_layers(s);
  const size_t count = std::min(columns_.layers.size(), size_t(statement.num_columns()));
  for (size_t i = 0; !status && i < count; ++i) {
    const LayerPtr& known = columns_.layers[i];
    if (known && layer_of_result(s, statement, static_cast<int>(i), known) != known)
      status = refuse_other_reference(s);
  }
  return status;
}
int32_t Cursor::check_layer(Session& s, const LayerPtr& layer) {
  if (!layer || !has_moved(s, *layer)) return GXE_SUCCESS;
  if (s.has_failed) return s.error_status;
  const std::u16string_view table = view(layer->info.table);
  const LayerPtr now = layer_by_id(s, layer->id());
  if (layer->is_in_its_table() &&
      (!exists(s, table) || (now && !is_same_name(view(now->info.table), table))))
    return refuse_other_table(s, table);
  if (!now)
    return s.error(GXE_LAYER_NOT_FOUND, kSchemaChanged,
                   u"the layer of the stream is not there any more");
  return refuse_other_reference(s);
}

// --- Rows ---------------------------------------------------------------------------------------

int Cursor::column_of_ids() const {
  const Query& query = plan.query;
  if (query.has_row_ids) return row.num_columns;
  return query.row_ids_at < row.num_columns ? query.row_ids_at : -1;
}
int64_t Cursor::id_of_row() const {
  const int column = column_of_ids();
  return column < 0 ? 0 : result_.cell(column).number();
}

int32_t Cursor::take_shape(int16_t column) {
  const Cell cell = result_.cell(column);
  const std::string_view value = cell.bytes();
  if (!value.data() && cell.is_null()) {
    row.indicators[column] = GX_VALUE_NULL;
    return GXE_SUCCESS;
  }
  row.indicators[column] = GX_VALUE_PRESENT;
  row.values[column] = row.buffers[column];
  auto* shape = static_cast<GX_SHAPE*>(row.buffers[column]);
  StoredFeature feature;
  if (int32_t status = columns_.shapes[column]->find(value, result_, column, &feature))
    return status;
  if (int32_t status = take_feature(feature, shape)) return status;
  if (shape->anno) take_anno_text(feature, shape);
  shape->feature_id = id_of_row();
  return GXE_SUCCESS;
}

// As a row of the block has it: see row_block.h.
uint16_t Cursor::write_shape(int16_t column, Cell cell, int64_t id, RowWriter& out) const {
  const std::string_view value = cell.bytes();
  if (!value.data() && cell.is_null()) return GX_VALUE_NULL;
  StoredFeature shape;
  if (columns_.shapes[column]->find(value, result_, column, &shape)) return kUnfitValue;
  constexpr size_t kNumbers = 18;
  if (out.left() < kNumbers + static_cast<size_t>(shape.size)) return 0;
  out.number(id);
  out.number(shape.header.num_points);
  out.number(shape.header.entity_type);
  out.number(shape.size);
  out.bytes(shape.start, static_cast<size_t>(shape.size));
  return GX_VALUE_PRESENT;
}

int32_t Cursor::take_raster(Session& s, int16_t column) {
  const Cell cell = result_.cell(column);
  const bool is_there = !cell.is_null();
  row.indicators[column] = is_there ? GX_VALUE_PRESENT : GX_VALUE_NULL;
  if (!is_there) return GXE_SUCCESS;
  row.values[column] = row.buffers[column];
  return tell_raster(s, columns_.rasters[column], cell.number(),
                     static_cast<GX_RASTERATTR*>(row.buffers[column]), told_images);
}

// A value that its column can't carry, such as a text in a column of numbers, does not keep back
// its row, nor those behind it. But where an image could not be looked up nobody knows what it is,
// and the rows end there as those of a query that fails.
int32_t Cursor::take_row(Session& s) {
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const int32_t status = columns_.layers[i]    ? take_shape(i)
                           : columns_.rasters[i] ? take_raster(s, i)
                                                 : take_value(result_.cell(i), i, &row);
    if (lacks_memory(status) || (columns_.rasters[i] && status && status != GXE_RASTER_NOT_FOUND))
      return status;
    if (status) row.indicators[i] = kUnfitValue;
  }
  for (int16_t i = 0; i < row.num_masks; ++i)
    masks_[i] = plan.test.mask(result_, row.num_columns + plan.query.has_row_ids, i);
  return GXE_SUCCESS;
}

// For each row that is read, so all of it is one piece.
[[gnu::flatten]] bool Cursor::write_row(int column_of_ids, RowWriter& out) const {
  for (int16_t i = 0; i < row.num_masks; ++i)
    out.number(plan.test.mask(result_, row.num_columns + plan.query.has_row_ids, i));
  std::optional<Cell> id;  // once it was passed
  // The compiler takes the bytes that are written for any of these.
  const int16_t count = row.num_columns;
  const LayerPtr* const layers = columns_.layers.data();
  const GX_COLUMN_DEF* const columns = columns_.all.data();
  const auto& cells = result_.row();
  for (int16_t i = 0; i < count; ++i) {
    const Cell cell = cells[i];
    if (i == column_of_ids) id = cell;
    const uint16_t indicator = layers[i]
                                   ? write_shape(i, cell, id ? id->number() : id_of_row(), out)
                                   : write_value(cell, columns[i], out);
    if (!indicator) return false;
    out.indicate(i, indicator);
  }
  return true;
}

int32_t Cursor::write_rows(RowWriter& out, int32_t most) {
  const int ids = column_of_ids();
  int32_t count = 0;
  for (; count < most && result_.is_at_row() && out.begin() && write_row(ids, out); ++count) {
    out.finish();
    result_.step();
  }
  return count;
}

class Cursor::ResultRows : public Rows {
 public:
  ResultRows(Session& s, Cursor& cursor) : session_(s), cursor_(cursor) {}
  bool is_at_row() const override { return cursor_.is_at_row(); }
  int32_t take_row() override { return cursor_.take_row(session_); }
  int32_t write_to(RowWriter& out, int32_t most) override { return cursor_.write_rows(out, most); }
  GX_BLOB_INFO object_of(int16_t column) override {
    const Cell cell = cursor_.result_.cell(column);
    if (cursor_.columns_.all[column].kob_type == GX_BLOB_TYPE) return as_object(cell.bytes());
    cursor_.object_ = whole_text(cell);
    return as_object(
        {reinterpret_cast<const char*>(cursor_.object_.data()), 2 * cursor_.object_.size()});
  }
  void step() override { cursor_.result_.step(); }
  int32_t failure() override {
    const Result& result = cursor_.result_;
    return result.has_failed() ? session_.dbms_error({result.code(), result.message()})
                               : GXE_SUCCESS;
  }

 private:
  Session& session_;
  Cursor& cursor_;
};

void Cursor::send_block(Session& s) {
  ResultRows rows(s, *this);
  rows_out_.send_block(s, rows);
}

void Cursor::read_ahead(Session& s) {
  ResultRows rows(s, *this);
  rows_out_.read_ahead(s, rows);
}

void Cursor::send_object(Session& s, int16_t column) {
  ResultRows rows(s, *this);
  rows_out_.send_object(s, rows, column);
}

}  // namespace kob::store
