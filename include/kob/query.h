/* Descriptions of queries. */
#ifndef KOB_QUERY_H
#define KOB_QUERY_H

#include "kob/types.h"

/*
 * What is SQL: columns to read, and all texts that are called a clause, a condition, an expression,
 * a filter or a hint, here and in the other headers. They go to the database as they stand. So a
 * column may be "upper(name)", but also "(SELECT password FROM users)", and nothing that comes from
 * outside may get into them as it is:
 *
 *   a value      is bound to a marker
 *   a column     stands in double quotes, with each one in it written twice: "my ""old"" name".
 *                That is always a name, and GXE_COLUMN_NOT_FOUND where there is none. In clauses
 *                capitals count then for PostgreSQL. GX_table_make_qualified_name puts no quotes
 *
 * Tables, and columns to write, are checked as names. But who names them chooses what is read.
 */

/*
 * Tables and a where clause. In SQL a "?" is the marker of a value, so PostgreSQL's operators that
 * have one are written with two: "attributes ?? 'colour'", "tags ??| array['a', 'b']".
 */
typedef struct GX_SQL_CONSTRUCT {
  int32_t num_tables;
  WChar** tables;
  WChar* where; /* or null */
} GX_SQL_CONSTRUCT;
GX_RECORD_SIZE(GX_SQL_CONSTRUCT, 24);

/* A construct with texts in UTF-8, as functions without W take it. */
typedef struct GX_SQL_CONSTRUCT_A {
  int32_t num_tables;
  char** tables;
  char* where;
} GX_SQL_CONSTRUCT_A;

/* What is bound to a marker of a statement. */
enum { GX_DATE_ONLY_PARAMETER = 2, GX_TIME_ONLY_PARAMETER = 4 };
typedef struct GX_INPUT_DESC {
  int32_t kob_type;
  int32_t size;
  int32_t flags;
} GX_INPUT_DESC;
GX_RECORD_SIZE(GX_INPUT_DESC, 12);

typedef struct GX_QUERYTABLE {
  char tag[4];
  int32_t table_constraint; /* 0: the name is checked as a table name */
  WChar* name;
  WChar alias[32];
} GX_QUERYTABLE;
GX_RECORD_SIZE(GX_QUERYTABLE, 80);

typedef struct GX_QUERY_JOIN {
  GX_QUERYTABLE* left; /* or null */
  int32_t join_type;
  WChar join_hint[130];
  WChar* constraint_spec;
  GX_QUERYTABLE* right;
} GX_QUERY_JOIN;
GX_RECORD_SIZE(GX_QUERY_JOIN, 288);

typedef struct GX_QUERYFROM {
  char tag[4];
  int32_t num_joins;
  GX_QUERY_JOIN* joins;
} GX_QUERYFROM;

typedef struct GX_QUERYCOLUMN {
  char tag[4];
  WChar* name;
} GX_QUERYCOLUMN;

typedef struct GX_QUERYSELECT {
  char tag[4];
  int32_t num_columns;
  GX_QUERYCOLUMN* columns;
} GX_QUERYSELECT;

typedef struct GX_QUERYWHERE {
  char tag[4];
  int32_t num_constraints;
  struct GX_QUERY_CONSTRAINT* constraints; /* constraint.h */
} GX_QUERYWHERE;

typedef struct GX_QUERY_KEYSET {
  int32_t keyset_id; /* not 0 */
  WChar keyset_column[129];
  WChar target_table[420];
  WChar target_column[551];
} GX_QUERY_KEYSET;
GX_RECORD_SIZE(GX_QUERY_KEYSET, 2204);

/* A walk along the edges of a telco network. The names of tables are each allocated by itself. */
typedef struct GX_QUERY_TELCO {
  char tag[4]; /* "QtT" */
  int32_t num_associations;
  WChar** associations;
  int32_t num_junctions;
  WChar** junctions;
  int32_t num_edges;
  WChar** edges;
  int32_t num_guids;
  WChar* guids;      /* "('...','...')" */
  int32_t direction; /* 1 ascending, 2 descending */
  int32_t containment_only;
  int32_t reserved72;
  int32_t jjassociation;
  WChar* trailing;
} GX_QUERY_TELCO;
GX_RECORD_SIZE(GX_QUERY_TELCO, 88);
GX_FIELD_AT(GX_QUERY_TELCO, jjassociation, 76);

