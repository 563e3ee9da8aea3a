// The upgrades of a database's engine tables, as one of these tables tells them.
#include "kob/version_history.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/record.h"
#include "client/connection/dbms_id.h"
#include "client/connection/request.h"
#include "client/layer/table_rows.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/database.h"
#include "kob/table.h"

KOB_RECORD(GX_VERSIONHISTORYINFO, "VhA", GXE_BAD_VERSIONHISTORYINFO);

namespace kob {
namespace {

using Upgrade = GX_VERSIONHISTORYINFO;
// Counted without the terminator.
constexpr size_t kLongestDescription = 256;

// Null is let through because a list can have empty places at its end, if read_all failed while it
// was creating the records.
void release(Upgrade* upgrade) {
  if (!upgrade) return;
  upgrade->date_upgraded = 0;
  record::release(upgrade);
}
// The count must be the one that came with the list, as nothing marks the end of the array. The
// records go first, then the array, which read_all took from calloc.
void free_list(int32_t count, Upgrade** list) {
  if (!list) return;
  for (int32_t i = 0; i < count; ++i) release(list[i]);
  std::free(list);
}

int32_t get_description(const Upgrade* upgrade, WChar* description) {
  return record::get(upgrade, &Upgrade::description, description);
}

// Puts together the name of the history table from the admin database, the owner and a bare name
// that depends on the DBMS. The result is written as identifiers, ready to be placed in a
// statement.
int32_t find_table(GX_CONNECTION* handle, Text* table) {
  WChar database[420] = {}, owner[420] = {}, name[1024] = {};
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  if (int32_t status = GX_connection_get_admin_databaseW(handle, database)) return status;
  if (int32_t status = GX_connection_get_kobdba_nameW(handle, owner)) return status;
  // SQL Server and PostgreSQL have kob_version_history, HANA has mvl_version_history, and the rest
  // have version_history.
  const bool has_prefix = dbms == kSqlServer || dbms == kPostgresql;
  const WChar* bare = has_prefix      ? u"kob_version_history"
                      : dbms == kHana ? u"mvl_version_history"
                                      : u"version_history";
  if (int32_t status = GX_table_make_qualified_nameW(handle, database, owner, bare, nullptr, name))
    return status;
  *table = as_identifiers(view(name), dbms);
  return GXE_SUCCESS;
}

// Describes the first column between preparing and executing, and doesn't execute if either step
// before it failed. read() needs the type and the size of that column to choose its getter and the
// length of its buffer.
int32_t run(GX_STREAM* stream, const Text& sql, GX_COLUMN_DEF* first) {
  int32_t status = GX_stream_prepare_sqlW(stream, sql.c_str());
  if (!status) status = GX_stream_describe_columnW(stream, 1, first);
  return status ? status : GX_stream_execute(stream);
}

int32_t read(GX_STREAM* stream, const GX_COLUMN_DEF& description, Upgrade* upgrade) {
  if (int32_t status = GX_stream_fetch(stream)) return status;
  // The column may be wider than what the record holds.
  std::vector<WChar> text(std::max<size_t>(description.size, kLongestDescription) + 1);
  // This status stands if the column has neither of the two text types, as no getter is called
  // then.
  int32_t status = GXE_INVALID_COLUMN_TYPE;
  if (description.kob_type == GX_STRING_TYPE)
    status = GX_stream_get_stringW(stream, 1, text.data());
  if (description.kob_type == GX_NSTRING_TYPE)
    status = GX_stream_get_nstring(stream, 1, text.data());
  if (status) return status;
  // A column of 300 characters is read into a buffer of 301 and cut to 256 here; reading straight
  // into the record would run past its end.
  put(upgrade->description, view(text.data()).substr(0, kLongestDescription));
  status = GX_stream_get_oledate(stream, 2, &upgrade->date_upgraded);
  // Success leaves here as well as failure. Only a missing date goes on, and it becomes 0 without
  // failing the list.
  if (status != GXE_NULL_VALUE) return status;
  upgrade->date_upgraded = 0;
  return GXE_SUCCESS;
}

// Runs two statements on one stream: the first counts the rows to size the array, the second fills
// it. The outputs are set before the records are made, so after a later failure they still
// describe an array that free_list can take.
int32_t read_all(GX_STREAM* stream, const Text& table, Upgrade*** list, int32_t* count) {
  GX_COLUMN_DEF column{};
  int64_t rows = 0;
  int32_t status = run(stream, u"SELECT COUNT(RELEASE) FROM " + table + u" t", &column);
  if (status == GXE_TABLE_NOT_FOUND) return GXE_SUCCESS;  // where nothing is registered yet
  if (!status) status = GX_stream_fetch(stream);
  if (!status) status = get_number(stream, &rows);
  // A count that can't be read as a number is reported like a description of the wrong type.
  if (status) return status == GXE_WRONG_COLUMN_TYPE ? GXE_INVALID_COLUMN_TYPE : status;
  // Ends the first statement, so that the stream can take the second.
  if (GX_stream_close(stream, 1)) return GXE_FAILED;
  // Keeps the cast to int32_t below within range. Without rows no array is made, and the list
  // stays empty.
  if (rows < 1 || rows > INT32_MAX) return GXE_SUCCESS;
  // Zeroed, so places without a record are null and release() skips them.
  auto** made = static_cast<Upgrade**>(std::calloc(rows, sizeof(Upgrade*)));
  if (!made) return GXE_OUT_OF_MEMORY;
  *list = made;
  *count = static_cast<int32_t>(rows);
  for (int32_t i = 0; i < *count; ++i)
    if ((status = record::create(&made[i]))) return status;
  // From here on the column describes DESCRIPTION and no longer the count.
  status = run(stream, u"SELECT DESCRIPTION, LAST_UPGRADED FROM " + table + u" t", &column);
  // Stops at the first row that fails, and reads no more rows than were counted.
  for (int32_t i = 0; !status && i < *count; ++i) status = read(stream, column, made[i]);
  return status;
}

int32_t get_list(GX_CONNECTION* handle, Upgrade*** list, int32_t* count) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kHasHistory = 109205;
    if (!list || !count) return GXE_NULL_POINTER;
    *count = 0;
    // A release of 109204 is refused and 109205 goes on. The check comes before the table is
    // looked for, so an older instance gets this status and not an empty list.
    if (r.connection().instance_release.release < kHasHistory)
      return GXE_UNSUPPORTED_BY_INSTANCE_RELEASE;
    Text table;
    if (int32_t status = find_table(handle, &table)) return status;
    GX_STREAM* made = nullptr;
    if (int32_t status = GX_stream_create(handle, &made)) return status;
    // Frees the stream on every way out of read_all, failures included.
    const std::unique_ptr<GX_STREAM, decltype(&GX_stream_free)> stream(made, GX_stream_free);
    return read_all(made, table, list, count);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_get_versionhistoryinfo_list(GX_CONNECTION* handle,
                                                  GX_VERSIONHISTORYINFO*** verhistoryinfo_list,
                                                  int32_t* count) {
  // get_list leaves the list pointer alone if it fails early or finds no rows, so both outputs are
  // emptied beforehand.
  empty_list(count, verhistoryinfo_list);
  return TRACED(get_list(handle, verhistoryinfo_list, count), ADR(handle), trace::after([&] {
                  // An empty list has no array to walk.
                  if (*count)
                    trace::write_each("verhistoryinfo_list", *verhistoryinfo_list, *count,
                                      trace::kOutput);
                }));
}
int32_t GX_versionhistoryinfo_create(GX_VERSIONHISTORYINFO** verhistoryinfo) {
  return TRACED(record::create(verhistoryinfo), NEW(verhistoryinfo));
}
void GX_versionhistoryinfo_free(GX_VERSIONHISTORYINFO* verhistoryinfo) {
  TRACED(release(verhistoryinfo), ADR(verhistoryinfo));
}
// Takes the count and the list as the list function gave them, even after it failed part of the
// way.
void GX_versionhistoryinfo_free_list(int32_t count, GX_VERSIONHISTORYINFO** verhistoryinfo_list) {
  TRACED(free_list(count, verhistoryinfo_list), IN(count), ADR(verhistoryinfo_list));
}
int32_t GX_versionhistoryinfo_get_description(const GX_VERSIONHISTORYINFO* verhistoryinfo,
                                              WChar* description) {
  return TRACED(get_description(verhistoryinfo, description), ADR(verhistoryinfo),
                OUT(description));
}
int32_t GX_versionhistoryinfo_get_date_upgraded(const GX_VERSIONHISTORYINFO* verhistoryinfo,
                                                double* date_upgraded) {
  return TRACED(record::get(verhistoryinfo, &Upgrade::date_upgraded, date_upgraded),
                ADR(verhistoryinfo), OUT(date_upgraded));
}
