// Definitions of rows to read: queries, and statements of SQL.
#include <algorithm>

#include "base/protocol/construct_record.h"
#include "base/protocol/query_record.h"
#include "base/system/dbms.h"
#include "base/system/names.h"
#include "base/system/verify.h"
#include "base/system/wide_string.h"
#include "client/stream/construct.h"
#include "client/stream/define.h"
#include "client/stream/driver_rows.h"
#include "client/stream/parameters.h"
#include "client/stream/query_info.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// --- Queries by columns, tables and a where clause ---

int32_t check_construct(const GX_SQL_CONSTRUCT* construct) {
  // The order matters: the count and the array are checked before the loop reads a name from it.
  if (!construct) return GXE_NULL_POINTER;
  if (construct->num_tables < 1) return GXE_INVALID_PARAMETER;
  if (!construct->tables) return GXE_NULL_POINTER;
  for (int32_t i = 0; i < construct->num_tables; ++i)
    if (int32_t status = check_table(construct->tables[i], SIZE_MAX)) return status;
  return GXE_SUCCESS;
}

// A selected column may be an expression instead of a name, so a refusal for its form gets a
// second look. Other refusals stand. Among them is that of a null pointer, which therefore doesn't
// get as far as view().
int32_t check_selected(const WChar* column, int32_t limit) {
  const int32_t status = check_columns(1, &column, limit);
  const bool is_refused_name = status == GXE_IRREGULAR_NAME || status == GXE_INVALID_PARAMETER;
  const bool is_well =
      is_refused_name && view(column).size() <= kMaxColumnName && is_expression(view(column));
  return is_well ? int32_t{GXE_SUCCESS} : status;
}

int32_t check_query(Request& r, int16_t count, const WChar* const* columns,
                    const GX_SQL_CONSTRUCT* construct) {
  // The first failure decides the status. Count and tables come before the columns, so a call with
  // several mistakes reports those first.
  int32_t status = check_column_count(r, count);
  if (!status) status = check_construct(construct);
  if (!status && !columns) return GXE_NULL_POINTER;
  for (int16_t i = 0; i < count && !status; ++i)
    status = check_selected(columns[i], r.connection().column_names.allowed);
  return status;
}

// The query as the server takes it: old ones by its parts.
auto query_part(const Stream& stream, int16_t count, const WChar* const* columns,
                const GX_SQL_CONSTRUCT* construct) {
  // The pointers are copied but what they point to is not, and the stream is held by reference. So
  // this has to be written while the caller's arguments still live, as both users do within their
  // r.call.
  return sent([=, &stream](CHANLSYS* channel) {
    // needs() gives an error for servers before kMarkers. They get the column names and the
    // construct alone, later ones a whole query record with the descriptions of the markers.
    if (Request(stream.connection).needs(kMarkers)) {
      const int32_t status = column_names(count, columns).write(channel);
      return status ? status : CH_write_construct(channel, construct);
    }
    GX_QUERYINFO info{};
    info.num_columns = count;
    info.columns = const_cast<WChar**>(columns);
    info.construct = const_cast<GX_SQL_CONSTRUCT*>(construct);
    // A variable of its own, since the record only points to the descriptions and they must last
    // until it is written.
    std::vector<GX_INPUT_DESC> markers = parameter_descriptions(stream);
    info.num_markers = static_cast<int16_t>(markers.size());
    info.markers = markers.data();
    return CH_write_query_info(channel, &info);
  });
}

int32_t query(GX_STREAM* handle, int16_t count, const WChar* const* columns,
              const GX_SQL_CONSTRUCT* construct) {
  return define(
      handle, [&](Request& r) { return check_query(r, count, columns, construct); },
      [&](Stream& stream, Request& r) {
        // Checked before the call, so that a stream with bad markers fails without a request to
        // the server.
        if (int32_t status = check_markers(stream)) return status;
        // The answer to this command is the description of the columns. It lies on the channel
        // once the call succeeds, so set_up_reading must follow at once.
        const int32_t status =
            r.call(Command::QueryLayer, stream.id, query_part(stream, count, columns, construct));
        return status ? status : set_up_reading(stream, r, DescriptionOf::kQuery, kLayerQuery);
      });
}

