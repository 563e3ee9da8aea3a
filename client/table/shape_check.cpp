/*
 * Tests the shapes of a table one after the other, repairs them on request and reports what was
 * found in a summary. A check first lets the DBMS count invalid shapes where it can, then reads
 * all rows with one question, and starts again row by row if that question breaks off. Repaired
 * shapes are collected in the summary and written back after the last row, on SQLite within one
 * transaction. Errors of the DBMS are gathered aside during the work and reach the connection at
 * the end.
 */
#include "client/table/shape_check.h"

#include <cstdio>
#include <memory>
#include <utility>
#include <vector>

#include "base/system/connect_string.h"
#include "base/system/decimal.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/connection/request.h"
#include "client/shape/search_filter.h"
#include "client/shape/shape.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/coordref.h"
#include "kob/shape_editing.h"
#include "kob/shape_properties.h"
#include "kob/shape_queries.h"

namespace kob {
namespace {

using Info = GX_SHAPECHECKREPAIRINFO;
using Summary = GX_SHAPESCHECKREPAIRSUMMARY;

// One deleter for three types: the overload is chosen by the pointer.
struct FreeInfo {
  void operator()(Info* info) const { GX_shapecheckrepairinfo_free(info); }
  void operator()(Summary* summary) const { GX_shapecheckrepairsummary_free(summary); }
  void operator()(GX_COORDREF* coordref) const { GX_coordref_free(coordref); }
};
using OwnInfo = std::unique_ptr<Info, FreeInfo>;
using OwnSummary = std::unique_ptr<Summary, FreeInfo>;
using OwnReference = std::unique_ptr<GX_COORDREF, FreeInfo>;

// --- What is said of a row ---

// "Shape has a structural error! (-148) Self-intersecting area boundary"
Text message(TextView begin, int32_t status) {
  // Starts empty, so that without a text for the status the message ends after the number.
  WChar text[GX_ERROR_TEXT_SIZE] = u"";
  GX_error_get_stringW(status, text);
  return Text(begin) + u"(" + decimal(status) + u") " + text;
}

struct RowId {
  int32_t status = GXE_SUCCESS;  // why it is not known
  // Stays like this for ids that are texts, and is then what the report shows as row_id.
  int64_t number = -9999;
  Text text;
};

// What was found out about one shape.
struct Finding {
  // is_listed decides whether the row appears in the report. The counts are kept apart from it.
  bool is_listed = false, is_reordered = false, is_repaired = false;
  int32_t check = GXE_SUCCESS, repair = GXE_SUCCESS;
  Text message;
};

// There is no shape to test or to repair, so one status stands for both.
Finding unreadable(TextView what, int32_t status) {
  return {true, false, false, status, status, message(what, status)};
}

// Tests one shape and, if asked to, repairs it in place. So after a repair `shape` is what has to
// be stored, and the caller must copy it before reading the next row into it.
Finding look_at(GX_SHAPE* shape, bool repairs) {
  Finding f;
  int32_t is_reordered = 0, is_unchanged = 1;
  f.check = GX_shape_test(shape, &is_reordered);
  // The order of the points counts just for shapes that pass the test; a structural error takes
  // precedence.
  f.is_reordered = !f.check && is_reordered;
  if (!f.check && !is_reordered) return f;
  f.is_listed = true;
  if (!repairs) {
    f.message = f.check ? message(u"Shape has a structural error! ", f.check)
                        : u"Geometry check successful, but the points of the shape are not in the "
                          u"expected order!";
    return f;
  }
  f.repair = GX_shape_repair(shape, &is_unchanged);
  f.is_repaired = !f.repair && !is_unchanged;
  // A repair that succeeds without changing anything is not listed, though check_row still counts
  // the error that the test found.
  f.is_listed = f.repair || f.is_repaired;
  // If the repair failed, its own status is told, otherwise the error that it removed.
  if (f.check)
    f.message = message(u"a structural error! ", f.repair ? f.repair : f.check);
  else
    f.message = f.repair ? message(u"", f.repair)
                         : u"the points of the shape are not in the expected order!";
  return f;
}

// --- The quick count ---

struct Validity {
  // How a DBMS is asked for invalid shapes. The condition is `before`, the column, `behind`, an
  // equals sign and `invalid`.
  int32_t dbms;
  const WChar *before, *behind;  // the column, with the table's alias
  const WChar* invalid;
};
// PostgreSQL's entry begins with a dot because the schema of PostGIS is put in front: for a schema
// public and a column shape, it becomes public.ST_IsValid(t.shape) = 'f'. For the others the
// schema stays empty.
constexpr Validity kValidities[] = {
    {kOracle, u"t.", u".ST_IsValid()", u"0"},   {kTeradata, u"t.", u".ST_IsValid()", u"0"},
    {kHana, u"t.", u".ST_IsValid()", u"0"},     {kRedshift, u"t.", u".ST_IsValid()", u"0"},
    {kSqlServer, u"t.", u".STIsValid()", u"0"}, {kPostgresql, u".ST_IsValid(t.", u")", u"'f'"},
    {kSqlite, u"ST_IsValid(t.", u")", u"0"},
};

// --- The check ---

class Check {
 public:
  // Keeps a reference to the table and the pointer to the error, so both must outlive the check.
  Check(const CheckedTable& table, bool repairs, GX_ERROR* error)
      : table_(table), repairs_(repairs), error_(error) {}