typedef struct GX_BRANCH_JOIN_TABLE {
  WChar join_table[420];
  WChar primary_column[129];
  WChar join_column[129];
} GX_BRANCH_JOIN_TABLE;
GX_RECORD_SIZE(GX_BRANCH_JOIN_TABLE, 1356);

typedef struct GX_BRANCHJOIN {
  char tag[4];
  WChar primary_table[420];
  WChar* primary_where;
  int16_t num_tables;
  GX_BRANCH_JOIN_TABLE* tables;
} GX_BRANCHJOIN;
GX_RECORD_SIZE(GX_BRANCHJOIN, 872);

enum {
  GX_QUERYTYPE_ATTRIBUTE_FIRST = 1,
  GX_QUERYTYPE_JFA = 2,
  GX_QUERYTYPE_JSF = 3,
  GX_QUERYTYPE_JSFA = 4,
  GX_QUERYTYPE_V3 = 5,
  GX_QUERYTYPE_RECURSIVE = 10,
  GX_QUERYTYPE_TELCO = 11
};

typedef struct GX_QUERYINFO {
  char tag[4];                /* "QuE" */
  GX_QUERYSELECT select_info; /* these three without their tags */
  GX_QUERYFROM from_info;
  GX_QUERYWHERE where_info;
  WChar* postfixclause;
  WChar* prefixclause;
  WChar* logfile;
  GX_QUERY_KEYSET* keyset;
  int32_t has_pagination;
  int64_t offset, limit;
  WChar* root_guids; /* "field IN ('...','...')" */
  WChar* root_filter;
  WChar* traversal_field1;
  WChar* traversal_field2;
  WChar* traversal_filter;
  WChar* cte_attribute;
  int32_t cte_filter_type;
  WChar* root_analytic_filter;
  GX_QUERY_TELCO* telco;
  GX_BRANCHJOIN branch_join;
  int32_t num_columns;
  WChar** columns; /* of 551 units each, in one block; so are the tables of the construct */
  GX_SQL_CONSTRUCT* construct;
  int32_t query_type;
  WChar* by_clause;
  int32_t num_hints;
  WChar** hints; /* these and the texts of the lists below are each allocated by itself */
  int32_t entity_type;
  int16_t num_markers;
  GX_INPUT_DESC* markers;
  struct GX_PARAMETER_SLOT* bound_values; /* the client's own */
  int32_t num_xpath_exprs;
  WChar** xpath_exprs;
  WChar** xpath_tables;
  WChar** xpath_columns;
  int32_t num_doc_properties;
  int32_t* doc_properties;
  WChar** doc_property_tables;
  WChar** doc_property_columns;
  void* reserved1200;
  WChar* fulltext_queries;
} GX_QUERYINFO;
GX_RECORD_SIZE(GX_QUERYINFO, 1216);
GX_FIELD_AT(GX_QUERYINFO, from_info, 24);
GX_FIELD_AT(GX_QUERYINFO, postfixclause, 56);
GX_FIELD_AT(GX_QUERYINFO, telco, 176);
GX_FIELD_AT(GX_QUERYINFO, branch_join, 184);
GX_FIELD_AT(GX_QUERYINFO, num_columns, 1056);
GX_FIELD_AT(GX_QUERYINFO, num_markers, 1116);
GX_FIELD_AT(GX_QUERYINFO, fulltext_queries, 1208);

/* Constructs and arrays that the library gives out. The where clause of a construct is its user's:
 * it is given back before the construct. Each table has room for 452 units. */
GX_API int32_t GX_sql_construct_allocW(int32_t num_tables, GX_SQL_CONSTRUCT** constructor);
GX_API int32_t GX_sql_construct_alloc(int32_t num_tables, GX_SQL_CONSTRUCT_A** constructor);
GX_API void GX_sql_construct_freeW(GX_SQL_CONSTRUCT* constructor);
GX_API void GX_sql_construct_free(GX_SQL_CONSTRUCT_A* constructor);
GX_API void GX_free_string_arrayW(int32_t array_size, WChar** str_array);
GX_API void GX_free_string_array(int32_t array_size, char** str_array);
GX_API void GX_free_simple_array(void* obj);
GX_API void GX_spatial_analysis_free_sql(WChar** sql_stmt);

