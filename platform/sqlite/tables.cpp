#include "platform/sqlite/tables.h"

#include <cstdlib>

#include "client/protocol/column_record.h"
#include "platform/sqlite/columns.h"
#include "platform/sqlite/cursor.h"

namespace kob::sqlite {

void create_table(Session& s) {
  const std::u16string table = s.read_text();
  s.read<int16_t>();  // the list tells it again
  GX_COLUMN_DEF* columns = nullptr;
  int16_t count = 0;
  if (!s.is_lost()) s.check(CH_read_column_def(s.channel(), &count, &columns));
  s.read_text();  // where the rows are to lie; there is only one place
  std::string sql;
  int32_t status = count > 0 ? int32_t{GXE_SUCCESS} : int32_t{GXE_INVALID_COLUMN_DEFINITION};
  for (int16_t i = 0; i < count && !s.is_lost(); ++i) {
    const std::string declaration = declaration_of(columns[i]);
    if (declaration.empty()) status = GXE_INVALID_COLUMN_TYPE;
    sql += (i ? ", " : "") + quoted(view(columns[i].column_name)) + " " + declaration +
           (columns[i].nulls_allowed ? "" : " NOT NULL");
  }
  std::free(columns);
  if (!status) status = s.run(("CREATE TABLE " + quoted(table) + " (" + sql + ")").c_str());
  s.answer(status);
}

void delete_table(Session& s) {
  const std::u16string table = s.read_text();
  const bool whole = s.read<int32_t>() != 0;
  s.answer(s.whole([&] {
    const char* action = whole ? "DROP TABLE " : "DELETE FROM ";
    const int32_t status = s.run((action + quoted(table)).c_str());
    return status || !whole ? status : forget_layers(s, table);
  }));
}

void describe_table(Session& s) {
  Cursor cursor(s.channel());
  const std::string table = quoted(s.read_text());
  const int32_t status = cursor.describe_target(s, "*", table);
  s.answer(status);
  if (!status)
    s.check(CH_write_column_def(s.channel(), cursor.row.num_columns, cursor.row.columns));
}

}  // namespace kob::sqlite
