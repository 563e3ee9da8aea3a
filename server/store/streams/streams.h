// The commands on streams: statements, queries, and rows that are written.
#ifndef KOB_SERVER_STORE_STREAMS_STREAMS_H_
#define KOB_SERVER_STORE_STREAMS_STREAMS_H_

#include "server/store/database/marker_types.h"
#include "server/store/session/session.h"
#include "server/store/streams/cursor.h"

namespace kob::store {

// What commands on streams take and make.
Cursor& cursor_of(Session& s);
Cursor& resting_cursor_of(Session& s);  // with the definition that it may have kept, see rest()
// Answers a definition: its status, and what the client must know of the columns.
void answer_definition(Session& s, const Cursor& cursor, int32_t status, Cursor::For what);
int32_t read_parameters(Session& s, Cursor& cursor);  // what the markers of a statement are
int32_t read_values(Session& s, Cursor& cursor);      // what stands for them this time
// Values for a statement that finds its rows by a clause: what its markers are, the first time, and
// what stands for them.
int32_t read_searched(Session& s, Cursor& cursor);
// GXE_COLUMN_NOT_BOUND when the statement has more markers than `known`: they would be NULL, and
// with NULL nothing is found.
int32_t check_markers(Session& s, const Statement& statement, int32_t known);
// What the client binds to the markers of his statement, as far as he has told.
MarkerTypes marker_types(const Cursor& cursor);
// A query of which the server counts or measures the rows at once: its description with the values
// of its markers, in place of what the stream had defined; and its statement, ready to run.
void read_question(Session& s, Cursor& cursor, GX_QUERYINFO* given);
// `layer` is that of its first column, if that has shapes.
int32_t prepare_question(Session& s, Cursor& cursor, Query query, const LayerPtr& layer = nullptr);
// Closes it. Refused when its layer was replaced meanwhile: the filters have found nothing then.
int32_t end_question(Session& s, Cursor& cursor, int32_t status);
// For a layer that another one has taken the place of.
int32_t refuse_other_reference(Session& s);
// For a failure of which the client hears with a later request, and for that request.
Refusal refusal(const Session& s, int32_t status);
int32_t tell(Session& s, const Refusal& refusal);
// After a failure: was the SQL right until somebody has changed a table? `finds_reason` looks at it
// anew. If not, the failure is told as it was.
bool may_try_again(Session& s, const std::function<bool()>& finds_reason);
// The load of some stream ends before anything else is done. Who loads is told of a failure later.
void end_load_of_others(Session& s);
// Behind a rollback of the client's: did it undo anything? Then nobody has lost the rows that were
// refused within it.
void end_rollback(Session& s, bool has_undone);
// Of the rows that streams have written: the connection may have gone while they were committed, or
// no end of a transaction undoes them any more. True for a doubt that nobody has told yet.
bool keep_doubt(Session& s);
void settle_rows_of_all(const Session& s);
// For what finds rows by their ids: why the table has none.
int32_t check_ids_of(Session& s, std::u16string_view table);
// Registered ids are read in their column, also where another program has made a key beside it.
int32_t check_ids_to_read(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_STREAMS_H_
