// What plain clauses can't say of a query: rows that are reached from one to the next, walks along
// a telco network, and joins of tables with branches.
#include <climits>
#include <cstring>
#include <utility>

#include "base/protocol/release_query.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "client/stream/query_info.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// Where a setter makes its part of a description. The part is exchanged as a whole, so a setter
// that fails leaves the description as it was, and what was replaced goes with the draft.
struct Draft : GX_QUERYINFO {
  // Starts with null pointers and counts of 0, so release() can run on a draft that was filled in
  // part or not at all.
  Draft() : GX_QUERYINFO{} {}
  // Frees whatever the draft holds by then: half-made parts after a failure, or the query's old
  // parts after a swap.
  ~Draft() { kob::release(*this); }
  // Two drafts with the same pointers would free them twice.
  Draft(const Draft&) = delete;
};

// Both ends of the range are allowed: with a longest of 128, names of 1 to 128 characters pass.
// Null has a status of its own and is tested before the text is read.
int32_t check_name(const WChar* name, size_t longest) {
  if (!name) return GXE_NULL_POINTER;
  const size_t length = view(name).size();
  return length < 1 || length > longest ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// An empty clause is kept as null, so a description has just one way to say that there is none.
const WChar* unless_empty(const WChar* text) {
  return view(text).empty() ? nullptr : text;
}

// --- Branch joins ---

constexpr size_t kLongestColumn = 128;

void free_branch_join(GX_BRANCHJOIN* branch) {
  if (!record::is_live(branch)) return;  // may have been freed already
  // What the record points to goes first, as it can only be reached through the record.
  kob::release(*branch);
  record::release(branch);
}

int32_t set_primary_table(GX_BRANCHJOIN* branch, const WChar* table, const WChar* where) {
  if (int32_t status = record::check(branch)) return status;
  if (int32_t status = check_name(table, kMaxTableName)) return status;
  // The clause comes before the name because it needs memory: if that fails, the old table name
  // stays. The name's length was checked above.
  if (int32_t status = replace(branch->primary_where, unless_empty(where))) return status;
  return put(branch->primary_table, view(table));
}

int32_t add_join_table(GX_BRANCHJOIN* branch, const WChar* table, const WChar* primary_column,
                       const WChar* join_column) {
  if (int32_t status = record::check(branch)) return status;
  if (int32_t status = check_name(table, kMaxTableName)) return status;
  if (int32_t status = check_name(primary_column, kLongestColumn)) return status;
  if (int32_t status = check_name(join_column, kLongestColumn)) return status;
  // The count stops at 32767, the largest value of a short.
  if (branch->num_tables == SHRT_MAX) return GXE_INVALID_PARAMETER;
  // Put together on the stack after all checks, so the join gets a whole table or none.
  GX_BRANCH_JOIN_TABLE joined{};
  put(joined.join_table, view(table));
  put(joined.primary_column, view(primary_column));
  put(joined.join_column, view(join_column));
  // Puts the table at index num_tables but leaves the counting to the caller. The count rises only
  // afterwards, so a failure leaves the list as it was.
  if (!append(branch->tables, branch->num_tables, joined)) return GXE_OUT_OF_MEMORY;
  ++branch->num_tables;
  return GXE_SUCCESS;
}

// The query gets a copy of its own, so the caller may change or free the branch join afterwards.
// With null the draft's join stays empty, and the swap takes an earlier one off the query.
int32_t set_branch_join(GX_QUERYINFO* query, const GX_BRANCHJOIN* branch) {
  if (int32_t status = record::check(query)) return status;
  Draft draft;
  GX_BRANCHJOIN& copy = draft.branch_join;
  if (branch) {
    if (int32_t status = record::check(branch)) return status;
    put(copy.primary_table, view(branch->primary_table));
    if (int32_t status = replace(copy.primary_where, branch->primary_where)) return status;
    // The copy's own count is the loop variable and rises with each table. If the third append
    // fails it is 2, just what the draft has to release.
    for (; copy.num_tables < branch->num_tables; ++copy.num_tables)
      if (!append(copy.tables, copy.num_tables, branch->tables[copy.num_tables]))
        return GXE_OUT_OF_MEMORY;
  }
  // Nothing can fail any more. The query's old join is now in the draft and is freed on return.
  std::swap(query->branch_join, copy);
  return GXE_SUCCESS;
}

// --- From row to row ---

// "('{...}','{...}')". An id that could end its quotes is refused: some databases take a backslash
// before the closing one for an escape.
int32_t list_guids(int32_t count, const WChar* const* guids, Text* list) {
  // 32 digits, 4 dashes and 2 braces. Shorter ids pass, too.
  constexpr size_t kLongest = 38;
  *list = u"(";
  for (int32_t i = 0; i < count; ++i) {
    if (int32_t status = check_name(guids[i], kLongest)) return status;
    const TextView guid(guids[i]);
    if (guid.find_first_of(u"'\\") != TextView::npos) return GXE_INVALID_PARAMETER;
    // The comma goes before each id but the first: the list grows from ( to ('{A}' and then to
    // ('{A}','{B}'. A count of 0 would leave (), so both callers ask for at least one id
    // beforehand.
    list->append(i ? u",'" : u"'").append(guid).append(u"'");
  }
  *list += u')';
  return GXE_SUCCESS;
}

// A plain name, or one in quotes: it becomes a piece of SQL as it stands.
bool is_column_name(TextView text) {
  // The test is whether as_identifiers() gives the text back as it was; text it would alter is
  // refused, and so is an empty one.
  return !text.empty() && as_identifiers(text, 0) == text;
}

int32_t set_root_filter(GX_QUERYINFO* query, const WChar* field, int32_t count,
                        const WChar* const* guids, const WChar* filter, int32_t filter_type,
                        const WChar* analytic_filter) {
  if (int32_t status = record::check(query)) return status;
  if (!is_column_name(view(field))) return GXE_INVALID_PARAMETER;
  if (!guids) return GXE_NULL_POINTER;
  if (count < 1) return GXE_INVALID_PARAMETER;
  Text list;
  if (int32_t status = list_guids(count, guids, &list)) return status;
  // Any type but 0 needs its analytic filter. With 0 the argument isn't looked at and may be null.
  if (filter_type && !analytic_filter) return GXE_NULL_POINTER;
  Draft draft;
  // The field and the ids become one finished condition: GlobalID with {A} and {B} gives GlobalID
  // IN ('{A}','{B}').
  int32_t status = replace(draft.root_guids, (Text(field) + u" IN " + list).c_str());
  if (!status) status = replace(draft.root_filter, filter);
  if (!status && filter_type) status = replace(draft.root_analytic_filter, analytic_filter);
  if (status) return status;
  // All strings are made by now, so the query changes as a whole. With a filter_type of 0, an
  // earlier analytic filter stays in the description beside a cte_filter_type of 0.
  std::swap(query->root_guids, draft.root_guids);
  std::swap(query->root_filter, draft.root_filter);
  if (filter_type) std::swap(query->root_analytic_filter, draft.root_analytic_filter);
  query->cte_filter_type = filter_type;
  query->query_type = GX_QUERYTYPE_RECURSIVE;
  return GXE_SUCCESS;
}

int32_t set_traversal_filter(GX_QUERYINFO* query, const WChar* first, const WChar* second,
                             const WChar* filter) {
  if (int32_t status = record::check(query)) return status;
  Draft draft;
  // Both fields count as one setting. If either is null, the draft's empty fields are swapped in
  // below and clear both in the query, while its traversal filter and query_type stay as they are.
  if (first && second) {
    int32_t status = replace(draft.traversal_field1, first);
    if (!status) status = replace(draft.traversal_field2, second);
    if (!status) status = replace(draft.traversal_filter, filter);
    if (status) return status;
    // Swapped only here, after the last step that can fail; the two fields follow below on the
    // path that both cases share.
    std::swap(query->traversal_filter, draft.traversal_filter);
    query->query_type = GX_QUERYTYPE_RECURSIVE;
  }
  std::swap(query->traversal_field1, draft.traversal_field1);
  std::swap(query->traversal_field2, draft.traversal_field2);
  return GXE_SUCCESS;
}

// One string changes, so there is no need for a draft. The query_type isn't touched: the root or
// the traversal filter makes a query recursive.
int32_t set_attribute_filter(GX_QUERYINFO* query, const WChar* attribute) {
  const int32_t status = record::check(query);
  return status ? status : replace(query->cte_attribute, attribute);
}

// --- Telco networks ---

int32_t check_tables(int32_t count, const WChar* const* tables) {
  // With a count of 0 the array isn't read, so associations may be null when there are none.
  for (int32_t i = 0; i < count; ++i) {
    if (!tables[i]) return GXE_NULL_POINTER;
    if (view(tables[i]).size() > 420) return GXE_INVALID_PARAMETER;  // a reader has no more room
  }
  return GXE_SUCCESS;
}

int32_t copy_tables(int32_t given, const WChar* const* tables, int32_t& count, WChar**& copies) {
  while (count < given) {
    // The slot is added as null and counted before it gets its string. If replace() then fails for
    // the third table, the count is 3, and the draft releases two strings and the unfilled slot.
    if (!append(copies, count, static_cast<WChar*>(nullptr))) return GXE_OUT_OF_MEMORY;
    const int32_t i = count++;
    if (int32_t status = replace(copies[i], tables[i])) return status;
  }
  return GXE_SUCCESS;
}

// Holds the caller's pointers for one call and owns nothing. The copies are made in
// set_telco_filter, after check() has passed.
struct TelcoFilter {
  int32_t num_associations;
  const WChar* const* associations;
  int32_t num_junctions;
  const WChar* const* junctions;
  int32_t num_edges;
  const WChar* const* edges;
  int32_t num_guids;
  const WChar* const* guids;
  int32_t direction;  // 0 or 1, which the description has as 1 and 2
  // Both go into the description as given, without a check of their range.
  int32_t containment_only, jjassociation;
  const WChar* traversal;

  int32_t check() const {
    // Pointers are tested before counts: null junctions with a count of 0 give GXE_NULL_POINTER,
    // not GXE_INVALID_PARAMETER. Associations are the only list that may be missing, if their
    // count is 0.
    if (!junctions || !edges || !guids || (num_associations > 0 && !associations))
      return GXE_NULL_POINTER;
    if (num_associations < 0 || num_junctions < 1 || num_edges < 1 || num_guids < 1 ||
        direction < 0 || direction > 1)
      return GXE_INVALID_PARAMETER;
    // The arrays and counts are good by now, so the names can be read. The ids are left to
    // list_guids, which checks each one as it adds it.
    int32_t status = check_tables(num_associations, associations);
    if (!status) status = check_tables(num_junctions, junctions);
    return status ? status : check_tables(num_edges, edges);
  }
};

int32_t set_telco_filter(GX_QUERYINFO* query, const TelcoFilter& f) {
  if (int32_t status = record::check(query)) return status;
  if (int32_t status = f.check()) return status;
  Text guids;
  if (int32_t status = list_guids(f.num_guids, f.guids, &guids)) return status;
  Draft draft;
  // Zeroed, because copy_tables counts up from 0 and an unfinished walk must be releasable at any
  // point. The draft owns it at once, so each return below frees it.
  draft.telco = static_cast<GX_QUERY_TELCO*>(std::calloc(1, sizeof(GX_QUERY_TELCO)));
  if (!draft.telco) return GXE_OUT_OF_MEMORY;
  GX_QUERY_TELCO& telco = *draft.telco;
  std::memcpy(telco.tag, "QtT", 4);
  // From here on each step runs only if those before it succeeded, so the first failure is the one
  // returned.
  int32_t status =
      copy_tables(f.num_associations, f.associations, telco.num_associations, telco.associations);
  if (!status)
    status = copy_tables(f.num_junctions, f.junctions, telco.num_junctions, telco.junctions);
  if (!status) status = copy_tables(f.num_edges, f.edges, telco.num_edges, telco.edges);
  if (!status) status = replace(telco.guids, guids.c_str());
  if (!status) status = replace(telco.trailing, unless_empty(f.traversal));
  if (status) return status;
  // The number of ids has to be kept beside the text, which holds them all as one list.
  telco.num_guids = f.num_guids;
  telco.direction = f.direction + 1;
  telco.containment_only = f.containment_only;
  telco.jjassociation = f.jjassociation;
  std::swap(query->telco, draft.telco);
  // The last setter decides: a query that a root filter made recursive becomes a telco query here,
  // though its root filter stays in the description.
  query->query_type = GX_QUERYTYPE_TELCO;
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob

using namespace kob;

// The caller owns the new record and gives it back with GX_branchjoin_free. Queries it was set on
// aren't affected, as they have copies.
int32_t GX_branchjoin_create(GX_BRANCHJOIN** branch_join) {
  return TRACED(record::create(branch_join), NEW(branch_join));
}
void GX_branchjoin_free(GX_BRANCHJOIN* branch_join) {
  TRACED(free_branch_join(branch_join), ADR(branch_join));
}
int32_t GX_branchjoin_set_primary_table(GX_BRANCHJOIN* branch_join, const WChar* primary_table,
                                        const WChar* primary_where) {
  return TRACED(set_primary_table(branch_join, primary_table, primary_where), ADR(branch_join),
                IN(primary_table), IN(primary_where));
}
int32_t GX_branchjoin_add_join_table(GX_BRANCHJOIN* branch_join, const WChar* join_table,
                                     const WChar* primary_column, const WChar* join_column) {
  return TRACED(add_join_table(branch_join, join_table, primary_column, join_column),
                ADR(branch_join), IN(join_table), IN(primary_column), IN(join_column));
}
int32_t GX_queryinfo_set_branchjoin(GX_QUERYINFO* query_info, const GX_BRANCHJOIN* branch_join) {
  return TRACED(set_branch_join(query_info, branch_join), ADR(query_info), IN(branch_join));
}

// The connection is only traced. Mind the order: the ids come before their number here, but after
// it in set_root_filter.
int32_t GX_queryinfo_set_cte_root_filter(GX_CONNECTION* handle, GX_QUERYINFO* query_info,
                                         const WChar* globalid_field, const WChar* const* globalids,
                                         int32_t num_guids, const WChar* root_filter,
                                         int32_t cte_filter_type,
                                         const WChar* root_analytic_filter) {
  return TRACED(set_root_filter(query_info, globalid_field, num_guids, globalids, root_filter,
                                cte_filter_type, root_analytic_filter),
                ADR(handle), ADR(query_info), IN(globalid_field), IN_EACH(globalids, num_guids),
                IN(num_guids), IN(root_filter), IN(cte_filter_type), IN(root_analytic_filter));
}
int32_t GX_queryinfo_set_cte_traversal_filter(GX_QUERYINFO* query_info, const WChar* first_field,
                                              const WChar* second_field,
                                              const WChar* traversal_filter) {
  return TRACED(set_traversal_filter(query_info, first_field, second_field, traversal_filter),
                ADR(query_info), IN(first_field).as("cte_traversal"),
                IN(second_field).as("cte_traversal"), IN(traversal_filter).as("cte_traversal"));
}
int32_t GX_queryinfo_set_cte_attribute_filter(GX_QUERYINFO* query_info,
                                              const WChar* cte_attribute) {
  return TRACED(set_attribute_filter(query_info, cte_attribute), ADR(query_info),
                IN(cte_attribute));
}

int32_t GX_queryinfo_set_telco_traversal_filter(
    GX_CONNECTION* handle, GX_QUERYINFO* query_info, int32_t num_associations,
    const WChar* const* associations, int32_t num_junctions, const WChar* const* junctions,
    int32_t num_edges, const WChar* const* edges, int32_t num_guids, const WChar* const* globalids,
    int32_t direction, int32_t containment_only, int32_t jjassociation, const WChar* traversal) {
  // The braces fill TelcoFilter in the order of its fields. Neighbours such as containment_only
  // and jjassociation have the same type, so a swapped pair would compile without a word; a new
  // field must go to the same place in both lists.
  return TRACED(
      set_telco_filter(query_info, {num_associations, associations, num_junctions, junctions,
                                    num_edges, edges, num_guids, globalids, direction,
                                    containment_only, jjassociation, traversal}),
      ADR(handle), ADR(query_info), IN(num_associations), IN_EACH(associations, num_associations),
      IN(num_junctions), IN_EACH(junctions, num_junctions), IN(num_edges),
      IN_EACH(edges, num_edges), IN(num_guids), IN_EACH(globalids, num_guids), IN(direction),
      IN(containment_only), IN(jjassociation), IN(traversal));
}
