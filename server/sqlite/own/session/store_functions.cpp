#include "own/session/store_functions.h"

#include "base/feature/feature.h"
#include "base/feature/sqlite_blob.h"
#include "base/geometry/tq.h"
#include "base/system/wide_string.h"
#include "kob/shape_editing.h"
#include "own/database/hash.h"
#include "own/database/sql_function.h"
#include "own/tables/text_search.h"
#include "own/tables/xml_text.h"
#include "server/store/database/documents.h"
#include "server/store/layers/layers.h"

namespace kob::store {
namespace {

// Shapes are tested as they are stored, in whole units. So one layer does for all of them.
class Validity {
 public:
  Validity() {
    layer_.info.eflags = GX_HIGH_PRECISION_MASK;
    GX_coordref_set_xy(layer_.info.coordref, 0, 0, 1);
    GX_shape_create(layer_.info.coordref, &shape_);
  }
  ~Validity() { GX_shape_free(shape_); }
  Validity(const Validity&) = delete;

  bool test(const void* blob, int length) {
    uint32_t type = 0;
    int32_t needs_reordering = 0;
    if (!shape_ || GXS_sqliteblob_to_comp_feature(blob, length, shape_, 0, &type) ||
        GXS_feature_uncompress(1, shape_, &layer_.info))
      return false;
    TqsShapeSetCalcFlags(shape_, 0);  // what was computed is of the last shape
    return TqShapeIsNil(shape_) || !GX_shape_test(shape_, &needs_reordering);
  }

 private:
  Layer layer_;
  GX_SHAPE* shape_ = nullptr;
};

void is_valid(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return sqlite3_result_null(context);
  const void* blob = sqlite3_value_blob(arguments[0]);
  auto* validity = static_cast<Validity*>(sqlite3_user_data(context));
  sqlite3_result_int(context, blob && validity->test(blob, sqlite3_value_bytes(arguments[0])));
}

void type(sqlite3_context* context, int, sqlite3_value**) {
  sqlite3_result_text(context, "kob", -1, SQLITE_STATIC);
}

// kob_hash(value, ...): over the type, length and text of each value.
void hash(sqlite3_context* context, int count, sqlite3_value** values) {
  uint64_t result = hash_of("");
  for (int i = 0; i < count; ++i) {
    const int type = sqlite3_value_type(values[i]);
    const void* bytes =
        type == SQLITE_BLOB ? sqlite3_value_blob(values[i]) : sqlite3_value_text(values[i]);
    const int length = bytes ? sqlite3_value_bytes(values[i]) : 0;
    const std::string head = std::to_string(type) + ":" + std::to_string(length) + ":";
    result = hash_of({static_cast<const char*>(bytes), static_cast<size_t>(length)},
                     hash_of(head, result));
  }
  sqlite3_result_int64(context, static_cast<int64_t>(result));
}

// kob_words(xml): what full-text indexes take of a document.
void words(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (sqlite3_value_type(arguments[0]) == SQLITE_NULL) return;
  const Cell document(arguments[0]);
  // In a text all is UTF-8, whatever its first line says. One in another character set is a blob.
  const bool is_blob = sqlite3_value_type(arguments[0]) == SQLITE_BLOB;
  const std::string text =
      is_blob ? text_of_xml(document_in_utf8(document.bytes())) : text_of_xml(document.bytes());
  sqlite3_result_text64(context, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

void is_in_transaction(sqlite3_context* context, int, sqlite3_value**) {
  sqlite3_result_int(context,
                     static_cast<Session*>(sqlite3_user_data(context))->database.in_transaction());
}

}  // namespace

void add_store_functions(Session& s) {
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS | SQLITE_DETERMINISTIC;
  sqlite3* database = s.database.get();
  add_function<type>(database, "MapvaultType", 0, kFlags);
  add_function<is_valid>(database, "ST_IsValid", 1, kFlags, new Validity,
                         [](void* validity) { delete static_cast<Validity*>(validity); });
  add_function_of_many<hash, 1>(database, "kob_hash", kFlags);
  add_function<words>(database, "kob_words", 1, kFlags);
  add_text_search(database);
  add_function<is_in_transaction>(database, "kob_in_transaction", 0,
                                  SQLITE_UTF8 | SQLITE_DIRECTONLY, &s);
}

namespace {

int compare(void*, int a_bytes, const void* a, int b_bytes, const void* b) {
  return GXS_wstrfoldcasecmp(static_cast<const WChar*>(a), a_bytes / 2,
                             static_cast<const WChar*>(b), b_bytes / 2);
}

}  // namespace

void add_collation(Session& s) {
  sqlite3_create_collation(s.database.get(), "icufoldcase", SQLITE_UTF16_ALIGNED, nullptr, compare);
}

}  // namespace kob::store
