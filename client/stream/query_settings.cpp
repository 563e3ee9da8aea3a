// Settings of a stream: which rows its queries see, and how shapes come back.
#include "base/geometry/tq.h"
#include "base/projection/ku.h"
#include "base/protocol/coordref_record.h"
#include "base/system/dbms.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/no_server.h"
#include "client/stream/stream.h"
#include "client/trace/traced.h"
#include "kob/layer.h"
#include "kob/raster.h"

namespace kob {
namespace {

// Only kExecute and kFetch count. A setter that must also refuse kInitialize or kFinished tests
// for it itself, as check_undefined and set_logfile do.
bool is_running(const Stream& stream) {
  return stream.status == kExecute || stream.status == kFetch;
}

// For what must be known before a query is defined.
int32_t check_undefined(const Stream& stream) {
  // In kInitialize the stream already has its definition, so it is too late there as well;
  // kInactive and kFinished pass.
  return stream.status == kInitialize || is_running(stream) ? GXE_STREAM_IN_PROGRESS : GXE_SUCCESS;
}

// --- Versions ---

int32_t check_differences(Request& r, int64_t source, int64_t differences, int32_t type) {
  if (type < 0 || type > 11) return GXE_INVALID_PARAMETER;
  // The oldest release that knows the type: 5 needs none in particular, 7 needs 90001, 9 needs
  // 90002 and 11 needs kWideStates. The test for 11 has to come first, as the one for 8 and above
  // would take it too.
  const int32_t since = type == 11 ? kWideStates : type >= 8 ? 90002 : type == 7 ? 90001 : 0;
  if (int32_t status = r.needs(since)) return status;
  // Type 0 compares nothing, so differences is ignored: source 0 with differences 0 is not
  // GXE_SAME_STATE.
  if (type == 0) return GXE_SUCCESS;
  if (differences < 0) return GXE_INVALID_STATE_ID;
  return differences == source ? GXE_SAME_STATE : GXE_SUCCESS;
}

// The ids are checked before the status of the stream, so a wrong id is reported as such even
// while a query runs. The driver or the server is told last, and a refused call sends nothing.
int32_t set_state(GX_STREAM* handle, int64_t source, int64_t differences, int32_t type) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    const int32_t dbms = r.connection().dbms_id;
    const bool has_base_only = dbms == kSqlite || dbms == kHana;
    // Of the negative ids, -2 passes on each database, but -1 only on kSqlite and kHana. On
    // kOracle it gives GXE_INVALID_STATE_ID.
    if (source < 0 && source != -2 && !(source == -1 && has_base_only)) return GXE_INVALID_STATE_ID;
    if (int32_t status = check_differences(r, source, differences, type)) return status;
    if (int32_t status = check_undefined(stream)) return status;
    const bool is_base = source == 0 || source == -1;
    if (has_base_only && is_base && type == 0) {
      // On a new stream of a server, state 0 returns here without a message. After state 7 was
      // set, -1 goes on and is sent as 0; a second -1 returns here again.
      if (!stream.reads_state) return GXE_SUCCESS;
      source = 0;  // the server still has the state of before
    }
    // Type 0 let any value through above. Replacing it by -1 keeps a meaningless number out of the
    // range check and out of the message.
    const int64_t other = type == 0 ? -1 : differences;
    if (r.driver()) return r.driver()->stream_set_state(stream.id, source, differences, type);
    // A status from needs() means an older server, which takes 32 bits: 2147483647 still fits,
    // 2147483648 is refused. Testing the larger id is enough, since neither can be below -2 by
    // now.
    if (r.needs(kWideStates) && std::max(source, other) > INT32_MAX) return GXE_INVALID_ID_RANGE;
    const int32_t status = r.call(Command::StreamSetState, stream.id, sized(source, kWideStates),
                                  sized(other, kWideStates), type);
    // Noted only once the server has agreed. After a failed call the note still tells of the state
    // that was set before.
    if (status == GXE_SUCCESS) stream.reads_state = !is_base;
    return status;
  });
}

// The last second of 30 December 9999 and what comes after it. What is no number is refused, too.
bool is_moment(double moment, bool has_end) {
  constexpr double kEnd = 2958464.99999;
  // Comparisons with NaN are false, so it fails either test. The strict less-than also refuses
  // kEnd itself; without an end even infinity passes.
  return has_end ? moment < kEnd : moment == moment;
}

