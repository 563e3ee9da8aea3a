/*
 * Edit states of tables, and the versions that point at them. People change one table for days
 * without seeing each other's half-done work, and nobody overwrites what another has done.
 *
 * A table takes part when its registration is multiversion (GX_reginfo_set_multiversion) and the
 * engine gives its row ids. It can't have rasters, triggers, foreign keys, or unique indexes
 * besides that of the row ids, nor a full-text index in a SQLite store, and in PostgreSQL no rules,
 * row security, partitions or inheritance. From then on rows are changed at a state. States form a
 * tree: each sees what was done in those from which it grew. A version is a name for one of them;
 * what everybody works with is the version "DEFAULT". An editor does this:
 *
 *   GX_version_get_info(store, "DEFAULT", version);                     1. begin where DEFAULT is
 *   GX_versioninfo_get_state_id64(version, &seen);
 *   GX_state_new_edit64(store, state, seen, state);
 *   GX_stateinfo_get_id64(state, &mine);
 *   GX_stream_set_state64(stream, mine, -1, 0);                            and edit with the stream
 *   ...
 *   GX_stream_close(stream, 1);                                            to the last row
 *   GX_state_close64(store, mine);                                      2. hand it over
 *   status = GX_version_change_state64(store, version, mine);
 *
 * GXE_VERSION_HAS_MOVED: somebody else was faster. Read DEFAULT again, which is at `theirs` now,
 * and merge, which gives a state to which DEFAULT can move:
 *
 *   status = GX_state_merge64(store, theirs, mine, state);              3. bring both together
 *
 * GXE_ROWS_UPDATED_SINCE_RECONCILE: both have changed the same rows. A stream that is set to (mine,
 * theirs, type) reads them, see GX_stream_set_state64. Begin a new edit under `theirs`, take over
 * from `mine` what only you have changed (types 1, 2 and 5) and what else shall win, and go on with
 * step 2:
 *
 *   GX_stream_set_state64(stream, next, mine, 1);                          any type but 0
 *   GX_stream_copy_state_rows64(stream, "parcels", rows, count);
 *
 * DEFAULT moves only to a state that has grown from where it is, or back to one from which that
 * grew, which takes back what came since. For any other it gives GXE_VERSION_HAS_MOVED as well:
 * that lacks what others have published. Other versions go wherever their owner wants.
 *
 * Whoever makes or opens a state holds it until his connection ends: nobody else can delete it, nor
 * tidy it away before a version has moved on from it. Others can edit in it while it is open.
 * GX_state_compress_tree takes out what nobody needs any more; call it now and then. Delete a state
 * when it is merged, or it stays as long as you do.
 *
 * Work of several days needs a version of its own. Make it at the state where DEFAULT is, and each
 * day edit under the state where it is, and move it on to that. To publish it, begin with the
 * merge, always. A version in which nothing was done, or that was published before, stands at a
 * state from which DEFAULT has grown: to move DEFAULT there would take back what has come since, as
 * an undo.
 *
 *   GX_version_get_info(store, "plan", plan);                              is at `mine`
 *   GX_version_get_info(store, "DEFAULT", version);                        is at `theirs`
 *   status = GX_state_merge64(store, theirs, mine, state);              1. merge,
 *   GX_stateinfo_get_id64(state, &merged);
 *   status = GX_version_change_state64(store, version, merged);         2. hand it over, and
 *   status = GX_version_change_state64(store, plan, merged);            3. follow DEFAULT
 *
 * GXE_SAME_STATE: both are there already, and nothing is new. All else is as above.
 *
 * A point to which one may want to go back is a version, too: make it where DEFAULT is. What no
 * version names may be gone at any time, and state 0 is no such point: GX_state_compress_tree puts
 * into it what all versions have in common, so whatever is moved there later shows those rows, and
 * not the tables as they once were. A version that stands at 0 keeps them as they are.
 *
 * GXE_STATE_NOT_FOUND for the state where DEFAULT was a moment ago: somebody has moved it on and
 * tidied up meanwhile. Read DEFAULT again. Within a transaction it stays where it is, so that steps
 * 1 and 2, or 3 and the move, can't be refused. Others who want to write wait for its end for 10
 * seconds, then they get GXE_LOCK_CONFLICT: so keep it short. In PostgreSQL, where readers keep
 * nobody waiting, this begins with the new state: when that is refused, roll back and begin anew.
 * Who looks at a state for longer, without an edit under it, locks it (GX_state_lock64).
 *
 * A table without versions has no states: a stream that is set to one reads and changes its rows
 * as they are for everybody.
 *
 * Statements of SQL see the tables as they lie in the file, which are those of the base state. For
 * SQL there is a view of DEFAULT (GX_table_create_mv_view). In the clauses of a stream, "parcels"
 * is the table at the state of the stream, and "main.parcels" that in the file.
 */
