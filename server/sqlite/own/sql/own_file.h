// What a view, a trigger or an index names lies in its own file, whatever else is called so. When
// the steps ask about these names alone, SQLite finds tables of the session and the store first. So
// they get their file for as long as that takes:
//
//   CREATE VIEW shop.old AS SELECT id FROM visits WHERE seen < '2020-01-01'
//   CREATE VIEW shop.old AS SELECT id FROM "shop".visits WHERE seen < '2020-01-01'
//
// The file keeps neither these nor a client's own: by itself it has another name, and there SQLite
// refuses all that it holds for one of them.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_OWN_FILE_H_
#define KOB_SERVER_SQLITE_OWN_SQL_OWN_FILE_H_

#include <string>
#include <string_view>

#include "own/database/statement.h"

namespace kob::store {

class Session;
class WordedText;
struct SqlTable;

// "shop", in which a definition of these kinds lies. Empty where it has no need of it: what belongs
// to the session sees all files, and a trigger or an index without a file lies beside its table.
std::string file_of_definition(std::string_view sql);
// Also for a trigger without a file, whose statements may name other tables than its own.
std::string file_of_statements(Session& s, std::string_view sql);

// Empty where each name means the same without it.
std::string with_file(Session& s, const WordedText& text, const std::string& file);
// The same for what stands behind FROM.
std::string rows_with_file(Session& s, const std::string& rows, const std::string& file);
Wording without_file(const WordedText& text, const std::string& file);
// Where a table lies that a statement names; without a schema when there is none.
FoundTable found_table(Session& s, const SqlTable& table);
// view_expression() whose tables mean those of the file, whatever temporary ones are called.
std::string expression_with_file(Session& s, const FoundTable& view);
// What a view shows: "WITH kob_view AS (...) SELECT * FROM kob_view". Empty for a table.
std::string shown_by(Session& s, const FoundTable& view);
// A trigger as somebody writes it who has opened the file by itself.
std::string trigger_of_file(std::string_view sql, const std::string& file);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_OWN_FILE_H_
