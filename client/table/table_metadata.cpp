/*
 * Reads, builds and creates tables by way of a metadata record that owns its list of columns and
 * its primary key. A read fills a fresh record from a driver, a kept answer or the server, and
 * only a whole answer is moved into the caller's record. A new table goes the other way: its name
 * and columns are checked, then columns, key and coordinate reference are written in a fixed
 * order. Lists given to callers are copies with free functions of their own. Setting columns or a
 * key drops the old ones, so a failure can leave the record without them.
 */
#include "client/table/table_metadata.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "base/geometry/tq.h"
#include "base/protocol/column_record.h"
#include "base/protocol/coordref_record.h"
#include "base/system/arrays.h"
#include "base/system/dbms.h"
#include "base/system/narrow_list.h"
#include "base/system/narrow_output.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/table/column_metadata.h"
#include "client/table/metadata_cache.h"
#include "client/trace/traced.h"

namespace kob {

using Table = GX_TABLE_METADATA;

namespace {

constexpr int32_t kFirstMetadataRelease = 101000;
// One of the bits 0x2, 0x4, 0x8 or 0x10 must be in the mask of a get; 0x1 or 0x20 alone is
// refused.
constexpr int32_t kAnyField = 0x1e;
constexpr size_t kMaxKeyName = 159, kMaxKeyColumn = 550;

void free_columns(int32_t count, GX_COLUMN_METADATA* columns) {
  // Columns not yet filled have a null default from calloc, so a list can be freed with its full
  // count after a failure midway. A null list is skipped whatever the count says, as in a record
  // read without columns.
  for (int32_t i = 0; columns && i < count; ++i) std::free(columns[i].default_value);
  std::free(columns);
}
void drop_columns(Table* table) {
  // The pointer is taken out of the record before the list is freed, and the count follows, so
  // that a second drop finds nothing to free.
  free_columns(table->num_columns, std::exchange(table->columns, nullptr));
  table->num_columns = 0;
}

void drop_key(Table* table) {
  free_texts(table->num_pk_columns, std::exchange(table->pk_columns, nullptr));
  table->num_pk_columns = 0;
}

}  // namespace

void FreeTable::operator()(Table* table) const {
  // In a record that isn't live the pointers may mean nothing, so it is left alone. The lists go
  // before the record, since its release would lose them.
  if (!record::is_live(table)) return;
  drop_columns(table);
  drop_key(table);
  record::release(table);
}

namespace {

// --- From the server ---

bool wants(int32_t mask, int32_t field) {
  return (mask & (field | GX_TABLE_METADATA_ALL)) != 0;
}

int32_t read_key(CHANLSYS* channel, Table* table) {
  int32_t count = 0;
  if (int32_t status = CH_read_long(channel, &count)) return status;
  // For a table without key the count is the whole answer: no name and no columns follow.
  if (count < 1) return GXE_SUCCESS;
  if (int32_t status = CH_read_safe_string(channel, table->pk_constraint_name, kMaxKeyName))
    return status;
  std::vector<Text> names;
  for (int32_t i = 0; i < count; ++i) {
    WChar name[130] = {};
    if (int32_t status = CH_read_safe_string(channel, name, 129)) return status;
    names.emplace_back(name);
  }
  return give_texts(names, &table->num_pk_columns, &table->pk_columns);
}

int32_t read_columns(CHANLSYS* channel, Table* table) {
  // Already read by read_table with the other numbers; the list is checked against it. The reader
  // of the list counts in 16 bits, so a larger number is taken for a broken answer.
  const int32_t count = table->num_columns;
  if (count < 0 || count > INT16_MAX) return GXE_NETWORK_IO;
  // At least one element, since calloc may return null for none. That would pass for a lack of
  // memory, and get_columns takes null for columns that were not read.
  table->columns =
      static_cast<GX_COLUMN_METADATA*>(std::calloc(std::max(count, 1), sizeof(GX_COLUMN_METADATA)));
  if (!table->columns) return GXE_OUT_OF_MEMORY;
  // These records come from calloc and not from record::create, so their tags have to be set here.
  for (int32_t i = 0; i < count; ++i) record::set_tag(&table->columns[i]);
  int16_t got = static_cast<int16_t>(count);
  const int32_t status = CH_read_column_metadata_list(channel, table->columns, &got);
  return status || got != count ? GXE_NETWORK_IO : GXE_SUCCESS;
}

int32_t read_table(CHANLSYS* channel, int32_t mask, Table* table) {
  constexpr int32_t kWithDatabase = 2;
  int32_t form = 0;
  // Each step runs only while status is 0, so the first failure ends the reading. A form of 2 puts
  // the database ahead of the owner; with another one the record's database stays as it was.
  int32_t status = CH_read_long(channel, &form);
  if (!status && form == kWithDatabase) status = CH_read_safe_string(channel, table->database, 128);
  if (!status) status = CH_read_safe_string(channel, table->owner, 128);
  if (!status) status = CH_read_safe_string(channel, table->table_name, 159);
  for (int32_t Table::*number :
       {&Table::num_columns, &Table::is_registered, &Table::is_view, &Table::is_materialized_view})
    if (!status) status = CH_read_long(channel, &(table->*number));
  // Permissions, key and columns come in this order, each only if asked for. The mask must be the
  // one sent with the request, or one part would be read as another.
  if (!status && wants(mask, GX_TABLE_METADATA_PERMISSIONS))
    status = CH_read_long(channel, &table->permissions);
  if (!status && wants(mask, GX_TABLE_METADATA_PRIMARY_KEY)) status = read_key(channel, table);
  if (!status && wants(mask, GX_TABLE_METADATA_COLUMNS)) status = read_columns(channel, table);
  return status;
}

}  // namespace

int32_t copy_table(const Table& from, int32_t mask, Table* to) {
  constexpr int32_t kOnlyKey = GX_TABLE_METADATA_PRIMARY_KEY;
  // The plain copy shares both lists with `from`, so they are cleared before it is stored;
  // otherwise both records would free them. What `to` held is overwritten and not freed, so it
  // must own no lists. After a failure it may hold part of them, for its owner to free.
  Table copy = from;
  copy.columns = nullptr;
  copy.pk_columns = nullptr;
  copy.num_pk_columns = 0;
  *to = copy;
  if (wants(mask, kOnlyKey) && from.num_pk_columns > 0) {
    const std::vector<Text> names(from.pk_columns, from.pk_columns + from.num_pk_columns);
    if (int32_t status = give_texts(names, &to->num_pk_columns, &to->pk_columns)) return status;
  }
  if (!wants(mask, GX_TABLE_METADATA_COLUMNS)) return GXE_SUCCESS;
  to->columns = static_cast<GX_COLUMN_METADATA*>(
      std::calloc(std::max(from.num_columns, 1), sizeof(GX_COLUMN_METADATA)));
  if (!to->columns) return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < from.num_columns; ++i) {
    if (int32_t status = copy_column(from.columns[i], &to->columns[i])) return status;
    to->columns[i].original_kob_type = from.columns[i].original_kob_type;
  }
  return GXE_SUCCESS;
}

