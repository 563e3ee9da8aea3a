// How the server calls a table: "schema.table", each part as SQL takes it, with quotes only where
// it needs them, and without the schema `public`. So the same table has the same name whoever asks,
// and in a store that knows no other schema names are what people expect.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLE_PATH_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLE_PATH_H_

#include <string>
#include <string_view>

namespace kob::store {

// The letters of both parts. The schema is empty where a name has none.
struct TablePath {
  std::u16string schema, table;

  std::u16string name() const;
  // Each part as SQL takes it, whatever it holds: "\"public\".\"towns\"".
  std::string sql() const;
};
// Takes a name apart. Letters without quotes are folded, as SQL does it.
TablePath path_of(std::u16string_view name);
// One part of a name: without its quotes, or folded.
std::u16string letters_of_part(std::u16string_view part);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLE_PATH_H_
