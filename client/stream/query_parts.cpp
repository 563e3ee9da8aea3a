/*
 * Builds shape sources, constraints, select lists and where lists for a query, and copies them
 * into its description. Data moves by deep copy at each stage: a shape into a source, a source
 * into a constraint's filter, a constraint into a where entry, and the entries into the query's
 * own where_info, so a builder can be changed or freed as soon as its setter returns. Bound
 * parameter values are the exception, since only their addresses travel. Arrays grow through
 * append and the count is raised afterwards, so release finds what was taken in even when a later
 * step failed. The exported functions at the end add tracing and wide text to these helpers.
 */
#include "client/stream/query_parts.h"

#include <algorithm>
#include <memory>
#include <span>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "base/system/names.h"
#include "base/system/record_tags.h"
#include "client/connection/coordsys_text.h"
#include "client/shape/filter_forms.h"
#include "client/shape/shape.h"
#include "client/stream/query_info.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// --- Shape sources ---

void free_shapes(GX_SHAPESOURCE* source) {
  // The shapes go before the array that points to them. Pointer and count are then both reset, so
  // the source can take a shape again or be released a second time without touching freed memory.
  for (int32_t i = 0; i < source->num_shapes; ++i) GX_shape_free(source->shapes[i]);
  std::free(std::exchange(source->shapes, nullptr));
  source->num_shapes = 0;
}

// Filters are often null here: the entries of a where list start zeroed, and copy_source hands
// over the old filter whether there was one or not. The is_live test has to turn those away.
void free_source(GX_SHAPESOURCE* source) {
  if (!record::is_live(source)) return;
  free_shapes(source);
  record::release(source);
}

// A new source has an envelope whose minimum lies above its maximum. set_source reads that order
// as "no envelope given", so a plain zeroed one would wrongly count as the point 0, 0.
int32_t create_source(GX_SHAPESOURCE** source) {
  if (int32_t status = record::create(source)) return status;
  (*source)->envelope = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  return GXE_SUCCESS;
}

// Takes ownership only on success. The smart pointer lets go after the array holds the shape, so
// when append fails the shape is freed on return and the count still matches the array.
int32_t take_shape(GX_SHAPESOURCE* source, OwnShape shape) {
  if (!append(source->shapes, source->num_shapes, shape.get())) return GXE_OUT_OF_MEMORY;
  ++source->num_shapes;
  shape.release();
  return GXE_SUCCESS;
}

// The new shape is made in the coordinate system of the original and put in the smart pointer
// before it is filled, so a failing duplicate leaves nothing for the caller to free by hand.
int32_t copy_shape(const GX_SHAPE& shape, OwnShape* copy) {
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(shape.coordref, &made))
    return GXS_map_shape_error_to_client(code);
  copy->reset(made);
  return GXS_map_shape_error_to_client(TqShapeDuplicate(&shape, made));
}

// Appends to what the target already has, so the caller must start with an empty list. On failure
// the shapes copied so far stay in the target and are freed with it.
int32_t copy_shapes(const GX_SHAPESOURCE& from, GX_SHAPESOURCE* to) {
  for (int32_t i = 0; i < from.num_shapes; ++i) {
    const GX_SHAPE& shape = *from.shapes[i];
    OwnShape copy;
    if (int32_t status = copy_shape(shape, &copy)) return status;
    // The compressed form gets a buffer of its own, because each shape frees its own memory. The
    // size is set only once the buffer exists, so the two never disagree when malloc fails.
    if (shape.compressed && shape.compressed_size > 0) {
      copy->compressed = static_cast<uint8_t*>(std::malloc(shape.compressed_size));
      if (!copy->compressed) return GXE_OUT_OF_MEMORY;
      copy->compressed_size = shape.compressed_size;
      std::copy_n(shape.compressed, shape.compressed_size, copy->compressed);
    }
    if (int32_t status = take_shape(to, std::move(copy))) return status;
  }
  return GXE_SUCCESS;
}