  // Two kinds of failure are kept apart. A returned status ends the check at once, without a
  // summary. What ended the rows lies in `status` and leads to the second way, and if that breaks
  // off as well, the summary still tells what was found until then.
  int32_t run(OwnSummary* summary) {
    if (int32_t status = count_invalid()) return status;
    if (int32_t status = prepare()) return status;
    int32_t status = GXE_SUCCESS;
    if (int32_t failed = check_all(&status)) return failed;
    if (status != GXE_STREAM_FINISHED) {
      std::puts("Could not optimize the check. Begin non-optimized row by row method...");
      // The second way begins with the first row again, so what was counted and listed would
      // otherwise appear twice. The DBMS's own count stays, as it comes from a separate question.
      counts_ = {};
      infos_.clear();
      if (int32_t failed = check_row_by_row(&status)) return failed;
    }
    if (int32_t failed = summarize(summary)) return failed;
    return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
  }

 private:
  // Saves the details while the stream still exists. keep_outcome passes them on if they belong to
  // the final status.
  int32_t fail(GX_STREAM* stream, int32_t status) {
    if (stream) GX_stream_get_ext_errorW(stream, error_);
    return status;
  }
  int32_t ask(const Text& sql, OwnStream* stream) {
    const int32_t status = run_question(table_.handle, sql.c_str(), stream);
    return status ? fail(stream->get(), status) : status;
  }
  // Empty where the DBMS can't tell by itself.
  int32_t find_condition(Text* condition) {
    // A DBMS that is not in the list leaves the condition empty, and count_invalid then asks
    // nothing.
    const auto* validity = std::ranges::find(kValidities, table_.dbms, &Validity::dbms);
    if (validity == std::end(kValidities)) return GXE_SUCCESS;
    Text schema, kind;
    if (table_.dbms == kPostgresql) {
      if (int32_t status = find_geometry_schema(table_, &schema, error_)) return status;
    }
    if (table_.dbms == kSqlite)
      if (int32_t status = ask_text(table_, u"select MapvaultType()", &kind, error_)) return status;
    // PostGIS tests shapes of the plane only.
    const bool is_on_globe =
        table_.dbms == kPostgresql && table_.spatial_type == GXS_POSTGIS_GEOGRAPHY;
    // For a geography the column is cast first, as in public.ST_IsValid(t.shape::public.geometry)
    // = 'f'.
    const Text cast = is_on_globe ? u"::" + schema + u".geometry" : Text();
    *condition = schema + validity->before + table_.shape_sql + cast + validity->behind + u" = " +
                 validity->invalid;
    // The condition is the whole WHERE clause, so the OR needs no brackets. Putting more behind it
    // would change that.
    if (upper(kind) == u"GEOPACKAGE")
      *condition += u" OR CheckGpkgGeometry(" + table_.shape_sql + u") != 'OK'";
    return GXE_SUCCESS;
  }
  int32_t count_invalid() {
    Text condition;
    if (int32_t status = find_condition(&condition)) return status;
    if (condition.empty()) return GXE_SUCCESS;
    OwnStream stream;
    if (int32_t status = ask(u"SELECT " + table_.id_sql + u" FROM " + table_.table_sql +
                                 u" t WHERE " + condition + u" ORDER BY " + table_.id_sql,
                             &stream))
      return status;
    // A row whose id is NULL is counted, too. Another failure to read an id ends the check.
    for (; !GX_stream_fetch(stream.get()); ++num_invalid_) {
      const RowId id = read_id(stream.get());
      if (id.status && id.status != GXE_NULL_VALUE) return fail(stream.get(), id.status);
    }
    return GXE_SUCCESS;
  }

