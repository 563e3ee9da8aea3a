#include "server/store/streams/query_plan.h"

#include <algorithm>

namespace kob::store {

int32_t plan_query(Session& s, StreamSettings& stream, ReadBy reader, QueryPlan* plan) {
  Query& query = plan->query;
  // What there is by now of the state or branch that the stream sees, and of the layer that its
  // filters search.
  if (int32_t status = stream.sight.look(s)) return status;
  if (int32_t status = stream.filters.make(s, stream.sight, query)) return status;

  // The ids of log files. Windows leave fewer rows than these.
  const auto& filters = stream.filters.list();
  const bool has_window =
      std::ranges::any_of(filters, [](const auto& filter) { return filter->has_box(); });
  QueryText text = query;
  if (!text.where.empty()) text.where = "(" + text.where + ")";
  for (const ListedRows& rows : query.logs)
    add_to(text.where, has_window ? rows.for_few : rows.sql, " AND ");

  // The windows, what the index does for them, and what is left to test.
  plan->test = {};
  if (reader == ReadBy::kResult && stream.filters.have_masks())
    plan->test.num_masks = static_cast<int16_t>(filters.size());
  for (Source& source : query.sources) source.windows.clear();
  if (!filters.empty())
    if (int32_t status = add_filters(s, stream, reader, plan, &text)) return status;

  // The tables at a state, a branch or a moment.
  plan->sql = with_states(s, stream.sight, text.whole(), query.sources);
  return GXE_SUCCESS;
}

}  // namespace kob::store
