/*
 * Helps to bring outside data into tables: it makes column names that SQL takes, looks columns up
 * among definitions, turns entity letters and flags into masks and geometry types, and reads
 * storage parameters from the server. The functions keep no state between calls and answer with a
 * status or, where they look something up, with an index or a mask. Storage parameters go through
 * one short-lived holder, which asks the server, keeps the list that comes back and frees it when
 * the calling function returns. The text functions that can run out of memory while they build
 * strings catch that themselves and turn it into their own kind of answer.
 */
#include "kob/import_tools.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <memory>
#include <string_view>

#include "base/system/config_lines.h"
#include "base/system/dbms.h"
#include "base/system/dizova_file.h"
#include "base/system/folded_name.h"
#include "base/system/wide_string.h"
#include "client/files/external_file.h"
#include "kob/connection.h"
#include "kob/layer.h"
#include "kob/table.h"
#include "kob/version.h"

namespace kob {
namespace {

constexpr size_t kNameRoom = 64;  // of a name that is made, with its terminator

constexpr std::string_view kKeywords[] = {
    "ALL",      "AND",      "ANY",       "AS",         "ASC",       "AUTHORIZATION",
    "AVG",      "BEGIN",    "BETWEEN",   "BY",         "CHAR",      "CHARACTER",
    "CHECK",    "CLOSE",    "COBOL",     "COMMENT",    "COMMIT",    "CONTINUE",
    "COUNT",    "CREATE",   "CURRENT",   "CURSOR",     "DEC",       "DECIMAL",
    "DECLARE",  "DELETE",   "DESC",      "DISTINCT",   "DOUBLE",    "END",
    "ESCAPE",   "EXEC",     "EXIST",     "FETCH",      "FLOAT",     "FOR",
    "FORTRAN",  "FOUND",    "FROM",      "GO",         "GOTO",      "GRANT",
    "GROUP",    "HAVING",   "IN",        "INDICATOR",  "INSERT",    "INT",
    "INTEGER",  "INTO",     "IS",        "LANGUAGE",   "LEVEL",     "LIKE",
    "MAX",      "MIN",      "MODULE",    "NOT",        "NULL",      "NUMERIC",
    "OF",       "ON",       "OPEN",      "OPTION",     "OR",        "ORDER",
    "PASCAL",   "PLI",      "PRECISION", "PRIVILEGES", "PROCEDURE", "PUBLIC",
    "REAL",     "ROLLBACK", "SCHEMA",    "SECTION",    "SELECT",    "SET",
    "SMALLINT", "SOME",     "SQL",       "SQLCODE",    "SQLERROR",  "SUM",
    "TABLE",    "TO",       "UNION",     "UNIQUE",     "UPDATE",    "USER",
    "VALUES",   "VIEW",     "WHENEVER",  "WHERE",      "WITH",      "WORK"};

// Refuses a name that does not fit rather than cutting it: 63 characters and the terminator just
// fill the room, 64 fail and leave the buffer as it was.
int32_t put_name(char* buffer, std::string_view name) {
  if (name.size() >= kNameRoom) return GXE_INVALID_PARAMETER;
  name.copy(buffer, name.size());
  buffer[name.size()] = 0;
  return GXE_SUCCESS;
}

// --- Storage parameters ---

class Keywords {
 public:
  Keywords() = default;
  // The list belongs to this object from ask() on, so it is freed on each way out of the functions
  // below. A copy would free it a second time, hence the deleted constructor.
  ~Keywords() { GX_dizovakeywordinfo_free_list(count_, list_); }
  Keywords(const Keywords&) = delete;

  // To be called once for an object: a second call would overwrite the pointer to the first list,
  // and nothing would free that one.
  int32_t ask(GX_CONNECTION* handle, const WChar* keyword, const WChar* parameter) {
    return GX_dizova_get_listW(handle, keyword, parameter, &count_, &list_);
  }
  // The keywords lie in one block, to which the first pointer leads, so list_[0] with the count
  // spans them all. Before ask() the span is empty.
  std::span<const GX_DIZOVAKEYWORD> all() const {
    return {list_ ? list_[0] : nullptr, list_ ? static_cast<size_t>(count_) : 0};
  }
  // The last one that has a value, into a buffer of the size that a parameter may have.
  void find(TextView parameter, WChar* value) const {
    // The loops do not stop at a match, so a later value overwrites an earlier one. An empty value
    // is passed over and cannot wipe out one found before. Without any match the buffer stays
    // untouched, so callers empty it first.
    for (const GX_DIZOVAKEYWORD& keyword : all())
      for (const GX_DIZOVAPARAM& p : std::span(keyword.parameters, keyword.num_parameters))
        if (view(p.parameter_name) == parameter && !view(p.config_string).empty())
          put({value, 8002}, view(p.config_string));
  }

