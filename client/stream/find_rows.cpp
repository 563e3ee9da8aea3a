// Row ids that a stream asks for without becoming defined: those of UUIDs, and what the history of
// an archive has changed.
#include <memory>

#include "base/protocol/metadata_record.h"
#include "base/system/arrays.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "client/stream/define.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// --- By UUID ---

int32_t check_uuids(Request& r, const WChar* table, const WChar* column, const WChar* const* uuids,
                    int64_t count) {
  // A UUID as text has 32 digits, 4 hyphens and 2 braces, 38 letters in all. Only empty and longer
  // texts are refused here; a shorter one goes on as it is.
  constexpr size_t kUuidLength = 38;
  if (count < 1) return GXE_INVALID_PARAMETER;
  // needs gives a status other than zero when the server lacks 64-bit ids. Only then is a count
  // above 2,147,483,647 refused.
  if (r.needs(kWideIds) && count > INT32_MAX) return GXE_OVERFLOW_32BIT;
  // This has to stand before *column and uuids[i] are read below. The count is tested earlier
  // still, so a call with both mistakes hears of the count.
  if (!uuids || !table || !column) return GXE_NULL_POINTER;
  if (int32_t status = check_table(table, kMaxTableName)) return status;
  // A name of exactly kMaxColumnName letters is refused too. The limit that the connection carries
  // is a second test, made after this one.
  if (!*column || view(column).size() >= kMaxColumnName) return GXE_INVALID_PARAMETER;
  const int32_t limit = r.connection().column_names.allowed;
  if (int32_t status = GXS_verify_column_name_length(column, limit)) return status;
  // Each text is tested before the call, because uuid_part writes the array in the middle of a
  // request, which is too late to refuse one. The loop reads count pointers, so the caller's array
  // must really have that many.
  for (int64_t i = 0; i < count; ++i) {
    if (!uuids[i]) return GXE_NULL_POINTER;
    const size_t length = view(uuids[i]).size();
    if (length < 1 || length > kUuidLength) return GXE_INVALID_PARAMETER;
  }
  return GXE_SUCCESS;
}

auto uuid_part(const WChar* const* uuids, int64_t count) {
  return sent([=](CHANLSYS* channel) {
    const int32_t status = sized(count, kWideIds).write(channel);
    return status ? status : CH_write_wcharptr_array(channel, uuids, count);
  });
}

// The first function passed to define only tests arguments, the second sends the command and reads
// its answer. The answer is a log record and then the bits in not_found, and both are read
// straight into the caller's memory. A call that breaks off midway can therefore leave them partly
// filled.
int32_t log_rows(GX_STREAM* handle, const WChar* table, const WChar* column,
                 const WChar* const* uuids, int64_t count, uint32_t* not_found, GX_LOGINFO* log) {
  return define(
      handle,
      [&](Request& r) {
        if (!not_found) return GXE_NULL_POINTER;
        const int32_t status = check_uuids(r, table, column, uuids, count);
        return status ? status : record::check(log);
      },
      [&](Stream& stream, Request& r) {
        if (int32_t status = r.needs(kMarkers)) return status;
        const auto results = received([&](CHANLSYS* channel) {
          *log = {};
          int32_t status = CH_read_logfile(channel, log);
          // The assignment above wiped the whole record, so the tag is set again, also when the
          // read has failed.
          record::set_tag(log);
          // One bit for each UUID, in words of 32, rounded up: 32 UUIDs give (32 + 31) / 32 = 1
          // word, 33 give 2. The caller must provide that many words, as nothing here can measure
          // the array.
          const int64_t words = (count + 31) / 32;
          // Cleared first, so that words which a failed read doesn't reach hold zero and not what
          // the caller had there.
          std::fill_n(not_found, words, 0u);
          // status still holds the result of reading the log. If that failed, no word is read, and
          // the first word that fails ends the loop.
          for (int64_t i = 0; i < words && !status; ++i)
            status = CH_read_ulong(channel, &not_found[i]);
          return status;
        });
        return r.call(Command::QueryRowidByUuid, stream.id, table, column, uuid_part(uuids, count),
                      results);
      });
}

// Works as log_rows does, but the answer is a plain array of ids without a count of its own.
// Exactly count ids are read, straight into the caller's memory, so ids must have room for as many
// as there are UUIDs.
int32_t list_rows(GX_STREAM* handle, const WChar* table, const WChar* column,
                  const WChar* const* uuids, int64_t count, int64_t* ids) {
  return define(
      handle,
      [&](Request& r) {
        return ids ? check_uuids(r, table, column, uuids, count) : GXE_NULL_POINTER;
      },
      [&](Stream& stream, Request& r) {
        if (int32_t status = r.needs(93000)) return status;
        const auto results =
            received([&](CHANLSYS* channel) { return CH_read_fid_array(channel, ids, count); });
        return r.call(Command::QueryRowidByUuidArray, stream.id, table, column,
                      uuid_part(uuids, count), results);
      });
}