#ifndef KOB_STATE_H
#define KOB_STATE_H

#include "kob/date.h"
#include "kob/types.h"

typedef struct GX_STATEINFO {
  char tag[4];      /* "StA" */
  int64_t state_id; /* 0 is the base state */
  WChar owner[129];
  uint32_t creation_time; /* seconds since 1970 */
  uint32_t closing_time;  /* 0 while it is open */
  int64_t lineage_name;
  int32_t lineage_length;
  uint8_t* lineage; /* the ids of the states it grew from, packed; owned, or null */
} GX_STATEINFO;
GX_RECORD_SIZE(GX_STATEINFO, 312);
GX_FIELD_AT(GX_STATEINFO, creation_time, 276);
GX_FIELD_AT(GX_STATEINFO, lineage_name, 288);

/* What compressing the tree of states did. */
typedef struct GX_STATECOMPRESSINFO {
  char tag[4]; /* "ScP" */
  int64_t kob_id;
  int64_t server_id;
  int32_t direct_connect;
  int64_t start_time, start_count;
  int64_t end_time, end_count;
  WChar status[20];
} GX_STATECOMPRESSINFO;
GX_RECORD_SIZE(GX_STATECOMPRESSINFO, 104);

enum { GX_VERSION_PUBLIC = 1, GX_VERSION_PROTECTED = 2 }; /* neither: private */

typedef struct GX_VERSIONINFO {
  char tag[4]; /* "VeR" */
  WChar name[64];
  WChar owner[130];
  int32_t version_id;
  uint32_t flags;
  int64_t state_id;
  WChar description[65];
  WChar parent_name[64];
  WChar parent_owner[129];
  int32_t parent_version_id;
  uint32_t creation_time;
} GX_VERSIONINFO;
GX_RECORD_SIZE(GX_VERSIONINFO, 936);
GX_FIELD_AT(GX_VERSIONINFO, parent_version_id, 924);

/* An upgrade of the engine's tables. */
typedef struct GX_VERSIONHISTORYINFO {
  char tag[4]; /* "VhA" */
  WChar description[258];
  double date_upgraded; /* OLE date, or 0 */
} GX_VERSIONHISTORYINFO;

/*
 * What the server tells of a state. Free ignores null; duplicate copies onto a live record. Ids
 * above 2147483647 don't fit into the functions without 64.
 */
GX_API int32_t GX_stateinfo_create(GX_STATEINFO** state);
GX_API int32_t GX_stateinfo_duplicate(const GX_STATEINFO* src_state, GX_STATEINFO* tgt_state);
GX_API void GX_stateinfo_free(GX_STATEINFO* state);
GX_API int32_t GX_stateinfo_get_id64(const GX_STATEINFO* state, int64_t* id);
GX_API int32_t GX_stateinfo_get_id(const GX_STATEINFO* state, int32_t* id);
GX_API int32_t GX_stateinfo_get_ownerW(const GX_STATEINFO* state, WChar* owner); /* 130 units */
GX_API int32_t GX_stateinfo_get_owner(const GX_STATEINFO* state, char* owner);   /* 129 bytes */
/* In local time. The closing time is all zero while the state is open. */
GX_API int32_t GX_stateinfo_get_creation_time(const GX_STATEINFO* state, GX_TM* created_time);
GX_API int32_t GX_stateinfo_get_closing_time(const GX_STATEINFO* state, GX_TM* closing_time);
/* 1 or 0, or the status for what is no live record. */
GX_API int32_t GX_stateinfo_is_open(const GX_STATEINFO* state);
GX_API int32_t GX_stateinfo_get_parent64(const GX_STATEINFO* state, int64_t* parent_id);
GX_API int32_t GX_stateinfo_get_parent(const GX_STATEINFO* state, int32_t* parent_id);
/* The states from which it grew, the oldest first. */
GX_API int32_t GX_stateinfo_get_lineage64(const GX_STATEINFO* state, int64_t** lineage,
                                          int32_t* count);
