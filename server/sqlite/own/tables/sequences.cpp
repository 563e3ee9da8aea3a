/*
 * Draws numbers from named sequences in the catalogue table kob_sequences, and notes outside
 * SQLite's transactions how far they have got, so that a rollback does not forget what was already
 * given out. GivenNumbers keeps these notes in a file beside the store, or in a map of the session
 * where the store has no path. Drawing and describing a sequence take the greater of the
 * catalogue's number and the note. The next ids of tables are noted in the same place, under
 * numbers that begin behind kTables. settle_sequences() carries over what the database lacks,
 * commits it, and removes the file once no note is ahead.
 */
#include "own/tables/sequences.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "own/database/beside_store.h"
#include "own/session/catalogue.h"
#include "own/tables/row_id_column.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

// A sequence that begins anew gets another id, so that what was noted before does not hold for it.
constexpr char kTable[] =
    "CREATE TABLE IF NOT EXISTS kob_sequences (id INTEGER PRIMARY KEY AUTOINCREMENT, "
    "name TEXT NOT NULL UNIQUE COLLATE NOCASE, start INTEGER NOT NULL, step INTEGER NOT NULL, "
    "next INTEGER NOT NULL)";

// The greatest id that has a place in the file. Its offset, 4294967295 * 8 = 34359738360, is far
// from overflowing a 64-bit off_t.
constexpr int64_t kGreatest = UINT32_MAX;

// What was given within transactions. It is opened for each look, so that it can be removed.
class GivenNumbers {
 public:
  explicit GivenNumbers(Session& s)
      : s_(s), path_(s.presence.store().empty() ? "" : s.presence.store() + "-numbers") {}

  const std::string& path() const { return path_; }
  // Only ENOENT proves that there is no file. After another failure of access() the notes count as
  // present, and find() then reports what is wrong.
  bool has_none() const {
    return path_.empty() ? s_.given_numbers.empty()
                         : access(path_.c_str(), F_OK) != 0 && errno == ENOENT;
  }

  // 0 when nothing is noted.
  int32_t find(int64_t id, int64_t* next) const {
    *next = 0;
    if (path_.empty()) {
      const auto found = s_.given_numbers.find(id);
      if (found != s_.given_numbers.end()) *next = found->second;
      return GXE_SUCCESS;
    }
    const int file = open_beside(path_, O_RDONLY);
    // Only without a file nothing can be noted: else somebody may have the numbers.
    if (file < 0) return errno == ENOENT ? GXE_SUCCESS : failure("read");
    // The file is an array of int64_t with the id as index. A place that was skipped in writing
    // reads as 0, and one behind the end gives a short read, which the check below turns into 0 as
    // well.
    const ssize_t length = pread(file, next, sizeof *next, place(id));
    close(file);
    if (length < 0) return failure("read");
    if (length != sizeof *next) *next = 0;
    return GXE_SUCCESS;
  }

  // Overwrites whatever is noted, also with a smaller number: enter() clears a note with 0, and
  // note_returned_ids() sets one back.
  int32_t note(int64_t id, int64_t next) {
    if (path_.empty()) {
      s_.given_numbers[id] = next;
      return GXE_SUCCESS;
    }
    const int file = open_or_make_beside(path_, s_.presence.store());
    if (file < 0) return failure("written");
    const bool is_noted = pwrite(file, &next, sizeof next, place(id)) == sizeof next;
    close(file);
    return is_noted ? GXE_SUCCESS : failure("written");
  }

 private:
  // Ids in a damaged store are any numbers; what lies before the file can't be read or written.
  static off_t place(int64_t id) {
    // Id 3 lies at byte 24. The -1 makes pread() and pwrite() fail, so such an id ends in
    // failure() and touches no other's place.
    return id < 0 || id > kGreatest ? -1 : id * static_cast<off_t>(sizeof(int64_t));
  }
  int32_t failure(const char* what) const {
    return s_.error(GXE_DBMS_ERROR, SQLITE_CANTOPEN, from_utf8(path_ + " can't be " + what));
  }

  Session& s_;
  const std::string path_;
};

