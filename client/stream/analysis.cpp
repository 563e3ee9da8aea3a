#include "client/stream/analysis.h"

#include <list>
#include <vector>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/feature_record.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/table_record.h"
#include "client/connection/coordsys_text.h"
#include "client/stream/define.h"
#include "client/stream/input_shape.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"
#include "kob/analysis.h"

namespace kob {
namespace {

// What can't be written must be known before the server waits for it.
int32_t check_text(TextView text) {
  return is_text(text.data(), text.size()) ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

// Servers find analyses by the last part of a path.
int32_t find_name(const WChar* given, const WChar** name) {
  constexpr size_t kLongest = 511;
  TextView text = view(given);
  for (const WChar separator : {u'\\', u'/'})
    if (const size_t at = text.rfind(separator); at != text.npos) text = text.substr(at + 1);
  if (text.empty() || text.size() > kLongest) return GXE_INVALID_PARAMETER;
  *name = text.data();
  return check_text(text);
}

// --- Input values ---

bool is_input_type(int32_t type) {
  return (type >= GX_INT16_TYPE && type <= GX_SHAPE_TYPE) || type == GX_NSTRING_TYPE;
}

int32_t check_value(Request& r, int32_t type, const void* value) {
  if (type == GX_BLOB_TYPE) {
    const auto& object = *static_cast<const GX_BLOB_INFO*>(value);
    const bool is_sound =
        object.blob_length >= 0 && (object.blob_length == 0 || object.blob_buffer);
    return is_sound ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
  }
  if (type == GX_STRING_TYPE || type == GX_NSTRING_TYPE)
    return check_text(view(static_cast<const WChar*>(value)));
  if (type != GX_SHAPE_TYPE) return GXE_SUCCESS;
  const auto* shape = static_cast<const GX_SHAPE*>(value);
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  return r.needs(kWideIds) && shape->feature_id > INT32_MAX ? GXE_OVERFLOW_32BIT : GXE_SUCCESS;
}

int32_t check_inputs(Request& r, int16_t count, const GX_INPUT_DESC* inputs,
                     const void* const* data) {
  if (count < 0) return GXE_INVALID_PARAMETER;
  if (count > 0 && (!inputs || !data)) return GXE_NULL_POINTER;
  for (int16_t i = 0; i < count; ++i) {
    if (!data[i]) return GXE_NULL_POINTER;
    if (!is_input_type(inputs[i].kob_type)) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_value(r, inputs[i].kob_type, data[i])) return status;
  }
  return GXE_SUCCESS;
}

// A shape as it travels: its feature, and its reference with the text of the system.
class ShapeInput {
 public:
  explicit ShapeInput(const GX_SHAPE& shape) : shape_(shape), coordref_(shape.coordref) {}
  ~ShapeInput() { GXS_comp_feature_free(&feature_); }
  ShapeInput(const ShapeInput&) = delete;

  int32_t prepare() {
    if (int32_t status = coordref_.status()) return status;
    const uint32_t all = GX_3D_MASK | GX_MEASURE_MASK | GX_ANNO_MASK | GX_CAD_MASK;
    const int32_t status = give_attachments(features_of(shape_), &feature_);
    return status ? status : pack_shape(shape_, all, &feature_);
  }
  int32_t write(CHANLSYS* channel) const { return CH_write_compressed_feature(channel, &feature_); }
  int32_t write_coordref(CHANLSYS* channel) const {
    return CH_write_coordref(channel, coordref_.get());
  }