int32_t query_logfile(GX_STREAM* handle, const WChar* logfile, int16_t count,
                      const WChar* const* columns, const GX_SQL_CONSTRUCT* construct) {
  constexpr size_t kLongestName = 256;
  return define(
      handle,
      [&](Request& r) {
        // The name of the log file is checked first: null, empty and more than 256 characters are
        // refused before the query itself is looked at.
        if (!logfile) return GXE_NULL_POINTER;
        if (!*logfile || view(logfile).size() > kLongestName) return GXE_INVALID_PARAMETER;
        return check_query(r, count, columns, construct);
      },
      [&](Stream& stream, Request& r) {
        if (int32_t status = check_markers(stream)) return status;
        const int32_t status = r.call(Command::QueryLogfile, stream.id, dynamic(logfile),
                                      query_part(stream, count, columns, construct));
        // Described like a row that is read by its id: shape columns have the same parts as in a
        // query, but no raster ids are read.
        return status ? status : set_up_reading(stream, r, DescriptionOf::kRowById, kLogQuery);
      });
}

// --- Queries by their description ---

bool has_joins(int32_t dbms) {
  return dbms != kTeradata && dbms != kAltibase && dbms != kDameng && dbms != kBigquery &&
         dbms != kSnowflake;
}

bool is_ordered(const GX_QUERYINFO& query) {
  return find_ignoring_case(view(query.by_clause), u"ORDER").has_value();
}

// A server that is not told how far a query goes would give all rows.
int32_t check_reach(Request& r, const GX_QUERYINFO& query) {
  // Plain means a query type below the recursive ones and no tables in the branch join. Others
  // need release 92007.
  const bool is_plain =
      query.query_type < GX_QUERYTYPE_RECURSIVE && query.branch_join.num_tables == 0;
  return is_plain ? GXE_SUCCESS : r.needs(92007);
}

// What the server or its DBMS can't do.
int32_t check_support(Request& r, const GX_QUERYINFO& query) {
  const int32_t dbms = r.connection().dbms_id;
  // Joins need both a server of release 101005 and a DBMS from has_joins. The release is asked
  // first, so an old server is what gets reported if both are lacking.
  if (query.from_info.num_joins > 0) {
    if (int32_t status = r.needs(101005)) return status;
    if (!has_joins(dbms)) return GXE_DBMS_UNSUPPORTED;
  }
  if (query.has_pagination) {
    // Without an order the rows of a page are not determined, so a query by pages must have ORDER
    // in its by clause. PostgreSQL is let through without it.
    if (dbms != kPostgresql && !is_ordered(query)) return GXE_INVALID_PAGINATION;
    if (int32_t status = r.needs(103005)) return status;
  }
  if (query.num_xpath_exprs > 0 && (dbms == kSqlite || dbms == kHana)) return GXE_XPATH_UNSUPPORTED;
  const int32_t limit = r.connection().column_names.allowed;
  // Names are checked only if the server knows long names and the connection allows fewer than 128
  // characters. Otherwise the query passes here unchecked.
  if (r.needs(kLongNames) || limit >= 128) return GXE_SUCCESS;
  return GXS_queryinfo_verify_column_names(&query, limit) ? GXE_INVALID_COLUMN_DEFINITION
                                                          : GXE_SUCCESS;
}

int32_t define_query(Stream& stream, Request& r, const GX_QUERYINFO& query) {
  // A connection by a driver has no server to describe the columns, so the driver's side defines
  // the stream and nothing is sent.
  if (r.driver()) return query_with_driver(stream, *r.driver(), query);
  const auto record = sent([&](CHANLSYS* channel) { return CH_write_query_info(channel, &query); });
  if (int32_t status = r.call(Command::QueryWithInfo, stream.id, record)) return status;
  return set_up_reading(stream, r, DescriptionOf::kQuery,
                        view(query.logfile).empty() ? kLayerQuery : kLogQuery);
}