int32_t set_branch_moment(GX_STREAM* handle, int32_t branch, double from, double to, int32_t type) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (branch < 0) return GXE_INVALID_BRANCH_ID;
    if (type < 0 || type > 11) return GXE_INVALID_PARAMETER;
    // With types 0 and 10, a from of 0 is good for branch 0 only. Type 7 is not held to this
    // although it is sent as 0, because the test sees the type the caller gave.
    if ((type == 0 || type == 10) && from == 0 && branch != 0) return GXE_INVALID_BRANCH_MOMENT;
    // Type 8 may reach to the very end: its moments can be 2958464.99999, which is refused for any
    // other type.
    const bool has_end = type != 8;
    if (!is_moment(from, has_end) || !is_moment(to, has_end)) return GXE_INVALID_BRANCH_MOMENT;
    if (int32_t status = check_undefined(stream)) return status;
    // Only the message changes for type 7, not the checks. Branch 3 from 40000 to 50000 goes out
    // as branch 0, the same two moments and type 0.
    const bool is_default = type == 7;
    // Both moments form one argument, from before to. If the first can't be written, its status is
    // returned and the second isn't tried.
    const auto moments = sent([&](CHANLSYS* channel) {
      const int32_t status = CH_write_oledate(channel, from);
      return status ? status : CH_write_oledate(channel, to);
    });
    return r.call(Command::StreamSetBranchMoment, stream.id, is_default ? 0 : branch, moments,
                  is_default ? 0 : type);
  });
}

// --- Which rows are found ---

int32_t set_srid_filter(GX_STREAM* handle, int32_t srid) {
  // This setter and set_state look for a driver and come in through any_stream_call. The others
  // here speak to the server or the stream alone and use stream_call.
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    if (srid < -1) return GXE_INVALID_PARAMETER;
    // Once a query is defined, only prepared SQL still takes the filter. A finished stream passes,
    // unlike in set_logfile.
    if (stream.status == kInitialize && stream.operation != kPreparedSql)
      return GXE_INVALID_STREAM_OPERATION;
    if (is_running(stream)) return GXE_STREAM_IN_PROGRESS;
    if (r.driver()) return r.driver()->stream_set_srid_filter(stream.id, srid);
    return r.call(Command::SetSridFilter, stream.id, srid);
  });
}

int32_t set_logfile(GX_STREAM* handle, GX_LOG log, int32_t logfile_only) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (log < 0) return GXE_INVALID_PARAMETER;
    if (is_running(stream) || stream.status == kFinished) return GXE_STREAM_IN_PROGRESS;
    if (stream.status == kInitialize) {
      if (stream.operation == kPreparedSql || stream.operation == kPredefinedQuery)
        return GXE_INVALID_STREAM_OPERATION;
      // A stream that writes rows may have a log, but not together with logfile_only.
      if (stream.writes_rows() && logfile_only) return GXE_INVALID_PARAMETER;
    }
    const int32_t status = r.call(Command::SetLogFile, stream.id, log, logfile_only);
    // Follows the server's answer, so a refused log leaves the old value.
    if (status == GXE_SUCCESS) stream.logfile_only = logfile_only != 0;
    return status;
  });
}

// --- Shapes ---

// A column that is or will be described, by its number from 1.
int32_t check_column(const Stream& stream, int16_t column, bool has_right_operation) {
  if (stream.status == kInitialize && !has_right_operation) return GXE_INVALID_STREAM_OPERATION;
  if (stream.status != kInitialize && stream.status != kInactive) return GXE_OUT_OF_SEQUENCE;
  // In kInactive the number of columns isn't known, so column 3 passes. In kInitialize with two
  // columns it gives GXE_INVALID_PARAMETER. A caller that goes on to use the column here must
  // compare it with num_columns itself.
  const bool is_beyond = stream.status == kInitialize && column > stream.row.num_columns;
  return column < 1 || is_beyond ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

int32_t copy_coordref(const GX_COORDREF* coordref, OwnCoordref* copy) {
  GX_COORDREF* made = nullptr;
  if (int32_t status = GX_coordref_create(&made)) return status;
  // The copy owns the new coordref before it is filled, so nothing is left behind when the
  // duplication fails.
  copy->reset(made);
  return GX_coordref_duplicate(coordref, made);
}

int32_t set_coordref(GX_STREAM* handle, int16_t column, GX_COORDREF* coordref) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    // Matters for a defined stream only: check_column doesn't look at it in kInactive.
    const bool can_take =
        stream.operation == kPreparedSql ||
        (stream.writes_rows() && stream.operation != kSetRow && stream.operation != kAnalysis);
    if (int32_t status = check_column(stream, column, can_take)) return status;
    if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
    // Has to live as long as the record below, whose lambda refers to it.
    const SentCoordref text(coordref);
    if (text.status()) return text.status();
    const auto record =
        sent([&](CHANLSYS* channel) { return CH_write_coordref(channel, text.get()); });
    // Callers count columns from 1, the server from 0.
    const int32_t status =
        r.call(Command::StreamSetCoordref, stream.id, static_cast<int16_t>(column - 1), record);
    // A column that isn't described yet has no copy here to bring up to date, so the server's
    // answer is the result.
    if (status || column > stream.row.num_columns) return status;
    // The stream's own coordref follows only after the server took the new one, so a refusal
    // leaves both as they were.
    GX_COORDREF* known = stream.columns[column - 1].coordref.get();
    return known ? GXS_map_shape_error_to_kob(TqCoordRefDuplicate(coordref, known)) : GXE_SUCCESS;
  });
}

