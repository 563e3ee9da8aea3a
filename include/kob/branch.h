/*
 * Branches: several people edit one table, each for himself, and hand over what is done. Archives
 * of tables (archive.h) have their record here, too. Moments are OLE dates in UTC.
 *
 * A table takes part when its registration is multibranch (GX_reginfo_set_multibranch) and the
 * engine gives its row ids. In SQLite and PostgreSQL it can't have versions (state.h), an archive,
 * rasters, triggers, unique indexes or foreign keys. What everybody sees of it is the default
 * branch, with the id 0: an ordinary table, which any SQL reads and changes. A named branch shows
 * it as of its ancestor moment, with its own edits on top. An editor does this:
 *
 *   GX_branchinfo_set_name(branch, u"roads");                           1. make a branch,
 *   GX_branch_create(store, branch, branch);
 *   GX_branchinfo_get_id(branch, &id);
 *
 *   GX_branchsession_set_branch_id(session, id);                        2. work there
 *   GX_branchsession_set_editing(session, 1);
 *   GX_connection_set_branch_session_info(store, session);
 *   ...                                                                    with any stream
 *
 *   GX_connection_utc_time(store, &now);                                3. hand it over
 *   status = GX_table_post_branch(store, u"parcels", 0, branch, now);
 *
 * GXE_ROWS_UPDATED_SINCE_RECONCILE: somebody else has changed one of these rows in the default
 * branch since the ancestor moment, and nothing was posted. A stream shows the conflicts: types 3,
 * 4 and 6 of GX_stream_set_state64, against the default branch:
 *
 *   GX_branchinfo_get_ancestor_moment(branch, &since);
 *   GX_stream_set_branch_moment(stream, id, since, 0, 3);
 *
 * Where the rows of the default branch shall win, give up your own
 * (GX_table_purge_branch_by_id_list). Then take up what has changed meanwhile, and post again; the
 * rows that the branch still has for itself win:
 *
 *   GX_branch_reconcile(store, branch, now);
 *   GX_branch_get_info_by_id(store, id, branch);                        by now it has other moments
 *
 * A row counts as changed whenever somebody has written it, also when it has its old values again:
 * so it may be a conflict in which both sides look alike. Whoever takes the default branch back to
 * a moment (GX_table_truncate_branch) writes the rows that differ from what they were then.
 *
 * A deletion that the default branch has, too, is no longer the branch's own after a reconcile:
 * when somebody brings the row back there, the branch shows it again from the next one on. Nor is a
 * row that the branch has written with the very values that the default branch has: it counts as
 * posted, and a later change there is no conflict, but shows in the branch after the next
 * reconcile.
 *
 * Sessions that were set before a reconcile can't edit any more (GXE_BRANCH_HAS_MOVED), nor read
 * once the branch was trimmed (GXE_INVALID_BRANCH_MOMENT): set another one, with a new record.
 * GX_branch_post_rows, or a transaction around all calls, hands over several tables at once.
 * Whoever has read only up to the branch moment of a record sees new edits when
 * GX_branch_change_moment has published them. While a connection edits a named branch, statements
 * of SQL can't change tables with branches (GXE_NOT_ALLOWED); they always read the default branch.
 * Edits have the moment at which their session was set, however long it goes on: so they are seen,
 * published and taken back. What the default branch showed at a moment is certain only up to the
 * branch moment of its record: who reads it "as of now" may miss what is being committed.
 * All changes of a transaction have one moment, so "earlier" and "later" hold between transactions.
 * A stream shows a named branch on top of what the default branch had at a moment, which can't be 0
 * (GXE_INVALID_BRANCH_MOMENT): the ancestor moment of the record for what its editor sees, or that
 * of GX_connection_utc_time for the default branch as of now:
 *
 *   GX_stream_set_branch_moment(stream, id, now, 0, 0);
 *
 * In PostgreSQL whoever edits a branch has it for himself until his transaction ends; others wait.
 * Full-text indexes have the texts of the default branch alone: in a named one, and in the past,
 * take a condition with LIKE.
 */
#ifndef KOB_BRANCH_H
#define KOB_BRANCH_H

#include "kob/registration.h"
#include "kob/types.h"

typedef struct GX_BRANCHINFO {
  char tag[4]; /* "BrA" */
  WChar name[65];
  WChar owner[257];
  int32_t branch_id;
  uint32_t flags;
  WChar description[68];
  double creation_time; /* 0: not set */
  double ancestor_moment, previous_ancestor_moment;
  double branch_moment;
  double reconcile_moment, validation_moment;
  WChar service_name[513];
  WChar branch_guid[43];
} GX_BRANCHINFO;
GX_RECORD_SIZE(GX_BRANCHINFO, 1952);
GX_FIELD_AT(GX_BRANCHINFO, creation_time, 792);
GX_FIELD_AT(GX_BRANCHINFO, branch_guid, 1866);