// Defines the stream from a prepared description. For a server before 81000 the body only notes
// this and leaves with success. The query is then made by the older functions, after define() has
// returned, because they go through a define() of their own.
int32_t query_with_info(GX_STREAM* handle, const GX_QUERYINFO* query) {
  bool is_too_old = false;
  const int32_t status = define(
      handle,
      [&](Request&) {
        if (int32_t status = GXS_query_info_ok(query)) return status;
        return GXS_query_info_is_prepared(query) ? GXE_SUCCESS : GXE_QUERYINFO_NOT_PREPARED;
      },
      [&](Stream& stream, Request& r) {
        // Stands before the test for 81000. The older functions take neither the query type nor
        // the branch join, so a recursive query would lose its reach on that way instead of being
        // refused.
        if (int32_t status = check_reach(r, *query)) return status;
        if ((is_too_old = r.needs(81000))) return GXE_SUCCESS;
        if (int32_t status = check_support(r, *query)) return status;
        // Each marker needs a bound value with an indicator. A query without markers may leave
        // bound_values null, as the loop then doesn't run.
        for (int16_t i = 0; i < query->num_markers; ++i)
          if (!query->bound_values || !query->bound_values[i].indicator)
            return GXE_COLUMN_NOT_BOUND;
        if (int32_t status = define_query(stream, r, *query)) return status;
        // Set only after the definition has succeeded, so a refused query leaves no parameters of
        // its own in the stream.
        stream.parameters = parameters_of(*query);
        return GXE_SUCCESS;
      },
      kAnyConnection);
  // A failed check or a busy stream ends here too, since the flag is set in the body alone and
  // stays false in these cases.
  if (!is_too_old) return status;
  // The older functions count columns in 16 bits. 40000 becomes 32767 here, where a bare cast
  // would make it -25536.
  const auto count = static_cast<int16_t>(std::min(query->num_columns, int32_t{INT16_MAX}));
  return view(query->logfile).empty()
             ? GX_stream_queryW(handle, count, query->columns, query->construct)
             : GX_stream_query_logfileW(handle, query->logfile, count, query->columns,
                                        query->construct);
}

// --- Statements ---

// Takes the next word off the statement, with the blanks and comments before it.
TextView take_word(TextView* statement) {
  // The cut at the size makes npos mean "up to the end": to remove more than there is would be
  // undefined.
  const auto skip = [&](size_t length) {
    statement->remove_prefix(std::min(length, statement->size()));
  };
  for (;;) {
    skip(statement->find_first_not_of(u" \t\r\n\f"));
    if (statement->starts_with(u"--")) {
      // Stops before the line break, which the next round takes as a blank. A comment without one
      // reaches to the end of the statement.
      skip(statement->find(u'\n'));
    } else if (statement->starts_with(u"/*")) {
      const size_t end = statement->find(u"*/", 2);
      // For a comment that is not closed npos stays as it is: npos + 2 would wrap around to 1.
      skip(end == TextView::npos ? end : end + 2);
    } else {
      break;
    }
  }
  const TextView word = statement->substr(0, statement->find_first_of(u" \t\r\n\f;-/"));
  skip(word.size());
  return word;
}

// USE and SET may say where bare names of tables are sought from now on.
void forget_place_after(TextView statement, Connection* connection) {
  // Works on its own copy of the view. Only the first word counts, so a SET for something else
  // makes the connection forget as well.
  const TextView word = take_word(&statement);
  if (!equal_ignoring_case(word, u"USE") && !equal_ignoring_case(word, u"SET")) return;
  connection->databases = {};
  connection->default_schema.clear();
}

// Goes through the rest word by word, since others may stand before the one that decides:
// "ROLLBACK WORK TO a" skips WORK and finds TO. The end or a semicolon gives an empty word, and
// the whole transaction is meant.
TransactionSql find_rollback(TextView rest) {
  for (TextView word = take_word(&rest); !word.empty(); word = take_word(&rest)) {
    if (equal_ignoring_case(word, u"TO")) return TransactionSql::kRollbackToSavepoint;
    // One that was left by another session. This one has no part in it.
    if (equal_ignoring_case(word, u"PREPARED")) return TransactionSql::kNone;
  }
  return TransactionSql::kRollback;
}

