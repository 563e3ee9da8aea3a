// Formatters of queries, their clauses and constraints, and of requests that the server works on.
#include <algorithm>
#include <cstring>

#include "client/trace/record_lines.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace {

constexpr NamedValue kQueryTypes[] = {{1, "GX_QUERYTYPE_ATTRIBUTE_FIRST"},
                                      {2, "GX_QUERYTYPE_JFA"},
                                      {3, "GX_QUERYTYPE_JSF"},
                                      {4, "GX_QUERYTYPE_JSFA"},
                                      {5, "GX_QUERYTYPE_V3"}};

// Clauses of a query: absent ones have their line, too.
void clause(const char* label, const WChar* text) {
  write("                            %s:       ", label);
  text ? line("    ", text) : write("\n");
}

// Null alone leaves the line out; an empty text that is there still has its line.
void if_present(const char* before, const WChar* text) {
  if (text) line(before, text);
}
// For fields that are arrays in the record: they can't be null, so being empty is what tells that
// nothing was set.
void if_not_empty(const char* before, TextView text) {
  if (!text.empty()) line(before, text);
}

// A null list or a count below 1 gives no line, since items then yields an empty span; callers
// write the heading and the count themselves.
void texts(const char* before, WChar* const* list, int32_t count) {
  for (const WChar* text : items(list, count)) line(before, text);
}

// What a marker is bound to. Only white space at its end is left out: a text may hold blanks.
template <class View>
View trimmed(View text) {
  // The front is left alone: " a b \t" keeps its first blank and becomes " a b". The result is a
  // view into the caller's text.
  const auto is_space = [](auto c) { return c == ' ' || c == '\t' || c == '\n'; };
  while (!text.empty() && is_space(text.back())) text.remove_suffix(1);
  return text;
}
constexpr const char* kValue = "                   value:       ";
// Stands in for the declared size of a UUID, in wide and in 8-bit texts alike.
constexpr int32_t kUuidLength = 38;

void wide_parameter(const WChar* text, int32_t type, int32_t size) {
  // A negative size counts as 0; turned into size_t as it is, it would be a huge limit.
  const size_t limit = std::max(type == GX_UUID_TYPE ? kUuidLength : size, 0);
  // The value may fill its size without a closing zero, so the search ends at limit. With size 5
  // and ab followed by a zero, the text is the 2 units before it.
  const WChar* end = std::find(text, text + limit, u'\0');
  line(kValue, trimmed(TextView(text, end - text)));
}

}  // namespace

KOB_TRACED_LINES(querycolumn, GX_QUERYCOLUMN) {
  line("                      name:           ", r.name);
}

KOB_TRACED_LINES(queryselect, GX_QUERYSELECT) {
  line("    num_columns:    ", r.num_columns);
  write("    column_name:\n");
  // The count stands above even when the list is null, so 3 columns and NULL can appear together;
  // items then keeps the loop from running.
  if (!r.columns) write("    NULL\n");
  for (const GX_QUERYCOLUMN& column : items(r.columns, r.num_columns)) line("     ", column.name);
}

KOB_TRACED_HEADLESS(querytable, GX_QUERYTABLE, "GX_QUERYTABLE") {
  line("             table_constraint:         ", r.table_constraint);
  // The name is a pointer and is tested for null, the alias an array and tested by its first unit.
  r.name ? line("             Name:        ", r.name) : write("             Name:         \n");
  r.alias[0] ? line("             Alias:        ", r.alias)
             : write("             Alias:         \n");
}

KOB_TRACED_LINES(queryfrom, GX_QUERYFROM) {
  line("Number of elements:       ", r.num_joins);
  write("             Joins:         \n");
  // A side of a join may be missing: its heading is written all the same, and nothing follows it.
  const auto table = [](const GX_QUERYTABLE* t) {
    if (t) GXS_apitrace_querytable("query_table", t, kInputAddress);
  };
  for (const GX_QUERY_JOIN& join : items(r.joins, r.num_joins)) {
    write("              Left table:      \n");
    table(join.left);
    line("              Join type:    ", join.join_type);
    if_not_empty("              Join hint:    ", view(join.join_hint));
    join.constraint_spec ? line("Constraint specification:    ", join.constraint_spec)
                         : write("Constraint specification:     \n");
    write("              Right table:      \n");
    table(join.right);
  }
}