 private:
  const GX_SHAPE& shape_;
  const SentCoordref coordref_;
  GX_SHAPE feature_{};
};

int32_t write_input(CHANLSYS* channel, int32_t type, const void* value) {
  switch (type) {
    case GX_INT16_TYPE:
      return CH_write_short(channel, *static_cast<const int16_t*>(value));
    case GX_INT32_TYPE:
      return CH_write_long(channel, *static_cast<const int32_t*>(value));
    case GX_FLOAT32_TYPE:
      return CH_write_float(channel, *static_cast<const float*>(value));
    case GX_FLOAT64_TYPE:
      return CH_write_lfloat(channel, *static_cast<const double*>(value));
    case GX_DATE_TYPE:
      return CH_write_date(channel, static_cast<const GX_TM*>(value));
    case GX_BLOB_TYPE: {
      const auto* object = static_cast<const GX_BLOB_INFO*>(value);
      const int32_t status = CH_write_long(channel, object->blob_length);
      return status ? status : GXS_write_direct_blob(channel, object);
    }
    default:
      return CH_write_dynamic_string(channel, static_cast<const WChar*>(value));
  }
}

// --- Definition ---

// What the server says in between, before all is sent.
int32_t hear(Request& r, int32_t* answer) {
  return CH_flush(r.channel()) || CH_read_long(r.channel(), answer) ? r.lose() : GXE_SUCCESS;
}

struct Invocation {
  bool gives_rows;
  int16_t num_inputs;
  const GX_INPUT_DESC* inputs;
  const void* const* data;
  const WChar* name;
};

// Everything is ready before the server has the command, since it then waits for all of it. It
// takes a shape only after both sides have said that they can, and may refuse the whole there.
int32_t send_inputs(Stream& stream, Request& r, const Invocation& call,
                    const std::list<ShapeInput>& shapes) {
  CHANLSYS* channel = r.channel();
  const int16_t kind = call.gives_rows ? 1 : 2;
  const auto inputs =
      sent([&](CHANLSYS* c) { return CH_write_input_desc(c, call.num_inputs, call.inputs); });
  if (int32_t status = r.send(Command::StreamInvokeSsa, stream.id, kind, call.num_inputs, inputs))
    return status;
  auto shape = shapes.begin();
  for (int16_t i = 0; i < call.num_inputs; ++i) {
    if (call.inputs[i].kob_type != GX_SHAPE_TYPE) {
      if (write_input(channel, call.inputs[i].kob_type, call.data[i])) return r.lose();
      continue;
    }
    int32_t refusal = 0;
    if (CH_write_long(channel, GXE_SUCCESS)) return r.lose();
    if (int32_t status = hear(r, &refusal)) return status;
    if (refusal) return refusal;
    if ((shape++)->write(channel)) return r.lose();
  }
  if (CH_write_string(channel, call.name)) return r.lose();
  for (const ShapeInput& reference : shapes) {
    int32_t refusal = 0;
    if (reference.write_coordref(channel)) return r.lose();
    if (int32_t status = hear(r, &refusal)) return status;
    if (refusal) return refusal == GXE_OUT_OF_SERVER_MEMORY ? refusal : GXE_NETWORK_IO;
  }
  return GXE_SUCCESS;
}

int32_t invoke(GX_STREAM* handle, Invocation call) {
  return define(
      handle,
      [&](Request& r) {
        const int32_t status = check_inputs(r, call.num_inputs, call.inputs, call.data);
        return status ? status : find_name(call.name, &call.name);
      },
      [&](Stream& stream, Request& r) {
        std::list<ShapeInput> shapes;
        for (int16_t i = 0; i < call.num_inputs; ++i)
          if (call.inputs[i].kob_type == GX_SHAPE_TYPE)
            if (int32_t status =
                    shapes.emplace_back(*static_cast<const GX_SHAPE*>(call.data[i])).prepare())
              return status;
        if (int32_t status = send_inputs(stream, r, call, shapes)) return status;
        int32_t answer = 0;
        if (int32_t status = hear(r, &answer)) return status;
        if (answer) return answer;
        const int32_t status = call.gives_rows
                                   ? set_up_reading(stream, r, DescriptionOf::kAnalysis, kAnalysis)
                                   : set_up_writing(stream, r, kAnalysis, DescriptionOf::kAnalysis);
        if (!status) stream.gives_analysis = call.gives_rows;
        return status;
      });
}

int32_t set_filter(GX_STREAM* handle, const WChar* name, const WChar* start) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (int32_t status = find_name(name, &name)) return status;
    if (stream.status != kInitialize || stream.operation == kAnalysis)
      return GXE_STREAM_IN_PROGRESS;
    const int32_t status =
        r.call(Command::StreamSetSsaFilter, stream.id, name, dynamic(start ? start : u""));
    if (!status) stream.is_analysed = true;
    return status;
  });
}

// --- Functions without W ---

int32_t invoke_narrow(GX_STREAM* handle, int32_t gives_rows, int16_t count, GX_INPUT_DESC* inputs,
                      const void* const* data, const char* name) {
  if (!connection_of(handle)) return GXE_STREAM_NOT_FOUND;
  if (count < 0) return GXE_INVALID_PARAMETER;
  if (count > 0 && (!inputs || !data)) return GXE_NULL_POINTER;
  std::vector<const void*> values(data, data + count);
  std::list<Text> texts;
  for (int16_t i = 0; i < count; ++i) {
    if (inputs[i].kob_type != GX_STRING_TYPE || !data[i]) continue;
    auto wide = widen(static_cast<const char*>(data[i]));
    if (!wide) return GXE_CODEPAGE_CONVERSION;
    inputs[i].size = static_cast<int32_t>(wide->size());
    values[i] = texts.emplace_back(std::move(*wide)).c_str();
  }
  return call_wide(
      [&](const WChar* wide) {
        return GX_stream_invoke_ssaW(handle, gives_rows, count, inputs, values.data(), wide);
      },
      NarrowText{name});
}