// In the words of any DBMS. Some begin a block of statements by BEGIN, too: to send the rows that
// wait does no harm there.
TransactionSql find_transaction_sql(TextView statement) {
  using enum TransactionSql;
  // Only the first word of a statement is compared with these, in any case of letters. What is not
  // listed has no meaning for the transaction.
  static constexpr struct {
    TextView word;
    TransactionSql meaning;
  } kWords[] = {{u"BEGIN", kBegin},    {u"START", kBegin},       {u"SAVEPOINT", kSavepoint},
                {u"SAVE", kSavepoint}, {u"RELEASE", kSavepoint}, {u"COMMIT", kCommit},
                {u"END", kCommit},     {u"ROLLBACK", kRollback}, {u"ABORT", kRollback}};
  const TextView first = take_word(&statement);
  // ROLLBACK and ABORT are not settled by their first word. `statement` now begins behind it,
  // which is what find_rollback expects.
  for (const auto& [word, meaning] : kWords)
    if (equal_ignoring_case(first, word))
      return meaning == kRollback ? find_rollback(statement) : meaning;
  return kNone;
}

int32_t prepare_sql(GX_STREAM* handle, const WChar* statement) {
  return define(
      handle,
      [&](Request&) {
        if (!statement) return GXE_NULL_POINTER;
        return *statement ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
      },
      [&](Stream& stream, Request& r) {
        if (stream.has_new_filters) return GXE_INVALID_STREAM_OPERATION;  // it would not use them
        if (int32_t status = check_markers(stream)) return status;
        // Noted before the ways part, so that it is known for drivers and servers alike.
        stream.transaction_sql = find_transaction_sql(view(statement));
        if (r.driver()) return prepare_with_driver(stream, *r.driver(), statement);
        // For a server before 94001 this argument writes nothing at all, and the request ends with
        // the statement.
        const auto inputs = sent([&](CHANLSYS* channel) {
          constexpr int32_t kFirstWithInputs = 94001;
          if (channel->release < kFirstWithInputs) return GXE_SUCCESS;
          return write_parameter_descriptions(channel, stream);
        });
        const int32_t status = r.call(Command::PrepareSql, stream.id, dynamic(statement), inputs);
        // Runs before the status is looked at, so the places are forgotten even if the server
        // refuses the statement.
        forget_place_after(view(statement), &r.connection());
        return status ? status : set_up_reading(stream, r, DescriptionOf::kStatement, kPreparedSql);
      },
      kAnyConnection);
}

// A query that the server keeps under a number. That with the number 3 is asked with two moments.
int32_t query_predefined(GX_STREAM* handle, int32_t count, const WChar* const* tables,
                         int32_t query_id) {
  return define(
      handle,
      [&](Request& r) {
        constexpr size_t kLongestName = 289;
        if (int32_t status = r.needs(92004)) return status;
        if (count < 0) return GXE_INVALID_PARAMETER;
        // The array is required even for 0 tables, where no name is read from it.
        if (!tables) return GXE_NULL_POINTER;
        for (int32_t i = 0; i < count; ++i)
          if (int32_t status = check_table(tables[i], kLongestName)) return status;
        return query_id < 1 ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
      },
      [&](Stream& stream, Request& r) {
        // The number goes first, so that the server knows how many names to read.
        const auto names = sent([&](CHANLSYS* channel) {
          int32_t status = CH_write_long(channel, count);
          for (int32_t i = 0; i < count && !status; ++i)
            status = CH_write_string(channel, tables[i]);
          return status;
        });
        if (int32_t status = r.call(Command::QueryUsingPredefined, stream.id, names, query_id))
          return status;
        // The one with the number 3 gets an operation of its own; others are read like a prepared
        // statement.
        const auto operation = query_id == 3 ? kPredefinedQuery : kPreparedSql;
        // Nothing follows the columns here, so a shape column gets no coordinate reference from
        // the channel, and its entity flags stay 0.
        if (int32_t status = set_up_reading(stream, r, DescriptionOf::kColumnsAlone, operation))
          return status;
        // Kept only once the stream is defined, so a failure leaves the former number.
        stream.predefined_query = query_id;
        return GXE_SUCCESS;
      });
}

// --- Constructs without W ---

