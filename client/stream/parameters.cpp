// Values for the markers of a statement, a query or a clause, which are sent each time the stream
// executes.
#include "client/stream/parameters.h"

#include <algorithm>
#include <cstring>

#include "base/protocol/query_record.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/table_record.h"
#include "base/system/date.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/stream/define.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"

namespace kob {

int32_t check_markers(const Stream& stream) {
  const bool are_bound = std::ranges::all_of(
      stream.parameters, [](const StreamParameter& parameter) { return parameter.indicator; });
  return are_bound ? GXE_SUCCESS : GXE_COLUMN_NOT_BOUND;
}

static std::vector<GX_INPUT_DESC> descriptions_of(const std::vector<StreamParameter>& parameters) {
  std::vector<GX_INPUT_DESC> descriptions;
  for (const StreamParameter& parameter : parameters) descriptions.push_back(parameter.description);
  return descriptions;
}
std::vector<GX_INPUT_DESC> parameter_descriptions(const Stream& stream) {
  return descriptions_of(stream.parameters);
}

std::vector<StreamParameter> parameters_of(const GX_QUERYINFO& query) {
  std::vector<StreamParameter> parameters;
  for (int16_t i = 0; i < query.num_markers; ++i) {
    const GX_PARAMETER_SLOT slot = query.bound_values ? query.bound_values[i] : GX_PARAMETER_SLOT{};
    parameters.push_back({query.markers[i], slot.value, slot.indicator, slot.use_alternative != 0});
  }
  return parameters;
}

int32_t write_parameter_descriptions(CHANLSYS* channel, const Stream& stream) {
  const std::vector<GX_INPUT_DESC> descriptions = parameter_descriptions(stream);
  return CH_write_input_desc(channel, static_cast<int16_t>(descriptions.size()),
                             descriptions.data());
}

// --- Values for an execution ---

int32_t ParameterValues::gather(const std::vector<StreamParameter>& parameters) {
  const size_t count = parameters.size();
  descriptions_ = descriptions_of(parameters);
  slots_.assign(count, {});
  texts_.resize(count);
  dates_.resize(count);
  for (size_t i = 0; i < count; ++i) {
    const StreamParameter& parameter = parameters[i];
    if (!parameter.indicator) return GXE_COLUMN_NOT_BOUND;
    slots_[i].value = parameter.value;
    slots_[i].indicator = parameter.indicator;
    if (*parameter.indicator != GX_VALUE_PRESENT) continue;
    if (!parameter.value) return GXE_NULL_POINTER;
    if (int32_t status = take_text(parameter, i)) return status;
    if (parameter.description.kob_type == GX_DATE_TYPE) take_date(i);
  }
  row_.num_parameters = static_cast<int16_t>(count);
  row_.parameter_descs = descriptions_.data();
  row_.parameters = slots_.data();
  return GXE_SUCCESS;
}

int32_t ParameterValues::gather(Stream& stream) {
  const int32_t status = gather(stream.parameters);
  if (!refused_.empty()) explain(stream, refused_);
  return status;
}

int32_t ParameterValues::take_text(const StreamParameter& parameter, size_t i) {
  const auto refuse = [&](const char* why) {
    refused_ = "the text of marker " + std::to_string(i + 1) + why;
    return GXE_INVALID_COLUMN_VALUE;
  };
  const int32_t type = parameter.description.kob_type;
  if (type != GX_STRING_TYPE && type != GX_NSTRING_TYPE && type != GX_UUID_TYPE) return GXE_SUCCESS;
  if (parameter.narrow && type != GX_NSTRING_TYPE) {
    const auto wide = widen(static_cast<const char*>(parameter.value));
    if (!wide) return refuse(" is not in UTF-8");
    texts_[i] = *wide;
    slots_[i].value = texts_[i].data();
  }
  const auto* text = static_cast<const WChar*>(slots_[i].value);
  if (type == GX_UUID_TYPE && !GXS_is_uuid_string(text))
    return refuse(" is no UUID: write {00001EEF-1234-4321-ABCD-000000000001}");
  if (type != GX_UUID_TYPE && GXS_wstrlen(text) > parameter.description.size)
    return refuse(" is longer than it was bound");
  return GXE_SUCCESS;
}

// Older servers want its parts.
void ParameterValues::take_date(size_t i) {
  double date;
  memcpy(&date, slots_[i].value, sizeof date);
  int32_t milliseconds = 0;
  GXS_TmFromOleDate(date, &milliseconds, &dates_[i]);
  slots_[i].alternative = &dates_[i];
}

int32_t ParameterValues::write(const Stream& stream, CHANLSYS* channel) const {
  if (Request(stream.connection).needs(kMarkers)) return GXE_SUCCESS;
  const bool is_first = stream.status == kInitialize;
  const bool has_descriptions = stream.operation == kSetRow || stream.operation == kUpdateTable ||
                                stream.operation == kDeleteTable;
  if (is_first && has_descriptions)
    if (int32_t status = write_parameter_descriptions(channel, stream)) return status;
  return stream.parameters.empty() ? GXE_SUCCESS : GXS_write_parameter_data(channel, &row_);
}

int32_t ParameterValues::write_question(const GX_QUERYINFO& query, CHANLSYS* channel) const {
  if (!row_.num_parameters || channel->release < kValuesOfQuestions)
    return CH_write_query_info(channel, &query);
  GX_QUERYINFO told = query;
  std::vector<GX_INPUT_DESC> markers = descriptions_;
  for (GX_INPUT_DESC& marker : markers) marker.flags |= kValueFollows;
  told.markers = markers.data();
  const int32_t status = CH_write_query_info(channel, &told);
  return status ? status : GXS_write_parameter_data(channel, &row_);
}

// --- Binding ---

namespace {

int32_t check_parameters(const Stream& stream, Request& r, int32_t release) {
  if (int32_t status = r.needs(release)) return status;
  if (stream.status == kClosed || stream.status == kFetch) return GXE_OUT_OF_SEQUENCE;
  switch (stream.operation) {
    case kLayerQuery:
    case kLogQuery:
    case kNoOperation:
    case kUpdateTable:
    case kDeleteTable:
    case kPredefinedQuery:
      return GXE_SUCCESS;
    default:
      return GXE_INVALID_STREAM_OPERATION;
  }
}

// The server knows the markers of a query with its definition, those of updates and deletions with
// their first success. From then on it waits for values of these types and no others.
bool server_knows_markers(const Stream& stream) {
  return stream.status > kInitialize ||
         (stream.status == kInitialize &&
          (stream.operation == kLayerQuery || stream.operation == kLogQuery));
}

bool is_same_marker(const GX_INPUT_DESC& a, const GX_INPUT_DESC& b) {
  const bool is_sized = a.kob_type == GX_STRING_TYPE || a.kob_type == GX_NSTRING_TYPE;
  return a.kob_type == b.kob_type && (!is_sized || a.size == b.size);
}

int32_t bind_parameter(GX_STREAM* handle, int16_t position, const StreamParameter& parameter) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    if (int32_t status = check_parameters(stream, r, kMarkers)) return status;
    if (position < 1) return GXE_INVALID_PARAMETER;
    if (!parameter.indicator) return GXE_NULL_POINTER;
    if (!is_marker_type(parameter.description.kob_type)) return GXE_INVALID_COLUMN_TYPE;
    const bool is_new = static_cast<size_t>(position) > stream.parameters.size();
    if (server_knows_markers(stream)) {
      if (is_new) return GXE_INVALID_PARAMETER;
      if (!is_same_marker(stream.parameters[position - 1].description, parameter.description))
        return GXE_TYPE_MISMATCH;
    }
    if (is_new) stream.parameters.resize(position);
    stream.parameters[position - 1] = parameter;
    return GXE_SUCCESS;
  });
}