// The old one goes last: it may be the source.
int32_t copy_source(const GX_SHAPESOURCE* from, GX_SHAPESOURCE** to) {
  // A null source is no error: made stays null, the status stays success, and the target filter
  // ends up null.
  GX_SHAPESOURCE* made = nullptr;
  int32_t status = GXE_SUCCESS;
  if (from && !(status = record::create(&made))) {
    *made = *from;
    // The assignment above also brought over the pointer to the other source's array. Without this
    // reset, take_shape would append to that array and both sources would free it.
    made->num_shapes = 0;
    made->shapes = nullptr;
    status = copy_shapes(*from, made);
  }
  // The new record is handed over even when copying its shapes failed. The target then owns an
  // incomplete copy, which its own release frees, and the status tells the caller not to use it.
  free_source(std::exchange(*to, made));
  return status;
}

// Serves both the table source and the shape id source; the type says which. Everything is checked
// before the first write, so a refused call leaves the source as it was.
int32_t set_column(GX_SHAPESOURCE* source, const WChar* table, const WChar* column, int32_t type,
                   int64_t id) {
  if (int32_t status = record::check(source)) return status;
  if (!table || !column) return GXE_NULL_POINTER;
  // The length must be less than the array size, to leave room for the closing zero. With 160
  // places for the table, 159 characters pass and 160 do not. Negative ids are refused, while 0 is
  // accepted.
  if (id < 0 || view(table).size() >= std::size(source->table) ||
      view(column).size() >= std::size(source->column))
    return GXE_INVALID_PARAMETER;
  source->source_type = type;
  put(source->table, view(table));
  put(source->column, view(column));
  // A table source leaves an earlier shape_id alone, so the id passed with GX_SOURCE_TABLE has no
  // effect.
  if (type == GX_SOURCE_SHAPE_ID) source->shape_id = id;
  return GXE_SUCCESS;
}

// Table, column, id and shapes stay in place; only the type says that the envelope now counts. The
// corners are not compared here, but set_source later passes over an envelope whose minimum
// exceeds its maximum.
int32_t set_envelope(GX_SHAPESOURCE* source, const GX_ENVELOPE* envelope) {
  if (int32_t status = record::check(source)) return status;
  if (!envelope) return GXE_NULL_POINTER;
  source->source_type = GX_SOURCE_ENVELOPE;
  source->envelope = *envelope;
  return GXE_SUCCESS;
}

// Stores a compressed copy of the shape, and the caller's shape is only read. The type changes as
// the very last step, so after any failure the source still describes what it did before.
int32_t set_shape(GX_SHAPESOURCE* source, const GX_SHAPE* shape) {
  if (int32_t status = record::check(source)) return status;
  if (!shape) return GXE_NULL_POINTER;
  // Tested before any copying, so a second shape costs nothing and the first one stays.
  if (source->num_shapes > 0) return GXE_SHAPESOURCE_HAS_SHAPE;
  OwnShape copy;
  if (int32_t status = copy_shape(*shape, &copy)) return status;
  // The compression buffer is sized by the point count of the original and must exist before
  // compress_feature fills it. Failures of these two steps go through for_client, unlike the
  // statuses further down.
  int32_t status = GXS_comp_feature_alloc(copy.get(), shape->num_points, 0, 0);
  if (!status) status = compress_feature(copy.get(), 0);
  if (status) return for_client(status);
  status = GXS_prepare_coordsys_for_transmission(copy->coordref);
  if (!status) status = take_shape(source, std::move(copy));
  if (!status) source->source_type = GX_SOURCE_SHAPE;
  return status;
}

// --- Constraints ---

