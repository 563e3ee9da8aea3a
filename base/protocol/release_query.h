// Frees what the description of a query owns after it has been read from a channel.
#ifndef KOB_BASE_PROTOCOL_RELEASE_QUERY_H_
#define KOB_BASE_PROTOCOL_RELEASE_QUERY_H_

#include <cstdlib>
#include <initializer_list>

#include "kob/query.h"

namespace kob {

inline void release(int32_t count, WChar** texts) {
  for (int32_t i = 0; i < count; ++i) free(texts[i]);
  free(texts);
}

inline void release(GX_QUERYTABLE* table) {
  if (table) free(table->name);
  free(table);
}

// The joins; the record itself stays.
inline void release(GX_QUERYFROM& from) {
  for (int32_t i = 0; i < from.num_joins; ++i) {
    GX_QUERY_JOIN& join = from.joins[i];
    release(join.left);
    release(join.right);
    free(join.constraint_spec);
  }
  free(from.joins);
  from.num_joins = 0;
  from.joins = nullptr;
}

inline void release(GX_QUERY_TELCO* telco) {
  if (!telco) return;
  release(telco->num_associations, telco->associations);
  release(telco->num_junctions, telco->junctions);
  release(telco->num_edges, telco->edges);
  free(telco->guids);
  free(telco->trailing);
  free(telco);
}

// What it owns; the record itself stays.
inline void release(GX_BRANCHJOIN& branch) {
  free(branch.primary_where);
  free(branch.tables);
  branch.primary_where = nullptr;
  branch.tables = nullptr;
  branch.num_tables = 0;
}

// What is asked of XML columns.
inline void release_xml(GX_QUERYINFO& r) {
  for (WChar*** texts : {&r.xpath_exprs, &r.xpath_tables, &r.xpath_columns}) {
    release(*texts ? r.num_xpath_exprs : 0, *texts);
    *texts = nullptr;
  }
  for (WChar*** texts : {&r.doc_property_tables, &r.doc_property_columns}) {
    release(r.num_doc_properties, *texts);
    *texts = nullptr;
  }
  free(r.doc_properties);
  r.doc_properties = nullptr;
  r.num_xpath_exprs = r.num_doc_properties = 0;
}

// Gives back what a reader allocated, also one that failed.
inline void release(GX_QUERYINFO& r) {
  free(r.columns);
  if (r.construct) {
    free(r.construct->tables);
    free(r.construct->where);
  }
  free(r.construct);
  release(r.num_hints, r.hints);
  release_xml(r);
  release(r.from_info);
  release(r.telco);
  release(r.branch_join);
  for (WChar* text : {r.by_clause, r.logfile, r.prefixclause, r.postfixclause, r.root_guids,
                      r.root_filter, r.traversal_field1, r.traversal_field2, r.traversal_filter,
                      r.cte_attribute, r.root_analytic_filter, r.fulltext_queries})
    free(text);
  free(r.markers);
  free(r.bound_values);
  free(r.keyset);
}

// One that was read.
struct OwnQuery : GX_QUERYINFO {
  OwnQuery() : GX_QUERYINFO{} {}
  ~OwnQuery() { release(*this); }
  OwnQuery(const OwnQuery&) = delete;
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_RELEASE_QUERY_H_
