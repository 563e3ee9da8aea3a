/*
 * Chooses which columns of a file go into a table and gives them names that the store accepts. The
 * columns are kept twice, in the same order: as the file has them and, with names made fit, as the
 * store gets them, so one index serves both. Names are settled from left to right, each against
 * the reserved words of the connection and the names of the other columns. Columns that the file
 * lacks are appended to the store's list afterwards.
 */
#include "client/files/mobile_columns.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>

#include "base/system/decimal.h"
#include "base/system/wide_string.h"
#include "kob/connection_names.h"

namespace kob {
namespace {

constexpr size_t kLongestName = 128;

// Texts as the library hands them out.
class ReservedWords {
 public:
  ReservedWords() = default;
  ~ReservedWords() { GX_connection_free_keyword_infoW(count_, words_); }
  ReservedWords(const ReservedWords&) = delete;

  int32_t ask(GX_CONNECTION* handle) {
    return GX_connection_get_keyword_infoW(handle, &count_, &words_);
  }
  // Needs ask() first; until then only "rowid" is reserved.
  bool have(TextView name) const {
    // SQLite's own name for the ids of rows, by which spatial indexes go.
    return equal_ignoring_case(name, u"rowid") ||
           std::ranges::any_of(std::span(words_, words_ ? count_ : 0), [name](const WChar* word) {
             return equal_ignoring_case(view(word), name);
           });
  }

 private:
  int32_t count_ = 0;
  WChar** words_ = nullptr;
};

bool has_name(const GX_COLUMN_DEF& column, TextView name) {
  return equal_ignoring_case(view(column.column_name), name);
}
bool is_taken(std::span<const GX_COLUMN_DEF> columns, TextView name) {
  return std::ranges::any_of(columns,
                             [name](const auto& column) { return has_name(column, name); });
}

// A long name gives way to the number.
Text numbered(TextView name, int number) {
  const Text digits = decimal(number);
  // Leaves room for the underscore and the digits, so the result has at most 128 units: with 12, a
  // name of 128 keeps its first 125.
  Text result(name.substr(0, kLongestName - 1 - digits.size()));
  // The cut may fall inside a surrogate pair. Half a pair is no valid text, so the name gets one
  // unit shorter.
  if (U16_IS_LEAD(result.back()) && result.size() < name.size()) result.pop_back();
  return result + u'_' + digits;
}

// Signs from U+010E on stay, whatever they are.
Text with_letters_only(TextView name) {
  constexpr WChar kFirstKept = 270, kLastKept = 32'526;
  Text result(name);
  for (size_t i = 0; i < name.size(); ++i) {
    UChar32 character = 0;
    // Reads the whole character from either half of a pair, so both halves stay or both become
    // underscores. The length does not change: "a b-c" gives "a_b_c".
    U16_GET(name.data(), 0, i, name.size(), character);
    const bool stays =
        u_isalnum(character) || (name[i] >= kFirstKept && name[i] <= kLastKept) || name[i] == u'_';
    if (!stays) result[i] = u'_';
  }
  return result;
}

bool is_whole_number(int32_t type) {
  return type == GX_INT32_TYPE || type == GX_INT64_TYPE;
}

// The columns before this one have their names. Those behind it keep theirs if they can.
void name_column(std::span<GX_COLUMN_DEF> columns, size_t place, const ReservedWords& words) {
  GX_COLUMN_DEF& column = columns[place];
  Text name(view(column.column_name));
  const bool is_reserved = words.have(name);
  if (is_reserved) {
    // The column itself still has the reserved name and so counts as taken, which forces a number:
    // "select" becomes "select_1" at least.
    name = free_column_name(name, columns);
  } else {
    name = with_letters_only(name);
    // A text column called OBJECTID becomes OBJECTID_X, which leaves that name to columns of whole
    // numbers.
    if (equal_ignoring_case(name, u"OBJECTID") && !is_whole_number(column.kob_type)) name += u"_X";
    const bool is_new = name != view(column.column_name);
    // A changed name must avoid all columns, an unchanged one only those before it. With "a-b" and
    // "a_b", the first turns into "a_b", meets the second and ends as "a_b_1", while the second
    // keeps its name. Numbers pile up here: if "a_1" is taken too, "a_1_2" comes next.
    for (int n = 1; is_taken(is_new || n > 1 ? columns : columns.first(place), name); ++n)
      name = numbered(name, n);
  }
  put(column.column_name, name);
}

}  // namespace

int32_t GXS_mmvl_normalize_column_names(GX_CONNECTION* handle, int16_t count,
                                        GX_COLUMN_DEF* columns) {
  ReservedWords words;
  // Asked before any name is changed, so a failure leaves the columns as they were.
  if (int32_t status = words.ask(handle)) return status;
  for (int16_t i = 0; i < count; ++i)
    name_column({columns, static_cast<size_t>(count)}, static_cast<size_t>(i), words);
  return GXE_SUCCESS;
}

Text free_column_name(TextView name, std::span<const GX_COLUMN_DEF> columns) {
  Text result(name);
  // Numbers the given name afresh each time, so "a" leads to "a_1" and then "a_2". A name that is
  // free comes back unchanged.
  for (int n = 1; is_taken(columns, result); ++n) result = numbered(name, n);
  return result;
}

bool is_row_id_type(int32_t type) {
  return type == GX_ROWID_ENGINE || type == GX_ROWID_USER || type == GX_ROWID_ENGINE_64 ||
         type == GX_ROWID_USER_64;
}

int32_t MobileColumns::take(GX_CONNECTION* handle, const GX_FILEINFO& file) {
  const std::span all(file.column_defs, static_cast<size_t>(file.num_columns));
  const auto is_described = [&](int place) {
    return view(in_file[place].column_name) == view(file.layer.spatial_column);
  };
  for (const GX_COLUMN_DEF& column : all) {
    // Left out of both lists, so places count only the columns kept and can differ from those in
    // the file.
    if (column.kob_type == GX_XML_TYPE) continue;
    const int place = static_cast<int>(in_file.size());
    // The first column of shapes is taken, then gives way to later ones until the one that the
    // layer names is found. If none has that name, the last one stays.
    if (column.kob_type == GX_SHAPE_TYPE && (shape == kNone || !is_described(shape))) shape = place;
    if (is_row_id_type(column.row_id_type)) row_id = place;
    // The first global id wins here, while for row ids above the last one does.
    if (column.kob_type == GX_UUID_TYPE && column.row_id_type == GX_ROWID_GLOBAL && uuid == kNone)
      uuid = place;
    in_file.push_back(column);
  }
  // Copied before names change, so in_file still has the names by which the file's own columns are
  // found.
  in_store = in_file;
  return GXS_mmvl_normalize_column_names(handle, static_cast<int16_t>(in_store.size()),
                                         in_store.data());
}

// Adds to the store's list only, so the index returned has no counterpart in the file. Call it
// after take(), which replaces that list. The name goes in as given; free_column_name() finds one
// that is not taken.
int MobileColumns::append(TextView name, int32_t type, int32_t size, bool nulls_allowed,
                          int16_t row_id_type) {
  GX_COLUMN_DEF column{};
  put(column.column_name, name);
  column.kob_type = type;
  column.size = size;
  column.nulls_allowed = nulls_allowed;
  column.row_id_type = row_id_type;
  in_store.push_back(column);
  return static_cast<int>(in_store.size()) - 1;
}

}  // namespace kob
