// Sequences: numbers that nobody gets twice. They are those of PostgreSQL.
#include "own/database/table_path.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

struct Sequence {
  int64_t next = 0, start = 0, step = 0;
};

// Those from which the server numbers its own rows.
bool is_servers_own(const TableName& name) {
  return path_of(name).schema == u"kob_store";
}

int32_t find(Session& s, const TableName& name, Sequence* sequence) {
  if (is_servers_own(name)) return GXE_SEQUENCE_NOT_FOUND;
  Statement row = s.database.prepare(
      "SELECT seqstart, seqincrement FROM pg_catalog.pg_sequence WHERE seqrelid = to_regclass(?)");
  if (!row.bind(1, quoted_table(name)).step()) return GXE_SEQUENCE_NOT_FOUND;
  sequence->start = row.number(0);
  sequence->step = row.number(1);
  return GXE_SUCCESS;
}

// Who may draw numbers from a sequence may still not read it.
int32_t find_next(Session& s, const TableName& name, Sequence* sequence) {
  // Behind the last number there is none.
  Statement next = s.database.prepare(
      "SELECT CAST(greatest(-9223372036854775808, least(9223372036854775807, last_value::numeric + "
      "CASE WHEN is_called THEN ?::bigint::numeric ELSE 0::numeric END)) AS bigint) FROM " +
      quoted_table(name));
  if (!next.bind(1, sequence->step).step()) return s.dbms_error();
  sequence->next = next.number(0);
  return GXE_SUCCESS;
}

std::string numbers(int64_t start, int32_t step) {
  const std::string sign = step < 0 ? " MINVALUE -9223372036854775808 MAXVALUE "
                                    : " MAXVALUE 9223372036854775807 MINVALUE ";
  return " INCREMENT BY " + std::to_string(step) + sign + std::to_string(start) + " START WITH " +
         std::to_string(start);
}

}  // namespace

int32_t create_sequence(Session& s, const TableName& name, int64_t start, int32_t step) {
  if (name.empty() || is_servers_own(name)) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_new_part(path_of(name).table)) return status;
  Sequence other;
  if (!find(s, name, &other)) return GXE_SEQUENCE_EXISTS;
  return s.run(("CREATE SEQUENCE " + quoted_table(name) + numbers(start, step)).c_str());
}
int32_t reset_sequence(Session& s, const TableName& name, int64_t start, int32_t step) {
  Sequence known;
  const int32_t status = find(s, name, &known);
  return status ? status
                : s.run(("ALTER SEQUENCE " + quoted_table(name) + numbers(start, step) + " RESTART")
                            .c_str());
}
int32_t delete_sequence(Session& s, const TableName& name) {
  Sequence known;
  const int32_t status = find(s, name, &known);
  return status ? status : s.run(("DROP SEQUENCE " + quoted_table(name)).c_str());
}

void next_number(Session& s, const TableName& name) {
  Sequence known;
  int32_t status = find(s, name, &known);
  Statement row = s.database.prepare("SELECT nextval(to_regclass(?))");
  if (!status && !row.bind(1, quoted_table(name)).step()) status = s.dbms_error();
  if (status == GXE_OVERFLOW_32BIT)
    status = s.error(GXE_NUMERIC_OVERFLOW, s.error_number, s.error_message);
  s.answer(status, row.number(0));
}
void does_sequence_exist(Session& s, const TableName& name) {
  Sequence known;
  const int32_t status = find(s, name, &known);
  s.answer(status == GXE_SEQUENCE_NOT_FOUND ? GXE_SUCCESS : status, int16_t{!status});
}
void describe_sequence(Session& s, const TableName& name) {
  Sequence sequence;
  int32_t status = find(s, name, &sequence);
  if (!status) status = find_next(s, name, &sequence);
  const auto step = static_cast<int32_t>(sequence.step);
  if (!status && step != sequence.step) status = GXE_OVERFLOW_32BIT;  // nobody here has made it
  s.answer(status, sequence.next, step, sequence.start);
}

const Commands kCommands = {
    {Command::SequenceCreate, served<create_sequence>},
    {Command::SequenceReset, served<reset_sequence>},
    {Command::SequenceDelete, served<delete_sequence>},
    {Command::SequenceGetNextVal, served<next_number>},
    {Command::SequenceExists, served<does_sequence_exist>},
    {Command::SequenceGetInfo, served<describe_sequence>},
};

}  // namespace kob::store