  // Makes the one reference and the one shape that serve for all rows. The shape is created from
  // the reference, so this order is fixed.
  int32_t prepare() {
    GX_COORDREF* coordref = nullptr;
    if (int32_t status = GX_coordref_create(&coordref)) return status;
    coordref_.reset(coordref);
    if (int32_t status = GX_table_get_coordrefW(table_.handle, table_.table.c_str(),
                                                table_.shape_column.c_str(), table_.srid, coordref))
      return status;
    GX_SHAPE* shape = nullptr;
    const int32_t status = GX_shape_create(coordref, &shape);
    shape_.reset(shape);
    return status;
  }

  // Ready to be run.
  int32_t prepare_shapes(const Text& sql, OwnStream* stream) {
    GX_STREAM* made = nullptr;
    if (int32_t status = GX_stream_create(table_.handle, &made)) return status;
    stream->reset(made);
    GX_COLUMN_DEF column{};
    int32_t status = GX_stream_prepare_sqlW(made, sql.c_str());
    if (!status) status = GX_stream_describe_columnW(made, 2, &column);
    if (!status && column.kob_type != GX_SHAPE_TYPE) return GXE_NO_ROW_ID_OR_SHAPE;
    if (!status) status = GX_stream_set_coordref(made, 2, coordref_.get());
    if (!status && table_.dbms == kHana) status = GX_stream_set_srid_filter(made, table_.srid);
    // There shapes have what they were stored with, and a repair must not give them heights.
    const bool keeps_dimensions = table_.dbms == kSqlite || table_.dbms == kPostgresql;
    // Asks for the dimensions of the table where the DBMS may deliver others than were stored.
    if (!status && table_.dimensions > 0 && !keeps_dimensions)
      status = GX_stream_set_shape_dimension(made, 2, table_.dimensions);
    return status ? fail(made, status) : status;
  }
  Text shapes_sql() const {
    return u"SELECT " + table_.id_sql + u", " + table_.shape_sql + u" FROM " + table_.table_sql +
           u" t";
  }

  // `end` is what ended the rows: GXE_STREAM_FINISHED when all were read.
  int32_t check_all(int32_t* end) {
    OwnStream stream;
    if (int32_t status = prepare_shapes(shapes_sql(), &stream)) return status;
    *end = GX_stream_execute(stream.get());
    while (!*end && !(*end = GX_stream_fetch(stream.get())))
      if (int32_t status = check_row(stream.get(), read_id(stream.get()))) return status;
    return GXE_SUCCESS;
  }

  // Reads just the ids here and selects each shape with a question of its own. So a shape that
  // can't be fetched costs one entry in the report and not all the rows behind it.
  int32_t check_row_by_row(int32_t* end) {
    OwnStream ids;
    if (int32_t status = ask(u"SELECT " + table_.id_sql + u" FROM " + table_.table_sql +
                                 u" t ORDER BY " + table_.id_sql,
                             &ids))
      return status;
    while (!(*end = GX_stream_fetch(ids.get())))
      if (int32_t status = check_one(read_id(ids.get()))) return status;
    return GXE_SUCCESS;
  }

