#include "client/table/narrow_forms.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

#include "base/system/arrays.h"
#include "base/system/text.h"

namespace kob {
namespace {

// Room for `length` characters of the other form, with the terminator.
template <class Unit>
constexpr size_t room_for(size_t length) {
  return (sizeof(Unit) == 1 ? 3 : 1) * length + 1;
}

int32_t copy(const WChar* from, std::span<char> to) {
  return put_narrow(to, view(from));
}
int32_t copy(const char* from, std::span<WChar> to) {
  const auto wide = widen(from);
  return wide ? put(to, *wide) : GXE_CODEPAGE_CONVERSION;
}

// Copies a field of a record.
template <class From, size_t N, class To, size_t M>
int32_t copy_name(const From (&from)[N], size_t limit, int32_t bad_length, To (&to)[M]) {
  const size_t length = std::find(from, from + N, 0) - from;
  return length < 1 || length > limit ? bad_length : copy(from, to);
}

template <class From, class To>
int32_t convert_text(const From* text, To** result) {
  if (!text || !result) return GXE_NULL_POINTER;
  const size_t room = room_for<To>(std::char_traits<From>::length(text));
  if (*result) return copy(text, {*result, room});
  std::unique_ptr<To, decltype(&std::free)> made(static_cast<To*>(std::calloc(room, sizeof(To))),
                                                 std::free);
  if (!made) return GXE_OUT_OF_MEMORY;
  const int32_t status = copy(text, {made.get(), room});
  if (!status) *result = made.release();
  return status;
}

int32_t allocate(char*** block, int32_t count, size_t room) {
  return GXS_allocate_string_array(block, count, static_cast<int32_t>(room));
}
int32_t allocate(WChar*** block, int32_t count, size_t room) {
  return GXS_allocate_wstring_array(block, count, static_cast<int32_t>(room));
}

template <class From, class To>
int32_t convert_texts(int32_t count, const From* const* texts, int32_t limit, To*** result) {
  constexpr int32_t kLongest = INT32_MAX / 4;
  if (!texts || !result) return GXE_NULL_POINTER;
  *result = nullptr;
  if (count < 1 || limit < 1 || limit > kLongest) return GXE_INVALID_PARAMETER;
  const size_t room = room_for<To>(limit);
  To** block = nullptr;
  if (allocate(&block, count, room)) return GXE_OUT_OF_MEMORY;
  std::unique_ptr<To*, decltype(&std::free)> made(block, std::free);
  for (int32_t i = 0; i < count; ++i) {
    if (!texts[i]) return GXE_NULL_POINTER;
    const size_t length = std::char_traits<From>::length(texts[i]);
    if (length < 1 || length > static_cast<size_t>(limit)) return GXE_INVALID_PARAMETER;
    if (int32_t status = copy(texts[i], {block[i], room})) return status;
  }
  *result = made.release();
  return GXE_SUCCESS;
}

// --- Definitions ---

template <class From, class To>
requires requires(From f) {
  f.column_name;
}
int32_t convert(const From& from, To* to) {
  constexpr size_t kMaxName = 128;
  to->kob_type = from.kob_type;
  to->size = from.size;
  to->decimal_digits = from.decimal_digits;
  to->nulls_allowed = from.nulls_allowed;
  to->row_id_type = from.row_id_type;
  return copy_name(from.column_name, kMaxName, GXE_INVALID_COLUMN_DEFINITION, to->column_name);
}

template <class From, class To>
requires requires(From f) {
  f.index_name;
}
int32_t convert(const From& from, To* to) {
  constexpr size_t kMaxName = 302, kMaxColumn = 129;
  if (from.num_columns < 1) return GXE_INVALID_PARAMETER;
  if (!from.ascending) return GXE_NULL_POINTER;
  if (int32_t status = copy_name(from.index_name, kMaxName, GXE_INVALID_PARAMETER, to->index_name))
    return status;
  if (int32_t status =
          convert_texts(from.num_columns, from.column_names, kMaxColumn, &to->column_names))
    return status;
  to->ascending = static_cast<int32_t*>(std::calloc(from.num_columns, sizeof(int32_t)));
  if (!to->ascending) return GXE_OUT_OF_MEMORY;
  std::copy_n(from.ascending, from.num_columns, to->ascending);
  to->num_columns = from.num_columns;
  to->unique = from.unique;
  return GXE_SUCCESS;
}

void release(int32_t, void* columns) {
  std::free(columns);
}
void release(int32_t count, GX_INDEX_DEF* indexes) {
  free_indexes(count, indexes);
}
void release(int32_t count, GX_INDEX_DEF_A* indexes) {
  free_indexes(count, indexes);
}

template <class From, class To>
int32_t convert_all(int32_t count, const From* definitions, To** result) {
  if (!definitions || !result) return GXE_NULL_POINTER;
  *result = nullptr;
  if (count < 1) return GXE_INVALID_PARAMETER;
  To* made = static_cast<To*>(std::calloc(count, sizeof(To)));
  if (!made) return GXE_OUT_OF_MEMORY;
  int32_t status = GXE_SUCCESS;
  for (int32_t i = 0; i < count && !status; ++i) status = convert(definitions[i], &made[i]);
  if (status) {
    release(count, made);
  } else {
    *result = made;
  }
  return status;
}

// The text functions allocate, and no exception may leave a flat function.
template <class Convert>
int32_t flat(Convert&& body) try {
  return body();
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_string_wide_to_narrow(GXS_cpgcnv*, const WChar* text, char** narrow) {
  return flat([&] { return convert_text(text, narrow); });
}
int32_t GXS_string_narrow_to_wide(GXS_cpgcnv*, const char* text, WChar** wide) {
  return flat([&] { return convert_text(text, wide); });
}
int32_t GXS_string_array_wide_to_narrow(GXS_cpgcnv*, int32_t count, const WChar* const* texts,
                                        int32_t limit, char*** narrow) {
  return flat([&] { return convert_texts(count, texts, limit, narrow); });
}
int32_t GXS_string_array_narrow_to_wide(GXS_cpgcnv*, int32_t count, const char* const* texts,
                                        int32_t limit, WChar*** wide) {
  return flat([&] { return convert_texts(count, texts, limit, wide); });
}
int32_t GXS_column_def_array_wide_to_narrow(GXS_cpgcnv*, int32_t count,
                                            const GX_COLUMN_DEF* columns,
                                            GX_COLUMN_DEF_A** narrow) {
  return flat([&] { return convert_all(count, columns, narrow); });
}
int32_t GXS_column_def_array_narrow_to_wide(GXS_cpgcnv*, int32_t count,
                                            const GX_COLUMN_DEF_A* columns, GX_COLUMN_DEF** wide) {
  return flat([&] { return convert_all(count, columns, wide); });
}
int32_t GXS_index_def_array_wide_to_narrow(GXS_cpgcnv*, int32_t count, const GX_INDEX_DEF* indexes,
                                           GX_INDEX_DEF_A** narrow) {
  return flat([&] { return convert_all(count, indexes, narrow); });
}
int32_t GXS_index_def_array_narrow_to_wide(GXS_cpgcnv*, int32_t count,
                                           const GX_INDEX_DEF_A* indexes, GX_INDEX_DEF** wide) {
  return flat([&] { return convert_all(count, indexes, wide); });
}