// --- The trace ---

template <class T>
void show(const std::string& label, const void* value) {
  const auto* typed = static_cast<const T*>(value);
  const trace::Line line = trace::line(label.c_str(), typed, trace::kInput);
  line.write(line);
}

void show_value(const std::string& label, int32_t type, const void* value) {
  switch (value ? type : 0) {
    case GX_INT16_TYPE:
      return show<int16_t>(label, value);
    case GX_INT32_TYPE:
      return show<int32_t>(label, value);
    case GX_FLOAT32_TYPE:
      return show<float>(label, value);
    case GX_FLOAT64_TYPE:
      return show<double>(label, value);
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return show<WChar>(label, value);
    case GX_BLOB_TYPE:
      return show<GX_BLOB_INFO>(label, value);
    case GX_DATE_TYPE:
      return show<GX_TM>(label, value);
    case GX_SHAPE_TYPE:
      return show<GX_SHAPE>(label, value);
    default:
      return;
  }
}

void show_inputs(int16_t count, const GX_INPUT_DESC* inputs, const void* const* data) {
  for (int16_t i = 0; inputs && i < count; ++i)
    show<GX_INPUT_DESC>(trace::element_name("input_desc", i), &inputs[i]);
  const trace::Line whole = trace::line("input_desc", inputs, trace::kInputAddress);
  whole.write(whole);
  for (int16_t i = 0; inputs && data && i < count; ++i)
    show_value(trace::element_name("data", i), inputs[i].kob_type, data[i]);
}

// --- Rows ---

int32_t read_reference(Stream& stream, Request& r, int16_t column, int32_t* problem) {
  SB_BUFFER* block = stream.block.get();
  OwnCoordref reference;
  int32_t flags = 0;
  if (SB_is_out_of_band(block)) {
    if (CH_read_long(r.channel(), &flags)) return GXE_NETWORK_IO;
    if ((flags & SB_HAS_COORDREF) && read_coordref(r.channel(), &reference, problem))
      return GXE_NETWORK_IO;
  } else {
    GX_COORDREF* made = nullptr;
    if (TqCoordRefCreate(&made)) return GXE_OUT_OF_MEMORY;
    reference.reset(made);
    if (int32_t status = SB_get_coordref(&flags, made, block)) return for_client(status);
    const int32_t status =
        flags & SB_HAS_COORDREF ? GXS_rebuild_transmitted_coordsys(made) : GXE_SUCCESS;
    if (!*problem) *problem = status;
  }
  if (flags & SB_HAS_COORDREF) stream.columns[column].coordref = std::move(reference);
  stream.row.entity_flags[column] = static_cast<uint32_t>(flags & ~SB_HAS_COORDREF);
  return give_attachments(stream.row.entity_flags[column],
                          static_cast<GX_SHAPE*>(stream.row.buffers[column]));
}

}  // namespace

int32_t read_references_of_row(Stream& stream, Request& r, int32_t* problem) {
  for (int16_t i = 0; i < stream.row.num_columns; ++i)
    if (stream.definition(i).kob_type == GX_SHAPE_TYPE)
      if (int32_t status = read_reference(stream, r, i, problem)) return status;
  return GXE_SUCCESS;
}

}  // namespace kob

using namespace kob;

int32_t GX_stream_invoke_ssaW(GX_STREAM* stream, int32_t fetch_stream, int16_t num_inputs,
                              const GX_INPUT_DESC* input_desc, const void* const* data,
                              const WChar* ssaName) {
  return TRACED(invoke(stream, {fetch_stream != 0, num_inputs, input_desc, data, ssaName}),
                ADR(stream), IN_AS(bool, fetch_stream), IN(num_inputs),
                trace::before([&] { show_inputs(num_inputs, input_desc, data); }), IN(ssaName));
}
int32_t GX_stream_invoke_ssa(GX_STREAM* stream, int32_t fetch_stream, int16_t num_inputs,
                             GX_INPUT_DESC* input_desc, const void* const* data,
                             const char* ssaName) {
  return trace::detail::guarded(
      [&] { return invoke_narrow(stream, fetch_stream, num_inputs, input_desc, data, ssaName); });
}

int32_t GX_stream_set_ssa_filterW(GX_STREAM* stream, const WChar* ssaName,
                                  const WChar* init_string) {
  return TRACED(set_filter(stream, ssaName, init_string), ADR(stream), IN(ssaName),
                IN(init_string));
}
int32_t GX_stream_set_ssa_filter(GX_STREAM* stream, const char* ssaName, const char* init_string) {
  return call_wide([&](auto... texts) { return GX_stream_set_ssa_filterW(stream, texts...); },
                   NarrowText{ssaName}, NarrowText{init_string});
}