void release(GX_ATTRIBUTECONSTRAINT& part) {
  // Frees the arrays of parameters and values, but not what the values point to: that memory
  // belongs to whoever bound it.
  std::free(std::exchange(part.where_clause, nullptr));
  std::free(std::exchange(part.parameters, nullptr));
  std::free(std::exchange(part.values, nullptr));
  part.num_parameters = 0;
}
void release(GX_SPATIALCONSTRAINT& part) {
  // The filters are records of their own, so they go through free_source, which also frees their
  // shapes, and not through plain free.
  free_source(std::exchange(part.primary_filter, nullptr));
  free_source(std::exchange(part.secondary_filter, nullptr));
  std::free(std::exchange(part.predicate_spec, nullptr));
}
void release(GX_XMLCONSTRAINT& part) {
  std::free(std::exchange(part.xpath_expr, nullptr));
}

// The target is emptied first, which sets its count to 0 and lets the loop rebuild both arrays
// from the start.
int32_t copy(const GX_ATTRIBUTECONSTRAINT& from, GX_ATTRIBUTECONSTRAINT& to) {
  release(to);
  // The target's count is also the index. It rises only when parameter and value are both stored,
  // so a failed append never leaves a counted parameter without its value.
  for (; to.num_parameters < from.num_parameters; ++to.num_parameters)
    if (!append(to.parameters, to.num_parameters, from.parameters[to.num_parameters]) ||
        !append(to.values, to.num_parameters, from.values[to.num_parameters]))
      return GXE_OUT_OF_MEMORY;
  return replace(to.where_clause, from.where_clause);
}
// Each member is replaced in turn, up to the first failure. The record's tag is not among them, so
// a copy inside a where entry is tagged by set_constraint instead.
int32_t copy(const GX_SPATIALCONSTRAINT& from, GX_SPATIALCONSTRAINT& to) {
  to.entity_type = from.entity_type;
  to.predicate = from.predicate;
  int32_t status = replace(to.predicate_spec, from.predicate_spec);
  if (!status) status = copy_source(from.primary_filter, &to.primary_filter);
  return status ? status : copy_source(from.secondary_filter, &to.secondary_filter);
}
int32_t copy(const GX_XMLCONSTRAINT& from, GX_XMLCONSTRAINT& to) {
  put(to.table, view(from.table));
  put(to.column, view(from.column));
  return replace(to.xpath_expr, from.xpath_expr);
}

// For the constraint types, whose release overloads are in this unnamed namespace. What the record
// owns must go before the record itself.
template <class Constraint>
void free_constraint(Constraint* constraint) {
  if (!record::is_live(constraint)) return;
  release(*constraint);
  record::release(constraint);
}

// Null and empty text are refused with different statuses, and in both cases the earlier clause is
// kept.
int32_t set_where_clause(GX_ATTRIBUTECONSTRAINT* constraint, const WChar* text) {
  if (int32_t status = record::check(constraint)) return status;
  if (!text) return GXE_NULL_POINTER;
  return *text ? replace(constraint->where_clause, text) : GXE_INVALID_PARAMETER;
}

// Keeps the addresses of data and indicator, not their contents, so both must outlive every record
// and query the constraint is copied to. Positions count from 1: position 2 lands in values[1].
int32_t bind(GX_ATTRIBUTECONSTRAINT* constraint, int16_t position, int32_t type, int32_t length,
             void* data, uint16_t* indicator) {
  if (int32_t status = record::check(constraint)) return status;
  if (position < 1) return GXE_INVALID_PARAMETER;
  if (!indicator) return GXE_NULL_POINTER;
  if (type == GX_BLOB_TYPE || !is_marker_type(type)) return GXE_INVALID_COLUMN_TYPE;
  return bind_value(constraint->num_parameters, constraint->parameters, constraint->values,
                    position, {type, length, 0}, {data, nullptr, indicator, 0});
}

// Both filters exist from the start, because set_source writes into the primary one in place and
// does not create it.
int32_t create_spatial(GX_SPATIALCONSTRAINT** constraint) {
  if (int32_t status = record::create(constraint)) return status;
  const int32_t status = create_source(&(*constraint)->primary_filter);
  return status ? status : create_source(&(*constraint)->secondary_filter);
}

