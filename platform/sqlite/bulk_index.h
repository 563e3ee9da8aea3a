// The spatial index of many new rows at once.
//
// An R-tree takes some 25 microseconds for each entry that comes by itself, most of the time of a
// load, and many times that while its nodes are full. So the entries of a transaction's new rows
// are gathered in memory. An empty index gets them as a finished tree: sorted into tiles, each tile
// a node. Another one gets them in the order of such tiles, all by one statement.
//
// What is gathered is written before anything else than further rows is done, so that nobody sees
// the table without its index, and the commit fails when it can't be.
#ifndef KOB_PLATFORM_SQLITE_BULK_INDEX_H_
#define KOB_PLATFORM_SQLITE_BULK_INDEX_H_

#include <cstdint>
#include <vector>

namespace kob::sqlite {

class Session;

struct IndexEntry {
  int64_t id;
  float min_x, max_x, min_y, max_y;  // rounded outwards
};
IndexEntry index_entry(int64_t id, const double (&envelope)[4]);

// Begins to gather the entries of an index (Session::bulk), when nothing but the engine's own
// triggers watches the table.
void begin_bulk(Session& s, int32_t index);
// A stream that copies rows in bulk has a transaction for all of them when its client began none.
// It lasts until the stream is flushed or closed, or the client wants anything else.
void begin_copy(Session& s);
int32_t end_copy(Session& s);

// Writes what was gathered. A failure keeps it, for the next attempt; when SQLite has rolled back
// with it, the transaction is lost (Session::lost_transaction).
int32_t end_bulk(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_BULK_INDEX_H_
