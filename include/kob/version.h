/*
 * Versions: names, each with an owner, for states of the tables. A name is "owner.name"; a dot
 * within double quotes belongs to it. state.h tells how editors work with them.
 *
 * A version moves on only from where the caller has seen it: GX_version_change_state gives
 * GXE_VERSION_HAS_MOVED when somebody else was there first, and also for a record that was used for
 * a move before. Read the version again then. DEFAULT goes nowhere where edits of others are
 * missing, see state.h. Within a transaction all of these are a part of it.
 */
#ifndef KOB_VERSION_H
#define KOB_VERSION_H

#include "kob/lock.h"
#include "kob/state.h"

/* Free ignores null. Duplicate copies onto a live record. */
GX_API int32_t GX_versioninfo_create(GX_VERSIONINFO** version);
GX_API int32_t GX_versioninfo_duplicate(const GX_VERSIONINFO* src_version,
                                        GX_VERSIONINFO* tgt_version);
GX_API void GX_versioninfo_free(GX_VERSIONINFO* version);

/* 0 public; 1 protected: only its owner edits it; 2 private: nobody else sees it. */
GX_API int32_t GX_versioninfo_get_access(const GX_VERSIONINFO* version, int32_t* access);
GX_API int32_t GX_versioninfo_set_access(GX_VERSIONINFO* version, int32_t access);
GX_API int32_t GX_versioninfo_get_id(const GX_VERSIONINFO* version, int32_t* id);
GX_API int32_t GX_versioninfo_get_parent_id(const GX_VERSIONINFO* version, int32_t* parent_id);
GX_API int32_t GX_versioninfo_get_state_id64(const GX_VERSIONINFO* version, int64_t* state_id);
GX_API int32_t GX_versioninfo_get_state_id(const GX_VERSIONINFO* version, int32_t* state_id);
GX_API int32_t GX_versioninfo_set_state_id64(GX_VERSIONINFO* version, int64_t state_id);
GX_API int32_t GX_versioninfo_set_state_id(GX_VERSIONINFO* version, int32_t state_id);
/* In local time. */
GX_API int32_t GX_versioninfo_get_creation_time(const GX_VERSIONINFO* version, GX_TM* created_time);
/* From 0 to 15. */
GX_API int32_t GX_versioninfo_get_mvlflag(const GX_VERSIONINFO* version, uint8_t* mvlflag);
GX_API int32_t GX_versioninfo_set_mvlflag(GX_VERSIONINFO* version, uint8_t mvlflag);
/* 1 or 0; 0 also for what is no live record. */
GX_API int32_t GX_versioninfo_has_mvlflag(const GX_VERSIONINFO* version);
GX_API int32_t GX_versioninfo_is_hidden(const GX_VERSIONINFO* version);
GX_API int32_t GX_versioninfo_set_hidden(GX_VERSIONINFO* version, int32_t is_hidden);

/* Buffers: qualified names 194, description 65. Name and owner are set each by itself, and a dot
 * would part them: a name with one is GXE_INVALID_PARAMETER unless it stands in double quotes, as
 * "\"plan 1.2\"". */
GX_API int32_t GX_versioninfo_get_nameW(const GX_VERSIONINFO* version, WChar* name);
GX_API int32_t GX_versioninfo_get_name(const GX_VERSIONINFO* version, char* name);
GX_API int32_t GX_versioninfo_set_nameW(GX_VERSIONINFO* version, const WChar* name);
GX_API int32_t GX_versioninfo_set_name(GX_VERSIONINFO* version, const char* name);
GX_API int32_t GX_versioninfo_set_ownerW(GX_VERSIONINFO* version, const WChar* owner);
GX_API int32_t GX_versioninfo_set_owner(GX_VERSIONINFO* version, const char* owner);
GX_API int32_t GX_versioninfo_get_parent_nameW(const GX_VERSIONINFO* version, WChar* parent_name);
GX_API int32_t GX_versioninfo_get_parent_name(const GX_VERSIONINFO* version, char* parent_name);
GX_API int32_t GX_versioninfo_set_parent_nameW(GX_VERSIONINFO* version, const WChar* parent_name);
GX_API int32_t GX_versioninfo_set_parent_name(GX_VERSIONINFO* version, const char* parent_name);
GX_API int32_t GX_versioninfo_get_descriptionW(const GX_VERSIONINFO* version, WChar* description);
GX_API int32_t GX_versioninfo_get_description(const GX_VERSIONINFO* version, char* description);
GX_API int32_t GX_versioninfo_set_descriptionW(GX_VERSIONINFO* version, const WChar* description);
GX_API int32_t GX_versioninfo_set_description(GX_VERSIONINFO* version, const char* description);