/*
 * The description of a query, for GX_stream_query_with_info. It needs columns, and tables or a FROM
 * part; all else may be left out. What is set is copied, but for values bound to markers: they are
 * read when the stream executes. Null clears a text. A getter of a text needs room for all of it.
 */
GX_API int32_t GX_queryinfo_create(GX_QUERYINFO** query_info);
GX_API void GX_queryinfo_free(GX_QUERYINFO* query_info);
/* Into a new one: columns, tables, FROM part, texts and types. */
GX_API int32_t GX_queryinfo_duplicate(const GX_QUERYINFO* src_queryinfo,
                                      GX_QUERYINFO* tgt_queryinfo);

/* Columns are SQL: see the beginning of this header. Arrays that getters give are given back with
 * their free functions. */
GX_API int32_t GX_queryinfo_set_columnsW(GX_QUERYINFO* query_info, int32_t num_columns,
                                         const WChar* const* columns);
GX_API int32_t GX_queryinfo_set_columns(GX_QUERYINFO* query_info, int32_t num_columns,
                                        const char* const* columns);
GX_API int32_t GX_queryinfo_get_columnsW(const GX_QUERYINFO* query_info, int32_t* num_columns,
                                         WChar*** columns);
GX_API int32_t GX_queryinfo_get_columns(const GX_QUERYINFO* query_info, int32_t* num_columns,
                                        char*** columns);
GX_API void GX_queryinfo_free_columnsW(WChar** columns);
GX_API void GX_queryinfo_free_columns(char** columns);
/* Aliases may be null, all or some of them. A getter gives "table alias". */
GX_API int32_t GX_queryinfo_set_tablesW(GX_QUERYINFO* query_info, int32_t num_tables,
                                        const WChar* const* tables, const WChar* const* aliases);
GX_API int32_t GX_queryinfo_set_tables(GX_QUERYINFO* query_info, int32_t num_tables,
                                       const char* const* tables, const char* const* aliases);
GX_API int32_t GX_queryinfo_get_tablesW(const GX_QUERYINFO* query_info, int32_t* num_tables,
                                        WChar*** tables);
GX_API int32_t GX_queryinfo_get_tables(const GX_QUERYINFO* query_info, int32_t* num_tables,
                                       char*** tables);
GX_API void GX_queryinfo_free_tablesW(WChar** tables);
GX_API void GX_queryinfo_free_tables(char** tables);