int32_t set_output_coordref(GX_STREAM* handle, const GX_COORDREF* coordref,
                            const KU_GEOGTRAN* transformation) {
  // Nothing is sent: the setting lives in the stream, and the request stays unnamed.
  return stream_call(handle, [&](Stream& stream, Request&) {
    if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
    if (transformation && !ku_geogtran_p(transformation)) return GXE_BAD_GEOGTRAN;
    if (is_running(stream) || stream.status == kFinished) return GXE_STREAM_IN_PROGRESS;
    if (stream.status == kInitialize && (stream.writes_rows() || stream.operation == kPreparedSql ||
                                         stream.operation == kPredefinedQuery))
      return GXE_INVALID_STREAM_OPERATION;
    // Both copies are made before either member changes, so running out of memory leaves the old
    // pair in place. Without a transformation the reset puts null there, which drops an earlier
    // one.
    OwnCoordref copy;
    if (int32_t status = copy_coordref(coordref, &copy)) return status;
    KU_GEOGTRAN* clone = transformation ? ku_geogtran_clone(transformation) : nullptr;
    if (transformation && !clone) return GXE_OUT_OF_MEMORY;
    stream.output_coordref = std::move(copy);
    stream.output_transformation.reset(clone);
    return GXE_SUCCESS;
  });
}

int32_t set_dimensions(GX_STREAM* handle, int16_t column, int32_t dimensions) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    constexpr uint32_t kDimensions = GX_3D_MASK | GX_MEASURE_MASK;
    if (int32_t status = r.needs(101000)) return status;
    if (int32_t status = check_column(stream, column, stream.operation == kPreparedSql))
      return status;
    // 0 is allowed and takes both dimensions away. Any other value must have at least one of the
    // two bits.
    if (dimensions && !(dimensions & kDimensions)) return GXE_INVALID_SHAPE_TYPE_MASK;
    if (r.connection().dbms_id == kOracle) {
      if (int32_t status = r.call(Command::StreamSetShpDims, stream.id,
                                  static_cast<int16_t>(column - 1), dimensions))
        return status;
    }
    // A stream without a definition has no columns yet.
    if (column > stream.row.num_columns || stream.definition(column - 1).kob_type != GX_SHAPE_TYPE)
      return GXE_INVALID_COLUMN_TYPE;
    uint32_t& flags = stream.row.entity_flags[column - 1];
    // Both dimension bits are cleared before the wanted ones are set. With GX_MEASURE_MASK alone,
    // a column that had both loses the 3D bit and keeps its other flags; foreign bits in
    // dimensions are dropped.
    flags = (flags & ~kDimensions) | (static_cast<uint32_t>(dimensions) & kDimensions);
    stream.converts_dimensions = true;
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_stream_set_state64(GX_STREAM* stream, int64_t source_id, int64_t differences,
                              int32_t difference_type) {
  return TRACED(set_state(stream, source_id, differences, difference_type), ADR(stream),
                IN(source_id), IN(differences), IN(difference_type));
}
int32_t GX_stream_set_state(GX_STREAM* stream, int32_t source_id, int32_t differences,
                            int32_t difference_type) {
  // Widening keeps the sign, so -1 and -2 arrive unchanged. Tracing is left to the 64-bit call.
  return GX_stream_set_state64(stream, source_id, differences, difference_type);
}

int32_t GX_stream_set_branch_moment(GX_STREAM* stream, int32_t branch_id, double from_moment,
                                    double to_moment, int32_t query_type) {
  return TRACED(set_branch_moment(stream, branch_id, from_moment, to_moment, query_type),
                ADR(stream), IN(branch_id), IN(from_moment), IN(to_moment), IN(query_type));
}

int32_t GX_stream_set_srid_filter(GX_STREAM* stream, int32_t srid) {
  return TRACED(set_srid_filter(stream, srid), ADR(stream), IN(srid));
}

int32_t GX_stream_set_logfile(GX_STREAM* stream, GX_LOG fdes, int32_t logfile_only) {
  return TRACED(set_logfile(stream, fdes, logfile_only), ADR(stream), IN_AS(log, fdes),
                IN_AS(bool, logfile_only));
}

int32_t GX_stream_set_coordref(GX_STREAM* stream, int16_t column, GX_COORDREF* coordref) {
  return TRACED(set_coordref(stream, column, coordref), ADR(stream), IN(column), IN(coordref));
}

// The transformation is optional, the coordref isn't. Both are copied, so the caller keeps its
// own.
int32_t GX_stream_set_output_coordref(GX_STREAM* stream, const GX_COORDREF* coordref,
                                      const KU_GEOGTRAN* geogtran) {
  return TRACED(set_output_coordref(stream, coordref, geogtran), ADR(stream), IN(coordref),
                OPAQUE("KU_GEOGTRAN", geogtran));
}

int32_t GX_stream_set_shape_dimension(GX_STREAM* stream, int16_t column, int32_t shp_dimensions) {
  return TRACED(set_dimensions(stream, column, shp_dimensions), ADR(stream), IN(column),
                IN(shp_dimensions));
}

// Rasters are limited where they are read.
int32_t GX_stream_set_raster_constraint(GX_STREAM* stream, const GX_RASCONSTRAINT* constraint) {
  return TRACED(GXE_SUCCESS, ADR(stream), ADR(constraint));
}
