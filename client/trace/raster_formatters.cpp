// Formatters of rasters and XML.
#include <cstring>

#include "base/raster/attributes.h"
#include "client/trace/record_lines.h"
#include "kob/constraint.h"

using namespace kob;
using namespace kob::trace;

namespace {

template <class T>
void item(const char* label, const T& value) {
  write("         %s: ", label);
  line("", value);
}
void real(const char* label, double value) {
  item(label, Real{value, 6});
}

}  // namespace

KOB_TRACED_LINES(rasterattr, GX_RASTERATTR) {
  item("raster id", r.raster_id);
  item("raster column id", r.column_id);
  item("tile width", r.tile_width);
  item("tile height", r.tile_height);
  item("band width", r.band_width);
  item("band height", r.band_height);
  item("num bands", r.num_bands);
  item("pixel type", r.pixel_type);
  item("compression", r.compression);
  item("max level", r.max_level);
  item("flags", r.flags);
  item("colormap length", r.colormap_length);
  real("tile origin x", r.tile_origin_x);
  real("tile origin y", r.tile_origin_y);
  item("input mode", truth(r.input_mode));
  item("mosaic mode", truth(r.mosaic_mode));
  item("mask mode", truth(r.mask_mode));
  item("import mode", truth(r.import_mode));
  item("skip level1", truth(r.flags & raster::kSkipsLevel1));
  item("set null data", truth(r.set_null_data));
  item("is_max_level_set", truth(r.max_level_set));
  item("refreshed", truth(r.refreshed));
}

KOB_TRACED_LINES(rasbandinfo, GX_RASBANDINFO) {
  item("rasterband id", r.band_id);
  item("sequence number", r.sequence_number);
  item("Band Name", r.band_name);
  item("rasterid", r.raster_id);
  item("rastercolumn id", r.column_id);
  item("Creation Date", r.creation_date);
  item("Last Mod. Date", r.modification_date);
  item("Band Flags", r.band_flags);
  item("Band Types", r.band_types);
  item("Band Width", r.band_width);
  item("Band Height", r.band_height);
  item("Tile Width", r.tile_width);
  item("Tile Height", r.tile_height);
  item("Update Mask", r.update_mask);
  real("X coord block Org", r.block_origin_x);
  real("Y coord block Org", r.block_origin_y);
  item("Update Mask", r.update_mask);
  line("         envelope minx:    ", r.envelope.minx);
  line("         envelope miny:    ", r.envelope.miny);
  line("         envelope maxx:    ", r.envelope.maxx);
  line("         envelope maxy:    ", r.envelope.maxy);
  item("connection", static_cast<const void*>(r.connection));
}

KOB_TRACED_LINES(rascolinfo, GX_RASCOLINFO) {
  item("rastercolumn id", r.column_id);
  item("base rastercolumn id", r.base_column_id);
  item("Column Description", r.description);
  item("Business Tab owner", r.owner);
  item("Table Name", r.table_name);
  item("Raster Column", r.column_name);
  item("Creation Date", r.creation_date);
  item("Privileges", r.privileges);
  item("Config keyword", r.config_keyword);
  item("Minimum Image ID", r.minimum_id);
  item("Column Mask", r.column_mask);
}

KOB_TRACED_LINES(rasconstraint, GX_RASCONSTRAINT) {
  item("number of bands", r.num_bands);
  item("scaling factor", r.level);
  item("band number", static_cast<const void*>(r.bands));
  item("minx", r.minx);
  item("miny", r.miny);
  item("maxx", r.maxx);
  item("maxy", r.maxy);
  line("         has_envelope:     ", truth(r.has_envelope));
}

KOB_TRACED_LINES(rasterinfo, GX_RASTERINFO) {
  item("Raster Number", r.raster_id);
  item("Raster Column Number", r.column_id);
  item("Raster Description", r.description);
}

KOB_TRACED_LINES(rastileinfo, GX_RASTILEINFO) {
  item("rasterband id", r.band_id);
  item("band types", r.pixel_type);
  item("row", r.row);
  item("column", r.column);
  item("scale factor", r.level);
  item("data length", r.length);
  item("number of pixels", r.num_pixels);
}

KOB_TRACED_LINES(xmlcolumninfo, GX_XMLCOLUMNINFO) {
  item("minimum_id", r.minimum_id);
  item("table", r.table_name);
  item("column_name", r.column_name);
  item("config_keyword", r.config_keyword);
  item("schema_name", r.xml_schema);
  GXS_apitrace_xmlindexinfo("index", r.index, kInputAddress);
}

KOB_TRACED_LINES(xmlindexinfo, GX_XMLINDEXINFO) {
  item("index_type", r.index_type);
  item("owner", r.owner);
  item("name", r.name);
  item("description", r.description);
  item("num_tags", r.num_tags);
  for (const GX_XMLTAGINFO& tag : items(r.tags, r.num_tags))
    GXS_apitrace_xmltaginfo("tag", &tag, kInputAddress);
}

KOB_TRACED_LINES(xmltaginfo, GX_XMLTAGINFO) {
  item("name", r.name);
  item("data_type", r.data_type);
  item("alias", r.alias);
  item("description", r.description);
  item("is_excluded", r.is_excluded);
}

void GXS_apitrace_xmlconstraint(const char* name, const GX_XMLCONSTRAINT* constraint,
                                uint32_t direction) {
  const char* type = constraint ? "GX_XMLCONSTRAINT_RECORD" : "GX_XMLCONSTRAINT";
  if (write_address(type, name, constraint, direction)) return;
  const GX_XMLCONSTRAINT& r = *constraint;
  line(" XPath expression: ", r.xpath_expr);
  r.table[0] ? line("           Table: ", r.table) : write("            Table: \n");
  line("          Column: ", r.column);
}

KOB_TRACED_LINES(xmldoc, GX_XMLDOC) {
  line("                        length: ", r.length);
  const size_t length = r.text && r.length > 0 ? strnlen(r.text, r.length) : 0;
  line("                        buffer: ", r.text ? std::string_view(r.text, length) : "<NULL>");
}

KOB_TRACED_LINES(xmlschemainfo, GX_XMLSCHEMAINFO) {
  item("schema_name", r.name);
  GXS_apitrace_xmlschemacol("xml_schema_collection", r.documents, kInputAddress);
  GXS_apitrace_xmldoc("xml_schema_property", r.properties, kInputAddress);
  item("object_flag", r.is_registered);
}

KOB_TRACED_LINES(xmlschemacol, GX_XMLSCHEMACOL) {
  item("xml_schema_doc_count", r.num_documents);
  for (const GX_XMLSCHEMADOC& document : items(r.documents, r.num_documents))
    GXS_apitrace_xmlschemadoc("xml_schema_doc", &document, kInputAddress);
}

void GXS_apitrace_xmlschemadoc(const char* name, const GX_XMLSCHEMADOC* document,
                               uint32_t direction) {
  if (!begin_record(document ? "GX_XMLSCHEMADOC" : "xmlschemadoc", name, document, direction))
    return;
  GXS_apitrace_xmldoc("xml_schema_doc", document->text, kInputAddress);
  line("         xml_schema_doc_location: ", document->location);
  GXS_apitrace_xmldoc("xml_schema_doc_property", document->properties, kInputAddress);
}
