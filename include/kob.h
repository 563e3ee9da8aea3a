/*
 * kob: geographic data in an ordinary relational database. This header brings the whole interface;
 * each header under kob/ can be included alone.
 */
#ifndef KOB_H
#define KOB_H

#include "kob/analysis.h"
#include "kob/branch.h"
#include "kob/cell_codes.h"
#include "kob/column.h"
#include "kob/connection.h"
#include "kob/connection_info.h"
#include "kob/constraint.h"
#include "kob/coordref.h"
#include "kob/date.h"
#include "kob/dizova.h"
#include "kob/error.h"
#include "kob/file.h"
#include "kob/instance.h"
#include "kob/layer.h"
#include "kob/layer_grid.h"
#include "kob/lock.h"
#include "kob/metadata.h"
#include "kob/point_table.h"
#include "kob/projection.h"
#include "kob/query.h"
#include "kob/raster.h"
#include "kob/registration.h"
#include "kob/release.h"
#include "kob/server.h"
#include "kob/shape.h"
#include "kob/shape_check.h"
#include "kob/shape_constructors.h"
#include "kob/shape_editing.h"
#include "kob/shape_queries.h"
#include "kob/shape_relations.h"
#include "kob/shape_table.h"
#include "kob/spatial_index.h"
#include "kob/spatial_reference.h"
#include "kob/state.h"
#include "kob/statistics.h"
#include "kob/stream.h"
#include "kob/table.h"
#include "kob/trace.h"
#include "kob/types.h"
#include "kob/xml.h"

#endif