namespace {

// What was found goes into the caller's record; the rest of that stays.
void take(Table* found, int32_t mask, Table* table) {
  std::ranges::copy(found->database, table->database);
  std::ranges::copy(found->owner, table->owner);
  std::ranges::copy(found->table_name, table->table_name);
  table->is_registered = found->is_registered;
  table->is_view = found->is_view;
  table->is_materialized_view = found->is_materialized_view;
  if (wants(mask, GX_TABLE_METADATA_PERMISSIONS)) table->permissions = found->permissions;
  if (wants(mask, GX_TABLE_METADATA_PRIMARY_KEY)) {
    std::ranges::copy(found->pk_constraint_name, table->pk_constraint_name);
    // Swapped and not copied: the caller's old list goes to `found` and is freed with it.
    std::swap(found->pk_columns, table->pk_columns);
    std::swap(found->num_pk_columns, table->num_pk_columns);
  }
  // A list of another length than is told would be read beyond its end.
  if (wants(mask, GX_TABLE_METADATA_COLUMNS) || found->num_columns != table->num_columns) {
    // A record with 3 columns that is filled with the permissions alone of a table with 5 ends
    // with num_columns 5 and no list; its old columns are freed with `found`. If the numbers
    // agree, the old list stays.
    std::swap(found->columns, table->columns);
    std::swap(found->num_columns, table->num_columns);
  }
}

// Databases in the cloud take long to answer, so that what they said is kept.
int32_t ask_server(Request& r, const WChar* name, int32_t mask, Table* table) {
  int32_t is_known = 0;
  // A kept answer can be a failure as well, so the status kept with it is returned, not plain
  // success.
  const int32_t kept = GXS_cdw_mdcache_get_table_metadata(r.handle(), name, mask, table, &is_known);
  if (is_known) return kept;
  const int32_t status =
      r.call(Command::DbmsTableMetadataGet, name, mask,
             received([&](CHANLSYS* channel) { return read_table(channel, mask, table); }));
  // A missing table is kept like a found one. Other failures, such as a lost connection, may pass,
  // so the next call asks again.
  if (!status || status == GXE_TABLE_NOT_FOUND)
    GXS_cdw_mdcache_put_table_metadata(r.handle(), name, table, mask, !status);
  return status;
}

int32_t get(GX_CONNECTION* handle, const WChar* name, int32_t mask, Table* table) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstMetadataRelease)) return status;
    if (int32_t status = record::check(table)) return status;
    if (!name) return GXE_NULL_POINTER;
    if (is_blank(name)) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_name(name)) return status;
    if (!(mask & kAnyField)) return GXE_INVALID_PARAMETER;
    Table* made = nullptr;
    if (int32_t status = record::create(&made)) return status;
    // The answer goes into a record of its own, so that a failure leaves the caller's as it was.
    const OwnTable found(made);
    if (int32_t status = r.driver() ? r.driver()->get_metadata(name, mask, made)
                                    : ask_server(r, name, mask, made))
      return status;
    take(made, mask, table);
    return GXE_SUCCESS;
  });
}