GX_API int32_t GX_stateinfo_get_lineage(const GX_STATEINFO* state, int32_t** lineage,
                                        int32_t* count);
GX_API void GX_stateinfo_free_lineage64(int32_t count, int64_t* lineage);
GX_API void GX_stateinfo_free_lineage(int32_t count, int32_t* lineage);

GX_API int32_t GX_statecompressinfo_create(GX_STATECOMPRESSINFO** compressinfo);
GX_API int32_t GX_statecompressinfo_duplicate(const GX_STATECOMPRESSINFO* src_compressinfo,
                                              GX_STATECOMPRESSINFO* tgt_compressinfo);
GX_API void GX_statecompressinfo_free(GX_STATECOMPRESSINFO* compressinfo);
GX_API int32_t GX_statecompressinfo_get_kob_id(const GX_STATECOMPRESSINFO* compressinfo,
                                               int64_t* kob_id);
GX_API int32_t GX_statecompressinfo_get_server_id(const GX_STATECOMPRESSINFO* compressinfo,
                                                  int64_t* server_id);
/* The number of states before and after. */
GX_API int32_t GX_statecompressinfo_get_state_counts(const GX_STATECOMPRESSINFO* compressinfo,
                                                     int64_t* start_count, int64_t* end_count);
/* In local time; all zero when not set. */
GX_API int32_t GX_statecompressinfo_get_times(const GX_STATECOMPRESSINFO* compressinfo,
                                              GX_TM* start_time, GX_TM* end_time);
GX_API int32_t GX_statecompressinfo_get_statusW(const GX_STATECOMPRESSINFO* compressinfo,
                                                WChar* status); /* 20 units */
GX_API int32_t GX_statecompressinfo_get_status(const GX_STATECOMPRESSINFO* compressinfo,
                                               char* status); /* 20 bytes */
GX_API int32_t GX_statecompressinfo_used_direct_connect(const GX_STATECOMPRESSINFO* compressinfo);

/*
 * The tree of states. 0 is the base state, its root, which is always there and can't be changed:
 * what changes a state gives GXE_BASE_STATE for it. Records to fill are live ones.
 */
GX_API int32_t GX_state_open64(GX_CONNECTION* handle, int64_t state_id);
GX_API int32_t GX_state_open(GX_CONNECTION* handle, int32_t state_id);
GX_API int32_t GX_state_close64(GX_CONNECTION* handle, int64_t state_id);
GX_API int32_t GX_state_close(GX_CONNECTION* handle, int32_t state_id);
GX_API int32_t GX_state_delete64(GX_CONNECTION* handle, int64_t state_id);
GX_API int32_t GX_state_delete(GX_CONNECTION* handle, int32_t state_id);
/* A shared lock. */
GX_API int32_t GX_state_lock64(GX_CONNECTION* handle, int64_t state_id);
GX_API int32_t GX_state_lock(GX_CONNECTION* handle, int32_t state_id);
GX_API int32_t GX_state_free_lock64(GX_CONNECTION* handle, int64_t state_id);
GX_API int32_t GX_state_free_lock(GX_CONNECTION* handle, int32_t state_id);
/* The rows of a closed state go into the tables, in one transaction or one for each. Versions that
 * haven't grown from it (GXE_STATE_USED_BY_VERSION) and such states (GXE_STATE_IN_USE) would see
 * them, too: while there are any it is refused, and GX_connection_get_ext_error names one. */
