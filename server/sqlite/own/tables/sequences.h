// Sequences: numbers that nobody gets twice.
//
// The next number of each lies in kob_sequences. A transaction may be undone, by a rollback, by a
// savepoint of the application, or because its process was killed; then the store says again what
// it said before, while somebody may have the numbers already. So whoever draws within a
// transaction also notes how far he has come in a file beside the store, `<store>-numbers`, at 8
// times the id of the sequence, and whoever draws next looks there, too.
//
// Ids of rows that a program reserves by itself (GX_table_get_ids64) are numbers of that kind, too:
// behind those of the sequences, at kTables + 8 times the place of the table in the schema, stands
// the next id.
//
// Nobody touches that file without the right to write the store, which a transaction has from its
// first number on. That is all the order it needs.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_SEQUENCES_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_SEQUENCES_H_

#include "server/store/session/session.h"

namespace kob::store {

// Before ids of a table are reserved: what was given out counts, whatever became of it.
int32_t take_noted_ids(Session& s, const std::u16string& table);
// After it, within a transaction of the client.
int32_t note_next_id(Session& s, const std::u16string& table, int64_t next);
// When the last ones are returned, up to `next`.
void note_returned_ids(Session& s, const std::u16string& table, int64_t first, int64_t next);

// At the end of a session: the store takes over what the file knows, and the file goes. Where
// somebody else is writing, it is left to him.
void settle_sequences(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_SEQUENCES_H_