int32_t set_bind_info(GX_STREAM* handle, int16_t position, int32_t flags) {
  return any_stream_call(handle, [&](Stream& stream, Request& r) {
    if (int32_t status = check_parameters(stream, r, 109153)) return status;
    if (position < 1 || static_cast<size_t>(position) > stream.parameters.size() ||
        (flags != 2 && flags != 4))
      return GXE_INVALID_PARAMETER;
    stream.parameters[position - 1].description.flags |= flags;
    return GXE_SUCCESS;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

#define KOB_DYNAMIC_BIND(function, is_narrow)                                                  \
  int32_t function(GX_STREAM* stream, int16_t position, int32_t kob_type, int32_t length,      \
                   void* data, uint16_t* indicator) {                                          \
    return TRACED_AS(                                                                          \
        "GX_stream_bind_dynamic_sql",                                                          \
        bind_parameter(stream, position, {{kob_type, length, 0}, data, indicator, is_narrow}), \
        ADR(stream), IN(position), IN(kob_type), IN(length), OPAQUE("void", data),             \
        OPAQUE("SHORT", indicator));                                                           \
  }
KOB_DYNAMIC_BIND(GX_stream_set_dynamic_bindW, false)
KOB_DYNAMIC_BIND(GX_stream_set_dynamic_bind, true)
#undef KOB_DYNAMIC_BIND
int32_t GX_stream_set_dynamic_bind_info(GX_STREAM* stream, int16_t column, int32_t bind_info) {
  return TRACED(set_bind_info(stream, column, bind_info), ADR(stream), IN(column), IN(bind_info));
}
