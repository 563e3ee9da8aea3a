/* Instances: who uses them, what they lock, how they are set up. */
#ifndef KOB_INSTANCE_H
#define KOB_INSTANCE_H

#include "kob/date.h"
#include "kob/lock.h"
#include "kob/release.h"
#include "kob/types.h"

/* The values start at 1, so the 0 of a zeroed record is neither of the two. */
enum { GX_INSTANCE_ACCEPTING = 1, GX_INSTANCE_BLOCKING = 2 };

/* One record that the caller provides. Unlike the lists below it has no function that frees it. */
typedef struct GX_INSTANCE_STATUS {
  /* Held in the record itself, not by pointer: of the 220 bytes the two numbers behind it take 8,
     which leaves 212 for the release. */
  GX_RELEASE version;
  int32_t connections;
  int32_t system_mode;
} GX_INSTANCE_STATUS;
GX_RECORD_SIZE(GX_INSTANCE_STATUS, 220);

typedef struct GX_INSTANCE_USER {
  int32_t server_id;
  /* Users without a known process share the -1, so this number can't tell them apart or match them
     with the locks below. */
  int32_t server_process_id; /* this and direct_connect: -1 from peers that don't tell */
  int32_t start_time;
  /* As -1 is not zero, a plain truth test would take "not told" for yes; compare with the value. */
  int32_t direct_connect;
  int32_t xdr_needed;
  WChar system_name[130];
  WChar node_name[1025];
  WChar user_name[131];
} GX_INSTANCE_USER;
GX_RECORD_SIZE(GX_INSTANCE_USER, 2592);

/* Names are in WChar here also for callers with 8-bit texts, as there is no second record for
   them. Size: 8 bytes in front, 3 * 130 * 2 = 780 for the names, 8 behind, together 796. */
typedef struct GX_INSTANCEINFO {
  /* Three letters and the closing null fill the four bytes exactly. */
  char tag[4]; /* "InS" */
  int32_t instance_id;
  WChar name[130];
  WChar owner[130];
  WChar database[130];
  uint32_t creation_date;
  int32_t status;
} GX_INSTANCEINFO;
GX_RECORD_SIZE(GX_INSTANCEINFO, 796);

/* What lock_type of a lock on a layer says. */
enum {
  /* 0 is a real kind of lock, so a zeroed record looks like a read lock on a layer and can't stand
     for "no lock". */
  GX_INSTANCE_LAYER_READ_LOCK = 0,
  GX_INSTANCE_LAYER_WRITE_LOCK = 1,
  GX_INSTANCE_AREA_READ_LOCK = 2,
  GX_INSTANCE_AREA_WRITE_LOCK = 3,
  GX_INSTANCE_AUTO_LOCK = 4
};

/* layer_id ends at byte 6 and lock_type begins at 8, so two bytes of padding lie between them: 4 +
   2 + 2 + 4 = 12. */
typedef struct GX_INSTANCE_LOCK {
  int32_t server_process_id;
  int16_t layer_id;
  int32_t lock_type;
} GX_INSTANCE_LOCK;
GX_RECORD_SIZE(GX_INSTANCE_LOCK, 12);

/* The 64-bit state_id has to begin at a multiple of 8: four bytes of padding come before it and
   six after lock_type, which makes 24 where the other lock records have 12. */
typedef struct GX_INSTANCE_STATE_LOCK {
  int32_t server_process_id;
  int64_t state_id;
  int16_t lock_type;
} GX_INSTANCE_STATE_LOCK;
GX_RECORD_SIZE(GX_INSTANCE_STATE_LOCK, 24);

typedef struct GX_INSTANCE_TABLE_LOCK {
  int32_t server_process_id;
  int32_t registration_id;
  /* 16 bits here, but 32 in GX_INSTANCE_LOCK; two bytes of padding follow to reach 12. */
  int16_t lock_type;
} GX_INSTANCE_TABLE_LOCK;
GX_RECORD_SIZE(GX_INSTANCE_TABLE_LOCK, 12);