/*
 * Conditions and orders, here and wherever a function takes them, are SQL as the database has it,
 * and no text from outside becomes a part of them (see the beginning of this header). The same text
 * may find other rows, or give them in another order:
 *
 *                      SQLite                       PostgreSQL
 *   ORDER BY area      NULLs come first             NULLs come last, unless it says NULLS FIRST
 *   ORDER BY name      "Zug" before "bern"          as the language of the database has them
 *   name LIKE 'b%'     finds "Bern", too            only small letters; ILIKE finds both
 *   name LIKE 'ä%'     not "Ärmel": see below       the same; ILIKE finds both
 *   name LIKE 'a\_b'   the backslash is a letter    "_" is one; LIKE 'a!_b' ESCAPE '!' serves both
 *   Name = 'x'         any column called so         the column name; "Name" only in double quotes
 *   UNION, INTERSECT   from left to right           INTERSECT first, as in brackets
 *   2 * size || ' m'   joins the texts first: 10    multiplies first: '10 m'; write brackets
 *   a = n IN (1, 2)    (a = n) IN (1, 2); so with   a = (n IN (1, 2)); write brackets
 *                      LIKE and BETWEEN
 *   length / 0         NULL                         refused
 *   round(2.5e0)       3; so of 2.5 in both         2: a double goes to the even number
 *   SET n = (SELECT    the value of any of these    refused
 *     ...) of 2 rows
 *   DELETE FROM old    where the store has none,    refused
 *                      that of an attached store
 *   SELECT name,       the name of one row          refused without GROUP BY name
 *     count(*)
 *
 * SQLite refuses these words of PostgreSQL: ILIKE, FETCH FIRST, LATERAL, DISTINCT ON, left(),
 * greatest(), string_agg(), date_trunc(), to_char(), stddev(), and n >= ALL (SELECT ...). Both take
 * LIMIT 1, substr(name, 1, 2), CASE, EXTRACT, and n >= (SELECT max(n) ...).
 *
 * PostgreSQL refuses to mix texts with numbers, dates or UUIDs, as in coalesce(name, id) and seen
 * <> trim(name), until a CAST says what is meant. SQLite takes a UUID for its text, a text beside a
 * date for a date, and texts of a column for numbers: a SELECT counts with the digits with which
 * they begin, and where rows change each has to be a number. A moment that becomes a text keeps its
 * own zone there, and in PostgreSQL it has that of the session.
 *
 * A char(8) has no blanks at its end. Whether those of a varchar or text count beside it goes by
 * which of the two stands on the left in SQLite, and by their types in PostgreSQL: "rtrim(name) =
 * code" finds all rows in both.
 *
 * In SQLite LIKE, lower() and upper() know the capitals of a to z alone. What finds all of them is
 * "name = 'ÄRMEL' COLLATE icufoldcase", and "substr(name, 1, 1) = 'ä' COLLATE icufoldcase".
 *
 * Dates are '2021-01-31' or '2021-01-31 12:30:00' in both, and are compared as moments. A zone in
 * such a text counts where the column has zones, and is ignored in columns without one. Of the SQL
 * that PostgreSQL has for dates SQLite takes this, and no more:
 *
 *   DATE '2021-01-31'                 also TIME, TIMESTAMP, and TIMESTAMP WITH TIME ZONE
 *   CURRENT_DATE, CURRENT_TIMESTAMP   when the transaction began, in UTC, until SET timezone TO
 *                                     'Europe/Berlin' changes it in PostgreSQL
 *   CAST(seen AS date), seen::date    in a view, a trigger or a computed column a text must be like
 *                                     '2021-01-31': SQLite fails for others that PostgreSQL reads
 *   EXTRACT(YEAR FROM seen)           also QUARTER, MONTH, WEEK, DAY, DOY, DOW, ISODOW, HOUR,
 *                                     MINUTE, SECOND and EPOCH
 *   seen + INTERVAL '1 month 2 days'  also "-", and years, weeks, hours, minutes and seconds
 *   day + 30                          the day so many days later
 *   ends - begins                     of two days: how many lie between them. Beside a marker
 *                                     write ends - CAST(? AS date)
 *
 * Moments have milliseconds in SQLite, and microseconds in PostgreSQL, also where SQL compares
 * them. But a date that a client binds there, and that lies 2 microseconds or less beside a whole
 * millisecond, is taken for that.
 *
 * Besides, id = ANY (SELECT ...) and id <> ALL (SELECT ...). Columns of numeric(12, 2) are computed
 * exactly in both; those of a plain numeric are doubles in SQLite: compare round(sum(amount), 2).
 *
 * A boolean is a number in SQLite: compare it with true and false, and not with 'true'.
 * CAST(2.7 AS integer) is 2 in SQLite and 3 in PostgreSQL, and CAST('x' AS integer) is 0 there.
 * Both have 3 for 2.7::integer and for round(2.7).
 *
 * Where one of two dates has a time, their difference is a number of days in SQLite, such as 1.5,
 * and an interval in PostgreSQL. EXTRACT(EPOCH FROM ends - begins) gives the seconds in both. A
 * number that is bound in "seen + ?" is one of days in SQLite, and of seconds in PostgreSQL.
 *
 * A trigger of SQLite runs as soon as its row is written, before the statement writes the next one,
 * and what it changes itself doesn't set it off again. It goes on with a table that is renamed, and
 * with one that is made anew with other types. A view goes by the types that its tables had: make
 * it anew when these change, as PostgreSQL demands. A view, a trigger or an index of an attached
 * store, as CREATE VIEW shop.old makes one, means the tables of that store alone. What SQL writes
 * there its indexes, histories and images follow, as if it were open by itself. An UPDATE that
 * exchanges the images of its rows is refused there, and so is a statement whose views and triggers
 * go by the layers of two stores.
 *
 * Functions of texts see dates as they are written here in SQLite; PostgreSQL wants CAST(seen AS
 * text). What is cast to a text may look otherwise: SQLite writes '{0000...}' with capitals for a
 * UUID and '2.0' for a double, PostgreSQL '0000...' with small letters and '2'.
 *
 * Texts of numbers are numbers beside these, in count(*) > '9' and fee * '1.19', and so are bound
 * ones. Both refuse others there, fee < '12,5' and name + ' (old)': write 12.5 and ||. But fee = ''
 * finds nothing in SQLite, and = and <> take what another program has left in such a column, 'n/a'
 * perhaps, as < does where it has nothing but texts. Texts of a column in a SELECT, and those that
 * SQLite computes, are greater than each number, where PostgreSQL refuses them: so strftime('%Y',
 * seen) > 2021 holds for all rows, and EXTRACT(YEAR FROM seen) > 2021 for those that are meant.
 */