KOB_TRACED_HEADLESS(querywhere, GX_QUERYWHERE, "GX_QUERYWHERE") {
  line("     num_constraints: ", r.num_constraints);
  for (const GX_QUERY_CONSTRAINT& c : items(r.constraints, r.num_constraints)) {
    line("      constraint_type:    ", c.constraint_type);
    // constraint_type decides which member holds the constraint, so just that one is read. A type
    // that is none of the three leaves its number as the sole line.
    if (c.constraint_type == GX_ATTRIBUTE_CONSTRAINT) {
      GXS_apitrace_attributeconstraint("attribute_constraint", &c.attribute, kInputAddress);
    } else if (c.constraint_type == GX_SPATIAL_CONSTRAINT) {
      GXS_apitrace_spatialconstraint("spatial_constraint", &c.spatial, kInputAddress);
    } else if (c.constraint_type == GX_XML_CONSTRAINT) {
      GXS_apitrace_xmlconstraint("xml_constraint", &c.xml, kInputAddress);
    }
  }
}

void GXS_apitrace_attribute_param(const void* value, int32_t present, int32_t type, int32_t size) {
  // The second argument gives just its type; its value is unused. The bytes are copied out because
  // value needn't be aligned for T, and pattern has to fit T, as %hd does int16_t.
  const auto number = [&]<class T>(const char* pattern, T) {
    T copy;
    std::memcpy(&copy, value, sizeof copy);
    write(kValue);
    write(pattern, copy);
  };
  // A present date is done here, by two calls that differ in the last argument; a date that is
  // absent goes on to the empty value line.
  if (type == GX_DATE_TYPE && present) {
    GXS_apitrace_struct_tm("date_time", static_cast<const GX_TM*>(value), kInputAddress);
    GXS_apitrace_struct_tm("date_time", static_cast<const GX_TM*>(value), kInput);
    return;
  }
  if (!value || !present) return line(kValue, "");
  switch (type) {
    case GX_INT16_TYPE:
      return number("%hd\n", int16_t{});
    case GX_INT32_TYPE:
      return number("%d\n", int32_t{});
    case GX_INT64_TYPE:
      return number("%I64d\n", int64_t{});
    case GX_FLOAT32_TYPE: {
      // Widened to double in Real, with the six decimals that %f gives the 64-bit case: 1.5
      // becomes 1.500000.
      float real;
      std::memcpy(&real, value, sizeof real);
      return line(kValue, Real{real, 6});
    }
    case GX_FLOAT64_TYPE:
      return number("%f\n", double{});
    case GX_STRING_TYPE:
    case GX_UUID_TYPE: {
      // Texts of 8 bits: attributeconstraint sends the wide ones to wide_parameter. strnlen reads
      // at most limit bytes, so a text without a closing zero ends at its size.
      const auto* text = static_cast<const char*>(value);
      const size_t limit = std::max(type == GX_UUID_TYPE ? kUuidLength : size, 0);
      return line(kValue, trimmed(std::string_view(text, strnlen(text, limit))));
    }
    default:
      return line(kValue, "UNKNOWN");
  }
}

KOB_TRACED_HEADLESS(attributeconstraint, GX_ATTRIBUTECONSTRAINT, "GX_ATTRIBUTECONSTRAINT") {
  line("                     where_clause: ", r.where_clause);
  line("                    num_parameters: ", r.num_parameters);
  // values can be null while parameters isn't: its span is empty then, and each parameter keeps
  // its type and size with an empty value.
  const auto values = items(r.values, r.num_parameters);
  for (size_t i = 0; i < items(r.parameters, r.num_parameters).size(); ++i) {
    const GX_INPUT_DESC& p = r.parameters[i];
    line("                kob_type:       ", column_type_name(p.kob_type));
    line("                    size:       ", p.size);
    const GX_PARAMETER_SLOT* slot = i < values.size() ? &values[i] : nullptr;
    const bool is_text = p.kob_type == GX_STRING_TYPE || p.kob_type == GX_UUID_TYPE;
    // A missing indicator means that there is a value; GX_VALUE_NULL in it is what marks it
    // absent.
    const bool present = slot && !(slot->indicator && *slot->indicator == GX_VALUE_NULL);
    if (!slot || !slot->value) {
      write("               value:       \n");
    } else if (is_text && present && !slot->use_alternative) {
      // Wide text, unless use_alternative says that the value is 8-bit. A text marked null comes
      // to the other branch, where present is false and gives the empty line.
      wide_parameter(static_cast<const WChar*>(slot->value), p.kob_type, p.size);
    } else {
      GXS_apitrace_attribute_param(slot->value, present, p.kob_type, p.size);
    }
  }
}