int32_t set_entity_type(GX_SPATIALCONSTRAINT* constraint, int32_t type) {
  if (int32_t status = record::check(constraint)) return status;
  constexpr int32_t kShapeTypes = 0x1F, kAll = kShapeTypes | GX_MULTIPART_TYPE_MASK;
  // Two tests: no bit outside the known ones, and at least one shape type. 0x40002 passes, being
  // the multipart bit with shape bit 2. 0x40000 fails because it names no shape type, and 0x10002
  // because 0x10000 is unknown.
  if ((type & ~kAll) || !(type & kShapeTypes)) return GXE_INVALID_ENTITY_MASK;
  constraint->entity_type = type;
  return GXE_SUCCESS;
}

// All arguments are checked before the first write. The secondary filter is replaced as a whole,
// unlike the primary one, which set_source merges into.
int32_t set_predicate(GX_SPATIALCONSTRAINT* constraint, int32_t predicate, const WChar* relation,
                      const GX_SHAPESOURCE* source) {
  if (int32_t status = record::check(constraint)) return status;
  if (!is_search_method(predicate)) return GXE_INVALID_SEARCH_METHOD;
  if (predicate == SM_CBM && !relation) return GXE_NULL_POINTER;
  if (int32_t status = record::check(source)) return status;
  constraint->predicate = predicate;
  // A null or empty relation keeps the predicate_spec of an earlier call, even though the
  // predicate itself has changed.
  if (!view(relation).empty())
    if (int32_t status = replace(constraint->predicate_spec, relation)) return status;
  return copy_source(source, &constraint->secondary_filter);
}

// Merges the source into the primary filter by running the ordinary setters for whatever the
// source holds. Each setter also sets the type, so the last one that runs decides it, whatever
// source_type the given source has: table, then id, then envelope, then shape.
int32_t set_source(GX_SPATIALCONSTRAINT* constraint, const GX_SHAPESOURCE* source) {
  if (int32_t status = record::check(constraint)) return status;
  if (int32_t status = record::check(source)) return status;
  GX_SHAPESOURCE* primary = constraint->primary_filter;
  int32_t status = GXE_SUCCESS;
  if (source->table[0] && source->column[0])
    status = set_column(primary, source->table, source->column, GX_SOURCE_TABLE, 0);
  // An id of 0 counts as not set here, although set_column itself would take it.
  if (!status && source->shape_id)
    status =
        set_column(primary, source->table, source->column, GX_SOURCE_SHAPE_ID, source->shape_id);
  const GX_ENVELOPE& e = source->envelope;
  // The inverted envelope of a new source fails this test, so it can't overwrite one that the
  // filter got earlier.
  if (!status && e.minx <= e.maxx && e.miny <= e.maxy) status = set_envelope(primary, &e);
  // Only the first shape is passed on. If the filter already has a shape, set_shape refuses and
  // its status is returned, with the steps above already done.
  if (!status && source->num_shapes > 0) status = set_shape(primary, source->shapes[0]);
  return status;
}

// Both names are checked before either is written, so the pair that identifies the XML column
// never ends up half changed. Empty names are refused as well.
int32_t set_xml_column(GX_XMLCONSTRAINT* constraint, const WChar* table, const WChar* column) {
  if (int32_t status = record::check(constraint)) return status;
  if (!table || !column) return GXE_NULL_POINTER;
  const auto fits = [](const WChar* text, size_t size) {
    return *text && view(text).size() < size;
  };
  if (!fits(table, std::size(constraint->table)) || !fits(column, std::size(constraint->column)))
    return GXE_INVALID_PARAMETER;
  put(constraint->table, view(table));
  return put(constraint->column, view(column));
}

int32_t set_xpath(GX_XMLCONSTRAINT* constraint, const WChar* expression) {
  if (int32_t status = record::check(constraint)) return status;
  if (!expression) return GXE_NULL_POINTER;
  return *expression ? replace(constraint->xpath_expr, expression) : GXE_INVALID_PARAMETER;
}

// --- WHERE parts ---

using Entry = GX_QUERY_CONSTRAINT;

