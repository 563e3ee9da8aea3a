// One stream of a client: its statement, and the row between the database and its record.
#ifndef KOB_SERVER_STORE_STREAMS_CURSOR_H_
#define KOB_SERVER_STORE_STREAMS_CURSOR_H_

#include <cstring>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/geometry/tq.h"
#include "kob/query.h"
#include "kob/raster.h"
#include "own/database/columns.h"
#include "own/database/database.h"
#include "own/database/result.h"
#include "own/layers/shape_column.h"
#include "server/common/rows.h"
#include "server/store/rasters/told_images.h"
#include "server/store/streams/query_plan.h"
#include "server/store/streams/rows_of_blocks.h"

namespace kob::store {

class Session;

// What became of rows or of a definition, to be told with the next request, and what the database
// said.
struct Refusal {
  int32_t status = 0;
  int number = 0;
  std::u16string message;
};

class CopiedRows;

// How a client has asked for a row by its id, as he has written it.
struct NamedRow {
  std::u16string table;
  std::vector<std::u16string> columns;
  bool operator==(const NamedRow&) const = default;
};

// What there is only while a stream changes rows.
struct Writing {
  NamedRow row;           // that is changed alone, by its id
  std::u16string target;  // the table into which rows are inserted
  IdsOfNewRows new_ids;
  std::string id;  // the column that the statement names for the id of a row
  // Rows are inserted at a state, perhaps with an id that is taken.
  bool inserts_at_state = false, has_callers_id = false;
  bool changes_many = false;                // rows at a state, which a condition finds
  bool edits_branch = false;                // its changes need an edit, see begin_edit()
  int32_t when_none = GXE_NO_ROWS_UPDATED;  // the status when no row was there to be updated
  bool copies = false;                      // rows come in bulk
  RowsOfBlocks rows;
  Refusal refused;
  // Of the row that was bound last:
  std::string_view shape;
  int32_t raster = 0;  // by which the store knows its image
};

// The id in a column of a row, whose value may lie anywhere in its block.
inline int64_t id_in(const GX_STREAM_ROW& row, int16_t column) {
  const auto read = [&](auto id) -> int64_t {
    memcpy(&id, row.values[column], sizeof id);
    return id;
  };
  switch (row.columns[column].kob_type) {
    case GX_INT64_TYPE:
      return read(int64_t{});
    case GX_INT16_TYPE:  // PostgreSQL's keys can be as small
      return read(int16_t{});
    default:
      return read(int32_t{});
  }
}

class Cursor {
 public:
  explicit Cursor(CHANLSYS* channel, int32_t id = 0)
      : id(id), settings(id), rows_out_(channel, row), rows_in_(channel, row) {}
  ~Cursor();
  Cursor(const Cursor&) = delete;

  // Forgets the definition.
  void close();
  // For the client it is closed. The definition by which he has fetched or changed a row stays
  // until he asks for anything but the next one.
  void rest();
  bool is_resting() const { return prepared_.is_resting; }

