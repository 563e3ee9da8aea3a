// Values for the markers of a statement, a query or a clause.
#ifndef KOB_CLIENT_STREAM_PARAMETERS_H_
#define KOB_CLIENT_STREAM_PARAMETERS_H_

#include <string>
#include <vector>

#include "base/protocol/row_transfer.h"
#include "client/stream/stream.h"

namespace kob {

// GXE_COLUMN_NOT_BOUND for a marker without a value between others that have one. To be asked
// before a server is told of them.
int32_t check_markers(const Stream& stream);
std::vector<GX_INPUT_DESC> parameter_descriptions(const Stream& stream);
int32_t write_parameter_descriptions(CHANLSYS* channel, const Stream& stream);
// What the description of a query has bound.
std::vector<StreamParameter> parameters_of(const GX_QUERYINFO& query);

// The values of one execution in the form in which they travel.
class ParameterValues {
 public:
  int32_t gather(const std::vector<StreamParameter>& parameters);
  int32_t gather(Stream& stream);  // whose error record says why one was refused
  // As an argument. Updates and deletions tell what their markers are with the first execution;
  // queries did so when they were defined.
  auto part(const Stream& stream) const {
    return sent([this, &stream](CHANLSYS* channel) { return write(stream, channel); });
  }
  // ... for a definition that is executed at once.
  auto first_part(const Stream& stream) const {
    return sent([this, &stream](CHANLSYS* channel) {
      const int32_t status = write_parameter_descriptions(channel, stream);
      return status ? status : GXS_write_parameter_data(channel, &row_);
    });
  }
  // The description of a query that the server answers at once, with its values, as an argument.
  auto question(const GX_QUERYINFO* query) const {
    return sent([this, query](CHANLSYS* channel) { return write_question(*query, channel); });
  }
  const GX_PARAMETER_SLOT* slots() const { return slots_.data(); }

 private:
  int32_t take_text(const StreamParameter& parameter, size_t i);
  void take_date(size_t i);
  int32_t write(const Stream& stream, CHANLSYS* channel) const;
  int32_t write_question(const GX_QUERYINFO& query, CHANLSYS* channel) const;

  std::string refused_;  // why, for people
  std::vector<GX_INPUT_DESC> descriptions_;
  std::vector<GX_PARAMETER_SLOT> slots_;
  std::vector<Text> texts_;
  std::vector<GX_TM> dates_;
  GX_STREAM_ROW row_{};
};

}  // namespace kob

#endif  // KOB_CLIENT_STREAM_PARAMETERS_H_