// The count is signed: without the lower bound of 0, a count of -1 would turn into a huge size.
// The entries can be changed even through a const where, since const does not reach the array
// behind the pointer.
std::span<Entry> entries(const GX_QUERYWHERE& where) {
  return {where.constraints, static_cast<size_t>(std::max(where.num_constraints, 0))};
}

// Reads only the member that constraint_type names. An entry of another type is passed over as a
// success and carries nothing but its type.
int32_t copy_entry(const Entry& from, Entry& to) {
  switch (from.constraint_type) {
    case GX_ATTRIBUTE_CONSTRAINT:
      return copy(from.attribute, to.attribute);
    case GX_SPATIAL_CONSTRAINT:
      return copy(from.spatial, to.spatial);
    case GX_XML_CONSTRAINT:
      return copy(from.xml, to.xml);
    default:
      return GXE_SUCCESS;
  }
}

// The entry is counted while still zeroed, so release will free whatever the caller manages to put
// in it. The pointer is good only until the next append, which may move the array.
int32_t add_entry(GX_QUERYWHERE* where, int32_t type, Entry** entry) {
  Entry empty{};
  empty.constraint_type = type;
  if (!append(where->constraints, where->num_constraints, empty)) return GXE_OUT_OF_MEMORY;
  *entry = &where->constraints[where->num_constraints++];
  return GXE_SUCCESS;
}

// Takes the constraint into the entry that is there for it, or into a new one.
template <class Constraint, class IsSame>
int32_t set_constraint(GX_QUERYWHERE* where, int32_t type, Constraint Entry::*part,
                       const Constraint* constraint, IsSame&& is_same) {
  if (int32_t status = record::check(where)) return status;
  if (int32_t status = record::check(constraint)) return status;
  // A match is overwritten in place, so it keeps its position in the list and the count doesn't
  // grow.
  for (Entry& entry : entries(*where))
    if (entry.constraint_type == type && is_same(entry)) return copy(*constraint, entry.*part);
  Entry* entry = nullptr;
  if (int32_t status = add_entry(where, type, &entry)) return status;
  // The part lies inside the entry and didn't come from record::create, so it has to be given its
  // tag here to be a live record like a separate one.
  record::set_tag(&(entry->*part));
  return copy(*constraint, entry->*part);
}
constexpr auto kOnlyOne = [](const Entry&) { return true; };

int32_t set_xml(GX_QUERYWHERE* where, const GX_XMLCONSTRAINT* constraint) {
  // The table and column together are the key: a second constraint on docs.a replaces the first,
  // and one on docs.b gets its own entry. The given constraint is dereferenced only after
  // set_constraint has checked it.
  return set_constraint(where, GX_XML_CONSTRAINT, &Entry::xml, constraint, [&](const Entry& entry) {
    return view(entry.xml.table) == view(constraint->table) &&
           view(entry.xml.column) == view(constraint->column);
  });
}

int32_t set_where(GX_QUERYINFO* query, const GX_QUERYWHERE* where) {
  if (int32_t status = record::check(query)) return status;
  // Checked before the old parts are released, so a bad argument leaves the query untouched. Null
  // is allowed and just clears the where part.
  if (where)
    if (int32_t status = record::check(where)) return status;
  // The qualifier is needed: the release overloads of the unnamed namespace hide those that the
  // header declares in kob.
  kob::release(query->where_info);
  if (!where) return GXE_SUCCESS;
  for (const Entry& entry : entries(*where)) {
    Entry* made = nullptr;
    if (int32_t status = add_entry(&query->where_info, entry.constraint_type, &made)) return status;
    // On failure the entries copied so far stay in the query, counted and owned by it, until the
    // next set or its release.
    if (int32_t status = copy_entry(entry, *made)) return status;
  }
  return GXE_SUCCESS;
}

// The counterpart of free_constraint for select and where, whose release functions are declared in
// kob by the header and must be named with the qualifier.
template <class Part>
void free_part(Part* part) {
  if (!record::is_live(part)) return;
  kob::release(*part);
  record::release(part);
}