// --- Archives ---

using OwnIds = std::unique_ptr<int64_t, decltype(&std::free)>;

// A list that there is no memory for can't be passed over: the channel ends with it.
int32_t read_ids(CHANLSYS* channel, int64_t* count, OwnIds* ids) {
  // The count comes ahead of the ids and tells how much memory they need. For a count of 0 nothing
  // more is read and ids stays null.
  const int32_t status = sized(count, kWideIds).read(channel);
  if (status || *count < 1) return status;
  // Keeps the product in malloc from overflowing: an id takes 8 bytes, so the highest count that
  // passes is 1,152,921,504,606,846,975.
  if (*count > INT64_MAX / 8) return GXE_FAILED;
  // This is malloc and not new because the list may end with the caller, and free_lists gives it
  // back with free. Until then the unique_ptr owns it, so a read that fails below leaks nothing.
  ids->reset(static_cast<int64_t*>(std::malloc(*count * sizeof(int64_t))));
  return *ids ? CH_read_fid_array(channel, ids->get(), *count) : GXE_NETWORK_IO;
}

// Reads three lists from one answer: inserted, updated and deleted ids, in that order, which the
// arrays of counts and lists must follow. The caller owns the lists after a success and gives them
// back through GX_archive_differences_free64.
int32_t archive_differences(GX_STREAM* handle, const WChar* archive, double from, double to,
                            int64_t* const (&counts)[3], int64_t** const (&lists)[3]) {
  // This runs ahead of the null tests, so the pointers it is given may still be null.
  for (int i = 0; i < 3; ++i) empty_list(counts[i], lists[i]);
  return define(
      handle,
      [&](Request&) {
        for (int i = 0; i < 3; ++i)
          if (!counts[i] || !lists[i]) return GXE_NULL_POINTER;
        return check_table(archive, 419);
      },
      [&](Stream& stream, Request& r) {
        // The two dates go out as one part, from before to. Their order in time isn't tested here.
        const auto dates = sent([&](CHANLSYS* channel) {
          const int32_t status = CH_write_oledate(channel, from);
          return status ? status : CH_write_oledate(channel, to);
        });
        // The answer is collected in locals. If the second list fails, the first is already in
        // ids[0] and is freed on return, and the caller sees neither.
        int64_t found[3] = {};
        OwnIds ids[3] = {{nullptr, std::free}, {nullptr, std::free}, {nullptr, std::free}};
        const auto results = received([&](CHANLSYS* channel) {
          int32_t status = GXE_SUCCESS;
          // The lists follow each other on the channel, so the next count can be read only once
          // the ids before it are taken off. That is why the first failure ends the loop.
          for (int i = 0; i < 3 && !status; ++i) status = read_ids(channel, &found[i], &ids[i]);
          return status;
        });
        const int32_t status =
            r.call(Command::QueryArchiveDifferences, stream.id, archive, dates, results);
        // release hands the memory to the caller; without it the unique_ptr would free a list that
        // the caller now holds. After a failure nothing is handed over.
        for (int i = 0; i < 3 && !status; ++i) {
          *counts[i] = found[i];
          *lists[i] = ids[i].release();
        }
        return status;
      });
}

// All of the lists or none.
int32_t narrow_lists(const int64_t (&found)[3], int64_t* const (&wide)[3],
                     int32_t* const (&counts)[3], int32_t** const (&lists)[3]) {
  // The first list that fails stops the loop. With counts of 2, 3000000000 and 1 the first list is
  // copied, the second gives GXE_OVERFLOW_32BIT and the third isn't tried.
  int32_t status = GXE_SUCCESS;
  for (int i = 0; i < 3 && !status; ++i) {
    int64_t check = 1;
    if (found[i] > INT32_MAX) status = GXE_OVERFLOW_32BIT;
    if (!status)
      status = GXS_alloc_copy_i64array_to_i32_checked(found[i], wide[i], lists[i], &check);
    if (!status) *counts[i] = static_cast<int32_t>(found[i]);
  }
  // Runs only after a failure and takes back the lists that were already copied. It frees whatever
  // the pointers hold, so on entry they must be null or come from malloc. exchange leaves null
  // behind, and the caller may then pass them to the free function without harm.
  for (int i = 0; status && i < 3; ++i) {
    std::free(std::exchange(*lists[i], nullptr));
    *counts[i] = 0;
  }
  return status;
}

