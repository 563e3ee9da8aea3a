/*
 * Turns the rows that a lost transaction leaves open into at most two ranges, doubtful ones before
 * lost ones, and puts such ranges into words.
 */
#include "server/store/streams/rows_of_blocks.h"

#include <algorithm>
#include <utility>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

std::u16string text_of(const LostRows& lost) {
  std::string rows = "rows " + std::to_string(lost.first) + " to " + std::to_string(lost.last);
  rows = lost.may_be_stored ? "it is not known whether " + rows + " were stored"
                            : rows + " were not stored";
  if (lost.row) rows += "; row " + std::to_string(lost.row);
  return from_utf8(rows) + (lost.reason.empty() ? u"" : u": ") + lost.reason;
}

}  // namespace

std::u16string text_of(const std::vector<LostRows>& all) {
  std::u16string text;
  for (const LostRows& lost : all) text += (text.empty() ? u"" : u"; ") + text_of(lost);
  return text;
}

std::vector<LostRows> RowsOfBlocks::take_unsettled(const std::u16string& reason) {
  // Both marks are reset here, so a second call finds nothing until count grows. An in_doubt below
  // settled adds no range.
  const int64_t known = std::exchange(settled, count),
                doubt = std::max(known, std::exchange(in_doubt, 0));
  std::vector<LostRows> unsettled;
  // With settled 4, in_doubt 7 and count 10, rows 5 to 7 may be stored, 8 to 10 are not.
  if (doubt > known) unsettled.push_back({known + 1, doubt, 0, reason, true});
  if (count > doubt) unsettled.push_back({doubt + 1, count, 0, reason});
  return unsettled;
}

}  // namespace kob::store