  int32_t check_one(const RowId& id) {
    // Without an id there is nothing to select by. The missing stream does no harm, since
    // check_row returns for such an id before it reads a shape.
    if (id.status) return check_row(nullptr, id);
    OwnStream stream;
    if (int32_t status = prepare_shapes(shapes_sql() + u" WHERE " + table_.id_sql + u" = " +
                                            id_as_sql(table_, id.number, id.text),
                                        &stream))
      return status;
    int32_t status = GX_stream_execute(stream.get());
    // Distinguishes in the message whether the question or the fetching of its row failed.
    const bool was_run = !status;
    if (was_run) status = GX_stream_fetch(stream.get());
    if (!status) return check_row(stream.get(), id);
    // check_row is not reached in this case, so the row is counted here.
    ++counts_.rows;
    ++counts_.corrupt;
    const WChar* what =
        was_run    ? repairs_ ? u"failing to fetch the shape! " : u"Failed to fetch shape! "
        : repairs_ ? u"failing to select the shape! "
                   : u"Failed to select shape! ";
    return list(id, unreadable(what, status));
  }

  // Each row has an id of its own, or none: that of another row would lead a repair to that one.
  RowId read_id(GX_STREAM* stream) const {
    RowId id;
    switch (table_.id_type) {
      case GX_INT16_TYPE: {
        // The getter writes 16 bits, so it needs a variable of that width.
        int16_t number = 0;
        id.status = GX_stream_get_smallint(stream, 1, &number);
        id.number = number;
        break;
      }
      case GX_INT32_TYPE:
      case GX_INT64_TYPE:  // which takes narrower columns as well
        id.status = GX_stream_get_int64(stream, 1, &id.number);
        break;
      case GX_UUID_TYPE:
      case GX_STRING_TYPE:
      case GX_NSTRING_TYPE:
        id.status = read_text(stream, 1, &id.text);
        break;
      default:
        id.status = GXE_INVALID_COLUMN_TYPE;
    }
    return id;
  }

  // The shape in the second column of the current row.
  int32_t check_row(GX_STREAM* stream, const RowId& id) {
    // Without a type for the ids no row could be named, so the status from read_id is returned
    // instead of being listed for each row.
    if (!table_.id_type) return id.status;
    ++counts_.rows;
    // Such a row counts as fetched, but neither as tested nor as corrupt, and the check goes on.
    if (id.status) {
      std::puts("Error in fetching rowid or primary key!");
      return list(id, unreadable(u"Error in fetching rowid or primary key! ", id.status));
    }
    const int32_t status = GX_stream_get_shape(stream, 2, shape_.get());
    // A shape that is NULL is no error. Like a nil one below, it counts as a row but not as
    // tested.
    if (status == GXE_NULL_VALUE) return GXE_SUCCESS;
    if (status) {
      ++counts_.corrupt;
      return list(
          id, unreadable(repairs_ ? u"failing to fetch the shape! " : u"Failed to fetch shape! ",
                         status));
    }
    if (GX_shape_is_nil(shape_.get())) return GXE_SUCCESS;
    const Finding found = look_at(shape_.get(), repairs_);
    ++counts_.tested;
    // Each comparison adds 0 or 1. A broken shape that was repaired thus raises tested, corrupt
    // and repaired by one each.
    counts_.corrupt += found.check != GXE_SUCCESS;
    counts_.reordered += found.is_reordered;
    counts_.repaired += found.is_repaired;
    return found.is_listed ? list(id, found) : GXE_SUCCESS;
  }

