/* What administrators do to the tables behind branches, and which replicas a version serves. */
#ifndef KOB_BRANCH_UPKEEP_H
#define KOB_BRANCH_UPKEEP_H

#include "kob/branch.h"

/* What a branch has changed in a table, of one object, goes. 0 from the second function tells that
 * the database has what the first needs. */
GX_API int32_t GX_branch_delete_modified_data(GX_CONNECTION* handle, const GX_BRANCHINFO* branch,
                                              const WChar* table, int64_t objectid);
GX_API int32_t GX_verify_exists_branch_delete_modified(GX_CONNECTION* connection);

/* Empties the table of a branch, and commits on the way. */
GX_API int32_t GX_table_truncate_branch_auto_commit(GX_CONNECTION* connection,
                                                    const WChar* table_name,
                                                    const GX_BRANCHINFO* branch,
                                                    double current_moment,
                                                    double last_enable_moment);

/* The ids of the replicas (of type 0 or 1) that a version was made for, in one block for
 * GX_free_simple_array. GXE_STREAM_FINISHED without any; only Oracle knows them. */
GX_API int32_t GX_mvl_get_replica_ids_for_replica_version(GX_CONNECTION* connection,
                                                          int32_t replica_type,
                                                          const WChar* version_name,
                                                          int32_t* uuid_count, WChar*** uuid_list);

#endif
