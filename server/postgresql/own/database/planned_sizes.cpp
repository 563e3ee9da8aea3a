#include "own/database/planned_sizes.h"

#include <charconv>

#include "base/system/text.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

std::string mark_of(int32_t registration) {
  return "kob_fits(" + std::to_string(registration) + ", '";
}

// What a plan serves for: the least and the greatest size of the one, then of the other.
std::string limits(PlannedSizes::Sizes sizes) {
  const auto limits_of = [](int64_t size) {
    return std::to_string(size / 4) + "," + std::to_string(size * 4);
  };
  return "{" + limits_of(sizes.rows) + "," + limits_of(sizes.edits) + "}'";
}

// "... sent again: 7 8192 16384"
bool read(std::string_view text, int32_t* registration, PlannedSizes::Sizes* sizes) {
  const size_t told = text.rfind(": ");
  if (told == text.npos) return false;
  const char* at = text.data() + told + 1;
  const char* const end = text.data() + text.size();
  const auto take = [&](auto* number) {
    while (at != end && *at == ' ') ++at;
    const auto [behind, error] = std::from_chars(at, end, *number);
    at = behind;
    return error == std::errc() && *number >= 0;
  };
  return take(registration) && take(&sizes->rows) && take(&sizes->edits);
}

}  // namespace

std::string size_sql(const std::string& table) {
  return "pg_relation_size(" + as_value(from_utf8(table)) + "::regclass)";
}

// Within a statement a table has one size, or PostgreSQL would take the rows at a state for others
// each time, and find none by an index.
std::string planned_sizes_sql() {
  return R"(
CREATE OR REPLACE FUNCTION kob_store.kob_fits(registration bigint, limits bigint[], changed regclass, edits regclass)
RETURNS boolean LANGUAGE plpgsql STABLE PARALLEL SAFE AS $$
DECLARE
  size CONSTANT pg_catalog.int8 := pg_catalog.pg_relation_size(changed, 'main');
  size_of_edits CONSTANT pg_catalog.int8 := pg_catalog.pg_relation_size(edits, 'main');
BEGIN
  IF size OPERATOR(pg_catalog.>=) limits[1] AND size OPERATOR(pg_catalog.<=) limits[2]
    AND size_of_edits OPERATOR(pg_catalog.>=) limits[3] AND size_of_edits OPERATOR(pg_catalog.<=) limits[4]
  THEN
    RETURN true;
  END IF;
  RAISE SQLSTATE 'KB011' USING MESSAGE = pg_catalog.format('kob: a table has outgrown the plan, and the statement '
    'is sent again: %s %s %s', registration, size, size_of_edits);
END $$;
)";
}

// Within a sub-select, which PostgreSQL runs once and before all else.
std::string PlannedSizes::condition(int32_t registration, const std::string& rows,
                                    const std::string& edits) const {
  const auto known = sizes_.find(registration);
  return "(SELECT kob_store." + mark_of(registration) +
         limits(known == sizes_.end() ? Sizes() : known->second) + ", " +
         as_value(from_utf8(rows)) + ", " + as_value(from_utf8(edits)) + "))";
}

bool PlannedSizes::follow(const Failure& failure, std::string* sql) {
  int32_t registration = 0;
  Sizes sizes;
  if (!failure.is("KB011") || !read(to_utf8(failure.message), &registration, &sizes)) return false;
  note(registration, sizes);
  const std::string mark = mark_of(registration), present = limits(sizes);
  bool has_followed = false;
  for (size_t at = sql->find(mark); at != sql->npos; at = sql->find(mark, at)) {
    at += mark.size();
    const size_t length = sql->find('\'', at) + 1 - at;
    has_followed |= sql->compare(at, length, present) != 0;
    sql->replace(at, length, present);
  }
  return has_followed;
}

}  // namespace kob::store