// A blank at the begin of the database stands for "database:owner.table", one at the begin of the
// owner for a table without owner.
int32_t get_name(const Table* table, WChar* name) {
  if (int32_t status = record::check(table)) return status;
  if (!name) return GXE_NULL_POINTER;
  const TextView database = view(table->database), owner = view(table->owner);
  const bool colon = database.starts_with(u' ');
  Text text;
  // colon also serves as the offset that skips the blank: " db", "o" and "t" give "db:o.t", while
  // "db", "o" and "t" give "db.o.t".
  if (!database.empty()) text.append(database.substr(colon)).append(colon ? u":" : u".");
  // Behind a colon the owner's place is written even if empty, as in "db:.t"; without a colon an
  // empty owner is left out, as in "db.t". A blank at its begin drops the owner only if there is
  // no database.
  if (colon || (!owner.empty() && (!database.empty() || owner[0] != u' ')))
    text.append(owner).append(u".");
  return put({name, kMaxTableName + 1}, text.append(view(table->table_name)));
}

// --- A new table ---

// Their number crosses in 16 bits. More than one shape, and halves of dates where the DBMS has
// none.
int32_t check_columns(Request& r, const Table& table) {
  if (table.columns && table.num_columns > INT16_MAX) return GXE_TOO_MANY_COLUMNS;
  int32_t shapes = 0;
  bool has_half_date = false;
  for (int32_t i = 0; table.columns && i < table.num_columns; ++i) {
    const GX_COLUMN_METADATA& column = table.columns[i];
    if (int32_t status =
            GXS_verify_column_name_length(column.column_name, r.connection().column_names.allowed))
      return status;
    shapes += column.kob_type == GX_SHAPE_TYPE;
    has_half_date |=
        column.kob_type == GX_DATE_TYPE && (column.shape_types & column_modifier::kHalfDate);
  }
  int32_t dbms = 0;
  // The DBMS is asked for only if a column holds a half date; tables without one do without its
  // id.
  if (int32_t status = has_half_date ? GXS_get_dbms_id(r.handle(), &dbms) : 0) return status;
  if (has_half_date && dbms == kOracle) return GXE_INVALID_COLUMN_TYPE;
  return shapes > 1 ? GXE_ONLY_ONE_SPATIAL_COLUMN : GXE_SUCCESS;
}

