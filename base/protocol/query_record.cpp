// All fields cross in one order on both transports, and a peer's release decides which there are.
//
// XML document properties have no fields of their own. They follow the XPath constraints as more of
// them, with "DOC PROP:" and the property's number in place of an expression.
#include "base/protocol/query_record.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "base/protocol/construct_record.h"
#include "base/protocol/table_record.h"
#include "base/system/format.h"
#include "base/system/record_tags.h"
#include "base/system/wide_string.h"

using namespace kob;
using wire::Texts;

namespace {

// What the peer knows of queries.
struct Peer {
  bool is_old;  // from before 92007: the first half of the fields, texts in their old form
  bool has_xpath, has_markers;
  bool has_joins, has_pagination;
};

Peer peer_of(const CHANLSYS* channel, bool writing) {
  const auto since = [&](Since since) { return since.reached(channel->side, channel->release); };
  return {.is_old = !speaks(channel, kScsuTexts),
          .has_xpath = channel->release >= 89000,
          .has_markers = channel->release >= (writing ? 90000 : 89000),
          .has_joins = since({101005, 89304}),
          .has_pagination = since({103005, 89313})};
}

template <class Fields>
constexpr bool kOverXdr = std::is_same_v<Fields, XdrFields>;

template <class Fields>
void dynamic(Fields& f, WChar*& text, const Peer& peer, int32_t surplus = 0) {
  if constexpr (kOverXdr<Fields>)
    if (peer.is_old) return wire::old_dynamic(f, text, surplus);
  f.dynamic(text);
}

// A record that the reader allocates, with its tag where it has one.
template <class Record, class Fields>
Record* allocate(Fields& f) {
  auto* record = f.ok() ? static_cast<Record*>(std::calloc(1, sizeof(Record))) : nullptr;
  if (!record) f.fail(kNoMemory);
  return record;
}

// A table with a blank and an alias, as clients hold it.
constexpr int32_t kTableSize = 453;

// --- Parts --------------------------------------------------------------------------------------

template <class Fields>
void code_construct(Fields& f, GX_QUERYINFO& r, const Peer& peer) {
  GX_SQL_CONSTRUCT none{};
  if (f.reading()) r.construct = allocate<GX_SQL_CONSTRUCT>(f);
  GX_SQL_CONSTRUCT& construct = r.construct ? *r.construct : none;
  wire::texts(f, construct.num_tables, construct.tables, kTableSize, kTableSize, Texts::kOneBlock);
  dynamic(f, construct.where, peer, 1);
}

template <class Fields>
void code_xpaths(Fields& f, GX_QUERYINFO& r, const Peer& peer) {
  int32_t count = r.num_xpath_exprs;
  f(count);
  if (f.reading()) {
    r.num_xpath_exprs = 0;
    if (count < 0 || count > wire::kMostEntries) f.fail(GXE_FAILED);
    if (!f.ok() || count == 0) return;
    for (WChar*** texts : {&r.xpath_exprs, &r.xpath_tables, &r.xpath_columns}) {
      *texts = static_cast<WChar**>(std::calloc(count, sizeof(WChar*)));
      if (!*texts) f.fail(kNoMemory);
    }
    if (!f.ok()) return;
    r.num_xpath_exprs = count;
  }
  const auto name = [&](WChar*& text, size_t size) {
    if (!f.reading()) return f.write_string(view(text));
    text = static_cast<WChar*>(std::calloc(size, sizeof(WChar)));
    if (!text) return f.fail(kNoMemory);
    f.read_string({text, size});
  };
  for (int32_t i = 0; i < count && f.ok(); ++i) {
    dynamic(f, r.xpath_exprs[i], peer);
    if (f.ok()) name(r.xpath_tables[i], 421);
    if (f.ok()) name(r.xpath_columns[i], 551);  // it may be qualified
  }
}

void code_markers(XdrFields& f, GX_QUERYINFO& r) {
  wire::inputs(f, r.num_markers, r.markers);
}
void code_markers(Posts& f, GX_QUERYINFO& r) {
  f(r.num_markers);
  if (f.reading()) r.markers = wire::new_array<GX_INPUT_DESC>(f, r.num_markers);
  f.bytes(r.markers, std::max<int16_t>(r.num_markers, 0) * sizeof(GX_INPUT_DESC));
}

template <class Fields>
void code_keyset(Fields& f, GX_QUERYINFO& r) {
  int32_t id = !f.reading() && r.keyset ? r.keyset->keyset_id : 0;
  f(id);
  if (!f.ok() || id == 0) return;
  if (f.reading() && !(r.keyset = allocate<GX_QUERY_KEYSET>(f))) return;
  GX_QUERY_KEYSET& keyset = *r.keyset;
  if (f.reading()) keyset.keyset_id = id;
  f.string(keyset.keyset_column, 128);
  f.string(keyset.target_table);
  f.string(keyset.target_column);
}

template <class Fields>
void code_table(Fields& f, GX_QUERYTABLE*& table) {
  int32_t present = !f.reading() && table;
  f(present);
  if (!f.ok() || !present) return;
  if (f.reading()) {
    if (!(table = allocate<GX_QUERYTABLE>(f))) return;
    record::set_tag(table);
  }
  f(table->table_constraint);
  f.dynamic(table->name);
  f.string(table->alias);
}

template <class Fields>
void code_joins(Fields& f, GX_QUERYINFO& r) {
  auto& from = r.from_info;
  int32_t count = from.num_joins;
  f(count);
  if (f.reading()) {
    from.num_joins = 0;
    if (count < 0 || count > INT16_MAX) f.fail(GXE_FAILED);
    from.joins = wire::new_array<GX_QUERY_JOIN>(f, static_cast<int16_t>(count));
    if (!from.joins) return;
    from.num_joins = count;
  }
  for (int32_t i = 0; i < count && f.ok(); ++i) {
    GX_QUERY_JOIN& join = from.joins[i];
    code_table(f, join.left);
    f(join.join_type);
    f.string(join.join_hint, 128);
    f.dynamic(join.constraint_spec);
    code_table(f, join.right);
  }
}

void code_branch_join(XdrFields&, GX_QUERYINFO&) {}
void code_branch_join(Posts& f, GX_QUERYINFO& r) {
  GX_BRANCHJOIN& branch = r.branch_join;
  f.string(branch.primary_table);
  f.dynamic(branch.primary_where);
  f(branch.num_tables);
  if (f.reading()) {
    branch.tables = wire::new_array<GX_BRANCH_JOIN_TABLE>(f, branch.num_tables);
    if (!branch.tables) branch.num_tables = 0;
  }
  for (int16_t i = 0; i < branch.num_tables && f.ok(); ++i) {
    f.string(branch.tables[i].join_table);
    f.string(branch.tables[i].primary_column);
    f.string(branch.tables[i].join_column);
  }
}

template <class Fields>
void code_telco(Fields& f, GX_QUERYINFO& r) {
  GX_QUERY_TELCO none{};
  if (f.reading()) {
    if (!(r.telco = allocate<GX_QUERY_TELCO>(f))) return;
    memcpy(r.telco->tag, "QtT", 4);
  }
  GX_QUERY_TELCO& telco = r.telco ? *r.telco : none;
  const auto names = [&](int32_t& count, WChar**& texts) {
    wire::texts(f, count, texts, 421, 421, Texts::kSingle);
  };
  names(telco.num_associations, telco.associations);
  names(telco.num_junctions, telco.junctions);
  names(telco.num_edges, telco.edges);
  f(telco.num_guids);
  f.dynamic(telco.guids);
  f(telco.direction);
  f.flag(telco.containment_only);
  f.flag(telco.jjassociation);
  f.dynamic(telco.trailing);
}

// --- The whole ----------------------------------------------------------------------------------

template <class Fields>
void code(Fields& f, GX_QUERYINFO& r, const Peer& peer) {
  wire::texts(f, r.num_columns, r.columns, 551, 551, Texts::kOneBlock);
  code_construct(f, r, peer);
  f(r.query_type);
  dynamic(f, r.by_clause, peer);
  wire::texts(f, r.num_hints, r.hints, 1025, kOverXdr<Fields> ? 1024 : 1025, Texts::kSingle);
  dynamic(f, r.logfile, peer);
  f(r.entity_type);
  if (!peer.is_old || peer.has_xpath) code_xpaths(f, r, peer);
  if (!peer.is_old || peer.has_markers) code_markers(f, r);
  if (peer.is_old) return;

  code_keyset(f, r);
  if (peer.has_joins) {
    f.dynamic(r.prefixclause);
    f.dynamic(r.postfixclause);
    code_joins(f, r);
  }
  if (peer.has_pagination) {
    f.flag(r.has_pagination);
    if (r.has_pagination) f.each(r.offset, r.limit);
  }
  code_branch_join(f, r);
  if (r.query_type == GX_QUERYTYPE_RECURSIVE) {
    for (WChar** text : {&r.root_guids, &r.root_filter, &r.traversal_field1, &r.traversal_field2,
                         &r.traversal_filter, &r.cte_attribute})
      f.dynamic(*text);
    f(r.cte_filter_type);
    f.dynamic(r.root_analytic_filter);
  }
  if (r.query_type == GX_QUERYTYPE_TELCO) code_telco(f, r);
  f.dynamic(r.fulltext_queries);
}

// A reader takes no more of anything, and would end the session.
bool fits(const GX_QUERYINFO& r) {
  const GX_QUERY_TELCO telco = r.telco ? *r.telco : GX_QUERY_TELCO{};
  const int32_t most =
      std::max({r.num_columns, r.construct ? r.construct->num_tables : 0, r.num_hints,
                r.num_xpath_exprs, telco.num_associations, telco.num_junctions, telco.num_edges});
  return most <= wire::kMostEntries && r.from_info.num_joins <= INT16_MAX;
}

// --- Document properties ------------------------------------------------------------------------

constexpr TextView kMark = u"DOC PROP:";

// The XPath lists of a query with its document properties behind them.
struct Folded {
  explicit Folded(const GX_QUERYINFO& r) {
    const auto list = [&](WChar** texts) {
      return texts ? std::vector<WChar*>(texts, texts + r.num_xpath_exprs) : std::vector<WChar*>();
    };
    exprs = list(r.xpath_exprs);
    tables = list(r.xpath_tables);
    columns = list(r.xpath_columns);
    made.reserve(r.num_doc_properties);
    for (int32_t i = 0; i < r.num_doc_properties; ++i) {
      made.push_back(format_wide("%U%d", kMark.data(), r.doc_properties[i]));
      exprs.push_back(made.back().data());
      tables.push_back(r.doc_property_tables[i]);
      columns.push_back(r.doc_property_columns[i]);
    }
  }
  std::vector<Text> made;
  std::vector<WChar*> exprs, tables, columns;
};

// Every entry from the first marked one on is a property.
int32_t take_out_properties(GX_QUERYINFO& r) {
  int32_t first = 0;
  while (first < r.num_xpath_exprs && !view(r.xpath_exprs[first]).starts_with(kMark)) ++first;
  const int32_t count = r.num_xpath_exprs - first;
  if (count == 0) return GXE_SUCCESS;
  auto* ids = static_cast<int32_t*>(std::calloc(count, sizeof(int32_t)));
  auto** tables = static_cast<WChar**>(std::calloc(count, sizeof(WChar*)));
  auto** columns = static_cast<WChar**>(std::calloc(count, sizeof(WChar*)));
  if (!ids || !tables || !columns) {
    std::free(ids);
    std::free(tables);
    std::free(columns);
    return kNoMemory;
  }
  for (int32_t i = 0; i < count; ++i) {
    WChar*& expression = r.xpath_exprs[first + i];
    const TextView text = view(expression);
    ids[i] = text.size() > kMark.size() ? GXS_wtoi(expression + kMark.size()) : 0;
    std::free(expression);
    expression = nullptr;
    tables[i] = std::exchange(r.xpath_tables[first + i], nullptr);
    columns[i] = std::exchange(r.xpath_columns[first + i], nullptr);
  }
  r.num_xpath_exprs = first;
  r.num_doc_properties = count;
  r.doc_properties = ids;
  r.doc_property_tables = tables;
  r.doc_property_columns = columns;
  return GXE_SUCCESS;
}

}  // namespace