typedef struct GX_BRANCHSESSION {
  char tag[4]; /* "BsE" */
  int32_t branch_id;
  double edit_moment, ancestor_moment;
  int32_t editing;
  WChar user_name[256];
  WChar realm[256];
} GX_BRANCHSESSION;
GX_RECORD_SIZE(GX_BRANCHSESSION, 1056);

typedef struct GX_ARCHIVEINFO {
  char tag[4];
  WChar archiving_table[421];
  WChar history_table[421];
  WChar from_date[129], to_date[129]; /* columns */
  WChar rowid_column[129];
  int64_t flags;
  int64_t start_time; /* seconds since 1970 */
} GX_ARCHIVEINFO;

/* Free ignores what is no live record; duplicate copies onto one. */
GX_API int32_t GX_branchinfo_create(GX_BRANCHINFO** branch);
GX_API int32_t GX_branchinfo_duplicate(const GX_BRANCHINFO* src_branch, GX_BRANCHINFO* tgt_branch);
GX_API void GX_branchinfo_free(GX_BRANCHINFO* branch);

/* 0 public, 1 protected, 2 private, as for versions. The default branch has the id 0: who may edit
 * its rows is told by the rights on the tables alone, and a protected one keeps others only from
 * emptying a table there (GX_table_truncate_branch_auto_commit) and from taking it back to a moment
 * (GX_table_truncate_branch). */
GX_API int32_t GX_branchinfo_get_access(const GX_BRANCHINFO* branch, int32_t* access);
GX_API int32_t GX_branchinfo_set_access(GX_BRANCHINFO* branch, int32_t access);
GX_API int32_t GX_branchinfo_get_id(const GX_BRANCHINFO* branch, int32_t* id);
/* Buffers: "owner.name" 320, description 65, service 513, GUID 40. Name and owner are set each by
 * itself, and a dot would part them: a name with one is GXE_INVALID_PARAMETER unless it stands in
 * double quotes, as u"\"plan 1.2\"". */
GX_API int32_t GX_branchinfo_get_name(const GX_BRANCHINFO* branch, WChar* name);
GX_API int32_t GX_branchinfo_set_name(GX_BRANCHINFO* branch, const WChar* name);
GX_API int32_t GX_branchinfo_set_owner(GX_BRANCHINFO* branch, const WChar* owner);
GX_API int32_t GX_branchinfo_get_description(const GX_BRANCHINFO* branch, WChar* description);
GX_API int32_t GX_branchinfo_set_description(GX_BRANCHINFO* branch, const WChar* description);
GX_API int32_t GX_branchinfo_get_service_name(const GX_BRANCHINFO* branch, WChar* service_name);
GX_API int32_t GX_branchinfo_set_service_name(GX_BRANCHINFO* branch, const WChar* service_name);
GX_API int32_t GX_branchinfo_get_branch_guid(const GX_BRANCHINFO* branch, WChar* branch_guid);
/* From 0 to 15. */
GX_API int32_t GX_branchinfo_get_mvlflag(const GX_BRANCHINFO* branch, uint8_t* mvlflag);
GX_API int32_t GX_branchinfo_set_mvlflag(GX_BRANCHINFO* branch, uint8_t mvlflag);
GX_API int32_t GX_branchinfo_get_creation_time(const GX_BRANCHINFO* branch, double* created_time);
GX_API int32_t GX_branchinfo_get_ancestor_moment(const GX_BRANCHINFO* branch,
                                                 double* ancestor_moment);
GX_API int32_t GX_branchinfo_get_previous_ancestor_moment(const GX_BRANCHINFO* branch,
                                                          double* previous_ancestor_moment);
GX_API int32_t GX_branchinfo_get_branch_moment(const GX_BRANCHINFO* branch, double* branch_moment);
GX_API int32_t GX_branchinfo_get_last_reconcile_moment(const GX_BRANCHINFO* branch,
                                                       double* reconcile_moment);
GX_API int32_t GX_branchinfo_get_validation_moment(const GX_BRANCHINFO* branch,
                                                   double* validation_moment);