int32_t write_key(CHANLSYS* channel, const Table& table) {
  // The count is written even when it is 0, and the name only with columns, which is the layout
  // that read_key expects.
  int32_t status = CH_write_long(channel, table.num_pk_columns);
  if (!status && table.num_pk_columns > 0)
    status = CH_write_string(channel, table.pk_constraint_name);
  for (int32_t i = 0; i < table.num_pk_columns && !status; ++i)
    status = CH_write_string(channel, table.pk_columns[i]);
  return status;
}

int32_t create(GX_CONNECTION* handle, const Table* table, GX_COORDREF* coordref) {
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kFirstMetadataRelease)) return status;
    if (!table) return GXE_NULL_POINTER;
    if (int32_t status = record::check(table)) return status;
    if (int32_t status = check_columns(r, *table)) return status;
    WChar name[kMaxTableName + 1] = {};
    if (int32_t status = get_name(table, name)) return status;
    if (coordref && !TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
    // Without a coordinate reference from the caller a new one is sent. `owner` holds that one
    // alone: if the caller gave one, none stays null and nothing is freed.
    GX_COORDREF* none = nullptr;
    if (!coordref && TqCoordRefCreate(&none)) return GXE_OUT_OF_MEMORY;
    const std::unique_ptr<GX_COORDREF, decltype(&TqCoordRefFree)> owner(none, TqCoordRefFree);
    const SentCoordref text(coordref ? coordref : none);
    if (text.status()) return text.status();
    // num_columns can be set while the list is null, as after a get without columns; 0 is sent
    // then. check_columns has refused more than INT16_MAX, so the cast below keeps the number.
    const int32_t count = table->columns ? table->num_columns : 0;
    const int32_t status =
        r.call(Command::DbmsTableCreateWithMetadata, name, count, sent([&](CHANLSYS* channel) {
                 int32_t failed = CH_write_column_metadata_list(channel, table->columns,
                                                                static_cast<int16_t>(count));
                 if (!failed) failed = write_key(channel, *table);
                 return failed ? failed : CH_write_coordref(channel, text.get());
               }));
    return changes_tables(r, {name}, status);
  });
}

// --- The record ---

int32_t set_name(Table* table, const WChar* name) {
  if (int32_t status = record::check(table)) return status;
  if (!name) return GXE_NULL_POINTER;
  if (is_blank(name)) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_table_name(name)) return status;
  // The name may say the other parts itself.
  if (find_last_unquoted(name, u'.') != TextView::npos) *table->database = *table->owner = 0;
  // "o.t" goes in whole as the table name. With database and owner emptied, get_name gives "o.t"
  // back and not "x.o.t" with an old owner x.
  return put(table->table_name, view(name));
}

int32_t get_permissions(const Table* table, int32_t* permissions) {
  if (!table || !permissions) return GXE_NULL_POINTER;
  return record::get(table, &Table::permissions, permissions);
}

int32_t flag(const Table* table, int32_t Table::*field) {
  // The result has no place for a status, so a record that isn't live gives 0, the same as "no".
  return record::is_live(table) ? table->*field : 0;
}

void free_column_list(int32_t count, GX_COLUMN_METADATA** columns) {
  // count must be the one from get_columns. Each default is freed by itself, the records in one
  // piece with the list of pointers.
  if (count < 1 || !columns) return;
  for (int32_t i = 0; i < count; ++i) std::free(columns[i]->default_value);
  std::free(columns);
}