  // Prepares a statement whose columns are those that the client writes or reads. A status of the
  // session when SQL refuses it.
  int32_t prepare(Session& s, const std::string& sql);
  // The client's own SQL: it means the tables as they lie in the database, whatever state or branch
  // the stream is set to, and it may begin or end a transaction.
  int32_t prepare_own_sql(Session& s, const std::string& sql);
  int32_t prepare_query(Session& s, Query query, ReadBy reader = ReadBy::kResult);
  // Has another layer taken the place of the one that the client's spatial filters mean?
  int32_t check_filters(Session& s) const { return check_layer(s, settings.filters.layer()); }
  // The same for one that changes rows. At a state its text names all columns of the table, also
  // those that the client has no part in: so `write` gives it again when somebody has changed them.
  using WriteChange = std::function<std::string(const StreamTable&)>;
  int32_t prepare_change(Session& s, const StreamTable& table, const WriteChange& write);
  // Binds the id of the row to the marker behind the values, for good.
  void bind_id(int64_t id);
  // After a failure of such a statement. False when it would say the same again.
  bool follow_columns(Session& s);
  // The columns of a result.
  int32_t describe_result(Session& s, bool ends_with_id = false);
  // The columns of a table that are written, as a query for them gives them.
  // With `row_id`, which SQL calls so, the id of the row is the last of them.
  int32_t describe_target(Session& s, const std::vector<std::string>& columns,
                          const std::string& table, const std::string& row_id = "");
  // What a shape's own column can't hold lies beside it in some databases. The names of these
  // columns in SQL, whose values are bound behind those of the columns that the client writes.
  std::vector<std::string> columns_of_extras() const;
  int32_t num_extras() const { return static_cast<int32_t>(columns_.extras.size()); }
  // With what the client must know of shapes; it wants more of them for rows that it reads. Those
  // that an id or a log file names bring the ids of their raster columns with their bands only.
  enum class For { kWriting, kQuery, kRowsById, kStatement };
  void write_columns(Session& s, For what) const;
  // Of a shape column, or null.
  const Layer* layer_in(int16_t column) const {
    return column >= 0 && column < row.num_columns ? columns_.layers[column].get() : nullptr;
  }
  const GX_COORDREF* coordref_of(int16_t column) const {
    const Layer* layer = layer_in(column);
    return layer ? layer->info.coordref : nullptr;
  }

  // --- Rasters ---
  // The id of the first column of rasters; 0 without one.
  int32_t raster_column() const;
  bool inserts() const;  // rows, and does not change them
  // What the row that the client writes has of its first one, or null.
  const GX_RASTERATTR* raster_value() const;
  ToldImages told_images;  // with the rows that the client reads
  // What UPDATE puts into a column of describe_target(), which SQL calls `name`.
  std::string new_value(Session& s, size_t column, const std::string& name) const;

  // With a definition: the table that the client means by this name, whatever it is called later.
  void mean_table(Session& s, std::u16string_view name);
  int32_t registration() const { return meant_.registration; }  // of this table, or 0

  // --- Results ---
  int32_t run(Session& s);  // to the first row, or to its end
  void send_block(Session& s);
  void read_ahead(Session& s);  // for the next one
  void send_object(Session& s, int16_t column);
  // The values of the markers, which must stay until the statement is reset.
  int32_t bind_parameters(Session& s, Statement& to) const;
  bool is_at_row() const { return result_.is_at_row(); }
  void end_result() { result_.close(); }
  int32_t take_row(Session& s);  // the current one into `row`

  // --- Rows that are written ---
  // Takes a row with its large objects off the channel.
  int32_t read_row(Session& s);
  int32_t write_row(Session& s, int32_t when_none);
  int32_t write_block(Session& s, bool is_last);

  const int32_t id;  // by which the client and SQL call the stream
  StreamSettings settings;
  QueryPlan plan;  // without a query for other definitions
  Statement statement;
  GX_STREAM_ROW row{};
  // Those of the client's own clause.
  struct {
    int32_t offset = 0;      // markers that stand before them
    bool are_known = false;  // the client tells of them until it has had its first success
  } markers;
  Writing writing;
  // Gives the last row this one. False when its column can't hold it.
  bool change_id(int64_t id);

  // --- Rows that are fetched or changed by their ids ---
  // Mostly they follow each other, of the same table with the same columns.
  NamedRow fetched;  // the last one, also when the stream was closed
  // The definition of one serves for others, as long as nothing has changed since.
  void serve_since(const Moment& moment);
  // Fetches another one by it. False when that has to be defined anew.
  bool fetch_next(Session& s, int64_t id);
  // The same for one whose values are yet to come.
  bool change_next(Session& s, const NamedRow& row, int64_t id);

 private:
  // The rows of the result, for RowsOut.
  class ResultRows;