/* 1 or 0; 0 also for what is no live record. */
GX_API int32_t GX_branchinfo_has_mvlflag(const GX_BRANCHINFO* branch);
GX_API int32_t GX_branchinfo_is_hidden(const GX_BRANCHINFO* branch);
GX_API int32_t GX_branchinfo_is_replica(const GX_BRANCHINFO* branch);
GX_API int32_t GX_branchinfo_set_hidden(GX_BRANCHINFO* branch, int32_t is_hidden);
GX_API int32_t GX_branchinfo_set_replica(GX_BRANCHINFO* branch, int32_t is_replica);

/*
 * Branches of a database. What changes one takes its whole record, as it was read last: a new
 * moment may not lie before those in it. Records to fill are live ones.
 */
GX_API int32_t GX_branch_create(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                GX_BRANCHINFO* result_branch);
GX_API int32_t GX_branch_alter(GX_CONNECTION* handle, const GX_BRANCHINFO* branch);
GX_API int32_t GX_branch_delete(GX_CONNECTION* handle, const GX_BRANCHINFO* branch);
/* The record keeps its old name, but gets the new owner. */
GX_API int32_t GX_branch_rename(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                const WChar* new_name);
GX_API int32_t GX_branch_change_owner(GX_CONNECTION* handle, GX_BRANCHINFO* branch,
                                      const WChar* new_owner);
/* Publishes the edits until then. Works once with a record: then read it anew. */
GX_API int32_t GX_branch_change_moment(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                       double moment);
/* The branch grows from the default one as of this moment, which can't be one to come. */
GX_API int32_t GX_branch_reconcile(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                   double reconcile_moment);
/* What was edited after the moment goes, and each row is again as the branch had it then. What was
 * posted of that stays in the default branch, and is seen from there. No further back than the
 * ancestor moment (GXE_INVALID_BRANCH_MOMENT): what others had changed until then would be lost
 * with the next post. */
GX_API int32_t GX_branch_delete_forward_edits(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                              double delete_moment);
/* Rows of any tables, all or none. */
GX_API int32_t GX_branch_post_rows(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                   const GX_TABLE_ROWID* table_rowid_list, int64_t count,
                                   double post_moment);
/* Only what nobody sees at present goes: what the default branch has, too, and edits that later
 * published ones have replaced. The moment lies behind the branch moment of the record. */
GX_API int32_t GX_branch_trim(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                              double trim_moment);
GX_API int32_t GX_branch_synchronize(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                     double branch_moment, double ancestor_moment,
                                     int16_t is_reconcile);
GX_API int32_t GX_branch_set_validation_moment(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                               double validation_moment);
GX_API int32_t GX_branch_update_ancestor_moment(GX_CONNECTION* handle, GX_BRANCHINFO* branch,
                                                double ancestor_moment);
GX_API int32_t GX_branch_get_info(GX_CONNECTION* handle, const WChar* branch_name,
                                  const WChar* service_name, GX_BRANCHINFO* branch);
GX_API int32_t GX_branch_get_info_by_id(GX_CONNECTION* handle, int32_t id, GX_BRANCHINFO* branch);
/* The branches that a condition on their table chooses, or all. None makes the list null. */
GX_API int32_t GX_branch_get_info_list(GX_CONNECTION* handle, const WChar* where_clause,
                                       GX_BRANCHINFO*** branch_list, int32_t* count);
GX_API void GX_branch_free_info_list(int32_t count, GX_BRANCHINFO** branch_list);
/* GXE_NULL_VALUE for a branch without edits, GXE_DBMS_UNSUPPORTED while nothing has branches. */
GX_API int32_t GX_branch_get_last_edit_moment(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                              double* last_edit_moment);

/*
 * In which branch a connection edits, as of when and as whom: for
 * GX_connection_set_branch_session_info. User name and realm have at most 255 units together, with
 * one between them.
 */
GX_API int32_t GX_branchsession_create(GX_BRANCHSESSION** session);
GX_API void GX_branchsession_free(GX_BRANCHSESSION* session);
GX_API int32_t GX_branchsession_get_edit_moment(const GX_BRANCHSESSION* session,
                                                double* edit_moment);
GX_API int32_t GX_branchsession_set_branch_id(GX_BRANCHSESSION* session, int32_t branch_id);
GX_API int32_t GX_branchsession_set_edit_moment(GX_BRANCHSESSION* session, double edit_moment);
GX_API int32_t GX_branchsession_set_ancestor_moment(GX_BRANCHSESSION* session,
                                                    double ancestor_moment);
GX_API int32_t GX_branchsession_set_editing(GX_BRANCHSESSION* session, int32_t editing);
GX_API int32_t GX_branchsession_set_user_name(GX_BRANCHSESSION* session, const WChar* user_name);
GX_API int32_t GX_branchsession_set_realm(GX_BRANCHSESSION* session, const WChar* realm);

#endif