// Each column of the list has a default of its own, so that callers can change it.
int32_t get_columns(const Table* table, int32_t* count, GX_COLUMN_METADATA*** columns) {
  if (count) *count = 0;
  if (!count || !columns || !table) return GXE_NULL_POINTER;
  if (int32_t status = record::check(table)) return status;
  // No list means that the columns were not read, or were cleared, which is an error. A list with
  // 0 columns, from a table without any, is a success with a null result.
  if (!table->columns) return GXE_NULL_POINTER;
  *columns = nullptr;
  if (table->num_columns < 1) return GXE_SUCCESS;
  auto list = make_record_list<GX_COLUMN_METADATA>(table->num_columns);
  if (!list) return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < table->num_columns; ++i) {
    GX_COLUMN_METADATA* const column = list.get()[i];
    column->original_kob_type = table->columns[i].original_kob_type;
    if (int32_t status = copy_column(table->columns[i], column)) {
      free_column_list(i, list.release());
      return status;
    }
  }
  *count = table->num_columns;
  *columns = list.release();
  return GXE_SUCCESS;
}

int32_t copy_columns(int32_t count, const GX_COLUMN_METADATA* const* columns,
                     GX_COLUMN_METADATA** copies) {
  for (int32_t i = 0; i < count; ++i)
    if (int32_t status = record::check(columns[i])) return status;
  auto* made = static_cast<GX_COLUMN_METADATA*>(
      std::calloc(static_cast<uint32_t>(count), sizeof(GX_COLUMN_METADATA)));
  if (!made) return GXE_OUT_OF_MEMORY;
  for (int32_t i = 0; i < count; ++i) {
    if (int32_t status = copy_column(*columns[i], &made[i])) {
      free_columns(count, made);
      return status;
    }
    // Grid sizes are kept only for columns that have grids; others could bring leftovers from the
    // caller.
    if (!has_grids(made[i])) std::ranges::fill(made[i].grid_sizes, 0);
  }
  *copies = made;
  return GXE_SUCCESS;
}

// After a failure the record has no columns.
int32_t set_columns(Table* table, int32_t count, const GX_COLUMN_METADATA* const* columns) {
  if (!table || !columns) return GXE_NULL_POINTER;
  if (int32_t status = record::check(table)) return status;
  GX_COLUMN_METADATA* made = nullptr;
  // A count below 1 is the way to clear the columns and succeeds. After a failed copy made is
  // null, so that list and count both become empty.
  const int32_t status = count > 0 ? copy_columns(count, columns, &made) : GXE_SUCCESS;
  drop_columns(table);  // not before, since the list may lead to these very columns
  table->columns = made;
  table->num_columns = made ? count : 0;
  return status;
}

int32_t get_key(const Table* table, WChar* name, int32_t* count, WChar*** columns) {
  if (count) *count = 0;
  if (int32_t status = record::check(table)) return status;
  if (!name || !count || !columns) return GXE_NULL_POINTER;
  *name = 0;
  *columns = nullptr;
  // A key counts only with columns and a name. drop_key leaves the name in the record, so it is
  // the count that hides an old one.
  if (table->num_pk_columns < 1 || !table->pk_columns || !*table->pk_constraint_name)
    return GXE_SUCCESS;
  if (int32_t status =
          GXS_allocate_wstring_array(columns, table->num_pk_columns, kMaxKeyColumn + 1))
    return status;
  for (int32_t i = 0; i < table->num_pk_columns; ++i)
    put({(*columns)[i], kMaxKeyColumn + 1}, view(table->pk_columns[i]));
  *count = table->num_pk_columns;
  return put({name, kMaxKeyName + 1}, view(table->pk_constraint_name));
}

