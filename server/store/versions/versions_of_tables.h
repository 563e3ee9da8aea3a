// What becomes of tables when they get versions or branches. Each database has it in its own way:
// own/versions/versioned_tables.h tells where the changes lie. What is said here of versions holds
// for branches, too, if nothing else is said.
#ifndef KOB_SERVER_STORE_VERSIONS_VERSIONS_OF_TABLES_H_
#define KOB_SERVER_STORE_VERSIONS_VERSIONS_OF_TABLES_H_

#include <memory>
#include <string>
#include <vector>

#include "server/store/layers/layers.h"

namespace kob::store {

struct VersionedTable;
using VersionedPtr = std::shared_ptr<const VersionedTable>;

// The tables of states and versions: are they there, and their making. GXE_DBMS_UNSUPPORTED for a
// store that only its owner can give them.
bool has_states(Session& s);
int32_t make_states(Session& s);

// All of the store. None, too, when nobody can know; then the session has an error.
const std::vector<VersionedPtr>& versioned_tables(Session& s);
// Has another program changed any since these were read, in the same command? Then they are read
// again.
bool have_tables_changed(Session& s);
// Do the names of the catalogue still mean the same tables and columns, where any have changed?
// False when nobody can tell.
bool do_names_fit(Session& s);
// Null for one without versions or branches.
VersionedPtr versioned_table(Session& s, std::u16string_view table);
// Null for one without versions, or without branches.
VersionedPtr multiversion_table(Session& s, std::u16string_view table);
VersionedPtr multibranch_table(Session& s, std::u16string_view table);

// The table is registered, with ids that the engine gives.
int32_t give_versions(Session& s, int32_t registration, std::u16string_view table,
                      bool has_branches);
inline int32_t refuse_without_ids(Session& s) {
  return s.error(GXE_NO_MANAGED_ROW_ID, 0,
                 u"the engine has to give the row ids: GX_reginfo_set_rowid_column with type 1");
}
// GXE_DELTA_TABLES_NOT_EMPTY while it has changes.
int32_t take_versions(Session& s, const VersionedTable& table);
// Until the transaction ends nobody else edits the table, at no state and in no branch. What others
// are just writing can't be seen, so this comes before a look at what is to go.
int32_t stop_edits(Session& s, const VersionedTable& table);
// The history of the default branch is none, nor what was posted there.
bool has_changes(Session& s, const VersionedTable& table);
// With all changes that the table has.
int32_t drop_changes(Session& s, const VersionedTable& table);
// An index of the user is on both tables: the name of the second one, and the making of those that
// are missing.
std::u16string index_of_changes(const VersionedTable& table, std::u16string_view index);
int32_t copy_indexes(Session& s, const VersionedTable& table);
// The view of the version DEFAULT that clients have made, or nothing.
std::u16string multiversion_view(Session& s, const VersionedTable& table);
// It has the columns of the table, as soon as one is added or renamed. Where somebody keeps it from
// that it stays as it is.
void add_to_multiversion_view(Session& s, std::u16string_view table);
void rename_in_multiversion_view(Session& s, std::u16string_view table, std::u16string_view from,
                                 std::u16string_view to);
// The index for the changes of a layer, which is on a table with versions.
int32_t index_changes(Session& s, const VersionedTable& table, const Layer& layer);
// After columns were added, or got other names or types. GXE_NOT_ON_MULTIVERSION when one has gone
// and the database can't follow that.
int32_t follow_versioned_tables(Session& s);

// May edits become rows of the table itself? GXE_TABLE_NOT_VERSIONABLE when others have given it
// something since by which rows would be missed there, or be twice.
int32_t check_takes_edits(Session& s, const VersionedTable& table);
// What the server does by itself in a table that nobody has named, and in what lies beside it:
// statements, which have their values in their text, but for moments; and how many rows the last of
// them has changed. Where users need not trust each other, nobody lends others his rights by it.
int32_t run_in_table(Session& s, int32_t registration, const std::string& sql,
                     const std::vector<double>& moments = {}, int64_t* count = nullptr);
// The whole numbers in the only row of a query, whose columns have names. Nothing when there is no
// row; or when it fails, which is noted.
std::vector<int64_t> numbers_in_table(Session& s, int32_t registration, const std::string& query);

// Takes away the changes that a condition chooses, perhaps all.
int32_t delete_changes(Session& s, const VersionedTable& table, const std::string& condition);

// Before the user reads rows that lie beside the table. One that hides rows from him can't do that
// there: then the command fails.
void check_hides_none(Session& s, const VersionedTable& table);

// While it lives, the rows of the table itself can be changed although there are states, or the
// client edits another branch.
class BaseIsOpen {
 public:
  BaseIsOpen(Session& s, const VersionedTable& table);
  ~BaseIsOpen();
  BaseIsOpen(const BaseIsOpen&) = delete;

 private:
  Session& session_;
  const bool has_branches_, was_open_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_VERSIONS_OF_TABLES_H_