int32_t enter(Session& s, const Text& name, int64_t start, int32_t step) {
  if (int32_t status = change_catalogue(
          s, "INSERT INTO kob_sequences (name, start, step, next) VALUES (?, ?, ?, ?)", name, start,
          int64_t{step}, start))
    return status;
  // The id may be that of a sequence whose creation was undone.
  GivenNumbers given(s);
  // AUTOINCREMENT's own counter is rolled back, too. If sequence 7 was created and drawn up to 12
  // in a transaction that was undone, the next one is 7 again, and without the 0 its first number
  // would be 12 instead of `start`.
  const int64_t id = s.database.last_id();
  int64_t noted = 0;
  const int32_t status = given.find(id, &noted);
  return noted ? given.note(id, 0) : status;
}

int32_t remove(Session& s, const Text& name) {
  Statement row = ask_catalogue(s, "DELETE FROM kob_sequences WHERE name = ? RETURNING id");
  const bool was_there = row.ok() && row.bind(1, name).step();
  return was_there && row.run() ? GXE_SUCCESS : why_not_found(s, GXE_SEQUENCE_NOT_FOUND);
}

struct Sequence {
  int64_t next = 0, start = 0;
  int32_t step = 0;
};
int32_t find(Session& s, const Text& name, Sequence* sequence) {
  Statement row =
      ask_catalogue(s, "SELECT next, start, step, id FROM kob_sequences WHERE name = ?");
  if (!row.ok() || !row.bind(1, name).step()) return why_not_found(s, GXE_SEQUENCE_NOT_FOUND);
  int64_t noted = 0;
  // After a rollback the catalogue may be behind the note, so the greater one is what draw() would
  // give next.
  const int32_t status = GivenNumbers(s).find(row.number(3), &noted);
  *sequence = {std::max(row.number(0), noted), row.number(1), static_cast<int32_t>(row.number(2))};
  return status;
}

// Gives the present number and stores the one after it. With next = 5 and step = 1 in a
// transaction, it gives 5 and both places get 6; after a rollback the catalogue says 5 again, but
// the note still says 6, and 6 is given.
int32_t draw(Session& s, const Text& name, bool may_be_undone, int64_t* number) {
  // This takes the right to write, before anything is looked at.
  Statement row = ask_catalogue(
      s, "UPDATE kob_sequences SET next = next WHERE name = ? RETURNING id, next, step");
  if (!row.ok() || !row.bind(1, name).step()) return why_not_found(s, GXE_SEQUENCE_NOT_FOUND);
  GivenNumbers given(s);
  const int64_t id = row.number(0), step = row.number(2);
  int64_t noted = 0;
  if (int32_t status = given.find(id, &noted)) return status;
  *number = std::max(row.number(1), noted);
  if (!row.run()) return s.dbms_error();
  int64_t next = 0;
  // Checked before anything is stored: where the following number does not fit, the draw fails and
  // the sequence stays as it was.
  if (__builtin_add_overflow(*number, step, &next)) return GXE_NUMERIC_OVERFLOW;
  if (may_be_undone)
    if (int32_t status = given.note(id, next)) return status;
  return change_catalogue(s, "UPDATE kob_sequences SET next = ?2 WHERE id = ?1", id, next);
}

// The place of a table's next id. No sequence has so great a number. A table that takes the place
// of one that was dropped may begin with greater ids than 1.
constexpr int64_t kTables = int64_t{1} << 27;
// A table whose row in sqlite_schema is 5 gets 134217728 + 5. Without such a table it is 0, which
// is no sequence's id, as AUTOINCREMENT begins with 1.
int64_t place_of_table(Session& s, const std::u16string& table) {
  Statement row =
      s.database.prepare("SELECT rowid FROM sqlite_schema WHERE type = 'table' AND name = ?");
  return row.bind(1, table).step() ? kTables + row.number(0) : 0;
}

// False when a number was taken over, which has to be committed first.
bool is_settled(Session& s, const GivenNumbers& given) {
  Statement row = ask_catalogue(s, "SELECT id, next FROM kob_sequences");
  // Gathered first and written after the loop, because SQLite leaves open whether a running SELECT
  // meets rows that are changed meanwhile.
  std::vector<std::pair<int64_t, int64_t>> behind;
  int64_t next = 0;
  while (row.ok() && row.step())
    if (!given.find(row.number(0), &next) && next > row.number(1))
      behind.emplace_back(row.number(0), next);
  for (const auto& [id, next] : behind)
    change_catalogue(s, "UPDATE kob_sequences SET next = ?2 WHERE id = ?1", id, next);
  std::vector<std::pair<std::u16string, int64_t>> tables;
  // `seq` is the last id used, the note is the next one to use. With seq = 10 a note of 11 says
  // nothing new, and only from 12 on is the table behind.
  Statement counter = s.database.prepare("SELECT name, seq FROM main.sqlite_sequence");
  while (counter.ok() && counter.step())
    if (!given.find(place_of_table(s, counter.text(0)), &next) && next > counter.number(1) + 1)
      tables.emplace_back(counter.text(0), next);
  for (const auto& [table, next] : tables) count_from(s, table, next);
  return behind.empty() && tables.empty() && !s.heed(GXE_SUCCESS) && !s.has_failed;
}

}  // namespace