  // Adds one entry to the report. Until the last step the entry belongs to `info`, so a failure on
  // the way frees it with all that it has got.
  int32_t list(const RowId& id, const Finding& found) {
    Info* made = nullptr;
    if (int32_t status = GX_shapecheckrepairinfo_create(&made)) return status;
    OwnInfo info(made);
    for (const auto& [field, text] : {std::pair{&Info::idcolumn, TextView(table_.id_column)},
                                      {&Info::text_id, TextView(id.text)},
                                      {&Info::geominfo, TextView(found.message)}}) {
      // Frees the former text and stores a copy of its own, since the entry outlives the strings
      // here.
      std::free(std::exchange(made->*field, GXS_wstrdup(Text(text).c_str())));
      if (!(made->*field)) return GXE_OUT_OF_MEMORY;
    }
    made->row_id = id.number;
    made->checkresult = found.check;
    made->shapereordered = found.is_reordered;
    made->repairresult = found.repair;
    made->nochange = !found.is_repaired;
    // shape_ is overwritten by the next row, so the repaired shape has to be copied for
    // store_repaired.
    if (found.is_repaired) {
      GX_shape_free(std::exchange(made->repairshape, nullptr));
      if (int32_t status = GX_shape_create(coordref_.get(), &made->repairshape)) return status;
      if (int32_t status = GX_shape_duplicate(shape_.get(), made->repairshape)) return status;
    }
    infos_.push_back(std::move(info));
    return GXE_SUCCESS;
  }

  // Moves the results into the structure for the caller. The summary is handed over first, so that
  // it is freed with its owner if the list fails.
  int32_t summarize(OwnSummary* summary) {
    Summary* made = nullptr;
    if (int32_t status = GX_shapecheckrepairsummary_create(&made)) return status;
    summary->reset(made);
    made->rowsfetched = counts_.rows;
    made->invalidcount = num_invalid_;
    made->shapestested = counts_.tested;
    made->shapesreordered = counts_.reordered;
    made->shapescorrupt = counts_.corrupt;
    made->shapesrepaired = counts_.repaired;
    if (infos_.empty()) return GXE_SUCCESS;
    made->infos = static_cast<Info**>(std::calloc(infos_.size(), sizeof(Info*)));
    if (!made->infos) return GXE_OUT_OF_MEMORY;
    // The number grows with each entry handed over, so it agrees with the filled part of the list
    // at every step.
    for (OwnInfo& info : infos_) made->infos[made->num_infos++] = info.release();
    return GXE_SUCCESS;
  }

  const CheckedTable& table_;
  const bool repairs_;
  GX_ERROR* const error_;
  OwnReference coordref_;
  OwnShape shape_;  // used for one row after the other
  // What the DBMS counted by itself; stays 0 where it wasn't asked.
  int64_t num_invalid_ = 0;
  struct {
    int64_t rows = 0, tested = 0, reordered = 0, corrupt = 0, repaired = 0;
  } counts_;
  std::vector<OwnInfo> infos_;
};

// --- Repair ---

// Nobody may change a shape between its check and the moment when the repaired one replaces it. On
// SQLite a transaction keeps all others from writing. Elsewhere it would not, and a statement that
// is refused would take the others along. One that the caller has begun is his to end.
class RepairTransaction {
 public:
  // Leaves handle_ empty unless it has started a transaction itself. With an empty handle_, commit
  // and the destructor do nothing.
  int32_t begin(const CheckedTable& table) {
    if (table.dbms != kSqlite) return GXE_SUCCESS;
    OwnStream stream;
    int32_t is_open = 0;
    int32_t status =
        run_question(table.handle, u"SELECT CAST(kob_in_transaction() AS integer)", &stream);
    if (!status) status = GX_stream_fetch(stream.get());
    if (!status) status = GX_stream_get_integer(stream.get(), 1, &is_open);
    // Ends the question before the transaction starts.
    stream.reset();
    if (status || is_open) return status;
    status = GX_connection_start_transaction(table.handle);
    if (!status) handle_ = table.handle;
    return status;
  }
  // Takes effect when the check failed, when nothing was repaired, and after a commit that failed.
  ~RepairTransaction() {
    if (handle_) GX_connection_rollback_transaction(handle_);
  }
  int32_t commit() {
    const int32_t status = handle_ ? GX_connection_commit_transaction(handle_) : GXE_SUCCESS;
    // Forgotten only after success, so that a failed commit is still rolled back.
    if (!status) handle_ = nullptr;
    return status;
  }