 private:
  int32_t count_ = 0;
  GX_DIZOVAKEYWORD** list_ = nullptr;
};

void print(const GX_DIZOVAKEYWORD& keyword) {
  // A text that cannot be narrowed is printed as an empty one instead of ending the listing.
  const auto text = [](TextView t) { return narrow(t).value_or(""); };
  std::fprintf(stderr, "##%s\n", text(view(keyword.keyword)).c_str());
  for (const GX_DIZOVAPARAM& p : std::span(keyword.parameters, keyword.num_parameters))
    std::fprintf(stderr, " %-26s %s\n", text(view(p.parameter_name)).c_str(),
                 dizova_value(text(view(p.config_string))).c_str());
  std::fputs("END\n\n", stderr);
}

// The types that a DBMS has for shapes itself. Where the engine's own comes without a name, the
// DBMS has one, too, and no parameter names it.
bool is_type_of_dbms(int32_t dbms, TextView storage) {
  // Names from the server may come in any case, so "sdo_geometry" counts as SDO_GEOMETRY.
  const auto is = [&](const WChar* name) { return equal_ignoring_case(storage, name); };
  switch (dbms) {
    case kOracle:
      return is(u"ST_GEOMETRY") || is(u"SDO_GEOMETRY");
    case kInformix:
    case kDb2:
    case kDb2Zos:
      // Here the missing name is itself the answer: an empty storage means the type of the DBMS,
      // while any name means one of the engine's.
      return storage.empty();
    case kSqlServer:
      return is(u"GEOMETRY") || is(u"GEOGRAPHY");
    case kPostgresql:
      return is(u"ST_GEOMETRY") || is(u"PG_GEOMETRY");
    default:
      return false;
  }
}

}  // namespace
}  // namespace kob

using namespace kob;

// Compares whole names without regard to case: "Select" and "exist" are keywords, "exists" is not.
// Null is none either.
int32_t GXS_is_sql_keyword(const char* name) {
  return name && std::ranges::any_of(kKeywords, [name](std::string_view keyword) {
           return equal_ignoring_case(std::string_view(name), keyword);
         });
}