int32_t create_sequence(Session& s, const Text& name, int64_t start, int32_t step) {
  if (int32_t status = check_new_name(name)) return status;
  return s.alone([&]() -> int32_t {
    Sequence other;
    if (int32_t status = make_catalogue(s)) return status;
    if (int32_t status = s.run(kTable)) return status;
    const int32_t status = find(s, name, &other);
    if (status == GXE_SEQUENCE_NOT_FOUND) return enter(s, name, start, step);
    return status ? status : GXE_SEQUENCE_EXISTS;
  });
}
// The new row gets a new id, so notes under the old one no longer count. Where the sequence is
// missing, the error is returned and none is made.
int32_t reset_sequence(Session& s, const Text& name, int64_t start, int32_t step) {
  return s.alone([&] {
    const int32_t status = remove(s, name);
    return status ? status : enter(s, name, start, step);
  });
}
int32_t delete_sequence(Session& s, const Text& name) {
  return s.alone([&] { return remove(s, name); });
}

void next_number(Session& s, const Text& name) {
  int64_t number = 0;
  // Asked before s.alone() is entered, as it is about the transaction the client already has: if
  // that is rolled back, the UPDATE in draw() goes with it.
  const bool may_be_undone = s.database.in_transaction();
  const int32_t status = s.alone([&] { return draw(s, name, may_be_undone, &number); });
  s.answer(status, number);
}
void does_sequence_exist(Session& s, const Text& name) {
  Sequence sequence;
  const int32_t status = find(s, name, &sequence);
  // A missing sequence is an answer here, 0, and no error. Other failures keep their status.
  s.answer(status == GXE_SEQUENCE_NOT_FOUND ? GXE_SUCCESS : status, int16_t{!status});
}
void describe_sequence(Session& s, const Text& name) {
  Sequence sequence;
  const int32_t status = find(s, name, &sequence);
  s.answer(status, sequence.next, sequence.step, sequence.start);
}

int32_t take_noted_ids(Session& s, const std::u16string& table) {
  const GivenNumbers given(s);
  if (given.has_none()) return GXE_SUCCESS;
  int64_t next = 0;
  const int32_t status = given.find(place_of_table(s, table), &next);
  return next ? count_from(s, table, next) : status;
}
int32_t note_next_id(Session& s, const std::u16string& table, int64_t next) {
  return GivenNumbers(s).note(place_of_table(s, table), next);
}
// Gives back the ids from `first` up to `next`, but only if nobody has noted more since. With 100
// and 116, a note of 116 goes back to 100, while one of 120 stays, as later ids are already taken.
void note_returned_ids(Session& s, const std::u16string& table, int64_t first, int64_t next) {
  GivenNumbers given(s);
  if (given.has_none()) return;
  const int64_t place = place_of_table(s, table);
  int64_t noted = 0;
  if (!given.find(place, &noted) && noted == next) given.note(place, first);
}

void settle_sequences(Session& s) {
  const GivenNumbers given(s);
  if (given.path().empty() || access(given.path().c_str(), F_OK) != 0) return;
  s.database.wait_for_nobody();
  // Others may note more meanwhile, and settle it when they go. What is still behind then is no
  // number, as in a damaged store.
  constexpr int kMostTimes = 5;
  for (int i = 0; i < kMostTimes && s.database.run("BEGIN IMMEDIATE"); ++i) {
    s.has_failed = false;
    const bool is_done = is_settled(s, given);
    // Removed while the right to write is still held, which draw() needs before it notes anything.
    // Numbers taken over in a round are committed first and looked at again in the next: otherwise
    // a failing COMMIT would lose them together with the file.
    if (is_done) unlink(given.path().c_str());
    if (is_done || s.has_failed || !s.database.run("COMMIT")) {
      s.database.roll_back();
      return;
    }
  }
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