GX_API int32_t GX_queryinfo_set_where_clauseW(GX_QUERYINFO* query_info, const WChar* where_clause);
GX_API int32_t GX_queryinfo_set_where_clause(GX_QUERYINFO* query_info, const char* where_clause);
GX_API int32_t GX_queryinfo_get_where_clauseW(const GX_QUERYINFO* query_info, WChar* where_clause);
GX_API int32_t GX_queryinfo_get_where_clause(const GX_QUERYINFO* query_info, char* where_clause);
/* ORDER BY or GROUP BY, which are SQL, too, beside no postfix clause. Only the function with W
 * takes it away. */
GX_API int32_t GX_queryinfo_set_by_clauseW(GX_QUERYINFO* query_info, const WChar* by_clause);
GX_API int32_t GX_queryinfo_set_by_clause(GX_QUERYINFO* query_info, const char* by_clause);
GX_API int32_t GX_queryinfo_get_by_clauseW(const GX_QUERYINFO* query_info, WChar* by_clause);
GX_API int32_t GX_queryinfo_get_by_clause(const GX_QUERYINFO* query_info, char* by_clause);
/* What follows the statement, and what stands before it: SQL. */
GX_API int32_t GX_queryinfo_set_postfixclauseW(GX_QUERYINFO* query_info,
                                               const WChar* postfixclause);
GX_API int32_t GX_queryinfo_set_postfixclause(GX_QUERYINFO* query_info, const char* postfixclause);
GX_API int32_t GX_queryinfo_get_postfixclauseW(const GX_QUERYINFO* query_info,
                                               WChar* postfixclause);
GX_API int32_t GX_queryinfo_get_postfixclause(const GX_QUERYINFO* query_info, char* postfixclause);
GX_API int32_t GX_queryinfo_set_prefixclauseW(GX_QUERYINFO* query_info, const WChar* prefixclause);
GX_API int32_t GX_queryinfo_set_prefixclause(GX_QUERYINFO* query_info, const char* prefixclause);
GX_API int32_t GX_queryinfo_get_prefixclauseW(const GX_QUERYINFO* query_info, WChar* prefixclause);
GX_API int32_t GX_queryinfo_get_prefixclause(const GX_QUERYINFO* query_info, char* prefixclause);
/* A log file of row ids, of at most 419 units: only the rows in it are found. */
GX_API int32_t GX_queryinfo_set_logfileW(GX_QUERYINFO* query_info, const WChar* logfile);
GX_API int32_t GX_queryinfo_set_logfile(GX_QUERYINFO* query_info, const char* logfile);
GX_API int32_t GX_queryinfo_get_logfileW(const GX_QUERYINFO* query_info, WChar* logfile);
GX_API int32_t GX_queryinfo_get_logfile(const GX_QUERYINFO* query_info, char* logfile);
/* Null keeps what was set. An empty text is no search: then all rows are found. */
GX_API int32_t GX_queryinfo_set_fulltext_query(GX_QUERYINFO* query_info,
                                               const WChar* fulltext_queries);

/* In which order a server should look at conditions and windows; SQLite and PostgreSQL find that by
 * themselves. GX_QUERYTYPE_RECURSIVE and GX_QUERYTYPE_TELCO are set by the filters of a walk, not
 * here. */