int32_t GXS_ColName_Generate(char* col_name, const char* name, const char* prefix) try {
  if (!name || !col_name) return GXE_NULL_POINTER;
  // Copied before the output is emptied, so both pointers may lead to the same buffer.
  std::string made = name;
  *col_name = 0;
  std::ranges::replace_if(
      made, [](char c) { return c == '#' || c == '-'; }, '_');
  // Asked after the signs are replaced, since it is the final spelling that SQL will see.
  const bool is_keyword = GXS_is_sql_keyword(made.c_str());
  if (is_keyword && prefix) made.insert(0, prefix);
  // A prefix can make a name too long: "t_" and "Select" give "t_Select", but 63 characters before
  // "select" make 69, which fails with the output left empty.
  if (int32_t status = put_name(col_name, made)) return status;
  // Without a usable prefix the keyword is still written out unchanged, and the status tells the
  // caller that it needs quoting or another name.
  return is_keyword && (!prefix || !*prefix) ? GXE_SQL_KEYWORD : GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_alloc_colnames(int16_t count, int16_t name_length, char*** col_names) {
  if (count < 1 || name_length < 1) return GXE_INVALID_PARAMETER;
  if (!col_names) return GXE_NULL_POINTER;
  // Rounds up to a multiple of four that is greater than the length, so the terminator fits as
  // well: 7 gives 4 + 4 = 8, 10 gives 8 + 4 = 12, and 8 gives 12.
  const size_t room = (static_cast<size_t>(name_length) & ~size_t{3}) + 4;
  // The caller's pointer must be null or come from an earlier call, for what it leads to is freed
  // here. After a failed allocation it is null.
  std::free(*col_names);
  *col_names = static_cast<char**>(std::calloc(count, sizeof(char*) + room));
  if (!*col_names) return GXE_OUT_OF_MEMORY;
  // One block holds the pointers and, right behind them, the zeroed names. A single free() of the
  // array releases everything, and no name may be freed by itself.
  char* names = reinterpret_cast<char*>(*col_names + count);
  for (int16_t i = 0; i < count; ++i) (*col_names)[i] = names + i * room;
  return GXE_SUCCESS;
}

// The one with this very name, else the one that SQL means by it: "maße" is "Maße", and not
// "Masse".
template <class NameOf>
static int16_t find_column(TextView wanted, int16_t count, NameOf&& name_of) {
  using IsSame = bool (*)(TextView, TextView);
  // From the strictest comparison to the loosest. Each runs over all columns before the next one
  // starts; with the loops the other way round, a loose match in an early column would beat an
  // exact one further on.
  constexpr IsSame kIsSame[] = {[](TextView a, TextView b) { return a == b; }, is_same_when_folded,
                                equal_ignoring_case};
  for (const IsSame is_same : kIsSame)
    for (int16_t i = 0; i < count; ++i)
      if (is_same(name_of(i), wanted)) return i;
  return -1;
}

int16_t GXS_get_coldefs_id(const char* column, int16_t num_columns,
                           const GX_COLUMN_DEF_A* column_defs) try {
  const auto wanted = widen(column ? column : "");
  // Null, an empty name and one that cannot be widened all end here, as not found.
  if (!column_defs || !wanted || wanted->empty()) return -1;
  return find_column(*wanted, num_columns,
                     [&](int16_t i) { return widen(column_defs[i].column_name).value_or(Text()); });
} catch (const std::bad_alloc&) {
  return -1;
}

int16_t GXS_get_coldefs_idW(const WChar* column, int16_t count, const GX_COLUMN_DEF* columns) {
  const TextView name = view(column);
  if (!columns || name.empty()) return -1;
  return find_column(name, count, [&](int16_t i) { return view(columns[i].column_name); });
}

int32_t GXS_get_spatial_column(char* column, int16_t num_columns,
                               const GX_COLUMN_DEF_A* column_defs) {
  if (num_columns < 1) return GXE_FAILED;
  if (!column_defs || !column) return GXE_NULL_POINTER;
  for (const GX_COLUMN_DEF_A& definition : std::span(column_defs, num_columns)) {
    if (definition.kob_type != GX_SHAPE_TYPE) continue;
    // Copies the whole array and not just the text, so the caller's buffer must be as large as
    // column_name. When no column holds shapes, the buffer is left alone.
    std::memcpy(column, definition.column_name, sizeof definition.column_name);
    return GXE_SUCCESS;
  }
  return GXE_FAILED;
}

int32_t GXS_make_qualified_colnames(GX_CONNECTION* handle, const char* database, const char* owner,
                                    const char* table, int16_t num_columns,
                                    const GX_COLUMN_DEF_A* column_defs, char** qualified_names) {
  if (num_columns < 1) return GXE_INVALID_PARAMETER;
  if (!column_defs || !qualified_names) return GXE_NULL_POINTER;
  // Stops at the first failure; names made before it stay in their buffers. The caller provides a
  // buffer for each column.
  for (int16_t i = 0; i < num_columns; ++i)
    if (int32_t status = GX_table_make_qualified_name(
            handle, database, owner, table, column_defs[i].column_name, qualified_names[i]))
      return status;
  return GXE_SUCCESS;
}

uint32_t GXS_decode_entity_mask(const char* letters) {
  constexpr std::pair<char, uint32_t> kBits[] = {
      {'n', 0x1},       {'p', 0x2},       {'s', 0x4},       {'l', 0x8},      {'a', 0x10},
      {'3', 0x10000},   {'+', 0x40000},   {'M', 0x80000},   {'A', 0x200000}, {'c', 0x400000},
      {'B', 0x1000000}, {'W', 0x2000000}, {'Q', 0x4000000}, {'S', 0x8000000}};
  uint32_t mask = 0;
  for (; letters && *letters; ++letters) {
    const auto bit = std::ranges::find(kBits, *letters, &std::pair<char, uint32_t>::first);
    // One unknown letter voids the whole mask: "pla+p" gives 0x4001a, "plaX" gives 0. Repeated
    // letters do no harm, since bits are only set.
    if (bit == std::end(kBits)) return 0;
    mask |= bit->second;
  }
  return mask;
}

void GXS_eflags_to_geo_type(int32_t eflags, int32_t* geo_type) {
  // Each kind becomes one bool, whatever number of its bits are set, so that the sum below counts
  // kinds. Lines and simple lines are one kind: both bits together still make a line string.
  const bool has_points = eflags & GX_POINT_TYPE_MASK,
             has_lines = eflags & (GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK),
             has_areas = eflags & GX_AREA_TYPE_MASK, has_parts = eflags & GX_MULTIPART_TYPE_MASK;
  if (!geo_type) return;
  *geo_type = GX_GEOMETRY_TYPE;
  // No kind at all, or more than one, leaves the general geometry type.
  if (has_points + has_lines + has_areas != 1) return;
  *geo_type = has_points  ? (has_parts ? GX_MULTIPOINT_TYPE : GX_POINT_TYPE)
              : has_lines ? (has_parts ? GX_MULTILINESTRING_TYPE : GX_LINESTRING_TYPE)
                          : (has_parts ? GX_MULTIPOLYGON_TYPE : GX_POLYGON_TYPE);
}

int32_t GXS_dizova_get_by_keyword_parameter(GX_CONNECTION* handle, const WChar* keyword,
                                            const WChar* parameter, WChar* value,
                                            int32_t print) try {
  // Emptied before the server is asked, so a failure or a parameter without a value reads as an
  // empty string. The buffer needs room for 8002 characters.
  if (value) *value = 0;
  Keywords found;
  if (int32_t status = found.ask(handle, keyword, parameter)) return status;
  if (value && !view(parameter).empty()) found.find(view(parameter), value);
  // Prints what the server sent, even when no value was wanted. The parameter hides the function
  // of the same name, hence the qualifier.
  if (print) std::ranges::for_each(found.all(), kob::print);
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_dizova_get_geometry_storage_info(GX_CONNECTION* handle, WChar* keyword, WChar* storage,
                                             int32_t* is_kob_type) {
  constexpr TextView kParameter = u"GEOMETRY_STORAGE", kDefaults = u"DEFAULTS";
  constexpr int32_t kFirstRelease = 94003;  // of servers that work with such types
  if (!is_kob_type) return GXE_NULL_POINTER;
  *is_kob_type = 1;
  if (!storage) return GXE_NULL_POINTER;
  *storage = 0;
  if (!handle || !keyword) return GXE_NULL_POINTER;
  // Written into the caller's own buffer, which needs room for nine characters then and tells the
  // caller afterwards which keyword was asked for.
  if (!*keyword) put({keyword, kDefaults.size() + 1}, kDefaults);
  Keywords found;
  if (int32_t status = found.ask(handle, keyword, kParameter.data())) return status;
  found.find(kParameter, storage);
  int32_t dbms = 0;
  int64_t properties = 0;
  GX_RELEASE_A release{};
  if (int32_t status = GX_connection_get_dbms_info(handle, &dbms, &properties)) return status;
  if (int32_t status = GX_connection_get_release(handle, &release)) return status;
  // Both must hold. An older server, or a storage name that the DBMS does not have as its own,
  // leaves the answer at 1 from above, as do the failures before.
  if (release.release >= kFirstRelease && is_type_of_dbms(dbms, view(storage))) *is_kob_type = 0;
  return GXE_SUCCESS;
}

int32_t GXS_version_get_state_id(GX_CONNECTION* handle, const WChar* version, int64_t* state_id) {
  GX_VERSIONINFO* made = nullptr;
  if (int32_t status = GX_versioninfo_create(&made)) return status;
  // Frees the info on both ways out, also when the version is not found.
  const std::unique_ptr<GX_VERSIONINFO, decltype(&GX_versioninfo_free)> info(made,
                                                                             GX_versioninfo_free);
  const int32_t status = GX_version_get_infoW(handle, version, made);
  return status ? status : GX_versioninfo_get_state_id64(made, state_id);
}
