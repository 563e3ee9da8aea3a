/*
 * Upkeep of tables whose rows know the branch (branch.h) in which they were edited, table by table:
 * GX_branch_reconcile and its like do it for all tables of a branch. Moments are OLE dates.
 * Branches are records as they were read.
 */
#ifndef KOB_TABLE_BRANCHES_H
#define KOB_TABLE_BRANCHES_H

#include "kob/branch.h"
#include "kob/shape_properties.h"
#include "kob/state.h"
#include "kob/stream.h"

/* Hands the branch's rows over to the default branch: all or none, those that the log file lists,
 * or all of the table for the log 0. Preparing enters them into the log file. Tables that belong
 * together are posted in one transaction, or a program that ends in between has posted half. */
GX_API int32_t GX_table_post_branch(GX_CONNECTION* handle, const WChar* table_name, GX_LOG fdes,
                                    const GX_BRANCHINFO* branch, double post_moment);
GX_API int32_t GX_table_prepost_branch(GX_CONNECTION* handle, const WChar* table_name, GX_LOG fdes,
                                       const GX_BRANCHINFO* branch, double post_moment);
/* What the branch has there as the default branch had it at the moment counts as posted. What
 * others have changed it sees only after GX_branch_reconcile or GX_branch_synchronize. */
GX_API int32_t GX_table_reconcile_branch(GX_CONNECTION* handle, const WChar* table_name,
                                         const GX_BRANCHINFO* branch, double reconcile_moment);
/* Takes back what was edited after the moment, as GX_branch_delete_forward_edits does it, and no
 * further than that. The default branch gets the rows that it had, by a new change, which can be
 * taken back in the same way. */
GX_API int32_t GX_table_truncate_branch(GX_CONNECTION* handle, const WChar* table_name,
                                        int32_t branch_id, double retire_moment);
/* Deletes the rows of a branch that is not the default one: all, or those with these ids. */
GX_API int32_t GX_table_purge_branch(GX_CONNECTION* handle, const WChar* table_name,
                                     const GX_BRANCHINFO* branch);
GX_API int32_t GX_table_purge_branch_by_id_list(GX_CONNECTION* handle, const WChar* table_name,
                                                const GX_BRANCHINFO* branch, const int64_t* id_list,
                                                int64_t id_count);
/* Deletes what only the history before the moment needs: who reads the default branch as of an
 * earlier moment then gets later rows, and no error. To diagnose is to count alone; it may give
 * GXE_FUNCTION_NOT_FOUND with a count, where the database lacks what would delete. */
GX_API int32_t GX_table_prune_branch_history(GX_CONNECTION* handle, const WChar* table_name,
                                             double prune_moment, int32_t diagnose_only,
                                             int64_t* num_rows_deleted);
/* "column = value, ..." for the rows that the log file names, or for all others; `where` may be
 * null. The clauses go into the SQL as they are. In the branch of the connection's session; the
 * rows are as it shows them now, whatever the moment. */
GX_API int32_t GX_table_update_branch_by_set(GX_CONNECTION* handle, const WChar* table,
                                             const WChar* set_clause, const WChar* where,
                                             double to_moment, GX_LOG fdes,
                                             int32_t exclude_logfile);

/* When the table was edited last, and where since a moment: GX_free_simple_array gives the extents
 * back. One that the server does not know is null. */
GX_API int32_t GX_table_get_last_edit_moment(GX_CONNECTION* handle, const WChar* table,
                                             double* last_edit_moment);
GX_API int32_t GX_table_get_last_edit_time_extent(GX_CONNECTION* handle, const WChar* table,
                                                  double last_query_moment,
                                                  double* last_edit_moment, GX_ENVELOPE** xy_envp,
                                                  GX_ZM_RANGE** zm_extent);

/* The states (state.h) in which a table with versions was changed. GX_state_free_info_list gives
 * the list back. */
GX_API int32_t GX_table_get_mvedit_statesW(GX_CONNECTION* handle, const WChar* table,
                                           GX_STATEINFO*** state_list, int32_t* count);
GX_API int32_t GX_table_get_mvedit_states(GX_CONNECTION* handle, const char* table,
                                          GX_STATEINFO*** state_list, int32_t* count);

#endif