// --- Columns ---

void free_column(GX_QUERYCOLUMN* column) {
  if (!record::is_live(column)) return;
  std::free(column->name);
  record::release(column);
}

int32_t set_name(GX_QUERYCOLUMN* column, const WChar* name) {
  if (int32_t status = record::check(column)) return status;
  return name ? replace(column->name, name) : GXE_NULL_POINTER;
}

// The column goes into the array by value and takes its copy of the name along. Columns of a
// separate select get a tag; those inside a query do not.
int32_t add_name(GX_QUERYSELECT* select, const WChar* name, bool with_tag) {
  GX_QUERYCOLUMN column{};
  if (with_tag) record::set_tag(&column);
  if (int32_t status = replace(column.name, name)) return status;
  if (!append(select->columns, select->num_columns, column)) {
    // The local column has no destructor to free the name, and the array didn't take it.
    std::free(column.name);
    return GXE_OUT_OF_MEMORY;
  }
  ++select->num_columns;
  return GXE_SUCCESS;
}

// Copies only the name, so later changes to the given column don't show in the select. Columns are
// appended without looking for duplicates.
int32_t add_column(GX_QUERYSELECT* select, const GX_QUERYCOLUMN* column) {
  if (int32_t status = record::check(select)) return status;
  if (!column) return GXE_NULL_POINTER;
  const int32_t status = record::check(column);
  return status ? status : add_name(select, column->name, true);
}

// Replaces the whole list. The argument is checked before the old list goes, and a null select
// leaves the query with no columns.
int32_t set_select(GX_QUERYINFO* query, const GX_QUERYSELECT* select) {
  if (int32_t status = record::check(query)) return status;
  if (select)
    if (int32_t status = record::check(select)) return status;
  kob::release(query->select_info);
  for (int32_t i = 0; select && i < select->num_columns; ++i)
    if (int32_t status = add_name(&query->select_info, select->columns[i].name, false))
      return status;
  return GXE_SUCCESS;
}

// Null removes the alias, while an empty text is an error. The last argument of put is the status
// for text that doesn't fit: 31 characters do, 32 don't.
int32_t set_alias(GX_QUERYTABLE* table, const WChar* alias) {
  if (int32_t status = record::check(table)) return status;
  if (alias && !*alias) return GXE_INVALID_PARAMETER;
  return put(table->alias, view(alias), GXE_INVALID_PARAMETER);
}

}  // namespace

// Used both for separate selects and for the one inside a query. Since pointer and count are
// reset, the same record can be filled again straight away.
void release(GX_QUERYSELECT& select) {
  for (int32_t i = 0; i < select.num_columns; ++i) std::free(select.columns[i].name);
  std::free(std::exchange(select.columns, nullptr));
  select.num_columns = 0;
}

void release(GX_QUERYWHERE& where) {
  // Each entry's own memory goes first, chosen by its type, because the array that is freed next
  // holds the only pointers to it.
  for (Entry& entry : entries(where)) {
    if (entry.constraint_type == GX_ATTRIBUTE_CONSTRAINT) release(entry.attribute);
    if (entry.constraint_type == GX_SPATIAL_CONSTRAINT) release(entry.spatial);
    if (entry.constraint_type == GX_XML_CONSTRAINT) release(entry.xml);
  }
  std::free(std::exchange(where.constraints, nullptr));
  where.num_constraints = 0;
}

}  // namespace kob

using namespace kob;

// Makes the traced pair for one record type: the name querycolumn gives GX_querycolumn_create and
// GX_querycolumn_free. The last two arguments are the functions that do the work.
#define LIFE(name, Record, argument, create, free)                            \
  int32_t GX_##name##_create(Record** argument) {                             \
    return TRACED_AS("GX_" #name "_create", create(argument), NEW(argument)); \
  }                                                                           \
  void GX_##name##_free(Record* argument) {                                   \
    TRACED_AS("GX_" #name "_free", free(argument), ADR(argument));            \
  }
