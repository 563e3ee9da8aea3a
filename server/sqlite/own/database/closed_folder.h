// Stores in a folder where no file can be made: it is mounted to be read, lies on such a medium, or
// belongs to somebody else.
//
// SQLite reads no file in WAL mode without a log beside it, and can't make one there. While nobody
// has one, all rows are in the file. So SQLite is told then that this has the old journal. With
// that it looks before each transaction whether others have changed the file, and whether there is
// a log by now, in which it reads from then on.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_CLOSED_FOLDER_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_CLOSED_FOLDER_H_

#include <sqlite3.h>

namespace kob::store {

// The room for a file, of which SQLite's own functions take so much.
int with_room_for_closed_folder(int size);

// For a store that SQLite has just opened. Where a log can be made all stays as it is. False
// without memory.
bool read_in_closed_folder(sqlite3_file* file, const char* path);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_CLOSED_FOLDER_H_
