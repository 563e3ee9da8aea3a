/*
 * kob: geographic data in an ordinary relational database. This header brings the whole interface;
 * each header under kob/ can be included alone. Most applications need no more than these:
 *
 *   Open a store                 connection.h   GX_connection_create
 *   Make a table                 table.h        GX_table_create
 *   Give it a column of shapes   layer.h        GX_layer_create
 *   Write rows                   stream.h       GX_stream_insert_table, _set_..., _execute, _close
 *   Change or delete one row     stream.h       GX_stream_set_row64, GX_stream_delete_row64
 *   Load a million rows          stream.h       GX_stream_set_write_mode, within a transaction
 *   Read rows                    stream.h       GX_stream_query, _execute, _fetch, _get_...
 *   Read them by SQL             stream.h       GX_stream_prepare_sql
 *   Only those in an area        stream.h       GX_stream_set_spatial_constraints64
 *   Say what coordinates mean    coordref.h     GX_coordref_create, GX_coordref_set_by_id
 *   Make, measure and overlay    shape_constructors.h, shape_queries.h, shape_relations.h
 *
 * Rows have ids, by which they are read, changed and deleted. In a SQLite store a column that is
 * declared as INTEGER PRIMARY KEY holds them; where the library shall give them, and for versions,
 * archives and row locks, the table is registered (registration.h).
 *
 * CREATE TABLE in SQL means the same in each store: integer has 32 bits, and date, timestamp, uuid
 * are what PostgreSQL means by them. Other programs see dates in a SQLite store as Julian days,
 * and compare them with julianday('2021-01-31'). Who wants texts there declares text.
 *
 * Several people who edit for days without seeing each other's half-done work take versions
 * (state.h), where one edit can grow from another and be merged with any; or branches (branch.h),
 * where the table that everybody sees stays an ordinary one, which any SQL reads and changes.
 *
 * What lies nearest to a place: a window around it that grows until it holds enough. Only what is
 * no farther than the window reaches is sure to be nearer than all that lies outside. Both are in
 * metres, also where coordinates are degrees, of which one to the east is shorter than one to the
 * north. No place of the earth is farther than 20,004 km.
 *
 *   for (double reach = 100; reach < 4e7; reach *= 2) {
 *     GX_shape_generate_buffer_using_units(place, "meters", reach * 1.01, 0, 0, window);
 *     ... query with `window` as filter; of each row
 *         GX_shape_calculate_distance_in_units(place, shape, "meters", &distance, 1);
 *     if (number_of_rows_with_a_distance_up_to_reach >= wanted) break;
 *   }
 *
 * Rules that hold everywhere:
 *
 *   - A function answers with a status: 0 is success, -1000 and below a warning, all else a
 *     failure, and so are GXE_DBMS_UNSUPPORTED, GXE_OBJECT_NOT_FOUND, GXE_SCHEMA_CHANGED, and
 *     GXE_DEADLOCK_VICTIM, after which nothing of the transaction is stored. error.h has texts and
 *     reasons.
 *   - With W texts are UTF-16, without it UTF-8. With 64 ids of rows have 64 bits.
 *   - What X_create or X_get_list gives, X_free or X_free_list takes back.
 *   - Null where something is needed gives a status, never a crash.
 *   - A function of yours that is called back returns. When its thread is ended there, as by
 *     pthread_exit, the whole process ends.
 */
#ifndef KOB_H
#define KOB_H

/* Connections, and what is known of them */
#include "kob/connection.h"
#include "kob/connection_info.h"
#include "kob/connection_names.h"
#include "kob/connection_pool.h"
#include "kob/connection_session.h"
#include "kob/connection_settings.h"
#include "kob/connection_user.h"
#include "kob/database.h"
#include "kob/error.h"
#include "kob/release.h"
#include "kob/sequence.h"
#include "kob/trace.h"
#include "kob/uuid.h"

/* Tables */
#include "kob/column.h"
#include "kob/column_statistics.h"
#include "kob/fulltext.h"
#include "kob/grantees.h"
#include "kob/key_set.h"
#include "kob/locator.h"
#include "kob/log_file.h"
#include "kob/metadata.h"
#include "kob/privileges.h"
#include "kob/registration.h"
#include "kob/roles.h"
#include "kob/row_ids.h"
#include "kob/table.h"
#include "kob/table_cells.h"
#include "kob/table_constraint.h"
#include "kob/table_index.h"
#include "kob/table_metadata.h"
#include "kob/table_services.h"
#include "kob/table_upkeep.h"
#include "kob/view.h"

/* Layers: columns of shapes */
#include "kob/column_spatial_index.h"
#include "kob/extent.h"
#include "kob/extent_stats_query.h"
#include "kob/layer.h"
#include "kob/layer_access.h"
#include "kob/layer_attributes.h"
#include "kob/layer_grid.h"
#include "kob/layer_statistics.h"
#include "kob/shape_check.h"
#include "kob/spatial_index.h"
#include "kob/spatial_reference.h"
#include "kob/spatial_type.h"
#include "kob/statistics.h"

/* Rows: written, read, searched */
#include "kob/analysis.h"
#include "kob/analysis_info.h"
#include "kob/constraint.h"
#include "kob/file.h"
#include "kob/import_tools.h"
#include "kob/query.h"
#include "kob/sql_fragments.h"
#include "kob/stream.h"
#include "kob/stream_server.h"
#include "kob/stream_shapes.h"

/* Shapes, without a database */
#include "kob/aggregate_lod.h"
#include "kob/cell_codes.h"
#include "kob/coordref.h"
#include "kob/date.h"
#include "kob/point_table.h"
#include "kob/projection.h"
#include "kob/shape.h"
#include "kob/shape_constructors.h"
#include "kob/shape_editing.h"
#include "kob/shape_forms.h"
#include "kob/shape_properties.h"
#include "kob/shape_queries.h"
#include "kob/shape_relations.h"
#include "kob/shape_table.h"

/* Rasters */
#include "kob/raster.h"
#include "kob/raster_band.h"
#include "kob/raster_column.h"
#include "kob/raster_info.h"
#include "kob/raster_query.h"
#include "kob/raster_stream.h"
#include "kob/raster_transform.h"
#include "kob/raster_value.h"

/* XML documents */
#include "kob/xml.h"
#include "kob/xml_column.h"
#include "kob/xml_index.h"
#include "kob/xml_schema.h"

/* Versions of tables */
#include "kob/archive.h"
#include "kob/branch.h"
#include "kob/branch_upkeep.h"
#include "kob/lock.h"
#include "kob/state.h"
#include "kob/table_branches.h"
#include "kob/table_lock.h"
#include "kob/version.h"

/* For administrators */
#include "kob/dizova.h"
#include "kob/instance.h"
#include "kob/instance_manager.h"
#include "kob/instance_text.h"
#include "kob/server.h"
#include "kob/setup.h"
#include "kob/version_history.h"

/* What all of them start from */
#include "kob/types.h"

#endif