// Most records need only record::create. Spatial constraints and shape sources have creators of
// their own, because they can't start out all zero.
LIFE(querycolumn, GX_QUERYCOLUMN, column, record::create, free_column)
LIFE(queryselect, GX_QUERYSELECT, select, record::create, free_part)
LIFE(querywhere, GX_QUERYWHERE, where, record::create, free_part)
LIFE(attributeconstraint, GX_ATTRIBUTECONSTRAINT, attr_constraint, record::create, free_constraint)
LIFE(spatialconstraint, GX_SPATIALCONSTRAINT, constraint, create_spatial, free_constraint)
LIFE(shapesource, GX_SHAPESOURCE, shapesource, create_source, free_source)
LIFE(xmlconstraint, GX_XMLCONSTRAINT, constraint, record::create, free_constraint)

// A setter of one text, and that without W.
#define TEXT(function, Record, record, text, result)                                          \
  int32_t function##W(Record* record, const WChar* text) {                                    \
    return TRACED_AS(#function, result(record, text), ADR(record), IN(text));                 \
  }                                                                                           \
  int32_t function(Record* record, const char* text) {                                        \
    return call_wide([&](auto wide) { return function##W(record, wide); }, NarrowText{text}); \
  }
TEXT(GX_querytable_set_alias, GX_QUERYTABLE, table, alias, set_alias)
TEXT(GX_querycolumn_set_name, GX_QUERYCOLUMN, column, name, set_name)
TEXT(GX_attributeconstraint_set_where_clause, GX_ATTRIBUTECONSTRAINT, attr_constraint, where_clause,
     set_where_clause)
TEXT(GX_xmlconstraint_set_xpath_constraint, GX_XMLCONSTRAINT, constraint, xpath_expr, set_xpath)

// What takes another record in.
#define TAKE(function, Record, record, Part, part, result)      \
  int32_t function(Record* record, const Part* part) {          \
    return TRACED_AS(#function, result, ADR(record), IN(part)); \
  }
TAKE(GX_queryselect_add_column, GX_QUERYSELECT, select, GX_QUERYCOLUMN, column,
     add_column(select, column))
TAKE(GX_queryinfo_set_select, GX_QUERYINFO, query_info, GX_QUERYSELECT, select,
     set_select(query_info, select))
TAKE(GX_queryinfo_set_where, GX_QUERYINFO, query_info, GX_QUERYWHERE, where,
     set_where(query_info, where))
TAKE(GX_querywhere_set_attribute_constraint, GX_QUERYWHERE, where, GX_ATTRIBUTECONSTRAINT,
     attribute_constraint,
     set_constraint(where, GX_ATTRIBUTE_CONSTRAINT, &Entry::attribute, attribute_constraint,
                    kOnlyOne))
TAKE(GX_querywhere_set_spatial_constraint, GX_QUERYWHERE, where, GX_SPATIALCONSTRAINT,
     spatial_constraint,
     set_constraint(where, GX_SPATIAL_CONSTRAINT, &Entry::spatial, spatial_constraint, kOnlyOne))
TAKE(GX_querywhere_set_xml_constraint, GX_QUERYWHERE, where, GX_XMLCONSTRAINT, xml_constraint,
     set_xml(where, xml_constraint))
TAKE(GX_querywhere_set_raster_constraint, GX_QUERYWHERE, where, GX_RASCONSTRAINT, raster_constraint,
     GXE_NOT_IMPLEMENTED)
TAKE(GX_spatialconstraint_set_shapesource, GX_SPATIALCONSTRAINT, constraint, GX_SHAPESOURCE,
     primary_shapesrc, set_source(constraint, primary_shapesrc))
TAKE(GX_shapesource_set_envelope, GX_SHAPESOURCE, shapesource, GX_ENVELOPE, envelope,
     set_envelope(shapesource, envelope))
TAKE(GX_shapesource_set_shape, GX_SHAPESOURCE, shapesource, GX_SHAPE, shape,
     set_shape(shapesource, shape))

int32_t GX_attributeconstraint_set_dynamic_bind(GX_ATTRIBUTECONSTRAINT* attr_constraint,
                                                int16_t position, int32_t kob_type, int32_t length,
                                                void* data, uint16_t* indicator) {
  return TRACED(bind(attr_constraint, position, kob_type, length, data, indicator),
                ADR(attr_constraint), IN(position), IN(kob_type), IN(length), OPAQUE("void", data),
                OPAQUE("SHORT", indicator));
}

int32_t GX_spatialconstraint_set_entity_type(GX_SPATIALCONSTRAINT* constraint,
                                             int32_t entity_type) {
  return TRACED(set_entity_type(constraint, entity_type), ADR(constraint), IN(entity_type));
}
int32_t GX_spatialconstraint_set_predicateW(GX_SPATIALCONSTRAINT* constraint, int32_t predicate,
                                            const WChar* predicate_spec,
                                            const GX_SHAPESOURCE* secondary_shapesrc) {
  return TRACED(set_predicate(constraint, predicate, predicate_spec, secondary_shapesrc),
                ADR(constraint), IN(predicate), IN(predicate_spec), IN(secondary_shapesrc));
}
// Only the text is converted; the other arguments pass through unchanged. Checks and tracing
// happen in the wide function, so they are not repeated here.
int32_t GX_spatialconstraint_set_predicate(GX_SPATIALCONSTRAINT* constraint, int32_t predicate,
                                           const char* predicate_spec,
                                           const GX_SHAPESOURCE* secondary_shapesrc) {
  return call_wide(GX_spatialconstraint_set_predicateW, constraint, predicate,
                   NarrowText{predicate_spec}, secondary_shapesrc);
}

int32_t GX_shapesource_set_columnW(GX_SHAPESOURCE* shapesource, const WChar* table,
                                   const WChar* column) {
  return TRACED(set_column(shapesource, table, column, GX_SOURCE_TABLE, 0), ADR(shapesource),
                IN(table), IN(column));
}
int32_t GX_shapesource_set_column(GX_SHAPESOURCE* shapesource, const char* table,
                                  const char* column) {
  return call_wide([&](auto... names) { return GX_shapesource_set_columnW(shapesource, names...); },
                   NarrowText{table}, NarrowText{column});
}
int32_t GX_shapesource_set_idW(GX_SHAPESOURCE* shapesource, const WChar* table, const WChar* column,
                               int64_t shape_id) {
  return TRACED(set_column(shapesource, table, column, GX_SOURCE_SHAPE_ID, shape_id),
                ADR(shapesource), IN(table), IN(column), IN(shape_id));
}
// The lambda puts the id back behind the two converted names, where the wide function expects it.
int32_t GX_shapesource_set_id64(GX_SHAPESOURCE* shapesource, const char* table, const char* column,
                                int64_t shape_id) {
  return call_wide(
      [&](auto... names) { return GX_shapesource_set_idW(shapesource, names..., shape_id); },
      NarrowText{table}, NarrowText{column});
}
// Widening keeps the sign, so -1 is still negative when set_column sees it and is refused.
int32_t GX_shapesource_set_id(GX_SHAPESOURCE* shapesource, const char* table, const char* column,
                              int32_t shape_id) {
  return GX_shapesource_set_id64(shapesource, table, column, shape_id);
}

int32_t GX_xmlconstraint_set_xml_columnW(GX_XMLCONSTRAINT* constraint, const WChar* table,
                                         const WChar* column) {
  return TRACED(set_xml_column(constraint, table, column), ADR(constraint), IN(table), IN(column));
}
int32_t GX_xmlconstraint_set_xml_column(GX_XMLCONSTRAINT* constraint, const char* table,
                                        const char* column) {
  return call_wide(
      [&](auto... names) { return GX_xmlconstraint_set_xml_columnW(constraint, names...); },
      NarrowText{table}, NarrowText{column});
}