// Serves both widths of ids, since free needs no size. A null list is allowed because free ignores
// it, so there is nothing here that can fail.
template <class Id>
int32_t free_lists(Id* inserted, Id* updated, Id* deleted) {
  for (Id* list : {inserted, updated, deleted}) std::free(list);
  return GXE_SUCCESS;
}

// The texts of a function without W.
template <class WideTwin>
int32_t call_with_uuids(const char* table, const char* column, const char* const* uuids,
                        int64_t count, WideTwin&& wide_twin) try {
  // The upper bound applies to the 64-bit functions too: with narrow texts, more than
  // 2,147,483,647 UUIDs are refused whatever the server can do.
  if (count < 1 || count > INT32_MAX) return GXE_INVALID_PARAMETER;
  const WidenedArray wide(count, uuids);
  // A conversion that failed is reported through the object, so this must be asked before get is
  // used.
  if (wide.status()) return wide.status();
  // call_wide supplies the wide table and column names, and the lambda adds the array. The widened
  // texts belong to the local object and live until the wide function has returned.
  return call_wide([&](auto... names) { return wide_twin(names..., wide.get()); },
                   NarrowText{table}, NarrowText{column});
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

}  // namespace
}  // namespace kob

using namespace kob;

// The other three forms of this function end here, directly or through one another. TRACED stands
// only in this one, so a call isn't traced again by each wrapper that it passes.
int32_t GX_stream_query_rowid_by_uuid64W(GX_STREAM* stream, const WChar* table,
                                         const WChar* uuid_column, const WChar* const* uuid_array,
                                         int64_t num_uuids, uint32_t* not_found_bit_array,
                                         GX_LOGINFO* logfile) {
  return TRACED(
      log_rows(stream, table, uuid_column, uuid_array, num_uuids, not_found_bit_array, logfile),
      ADR(stream), IN(table), IN(uuid_column), IN_EACH(uuid_array, num_uuids), IN(num_uuids),
      ADR(logfile), OUT(logfile));
}
int32_t GX_stream_query_rowid_by_uuidW(GX_STREAM* stream, const WChar* table,
                                       const WChar* uuid_column, const WChar* const* uuid_array,
                                       int32_t num_uuids, uint32_t* not_found_bit_array,
                                       GX_LOGINFO* logfile) {
  return GX_stream_query_rowid_by_uuid64W(stream, table, uuid_column, uuid_array, num_uuids,
                                          not_found_bit_array, logfile);
}
int32_t GX_stream_query_rowid_by_uuid64(GX_STREAM* stream, const char* table,
                                        const char* uuid_column, const char* const* uuid_array,
                                        int64_t num_uuids, uint32_t* not_found_bit_array,
                                        GX_LOGINFO* logfile) {
  return call_with_uuids(
      table, uuid_column, uuid_array, num_uuids, [&](auto name, auto column, auto uuids) {
        return GX_stream_query_rowid_by_uuid64W(stream, name, column, uuids, num_uuids,
                                                not_found_bit_array, logfile);
      });
}
int32_t GX_stream_query_rowid_by_uuid(GX_STREAM* stream, const char* table, const char* uuid_column,
                                      const char* const* uuid_array, int32_t num_uuids,
                                      uint32_t* not_found_bit_array, GX_LOGINFO* logfile) {
  return GX_stream_query_rowid_by_uuid64(stream, table, uuid_column, uuid_array, num_uuids,
                                         not_found_bit_array, logfile);
}

