// What the guards (guards.h) consist of. Each part answers one question, and its file says how; it
// gives the SQL of functions that are made anew with each format that changes some of them.
#ifndef KOB_SERVER_POSTGRESQL_OWN_GUARDS_PARTS_H_
#define KOB_SERVER_POSTGRESQL_OWN_GUARDS_PARTS_H_

#include <string>

namespace kob::store {

// --- Tables of others ---------------------------------------------------------------------------

std::string used_tables_sql();       // who may use a table?
std::string trust_sql();             // who is trusted?
std::string bare_tables_sql();       // what in a table would run?
std::string held_tables_sql();       // what stays as it is until the transaction ends?
std::string asked_tables_sql();      // has a table edits that a command concerns?
std::string called_functions_sql();  // whose functions run with whose rights?
std::string beside_tables_sql();     // ... and what lies beside the table that they write?
std::string concerned_tables_sql();  // does a command have to change the table?

// --- Entries in the server's tables -------------------------------------------------------------

std::string entries_sql();           // which are only for the owner of a table, or their maker?
std::string archived_states_sql();   // ... and of them those of histories of DEFAULT
std::string reservations_sql();      // ... and ids that somebody has reserved?
std::string numbers_sql();           // ... and which numbers does nobody choose?
std::string free_numbers_sql();      // ... and what when all of them were drawn?
std::string twins_sql();             // which would pass for those of others?
std::string read_logs_sql();         // who reads what a log file lists?
std::string locks_sql();             // who takes a lock?
std::string states_sql();            // who changes the tree of states, and moves versions in it?
std::string edits_of_others_sql();   // ... and may he take these edits out of it?
std::string check_editor_sql();      // ... or do anything there at all? (states_tables.cpp)
std::string note_edited_sql();       // which tables were edited in a branch?
std::string edited_tables_sql();     // the same, and the table that tells it
std::string edited_states_sql();     // ... and which were edited in a state?
std::string branch_edits_sql();      // who edits in a branch?
std::string check_raster_sql();      // who changes an image?
std::string held_images_sql();       // ... and who keeps it for his rows?
std::string functions_beside_sql();  // whose are the functions beside a table?

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_GUARDS_PARTS_H_