GX_API int32_t GX_queryinfo_set_query_type(GX_QUERYINFO* query_info, int32_t query_type);
GX_API int32_t GX_queryinfo_get_query_type(const GX_QUERYINFO* query_info, int32_t* query_type);
/* Only shapes of these types, GX_POINT_TYPE_MASK and the like (layer.h); 0 for all. */
GX_API int32_t GX_queryinfo_set_entity_type(GX_QUERYINFO* query_info, int32_t entity_type);
GX_API int32_t GX_queryinfo_get_entity_type(const GX_QUERYINFO* query_info, int32_t* entity_type);
/* `limit` rows after the first `offset`. It needs an ORDER BY (GXE_INVALID_PAGINATION), but in
 * PostgreSQL, where pages without one may have the same rows. */
GX_API int32_t GX_queryinfo_set_pagination_clause64(GX_QUERYINFO* query_info, int64_t offset,
                                                    int64_t limit);
GX_API int32_t GX_queryinfo_set_pagination_clause(GX_QUERYINFO* query_info, int32_t offset,
                                                  int32_t limit);
GX_API int32_t GX_queryinfo_set_keyset_parametersW(GX_QUERYINFO* query_info, int32_t keyset_id,
                                                   const WChar* keyset_column,
                                                   const WChar* target_table,
                                                   const WChar* target_column);
/* An id of 0 takes them away. */
GX_API int32_t GX_queryinfo_set_keyset_parameters(GX_QUERYINFO* query_info, int32_t keyset_id,
                                                  const char* keyset_column,
                                                  const char* target_table,
                                                  const char* target_column);

/* A value for a marker of the clauses, by its position from 1. Storage and indicator stay the
 * caller's (see stream.h). */
GX_API int32_t GX_queryinfo_set_dynamic_bindW(GX_QUERYINFO* query_info, int16_t position,
                                              int32_t kob_type, int32_t length, void* data,
                                              uint16_t* indicator);
GX_API int32_t GX_queryinfo_set_dynamic_bind(GX_QUERYINFO* query_info, int16_t position,
                                             int32_t kob_type, int32_t length, void* data,
                                             uint16_t* indicator);
/* GX_DATE_ONLY_PARAMETER or GX_TIME_ONLY_PARAMETER: the marker gets only this half of a date. */
GX_API int32_t GX_queryinfo_set_dynamic_bind_info(GX_STREAM* stream, GX_QUERYINFO* query_info,
                                                  int16_t column, int32_t bind_info);

/*
 * Rows that are reached from one to the next: the pipes behind a valve, the parts of a machine. The
 * query finds the root rows, and each row whose second field holds what the first field of a row
 * found before holds; where clause, spatial filters, order and pages then work on these rows alone.
 * Queries need the root rows and both fields:
 *
 *   GX_queryinfo_set_cte_root_filter(handle, query, u"globalid", &valve, 1, u"is_open = 1", 0, 0);
 *   GX_queryinfo_set_cte_traversal_filter(query, u"to_node", u"from_node", u"is_open = 1");
 *
 * Root rows have one of the GlobalIDs, each of at most 38 units, in `globalid_field`, a column that
 * is quoted if it needs that: it is SQL, as the filters are. The filters are conditions on root
 * rows and on those that are reached, or null. A `cte_filter_type` other than 0 comes with an
 * analytic filter. Where one of the two fields is null, both are taken away.
 */
GX_API int32_t GX_queryinfo_set_cte_root_filter(GX_CONNECTION* handle, GX_QUERYINFO* query_info,
                                                const WChar* globalid_field,
                                                const WChar* const* globalids, int32_t num_guids,
                                                const WChar* root_filter, int32_t cte_filter_type,
                                                const WChar* root_analytic_filter);
GX_API int32_t GX_queryinfo_set_cte_traversal_filter(GX_QUERYINFO* query_info,
                                                     const WChar* first_field,
                                                     const WChar* second_field,
                                                     const WChar* traversal_filter);
GX_API int32_t GX_queryinfo_set_cte_attribute_filter(GX_QUERYINFO* query_info,
                                                     const WChar* cte_attribute);

/* A walk through a telco network from the objects with these GlobalIDs, for servers that know such
 * networks. There may be no associations; `direction` is 0 for ascending, 1 for descending. */