GX_API int32_t GX_state_save_to_base64(GX_CONNECTION* handle, int64_t high_state_id,
                                       int32_t commit_each_table);
GX_API int32_t GX_state_save_to_base(GX_CONNECTION* handle, int32_t high_state_id,
                                     int32_t commit_each_table);
/*
 * A new state, open, under one that is closed (GXE_PARENT_STATE_OPEN). A new edit closes the parent
 * itself, but nobody closes what others work on (GXE_STATE_IN_USE). A merged state is closed.
 */
GX_API int32_t GX_state_create64(GX_CONNECTION* handle, const GX_STATEINFO* state,
                                 int64_t parent_state_id, GX_STATEINFO* result_state);
GX_API int32_t GX_state_create(GX_CONNECTION* handle, const GX_STATEINFO* state,
                               int32_t parent_state_id, GX_STATEINFO* result_state);
GX_API int32_t GX_state_new_edit64(GX_CONNECTION* handle, const GX_STATEINFO* state,
                                   int64_t parent_state_id, GX_STATEINFO* result_state);
GX_API int32_t GX_state_new_edit(GX_CONNECTION* handle, const GX_STATEINFO* state,
                                 int32_t parent_state_id, GX_STATEINFO* result_state);
GX_API int32_t GX_state_merge64(GX_CONNECTION* handle, int64_t parent_state_id,
                                int64_t changes_state_id, GX_STATEINFO* merged_state);
GX_API int32_t GX_state_merge(GX_CONNECTION* handle, int32_t parent_state_id,
                              int32_t changes_state_id, GX_STATEINFO* merged_state);
GX_API int32_t GX_state_get_info64(GX_CONNECTION* handle, int64_t state_id, GX_STATEINFO* state);
GX_API int32_t GX_state_get_info(GX_CONNECTION* handle, int32_t state_id, GX_STATEINFO* state);
GX_API int32_t GX_state_get_base_info64(GX_CONNECTION* handle, int64_t state_id,
                                        GX_STATEINFO* state);
GX_API int32_t GX_state_get_base_info(GX_CONNECTION* handle, int32_t state_id, GX_STATEINFO* state);
/*
 * The high state must have grown from the low one. Deleting a range takes both and what lies
 * between them, with all edits. Trimming leaves the two, and puts the edits of what lies between
 * them into the high one.
 */
GX_API int32_t GX_state_delete_range64(GX_CONNECTION* handle, int64_t low_state_id,
                                       int64_t high_state_id);
GX_API int32_t GX_state_delete_range(GX_CONNECTION* handle, int32_t low_state_id,
                                     int32_t high_state_id);
GX_API int32_t GX_state_trim_tree64(GX_CONNECTION* handle, int64_t low_state_id,
                                    int64_t high_state_id);
GX_API int32_t GX_state_trim_tree(GX_CONNECTION* handle, int32_t low_state_id,
                                  int32_t high_state_id);

/* Takes out of the tree what no version needs. When others have changed a table so that it doesn't
 * take a row any more, its edits stay where they are, and the other tables are tidied all the same:
 * the status is that of the first such table, and GX_connection_get_ext_error tells it with the
 * row. Options, as 2 for one table, are for another DBMS: all but 0 give GXE_NOT_IMPLEMENTED. */
GX_API int32_t GX_state_compress_tree(GX_CONNECTION* handle);
GX_API int32_t GX_state_compress_tree_with_options(GX_CONNECTION* handle, int32_t options,
                                                   const WChar* table);
/* The result type is 1 or 2. */
GX_API int32_t GX_state_tree_get_compress_info(GX_CONNECTION* handle, int32_t result_type,
                                               GX_STATECOMPRESSINFO* compressinfo);

/* The states that a condition on the server's table chooses, or all. None makes the list
 * null. */
GX_API int32_t GX_state_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                       GX_STATEINFO*** state_list, int32_t* count);
GX_API int32_t GX_state_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                                      GX_STATEINFO*** state_list, int32_t* count);
GX_API void GX_state_free_info_list(int32_t count, GX_STATEINFO** state_list);

#endif