int32_t get_key_narrow(const Table* table, char* name, int32_t* count, char*** columns) {
  if (!name || !count || !columns) return GXE_NULL_POINTER;
  WChar wide_name[kMaxKeyName + 1];
  WChar** wide = nullptr;
  if (int32_t status = GX_table_metadata_get_primary_keyW(table, wide_name, count, &wide))
    return status;
  // The wide call has set *count already. It is put back to 0 until the narrow list is made, so
  // that a failed conversion doesn't leave a count without a list.
  const int32_t found = *count;
  const std::unique_ptr<WChar*, FreeMemory> owner(wide);
  if (found < 1) return GXE_SUCCESS;
  *count = 0;
  if (int32_t status = put_narrow({name, kMaxKeyName + 1}, view(wide_name))) return status;
  return give_narrow(found, wide, count, columns);
}

int32_t set_key(Table* table, const WChar* name, int32_t count, const WChar* const* columns) {
  if (int32_t status = record::check(table)) return status;
  // Dropped before the new one is checked: after a failure the record has no key. A count below 1
  // therefore just removes it.
  drop_key(table);
  if (count < 1) return GXE_SUCCESS;
  if (!columns) return GXE_NULL_POINTER;
  std::vector<Text> names;
  for (int32_t i = 0; i < count; ++i) {
    if (!columns[i]) return GXE_NULL_POINTER;
    names.emplace_back(columns[i]);
    // Column names have 1 to 550 units, and the copies in `names` keep the record empty until all
    // have passed.
    if (names.back().empty() || names.back().size() > kMaxKeyColumn) return GXE_INVALID_PARAMETER;
  }
  if (int32_t status = put(table->pk_constraint_name, view(name), GXE_INVALID_PARAMETER))
    return status;
  return give_texts(names, &table->num_pk_columns, &table->pk_columns, kMaxKeyColumn + 1);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_metadata_create(GX_TABLE_METADATA** table_md) {
  return TRACED(record::create(table_md), NEW(table_md));
}
void GX_table_metadata_free(GX_TABLE_METADATA* table_md) {
  TRACED(FreeTable()(table_md), ADR(table_md));
}
int32_t GX_table_metadata_getW(GX_CONNECTION* handle, const WChar* table, int32_t requested_md,
                               GX_TABLE_METADATA* table_md) {
  return TRACED(get(handle, table, requested_md, table_md), ADR(handle), IN(table),
                IN(requested_md), OUT(table_md));
}
int32_t GX_table_metadata_get(GX_CONNECTION* handle, const char* table, int32_t requested_md,
                              GX_TABLE_METADATA* table_md) {
  // The handle is checked first because told_by reports to it. An empty name is answered here and
  // doesn't reach the check for blanks in the W form.
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  if (!table) return told_by(handle, GXE_NULL_POINTER);
  if (!*table) return told_by(handle, GXE_TABLE_NOT_FOUND);
  return call_wide(GX_table_metadata_getW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND}, requested_md, table_md);
}
int32_t GX_table_create_with_metadata(GX_CONNECTION* handle, const GX_TABLE_METADATA* table_md,
                                      GX_COORDREF* coordref) {
  return TRACED(create(handle, table_md, coordref), ADR(handle), IN(table_md), IN(coordref));
}

int32_t GX_table_metadata_get_nameW(const GX_TABLE_METADATA* table_md, WChar* table_name) {
  return TRACED(get_name(table_md, table_name), ADR(table_md), OUT(table_name));
}
int32_t GX_table_metadata_get_name(const GX_TABLE_METADATA* table_md, char* table_name) {
  return call_narrow<kMaxTableName + 1>(
      table_name, [&](WChar* wide) { return GX_table_metadata_get_nameW(table_md, wide); });
}
int32_t GX_table_metadata_set_nameW(GX_TABLE_METADATA* table_md, const WChar* name) {
  return TRACED(set_name(table_md, name), ADR(table_md), IN(name));
}
int32_t GX_table_metadata_set_name(GX_TABLE_METADATA* table_md, const char* name) {
  return call_wide(GX_table_metadata_set_nameW, table_md, NarrowText{name, kMaxTableName});
}
int32_t GX_table_metadata_get_permissions(const GX_TABLE_METADATA* table_md, int32_t* permissions) {
  return TRACED(get_permissions(table_md, permissions), ADR(table_md), OUT(permissions));
}
int32_t GX_table_metadata_is_registered(const GX_TABLE_METADATA* table_md) {
  return TRACED(flag(table_md, &Table::is_registered), ADR(table_md));
}
int32_t GX_table_metadata_is_view(const GX_TABLE_METADATA* table_md) {
  return TRACED(flag(table_md, &Table::is_view), ADR(table_md));
}
int32_t GX_table_metadata_is_materialized_view(const GX_TABLE_METADATA* table_md) {
  return TRACED(flag(table_md, &Table::is_materialized_view), ADR(table_md));
}