typedef struct GX_INSTANCE_VERSION_LOCK {
  int32_t server_process_id;
  int32_t version_id;
  int16_t lock_type;
} GX_INSTANCE_VERSION_LOCK;
GX_RECORD_SIZE(GX_INSTANCE_VERSION_LOCK, 12);

/* Counters of one server process. */
typedef struct GX_INSTANCE_STATS {
  int32_t pid;
  int32_t reads, writes, operations, locks;
  int32_t partial_shapes, buffers, buffered_shapes, buffered_kilobytes;
} GX_INSTANCE_STATS;
GX_RECORD_SIZE(GX_INSTANCE_STATS, 36);

/* 27 numbers of 4 bytes come before the paths. GX_INSTANCE_CONFIG_A (instance_text.h) has them as
   one array, so a number that is added or taken away here must change its length there too. */
typedef struct GX_INSTANCE_CONFIG {
  int32_t max_connections, max_locks;
  /* The reserved fields are named after their byte offset: two numbers of 4 bytes come before this
     one, 16 before reserved64. They keep the fields behind them in place. */
  int32_t reserved8[3];
  int32_t child_timeout;
  int32_t min_net_block_size, max_net_block_size, min_net_obj_count;
  int32_t max_mem_dissolve, max_blob_size, max_mem_blob;
  int32_t auto_commit_freq, max_init_feats, max_distinct, max_streams;
  int32_t reserved64;
  int32_t max_layers, max_registrations;
  int32_t reserved76;
  int32_t shape_point_buf_size, attribute_buf_size, blob_buf_size;
  int32_t reserved92;
  int32_t max_array_size, max_array_bytes, max_time_diff;
  WChar home_path[512], log_path[512], tmp_path[512];
  /* At 108 + 3 * 512 * 2 = 3180, so that the 64-bit field behind it falls on 3184 without padding. */
  int32_t dbms_id;
  int64_t reserved3184;
  int32_t client_count;
  int32_t state_caching, tcp_keepalive, instance_read_only;
  /* Test for 32: any other value, 0 included, means 64. */
  int32_t default_precision; /* 32, else 64 */
  int32_t state_autolocking;
} GX_INSTANCE_CONFIG;
GX_RECORD_SIZE(GX_INSTANCE_CONFIG, 3216);
GX_FIELD_AT(GX_INSTANCE_CONFIG, home_path, 108);
GX_FIELD_AT(GX_INSTANCE_CONFIG, client_count, 3192);

/* With 8-bit texts. */
typedef struct GX_INSTANCE_STATUS_A {
  GX_RELEASE_A version;
  int32_t connections;
  int32_t system_mode;
} GX_INSTANCE_STATUS_A;
GX_RECORD_SIZE(GX_INSTANCE_STATUS_A, 124);

/* The fields of GX_INSTANCE_USER in the same order. 20 bytes of numbers and 1286 of text make
   1306, rounded up to 1308 for the alignment of the numbers. */
typedef struct GX_INSTANCE_USER_A {
  int32_t server_id, server_process_id, start_time, direct_connect, xdr_needed;
  char system_name[130];
  char node_name[1025];
  char user_name[131];
} GX_INSTANCE_USER_A;
GX_RECORD_SIZE(GX_INSTANCE_USER_A, 1308);

/*
 * What goes on in the instance behind a connection. Each list is the caller's, and goes back with
 * the function below its own. There is no list, and the count is 0, when there is nothing to tell
 * and after a failure.
 */
GX_API int32_t GX_connection_get_instance_layerlocks(GX_CONNECTION* connection,
                                                     GX_INSTANCE_LOCK** lock_list_addr,
                                                     int32_t* lock_count_addr);
GX_API void GX_instance_free_locks(GX_INSTANCE_LOCK* lock_list, int32_t lock_count);
/* Gives an array of pointers to records, where the other lock lists are arrays of the records
   themselves. */