// One list of lines for wide and 8-bit texts.
template <class Construct>
static void construct_lines(const Construct& r) {
  line("                            num_tables:    ", r.num_tables);
  write("                            tables:\n");
  for (const auto* table : items(r.tables, r.num_tables))
    line("                               ", table);
  r.where ? line("                            where:         ", r.where)
          : write("                            where:         \n");
}
// For a construct that is part of another record: queryinfo passes its pointer without a test, and
// null gives no lines.
void GXS_apitrace_sql_construct_body(const GX_SQL_CONSTRUCT* construct) {
  if (construct) construct_lines(*construct);
}
KOB_TRACED_LINES(sql_construct, GX_SQL_CONSTRUCT) {
  construct_lines(r);
}
KOB_TRACED_LINES_AS(sql_constructA, GX_SQL_CONSTRUCT_A, "GX_SQL_CONSTRUCT") {
  construct_lines(r);
}

static void recursive_lines(const GX_QUERYINFO& r) {
  clause("Recursive Root GlobalID List", r.root_guids);
  r.root_filter
      ? line("                            Recursive Root Filter           ", r.root_filter)
      : clause("Recursive Root Filter", nullptr);
  clause("Recursive Traversal Field", r.traversal_field1);
  clause("Recursive Traversal Field", r.traversal_field2);
  clause("Recursive Traversal Filter", r.traversal_filter);
  clause("Recursive Attribute Field", r.cte_attribute);
  clause("Recursive Root Analytic Filter", r.root_analytic_filter);
}

static void telco_lines(const GX_QUERY_TELCO& t) {
  // Both lists are empty for a null pointer or a count of 0, and an empty one gets a line that
  // says so instead.
  const auto junctions = items(t.junctions, t.num_junctions), edges = items(t.edges, t.num_edges);
  for (const WChar* table : junctions)
    line("                          Telco Traversal Junction table           ", table);
  if (junctions.empty())
    write("                            Telco Traversal has no Junction tables       \n");
  for (const WChar* table : edges)
    line("                          Telco Traversal Edge table           ", table);
  if (edges.empty())
    write("                            Telco Traversal has no Edge tables       \n");
  t.guids ? line("                          Telco Traversal GlobalIDs           \n", t.guids)
          : write("                            Telco Traversal has no GlobalIDs       \n");
  // Any value but 1 counts as DESCEND, also the 0 of a record that is all zeros.
  write(t.direction == 1 ? "                          Telco Traversal Direction ASCEND         \n"
                         : "                          Telco Traversal Direction DESCEND        \n");
}

KOB_TRACED_LINES(queryinfo, GX_QUERYINFO) {
  clause("logfile", r.logfile);
  clause("postfixclause", r.postfixclause);
  clause("prefixclause", r.prefixclause);
  if (r.query_type == GX_QUERYTYPE_RECURSIVE) recursive_lines(r);
  // A query without its telco record is shown with one of zeros: no junctions, no edges, no
  // GlobalIDs, and DESCEND.
  if (r.query_type == GX_QUERYTYPE_TELCO) telco_lines(r.telco ? *r.telco : GX_QUERY_TELCO{});
  // direction passes on unchanged to the parts of the query, so that they are traced as the query
  // itself is.
  GXS_apitrace_queryselect("select_info", &r.select_info, direction);
  GXS_apitrace_queryfrom("from_info", &r.from_info, direction);
  GXS_apitrace_querywhere("where_info", &r.where_info, direction);
  GXS_apitrace_branchjoin("branch_join", &r.branch_join, direction);
  const Fields f(28, 47);
  f("num_columns", r.num_columns);
  write("                            columns:          \n");
  texts("                               ", r.columns, r.num_columns);
  write("                            construct:         \n");
  GXS_apitrace_sql_construct_body(r.construct);
  f("query_type", name_of(kQueryTypes, r.query_type));
  line("                            by_clause:   ", r.by_clause);
  f("num_hints", r.num_hints);
  write("                            hints:      \n");
  texts("                               ", r.hints, r.num_hints);
  clause("logfile", r.logfile);
  f("num_xpath_exprs", r.num_xpath_exprs);
  // A null list counts as one of null entries, so list[i] isn't reached and the label is still
  // written.
  const auto text = [](const char* label, const char* blanks, WChar* const* list, int32_t i) {
    const WChar* value = list ? list[i] : nullptr;
    write("                         %s:%s", label, value ? blanks : "    ");
    line("", value);
  };
  // The three lists run side by side: entry i of each belongs to the same expression, and
  // num_xpath_exprs is taken as the length of each.
  for (int32_t i = 0; i < r.num_xpath_exprs; ++i) {
    text("xpath_exprs", "         ", r.xpath_exprs, i);
    text("xpath_tables", "        ", r.xpath_tables, i);
    text("xpath_columns", "       ", r.xpath_columns, i);
  }
}

