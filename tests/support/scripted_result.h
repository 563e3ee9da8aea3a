// A question by SQL with its answer, as a server gives it, for the list of a ScriptedPeer: the
// statement, its execution, one block with all rows, and the end of the stream.
//
//   ScriptedConnection connection({
//       makes_stream(),
//       answers(u"SELECT name, type FROM users", {{u"anna", u"U"}, {u"reader", u"R"}}),
//       answers(u"SELECT count(*) FROM t", {{2}}),
//   });
#ifndef KOB_TESTS_SUPPORT_SCRIPTED_RESULT_H_
#define KOB_TESTS_SUPPORT_SCRIPTED_RESULT_H_

#include <variant>
#include <vector>

#include "base/protocol/column_record.h"
#include "base/protocol/row_block.h"
#include "tests/support/scripted_peer.h"

namespace kob {

using ScriptedCell = std::variant<int32_t, int64_t, Text, std::nullptr_t>;  // the last one is NULL
using ScriptedRow = std::vector<ScriptedCell>;

constexpr int32_t kScriptedStream = 7;

// A connection makes one stream, which its later questions use again.
inline ScriptedPeer::Steps makes_stream() {
  ScriptedPeer::Steps steps = expects(Command::CreateStream);
  const ScriptedPeer::Steps answer = sends(kScriptedStream, 1000, 1000, 10, 0);
  steps.insert(steps.end(), answer.begin(), answer.end());
  return steps;
}

namespace script {

// Columns are what the first row has; a result without rows has one number.
inline std::vector<GX_COLUMN_DEF> columns_of(const std::vector<ScriptedRow>& rows) {
  const ScriptedRow first = rows.empty() ? ScriptedRow{0} : rows[0];
  std::vector<GX_COLUMN_DEF> columns(first.size());
  for (size_t i = 0; i < first.size(); ++i) {
    const bool is_text = std::holds_alternative<Text>(first[i]);
    const bool is_wide = std::holds_alternative<int64_t>(first[i]);
    columns[i].column_name[0] = static_cast<WChar>(u'a' + i);
    columns[i].kob_type = is_text ? GX_STRING_TYPE : is_wide ? GX_INT64_TYPE : GX_INT32_TYPE;
    columns[i].size = is_text ? 128 : is_wide ? 8 : 4;
  }
  return columns;
}

inline int32_t write_rows(CHANLSYS* channel, std::vector<ScriptedRow> rows) {
  std::vector<GX_COLUMN_DEF> columns = columns_of(rows);
  SB_BUFFER* block = nullptr;
  int32_t status = SB_init(SB_SEND, 1 << 16, 1 << 16, 1000, SB_NATIVE, channel, &block);
  for (ScriptedRow& cells : rows) {
    std::vector<uint16_t> indicators(cells.size(), GX_VALUE_PRESENT);
    std::vector<void*> values;
    for (size_t i = 0; i < cells.size(); ++i)
      if (std::holds_alternative<std::nullptr_t>(cells[i])) indicators[i] = GX_VALUE_NULL;
    for (ScriptedCell& cell : cells)
      values.push_back(std::visit(
          [](auto& value) -> void* {
            if constexpr (std::is_same_v<std::decay_t<decltype(value)>, Text>)
              return value.data();
            else if constexpr (std::is_same_v<std::decay_t<decltype(value)>, std::nullptr_t>)
              return nullptr;
            else
              return &value;
          },
          cell));
    GX_STREAM_ROW row{};
    row.num_columns = static_cast<int16_t>(cells.size());
    row.columns = columns.data();
    row.indicators = indicators.data();
    row.values = values.data();
    if (!status) status = SB_put_row(&row, 0, block, 0);
  }
  SB_set_last_buffer(block);
  if (!status) status = SB_send_buffer(channel, block);
  SB_free(block);
  return status;
}

}  // namespace script

inline ScriptedPeer::Steps answers(const Text& sql, const std::vector<ScriptedRow>& rows) {
  const auto columns = script::columns_of(rows);
  ScriptedPeer::Steps steps;
  for (const ScriptedPeer::Steps& more :
       {expects(Command::PrepareSql, kScriptedStream, sql.c_str(), int16_t{0}),
        sends(0, by([columns](CHANLSYS* c) {
                return CH_write_column_def(c, static_cast<int16_t>(columns.size()), columns.data());
              })),
        expects(Command::ExecuteSql, kScriptedStream), sends(0),
        expects(Command::NextBuffer, kScriptedStream),
        sends(by([rows](CHANLSYS* c) { return script::write_rows(c, rows); })),
        expects(Command::CloseStream, kScriptedStream, 1), sends(0)})
    steps.insert(steps.end(), more.begin(), more.end());
  return steps;
}

// A statement that gives no rows.
inline ScriptedPeer::Steps runs(const Text& sql) {
  ScriptedPeer::Steps steps;
  for (const ScriptedPeer::Steps& more :
       {expects(Command::PrepareSql, kScriptedStream, sql.c_str(), int16_t{0}),
        sends(0, by([](CHANLSYS* c) { return CH_write_column_def(c, 0, nullptr); })),
        expects(Command::ExecuteSql, kScriptedStream), sends(0),
        expects(Command::CloseStream, kScriptedStream, 1), sends(0)})
    steps.insert(steps.end(), more.begin(), more.end());
  return steps;
}

}  // namespace kob

#endif  // KOB_TESTS_SUPPORT_SCRIPTED_RESULT_H_