  int32_t prepare_known(Session& s, const std::string& sql);
  bool serves_next() const;
  std::vector<DeclaredType> find_computed(Session& s) const;
  const DeclaredType* computed_type(int column) const;
  int32_t check_description(Session& s) const;
  int32_t check_names(Session& s);
  bool means_other_tables(Session& s);
  bool means_other_columns(Session& s) const;
  int32_t check_systems(Session& s) const;
  int32_t check_layers(Session& s) const;
  int32_t check_layers_read(Session& s) const;
  static int32_t check_layer(Session& s, const LayerPtr& layer);  // or null
  struct KnownTable;
  void name_column(const Statement& result, int i, bool is_id);
  int32_t take_column(Session& s, const Statement& result, const Origin& origin, int i,
                      KnownTable* table);
  int32_t take_columns(Session& s, const Statement& result, bool ends_with_id = false);
  int column_of_ids() const;  // of the result, or -1
  int64_t id_of_row() const;  // or 0
  int32_t take_shape(int16_t column);
  uint16_t write_shape(int16_t column, Cell cell, int64_t id, RowWriter& out) const;
  bool write_row(int column_of_ids, RowWriter& out) const;
  int32_t write_rows(RowWriter& out, int32_t most);
  int32_t take_raster(Session& s, int16_t column);
  int32_t bind_shape(int16_t column, int place);
  int32_t word_anew(Session& s);
  int32_t follow_types(Session& s);
  int32_t make_ready(Session& s, bool has_lines);
  int32_t run_ready(Session& s, int turn);
  int32_t begin_rows(Session& s);
  int32_t write_on_trust(Session& s, int32_t when_none);
  int32_t store_row(Session& s, int32_t when_none);
  int32_t write_anew(Session& s);
  int32_t keep_columns(Session& s);
  int32_t bind_values(Session& s);
  int32_t run_row(Session& s, int32_t when_none);
  int32_t store_row_of_block(Session& s, int32_t when_none);
  bool takes_another_id(Session& s);
  void note_new_id(std::vector<int64_t>* ids) const;
  int32_t write_received(Session& s, CopiedRows& copied);
  int32_t bind_row();
  void bind_extras();
  int32_t prepare_bulk(Session& s, const Gathering& gathering);
  int16_t shape_column() const;  // the first one, or as many as there are columns
  Gathering to_gather(Session& s) const;
  int32_t gather_row(Session& s);
  int64_t changed_row() const;

  // What is known of the columns that the client reads or writes.
  struct Columns {
    std::vector<GX_COLUMN_DEF> all;
    std::vector<std::string> declarations;  // of their types, empty where one is computed
    std::vector<DeclaredType> computed;     // see computed_types()
    std::vector<LayerPtr> layers;           // of shape columns
    std::vector<std::unique_ptr<ShapeColumn>> shapes;  // ... and what reads and writes them
    std::vector<int16_t> extras;   // the shape columns with one beside them that is written, too
    std::vector<int32_t> rasters;  // the ids of raster columns, 0 for others
    bool ends_with_id = false;     // of the row that is changed
    std::string question;          // for those that are written: gives them as they are now
  } columns_;
  // What the client means by the definition.
  struct {
    std::u16string name;  // of the table
    int32_t registration = 0;
    bool is_own_sql = false;
    std::vector<std::u16string> columns = {};  // of the table, by their places
  } meant_;
  struct {
    std::function<std::string()> write;
    std::string sql;
    std::optional<int64_t> id;
    std::vector<Statement> former;  // whoever writes a block still has the one of its beginning
  } change_;
  // Whether the statement is right still.
  struct {
    int64_t names_stamp = 0;        // Session::names_stamp when it was
    bool has_other_tables = false;  // than by its description, as far as one knows
    bool is_resting = false;
    Moment since = {};  // see serve_since()
    Seen seen = {};
  } prepared_;
  Result result_{statement};
  std::vector<int32_t> masks_;
  std::u16string object_;  // the text that was sent last as a large object
  RowsOut rows_out_;
  RowsIn rows_in_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_CURSOR_H_