KOB_TRACED_LINES(dbanalysisinfo, GX_DBANALYSISINFO) {
  const Fields f(24, 46);
  f("src table_name", r.src_table_name);
  f("src spat_col", r.src_column_name);
  f("tgt table_name", r.tgt_table_name);
  f("tgt spat_col", r.tgt_column_name);
  line("                        num_columns:        ", r.num_columns);
  write("                        column_list:        \n");
  texts("                                         ", r.column_list, r.num_columns);
  // The filters are optional and leave no trace when they are null, unlike the columns above,
  // whose heading stands even over an empty list.
  if_present("     Source Where: ", r.src_where);
  line("       Spatial operation on source:     ", GXS_get_spatial_operation_str(r.src_operation));
  line("       Param_for_spatial_op on Src:  ", Real{r.src_parameter1, 6}, " \n");
  // The second parameter has a line just when it isn't 0, whereas the first is written even as 0.
  if (r.src_parameter2) line("     Param2_for_spatial_op on Src:  ", r.src_parameter2, " \n");
  line("       Spatial operation on target:     ", GXS_get_spatial_operation_str(r.tgt_operation));
  line("       Predicate for Spatial operation on target:     ",
       r.tgt_predicate ? "True" : "False");
  if_present("     Target Where: ", r.tgt_where);
}

KOB_TRACED_LINES(dbcalculatefieldinfo, GX_DBCALCULATEFIELDINFO) {
  line("       Field calc type:     ", GXS_get_calcfield_type_str(r.calculation_type));
  line("                        Target table_name:       ", r.tgt_table_name);
  line("                        Target column:         ", r.tgt_column_name);
  if_present("     Target table Where: ", r.tgt_where);
  clause("logfile", r.logfile);
  if_present("                        Field value:         ", r.expression);
  // A calculation without a join leaves out these lines and the two keys after them; the names are
  // arrays and tested for being empty, the filter is a pointer.
  if_not_empty("                        Join table_name:       ", view(r.join_table_name));
  if_present("     Join table Where: ", r.join_where);
  if_not_empty("                        Primary key for join condition:       ",
               view(r.join_primary_key));
  if_not_empty("                        Foreign key for join condition:       ",
               view(r.join_foreign_key));
}

KOB_TRACED_LINES(dbspatialjoininfo, GX_DBSPATIALJOININFO) {
  const Fields join(24, 47), target(24, 46);
  join("join table_name", r.join_table_name);
  join("join spat_col", r.join_column_name);
  target("tgt table_name", r.tgt_table_name);
  target("tgt spat_col", r.tgt_column_name);
  line("                        tgt id_col:         ", r.tgt_id_column);
  line("                        num_tgt_columns:        ", r.num_tgt_columns);
  write("                        tgt_column_list:        \n");
  texts("                                         ", r.tgt_column_list, r.num_tgt_columns);
  if_present("     Target Where: ", r.tgt_where);
  if_present("     Join Where: ", r.join_where);
  line("                       num_join_columns:        ", r.num_join_columns);
  write("                       aggregated_join_cols:        \n");
  // Unlike the target's columns, which are plain names, these are records and go one by one to
  // their own formatter, with the direction of the whole.
  for (const GX_STAT_DESC& column : items(r.join_columns, r.num_join_columns))
    GXS_apitrace_stat_desc("db_spatialjoininfo->aggregated_join_cols", &column, direction);
  line("       Spatial join operation:     ", GXS_get_spatial_operation_str(r.join_operation));
  line("       Spatial join type:     ", GXS_get_spatialjoin_type_str(r.join_type));
}