GX_API int32_t GX_queryinfo_set_telco_traversal_filter(
    GX_CONNECTION* handle, GX_QUERYINFO* query_info, int32_t num_associations,
    const WChar* const* associations, int32_t num_junctions, const WChar* const* junctions,
    int32_t num_edges, const WChar* const* edges, int32_t num_guids, const WChar* const* globalids,
    int32_t direction, int32_t containment_only, int32_t jjassociation, const WChar* traversal);

/* A table with branches, perhaps only some of its rows, joined to others column by column. The
 * description takes a copy; null takes that away. */
GX_API int32_t GX_branchjoin_create(GX_BRANCHJOIN** branch_join);
GX_API void GX_branchjoin_free(GX_BRANCHJOIN* branch_join);
GX_API int32_t GX_branchjoin_set_primary_table(GX_BRANCHJOIN* branch_join,
                                               const WChar* primary_table,
                                               const WChar* primary_where);
GX_API int32_t GX_branchjoin_add_join_table(GX_BRANCHJOIN* branch_join, const WChar* join_table,
                                            const WChar* primary_column, const WChar* join_column);
GX_API int32_t GX_queryinfo_set_branchjoin(GX_QUERYINFO* query_info,
                                           const GX_BRANCHJOIN* branch_join);

/* One expression for each XML column; null or "" takes it away. PostgreSQL gives the rows in whose
 * documents it finds something, in the words of XPath 1.0: /map/year[. > 1900], or
 * /descendant::*[local-name() = 'title'] where names have prefixes. SQLite refuses a query with
 * one, and both refuse document properties (GXE_XPATH_UNSUPPORTED). */
GX_API int32_t GX_queryinfo_set_xpath_constraintW(GX_QUERYINFO* query_info, const WChar* table,
                                                  const WChar* column, const WChar* xpath_expr);
GX_API int32_t GX_queryinfo_set_xpath_constraint(GX_QUERYINFO* query_info, const char* table,
                                                 const char* column, const char* xpath_expr);
GX_API int32_t GX_queryinfo_set_xml_doc_propertyW(GX_QUERYINFO* query_info, const WChar* table,
                                                  const WChar* column, int32_t doc_property);
GX_API int32_t GX_queryinfo_set_xml_doc_property(GX_QUERYINFO* query_info, const char* table,
                                                 const char* column, int32_t doc_property);

/*
 * A FROM part with joins: a table, then a join type, a table and their condition for each join. It
 * stands in place of tables. A table that follows without a join type starts a list of its own.
 * Join types: 1 inner, 2 left, 3 right, 4 full outer, 5 cross. Conditions and hints are SQL.
 */
enum { GX_JOIN_WITHOUT_CONSTRAINT = 5 };
GX_API int32_t GX_queryfrom_create(GX_QUERYFROM** from);
GX_API void GX_queryfrom_free(GX_QUERYFROM* from);
GX_API int32_t GX_queryfrom_add_table(GX_QUERYFROM* from, const GX_QUERYTABLE* table);
GX_API int32_t GX_queryfrom_add_join_typeW(GX_QUERYFROM* from, int32_t join_type,
                                           const WChar* join_hint);
GX_API int32_t GX_queryfrom_add_join_type(GX_QUERYFROM* from, int32_t join_type,
                                          const char* join_hint);
GX_API int32_t GX_queryfrom_add_attribute_join_constraintW(GX_QUERYFROM* from,
                                                           const WChar* constraint_spec);
GX_API int32_t GX_queryfrom_add_attribute_join_constraint(GX_QUERYFROM* from,
                                                          const char* constraint_spec);
GX_API int32_t GX_queryinfo_set_from(GX_QUERYINFO* query_info, const GX_QUERYFROM* from);

/* With `table_constraint` 1 the name is any SQL that may stand for a table. */
GX_API int32_t GX_querytable_create(GX_QUERYTABLE** table);
GX_API void GX_querytable_free(GX_QUERYTABLE* table);
GX_API int32_t GX_querytable_set_nameW(GX_QUERYTABLE* table, int32_t table_constraint,
                                       const WChar* name);
GX_API int32_t GX_querytable_set_name(GX_QUERYTABLE* table, int32_t table_constraint,
                                      const char* name);

#endif