/*
 * Versions of a database. Records to fill are live ones. A new version needs a name and a state,
 * such as that of its parent. Take a new record for it: one that was read has the owner of that
 * version, in whose name PostgreSQL lets nobody else make one. With unique_name the server may give
 * it another name when its own is taken.
 */
GX_API int32_t GX_version_create(GX_CONNECTION* handle, const GX_VERSIONINFO* version,
                                 int16_t unique_name, GX_VERSIONINFO* result_version);
GX_API int32_t GX_version_create_in_trans(GX_CONNECTION* handle, const GX_VERSIONINFO* version,
                                          int16_t unique_name, GX_VERSIONINFO* result_version);
/* Gives a version the access, the description and the owner of the record; its name and its state
 * have functions of their own. In PostgreSQL only the owner of the store gives one to a role that
 * he hasn't himself. */
GX_API int32_t GX_version_alter(GX_CONNECTION* handle, const GX_VERSIONINFO* version);
GX_API int32_t GX_version_change_state64(GX_CONNECTION* handle, const GX_VERSIONINFO* version,
                                         int64_t new_state_id);
GX_API int32_t GX_version_change_state(GX_CONNECTION* handle, const GX_VERSIONINFO* version,
                                       int32_t new_state_id);
GX_API int32_t GX_version_change_state_in_trans64(GX_CONNECTION* handle,
                                                  const GX_VERSIONINFO* version,
                                                  int64_t new_state_id);
GX_API int32_t GX_version_change_state_in_trans(GX_CONNECTION* handle,
                                                const GX_VERSIONINFO* version,
                                                int32_t new_state_id);
GX_API int32_t GX_version_deleteW(GX_CONNECTION* handle, const WChar* version);
GX_API int32_t GX_version_delete(GX_CONNECTION* handle, const char* version);
GX_API int32_t GX_version_renameW(GX_CONNECTION* handle, const WChar* old_name,
                                  const WChar* new_name);
GX_API int32_t GX_version_rename(GX_CONNECTION* handle, const char* old_name, const char* new_name);
GX_API int32_t GX_version_get_infoW(GX_CONNECTION* handle, const WChar* name,
                                    GX_VERSIONINFO* version);
GX_API int32_t GX_version_get_info(GX_CONNECTION* handle, const char* name,
                                   GX_VERSIONINFO* version);
GX_API int32_t GX_version_get_info_by_id(GX_CONNECTION* handle, int32_t id,
                                         GX_VERSIONINFO* version);
/* The versions that a condition on their table chooses, or all. None makes the list null. */
GX_API int32_t GX_version_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                         GX_VERSIONINFO*** version_list, int32_t* count);
GX_API int32_t GX_version_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                                        GX_VERSIONINFO*** version_list, int32_t* count);
GX_API void GX_version_free_info_list(int32_t count, GX_VERSIONINFO** version_list);

/* Locks. The mode is shared or exclusive; a listing may also tell of exclusive ones of the
 * server's. */
enum {
  GX_VERSION_SHARED_LOCK = 0,
  GX_VERSION_EXCLUSIVE_LOCK = 1,
  GX_VERSION_EXCLUSIVE_AUTOLOCK = 2
};
typedef struct GX_VERSION_LOCK_A {
  char username[133];
  int32_t lock_type;
} GX_VERSION_LOCK_A;
GX_RECORD_SIZE(GX_VERSION_LOCK_A, 140);

GX_API int32_t GX_version_lockW(GX_CONNECTION* handle, const WChar* version, int16_t lock_mode);
GX_API int32_t GX_version_lock(GX_CONNECTION* handle, const char* version, int16_t lock_mode);
GX_API int32_t GX_version_free_lockW(GX_CONNECTION* handle, const WChar* version);
GX_API int32_t GX_version_free_lock(GX_CONNECTION* handle, const char* version);
GX_API int32_t GX_version_get_locksW(GX_CONNECTION* handle, const WChar* version,
                                     int32_t* num_locks, GX_VERSION_LOCK** locks);
GX_API int32_t GX_version_get_locks(GX_CONNECTION* handle, const char* version, int32_t* num_locks,
                                    GX_VERSION_LOCK_A** locks);
GX_API void GX_version_free_locksW(GX_VERSION_LOCK* lock_list, int32_t lock_count);
GX_API void GX_version_free_locks(GX_VERSION_LOCK_A* lock_list, int32_t lock_count);

/* The version that the session's SQL sees from now on. GXE_DBMS_UNSUPPORTED where SQL knows none.
 */
GX_API int32_t GX_version_set_current_versionW(GX_CONNECTION* handle, const WChar* version_name);
GX_API int32_t GX_version_set_current_version(GX_CONNECTION* handle, const char* version_name);

#endif