GX_API int32_t GX_connection_get_instance_objectlocks(GX_CONNECTION* connection,
                                                      GX_OBJECTLOCKINFO*** lock_list_addr,
                                                      int32_t* lock_count_addr);
/* Takes the count first, unlike the other functions here that free locks. */
GX_API void GX_objectlock_free_list(int32_t count, GX_OBJECTLOCKINFO** objectlock_list);
GX_API int32_t GX_connection_get_instance_statelocks(GX_CONNECTION* connection,
                                                     GX_INSTANCE_STATE_LOCK** lock_list_addr,
                                                     int32_t* lock_count_addr);
GX_API void GX_instance_free_state_locks(GX_INSTANCE_STATE_LOCK* lock_list, int32_t lock_count);
GX_API int32_t GX_connection_get_instance_tablelocks(GX_CONNECTION* connection,
                                                     GX_INSTANCE_TABLE_LOCK** lock_list_addr,
                                                     int32_t* lock_count_addr);
GX_API void GX_instance_free_table_locks(GX_INSTANCE_TABLE_LOCK* lock_list, int32_t lock_count);
GX_API int32_t GX_connection_get_instance_versionlocks(GX_CONNECTION* connection,
                                                       GX_INSTANCE_VERSION_LOCK** lock_list_addr,
                                                       int32_t* lock_count_addr);
GX_API void GX_instance_free_version_locks(GX_INSTANCE_VERSION_LOCK* lock_list, int32_t lock_count);
GX_API int32_t GX_connection_get_instance_statistics(GX_CONNECTION* connection,
                                                     GX_INSTANCE_STATS** stats_list_addr,
                                                     int32_t* stats_count_addr);
GX_API void GX_instance_free_statistics(GX_INSTANCE_STATS* stats_list, int32_t stats_count);
GX_API int32_t GX_connection_get_instance_usersW(GX_CONNECTION* connection,
                                                 GX_INSTANCE_USER** user_list_addr,
                                                 int32_t* user_count_addr);
/* The records differ in size, 2592 bytes against 1308, so a list must go back to the function of
   its own kind of text. */
GX_API void GX_instance_free_usersW(GX_INSTANCE_USER* user_list, int32_t user_count);
GX_API int32_t GX_connection_get_instance_users(GX_CONNECTION* connection,
                                                GX_INSTANCE_USER_A** user_list_addr,
                                                int32_t* user_count_addr);
GX_API void GX_instance_free_users(GX_INSTANCE_USER_A* user_list, int32_t user_count);

GX_API int32_t GX_connection_get_instance_statusW(GX_CONNECTION* connection,
                                                  GX_INSTANCE_STATUS* status);
GX_API int32_t GX_connection_get_instance_status(GX_CONNECTION* connection,
                                                 GX_INSTANCE_STATUS_A* status);

/* The instances that a database holds. The records live as long as their list. */
GX_API int32_t GX_connection_get_instance_list(GX_CONNECTION* handle,
                                               GX_INSTANCEINFO*** instance_list,
                                               int32_t* instance_count);
/* The count comes first here too. A pointer taken out of the list must not be used after this;
   copy what is needed before. */
GX_API void GX_instance_free_instance_list(int32_t instance_count, GX_INSTANCEINFO** instance_list);
GX_API int32_t GX_instanceinfo_get_id(const GX_INSTANCEINFO* instance, int32_t* instance_id);
/* 1 for the database's main instance, 2 for another. */
GX_API int32_t GX_instanceinfo_get_type(const GX_INSTANCEINFO* instance, int32_t* instance_type);
/* Room for 130 characters. */
GX_API int32_t GX_instanceinfo_get_nameW(const GX_INSTANCEINFO* instance, WChar* name);
/* The record has its name in WChar, so this one converts it to 8-bit text. */
GX_API int32_t GX_instanceinfo_get_name(const GX_INSTANCEINFO* instance, char* name);
/* In local time; all 0 when it is not known. */
GX_API int32_t GX_instanceinfo_get_creation_date(const GX_INSTANCEINFO* instance, GX_TM* date);

#endif