int32_t GX_table_metadata_get_columns(const GX_TABLE_METADATA* table_md, int32_t* num_columns,
                                      GX_COLUMN_METADATA*** column_list) {
  return TRACED(get_columns(table_md, num_columns, column_list), ADR(table_md), OUT(num_columns),
                OUT_EACH(*column_list, *num_columns));
}
void GX_table_metadata_free_columns(int32_t col_count, GX_COLUMN_METADATA** column_md_list) {
  TRACED(free_column_list(col_count, column_md_list), IN(col_count), ADR(column_md_list));
}
int32_t GX_table_metadata_set_columns(GX_TABLE_METADATA* table_md, int32_t num_columns,
                                      const GX_COLUMN_METADATA* const* column_list) {
  return TRACED(set_columns(table_md, num_columns, column_list), ADR(table_md), IN(num_columns),
                IN_EACH(column_list, num_columns));
}

int32_t GX_table_metadata_get_primary_keyW(const GX_TABLE_METADATA* table_md,
                                           WChar* constraint_name, int32_t* num_columns,
                                           WChar*** columns) {
  return TRACED_AS("GX_table_metadata_get_primary_key ",
                   get_key(table_md, constraint_name, num_columns, columns), ADR(table_md),
                   OUT(constraint_name), OUT(num_columns), OUT_EACH(*columns, *num_columns));
}
int32_t GX_table_metadata_get_primary_key(const GX_TABLE_METADATA* table_md, char* constraint_name,
                                          int32_t* num_columns, char*** columns) {
  return trace::detail::guarded(
      [&] { return get_key_narrow(table_md, constraint_name, num_columns, columns); });
}
// The wide list comes from GXS_allocate_wstring_array and needs a single free, the narrow one
// comes from give_narrow and is freed by free_texts. A list must go to the function of its own
// form.
void GX_table_metadata_free_pk_column_namesW(int32_t num_columns, WChar** columns) {
  TRACED(num_columns > 0 ? std::free(columns) : void(), IN(num_columns), ADR(columns));
}
void GX_table_metadata_free_pk_column_names(int32_t num_columns, char** columns) {
  TRACED(free_texts(num_columns, columns), IN(num_columns), ADR(columns));
}
int32_t GX_table_metadata_set_primary_keyW(GX_TABLE_METADATA* table_md, const WChar* PK_name,
                                           int32_t num_columns, const WChar* const* columns) {
  return TRACED(set_key(table_md, PK_name, num_columns, columns), ADR(table_md), IN(PK_name),
                IN(num_columns), IN_EACH(columns, num_columns));
}
int32_t GX_table_metadata_set_primary_key(GX_TABLE_METADATA* table_md, const char* PK_name,
                                          int32_t num_columns, const char* const* columns) {
  if (num_columns < 1) return GXE_SUCCESS;
  if (!columns) return GXE_NULL_POINTER;
  return call_wide(
      [&](auto name) {
        // Lives until the wide call has returned, which is long enough, since set_key copies the
        // names.
        const WidenedArray wide(num_columns, columns);
        return wide.status()
                   ? wide.status()
                   : GX_table_metadata_set_primary_keyW(table_md, name, num_columns, wide.get());
      },
      NarrowText{PK_name, kMaxKeyName});
}