template <class WideTwin>
int32_t call_with_construct(int16_t count, const char* const* columns,
                            const GX_SQL_CONSTRUCT_A* construct, WideTwin&& wide_twin) try {
  // Lives until the twin has returned, as the twin gets pointers into it. The same holds for the
  // construct below.
  const WidenedArray names(count, columns);
  if (names.status()) return names.status();
  GX_SQL_CONSTRUCT* wide = nullptr;
  if (int32_t status = for_client(GXS_sql_construct_narrow_to_wide(nullptr, construct, &wide)))
    return status;
  // Owned from here on, so the construct is freed on each way out, also if the twin throws. After
  // a failed conversion there is nothing to free.
  const std::unique_ptr<GX_SQL_CONSTRUCT, decltype(&GXS_sql_construct_free_wide)> owned(
      wide, GXS_sql_construct_free_wide);
  return wide_twin(names.get(), wide);
} catch (const std::bad_alloc&) {
  // Exceptions for lack of memory end here as a status, since callers of these functions expect a
  // number.
  return GXE_OUT_OF_MEMORY;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_queryW(GX_STREAM* stream, int16_t num_attributes, const WChar* const* columns,
                         const GX_SQL_CONSTRUCT* construct) {
  return TRACED(query(stream, num_attributes, columns, construct), ADR(stream), IN(num_attributes),
                IN_EACH(columns, num_attributes), IN(construct));
}
// Leaves checks and tracing to the twin with W, so the call is traced once, with the wide
// arguments. A text that can't be widened fails before that.
int32_t GX_stream_query(GX_STREAM* stream, int16_t num_attributes, const char* const* columns,
                        const GX_SQL_CONSTRUCT_A* construct) {
  return call_with_construct(num_attributes, columns, construct, [&](auto names, auto wide) {
    return GX_stream_queryW(stream, num_attributes, names, wide);
  });
}

int32_t GX_stream_query_logfileW(GX_STREAM* stream, const WChar* logfile, int16_t num_attributes,
                                 const WChar* const* columns, const GX_SQL_CONSTRUCT* construct) {
  return TRACED(query_logfile(stream, logfile, num_attributes, columns, construct), ADR(stream),
                IN(logfile), IN(num_attributes), IN_EACH(columns, num_attributes), IN(construct));
}
int32_t GX_stream_query_logfile(GX_STREAM* stream, const char* logfile, int16_t num_attributes,
                                const char* const* columns, const GX_SQL_CONSTRUCT_A* construct) {
  return call_with_construct(num_attributes, columns, construct, [&](auto names, auto wide) {
    // The same 256 as the longest name in query_logfile, applied here to the narrow text.
    return call_wide(GX_stream_query_logfileW, stream, NarrowText{logfile, 256}, num_attributes,
                     names, wide);
  });
}

int32_t GX_stream_query_with_info(GX_STREAM* stream, const GX_QUERYINFO* query_info) {
  return TRACED(query_with_info(stream, query_info), ADR(stream), IN(query_info));
}

int32_t GX_stream_prepare_sqlW(GX_STREAM* stream, const WChar* sql_stmt) {
  return TRACED(prepare_sql(stream, sql_stmt), ADR(stream), IN(sql_stmt));
}
int32_t GX_stream_prepare_sql(GX_STREAM* stream, const char* sql_stmt) {
  return call_wide(GX_stream_prepare_sqlW, stream, NarrowText{sql_stmt});
}

int32_t GX_stream_query_using_predefinedW(GX_STREAM* stream, int32_t num_tables,
                                          const WChar* const* tables, int32_t query_id) {
  return TRACED(query_predefined(stream, num_tables, tables, query_id), ADR(stream), IN(num_tables),
                IN_EACH(tables, num_tables), IN(query_id));
}
int32_t GX_stream_query_using_predefined(GX_STREAM* stream, int32_t num_tables,
                                         const char* const* tables, int32_t query_id) try {
  // Holds the wide names until the call below is over.
  const WidenedArray wide(num_tables, tables);
  return wide.status()
             ? wide.status()
             : GX_stream_query_using_predefinedW(stream, num_tables, wide.get(), query_id);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
