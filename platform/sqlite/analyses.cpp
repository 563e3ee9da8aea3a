// What other databases do for a stream with functions of their own: analyses under a name, and
// filters by a shape in their own spatial types.
#include <cstdlib>
#include <memory>

#include "platform/server/records.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {

namespace {

void skip_value(Session& s, int32_t type) {
  GX_TM date{};
  float number = 0;
  switch (type) {
    case GX_INT16_TYPE:
      return skip<int16_t>(s);
    case GX_INT32_TYPE:
      return skip<int32_t>(s);
    case GX_FLOAT32_TYPE:
      return s.pass(CH_read_float, &number);
    case GX_FLOAT64_TYPE:
      return skip<double>(s);
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return skip<Text>(s);
    case GX_BLOB_TYPE:
      return skip<UnwantedObject>(s);
    case GX_DATE_TYPE:
      return s.pass(CH_read_date, &date);
    default:
      s.check(GXE_INVALID_PARAMETER);  // nobody knows how long it is
  }
}

}  // namespace

void refuse_analysis_stream(Session& s) {
  s.read<int32_t>();
  s.read<int16_t>();
  s.read<int16_t>();
  int16_t count = 0;
  GX_INPUT_DESC* inputs = nullptr;
  s.pass(CH_read_input_desc, &count, &inputs);
  const std::unique_ptr<GX_INPUT_DESC, decltype(&std::free)> owned(inputs, std::free);
  for (int16_t i = 0; i < count; ++i) {
    // Before a shape a client tells whether he has one, and waits for leave to send it. Refused, he
    // sends nothing more.
    if (inputs[i].kob_type == GX_SHAPE_TYPE) return refuse<int32_t>(s);
    skip_value(s, inputs[i].kob_type);
  }
  refuse<Text>(s);
}

const Commands kCommands = {
    {Command::StreamInvokeSsa, served<refuse_analysis_stream>},
    {Command::SsaExecute, refuse<int32_t>},  // of none that was invoked
    {Command::StreamSetSsaFilter, refuse<int32_t, Text, Text>},
    {Command::SetSpatialFilterShp,
     refuse<int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, double, double, double,
            double, double, double, double, double, GX_COORDREF*, GX_SHAPE>},
};

}  // namespace kob::sqlite