 private:
  GX_CONNECTION* handle_ = nullptr;
};

// Begins the transaction before the first shape is read and keeps it until the repaired ones are
// stored. The result is handed over even with a failure, if the check got as far as a summary.
int32_t check_table(GX_CONNECTION* handle, const WChar* table, bool repairs, Summary** result,
                    GX_ERROR* error) {
  if (!table || !result) return GXE_NULL_POINTER;
  if (view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
  CheckedTable checked;
  if (int32_t status = describe_checked_table(handle, table, &checked)) return status;
  RepairTransaction transaction;
  if (repairs)
    if (int32_t status = transaction.begin(checked)) return status;
  OwnSummary summary;
  int32_t status = Check(checked, repairs, error).run(&summary);
  if (!status && summary->shapesrepaired > 0) {
    status = store_repaired(checked, summary.get(), error);
    // Commits even if store_repaired reports a failure. If the commit itself fails, its status
    // replaces the other, and no shape counts as repaired.
    if (int32_t failed = transaction.commit()) {
      status = failed;
      summary->shapesrepaired = 0;
    }
  }
  *result = summary.release();
  return status;
}

// No lock is held meanwhile. In the end the connection has the outcome, with what the DBMS said.
template <class Work>
int32_t keep_outcome(GX_CONNECTION* handle, Work&& work) {
  if (int32_t status = check_handle(handle)) return status;
  const auto error = std::make_unique<GX_ERROR>();
  const int32_t status = work(error.get());
  return request(handle, [&](Request& r) {
    // Details are taken over just when they belong to the status returned. Those of an earlier
    // failure that was overcome, as by the second way in run, stay out.
    if (status && error->kob_error == status) r.connection().error = *error;
    return status;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_table_check_shapes(GX_CONNECTION* connection, const WChar* table, int32_t repair,
                               GX_SHAPESCHECKREPAIRSUMMARY** summary) {
  empty_list(summary);
  return trace::detail::guarded([&] {
    return keep_outcome(connection, [&](GX_ERROR* error) {
      return check_table(connection, table, repair != 0, summary, error);
    });
  });
}
// Stores the repaired shapes of a summary that the caller already has, without testing again. It
// starts no transaction of its own.
int32_t GXS_table_repair_shape_sql(GX_CONNECTION* connection, const WChar* table,
                                   GX_SHAPESCHECKREPAIRSUMMARY* summary) {
  return trace::detail::guarded([&] {
    return keep_outcome(connection, [&](GX_ERROR* error) {
      CheckedTable checked;
      if (!table) return GXE_NULL_POINTER;
      if (view(table).size() > kMaxTableName) return GXE_INVALID_PARAMETER;
      if (!summary) return GXE_NULL_POINTER;
      // With nothing repaired, the table isn't even looked up.
      if (summary->shapesrepaired < 1) return GXE_SUCCESS;
      const int32_t status = describe_checked_table(connection, table, &checked);
      return status ? status : store_repaired(checked, summary, error);
    });
  });
}

// Differs from GX_table_repair_shapes just by the 0, with which shapes are tested but neither
// changed nor stored.
int32_t GX_table_check_shapes(GX_CONNECTION* handle, const WChar* tablename,
                              GX_SHAPESCHECKREPAIRSUMMARY** shapeschecksummary) {
  return TRACED(GXS_table_check_shapes(handle, tablename, 0, shapeschecksummary), IN(tablename),
                NEW(shapeschecksummary));
}
int32_t GX_table_repair_shapes(GX_CONNECTION* handle, const WChar* tablename,
                               GX_SHAPESCHECKREPAIRSUMMARY** shapeschecksummary) {
  return TRACED(GXS_table_check_shapes(handle, tablename, 1, shapeschecksummary), IN(tablename),
                NEW(shapeschecksummary));
}