int32_t GX_stream_query_rowid_by_uuid_array64W(GX_STREAM* stream, const WChar* table,
                                               const WChar* uuid_column,
                                               const WChar* const* uuid_array, int64_t num_uuids,
                                               int64_t* rowid_array) {
  return TRACED(list_rows(stream, table, uuid_column, uuid_array, num_uuids, rowid_array),
                ADR(stream), IN(table), IN(uuid_column), IN_EACH(uuid_array, num_uuids),
                IN(num_uuids), OUT_EACH(rowid_array, num_uuids));
}
int32_t GX_stream_query_rowid_by_uuid_arrayW(GX_STREAM* stream, const WChar* table,
                                             const WChar* uuid_column,
                                             const WChar* const* uuid_array, int32_t num_uuids,
                                             int32_t* rowid_array) try {
  // The 64-bit function sees only the local vector, so it can't notice that the caller's own array
  // is null.
  if (!rowid_array) return GXE_NULL_POINTER;
  // Must come before the vector: a negative count converted to a size would make it throw
  // std::length_error, which the handler below doesn't catch.
  if (num_uuids < 1) return GXE_INVALID_PARAMETER;
  std::vector<int64_t> ids(num_uuids);
  if (int32_t status = GX_stream_query_rowid_by_uuid_array64W(stream, table, uuid_column,
                                                              uuid_array, num_uuids, ids.data()))
    return status;
  int64_t check = 1;
  return GXS_copy_i64array_to_i32_checked(num_uuids, ids.data(), rowid_array, &check);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
int32_t GX_stream_query_rowid_by_uuid_array64(GX_STREAM* stream, const char* table,
                                              const char* uuid_column,
                                              const char* const* uuid_array, int64_t num_uuids,
                                              int64_t* rowid_array) {
  return call_with_uuids(table, uuid_column, uuid_array, num_uuids,
                         [&](auto name, auto column, auto uuids) {
                           return GX_stream_query_rowid_by_uuid_array64W(
                               stream, name, column, uuids, num_uuids, rowid_array);
                         });
}
int32_t GX_stream_query_rowid_by_uuid_array(GX_STREAM* stream, const char* table,
                                            const char* uuid_column, const char* const* uuid_array,
                                            int32_t num_uuids, int32_t* rowid_array) {
  // Goes through the 32-bit W function and not the 64-bit one, so that the ids are narrowed in one
  // place only.
  return call_with_uuids(table, uuid_column, uuid_array, num_uuids,
                         [&](auto name, auto column, auto uuids) {
                           return GX_stream_query_rowid_by_uuid_arrayW(stream, name, column, uuids,
                                                                       num_uuids, rowid_array);
                         });
}

int32_t GX_stream_query_archive_differences64(GX_STREAM* stream, const WChar* archive,
                                              double from_date, double to_date,
                                              int64_t* num_insert_oids, int64_t** insert_oids,
                                              int64_t* num_update_oids, int64_t** update_oids,
                                              int64_t* num_delete_oids, int64_t** delete_oids) {
  // Counts and lists are paired by their place in the braces: 0 inserted, 1 updated, 2 deleted.
  return TRACED(archive_differences(stream, archive, from_date, to_date,
                                    {num_insert_oids, num_update_oids, num_delete_oids},
                                    {insert_oids, update_oids, delete_oids}),
                ADR(stream), IN(archive), IN_AS(oledate, from_date), IN_AS(oledate, to_date),
                OUT(num_insert_oids), OUT(num_update_oids), OUT(num_delete_oids));
}
int32_t GX_stream_query_archive_differences(GX_STREAM* stream, const WChar* archive,
                                            double from_date, double to_date,
                                            int32_t* num_insert_oids, int32_t** insert_oids,
                                            int32_t* num_update_oids, int32_t** update_oids,
                                            int32_t* num_delete_oids, int32_t** delete_oids) {
  int32_t* const counts[3] = {num_insert_oids, num_update_oids, num_delete_oids};
  int32_t** const lists[3] = {insert_oids, update_oids, delete_oids};
  // narrow_lists frees what these pointers hold when it fails, so they can't be left with whatever
  // the caller had in them.
  for (int i = 0; i < 3; ++i) empty_list(counts[i], lists[i]);
  // The 64-bit call below gets addresses of locals, which are never null, so the caller's pointers
  // must be tested here.
  for (int i = 0; i < 3; ++i)
    if (!counts[i] || !lists[i]) return GXE_NULL_POINTER;
  int64_t found[3] = {};
  int64_t* wide[3] = {};
  if (int32_t status =
          GX_stream_query_archive_differences64(stream, archive, from_date, to_date, &found[0],
                                                &wide[0], &found[1], &wide[1], &found[2], &wide[2]))
    return status;
  const int32_t status = narrow_lists(found, wide, counts, lists);
  // The wide lists are only the source of the copies and go whether or not narrowing succeeded.
  // Calling free_lists directly keeps a second public call out of the trace.
  free_lists(wide[0], wide[1], wide[2]);
  return status;
}
int32_t GX_archive_differences_free64(int64_t* insert_oids, int64_t* update_oids,
                                      int64_t* delete_oids) {
  return TRACED(free_lists(insert_oids, update_oids, delete_oids), OPAQUE("INT64", insert_oids),
                OPAQUE("INT64", update_oids), OPAQUE("INT64", delete_oids));
}
int32_t GX_archive_differences_free(int32_t* insert_oids, int32_t* update_oids,
                                    int32_t* delete_oids) {
  return TRACED(free_lists(insert_oids, update_oids, delete_oids), OPAQUE("LONG", insert_oids),
                OPAQUE("LONG", update_oids), OPAQUE("LONG", delete_oids));
}