int32_t CH_write_query_info(CHANLSYS* channel, const GX_QUERYINFO* query) try {
  const Peer peer = peer_of(channel, true);
  GX_QUERYINFO r = query ? *query : GX_QUERYINFO{};
  std::unique_ptr<Folded> folded;
  if (peer.has_xpath && r.num_doc_properties > 0) {
    folded = std::make_unique<Folded>(r);
    r.num_xpath_exprs = static_cast<int32_t>(folded->exprs.size());
    r.xpath_exprs = folded->exprs.data();
    r.xpath_tables = folded->tables.data();
    r.xpath_columns = folded->columns.data();
  }
  if (!fits(r)) return GXE_INVALID_PARAMETER;
  show_write(channel, Item::kQueryInfo, &r);
  return wire::record_status(on_transport(
      channel,
      [&](XDR* xdr) {
        return write_xdr(
            xdr, [&](auto& f) { code(f, r, peer); }, peer.is_old);
      },
      [&](CMEM_END& end) { return wire::write_posts(end, [&](Posts& f) { code(f, r, peer); }); }));
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t CH_read_query_info(CHANLSYS* channel, GX_QUERYINFO* query) {
  if (!query) return GXE_BAD_QUERYINFO;
  const Peer peer = peer_of(channel, false);
  GX_QUERYINFO& r = *query;
  int32_t status = wire::record_status(on_transport(
      channel,
      [&](XDR* xdr) {
        return read_xdr(
            xdr, [&](auto& f) { code(f, r, peer); }, peer.is_old);
      },
      [&](CMEM_END& end) { return wire::read_posts(end, [&](Posts& f) { code(f, r, peer); }); }));
  if (status == GXE_SUCCESS && peer.has_xpath) status = take_out_properties(r);
  show_read(channel, status, Item::kQueryInfo, query);
  return status;
}
