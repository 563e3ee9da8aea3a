// What a Parquet file says of the shapes in it. There are two ways: the metadata "geo" of
// GeoParquet describe columns of well-known binary; Parquet's own types for shapes name a
// coordinate system.
#ifndef KOB_CLIENT_PARQUET_SHAPE_FACTS_H_
#define KOB_CLIENT_PARQUET_SHAPE_FACTS_H_

#include <string>
#include <vector>

#include "client/parquet/database.h"
#include "kob/coordref.h"

namespace kob::parquet {

struct ShapeColumn {
  std::string name;
  std::string encoding;  // "WKB" is the one that is read
  std::string types;     // such as ["Point Z", "MultiPoint Z"]; empty when the file tells none
  std::string system;    // of coordinates, by any description; empty for none
  std::string covering;  // the column with the extents of the single rows, if there is one
};

struct ShapeFacts {
  std::string first;  // the column that the file names as its first
  std::vector<ShapeColumn> columns;

  const ShapeColumn* find(const std::string& name) const;
  // Extents of rows help readers of one column and say nothing of their own.
  bool is_covering(const std::string& name) const;
};

// An entry of the file's metadata, empty when there is none.
bool read_metadata(Connection& connection, const std::string& path, const std::string& key,
                   std::string* value);
bool read_shape_facts(Connection& connection, const std::string& path, ShapeFacts* facts);

// The flags of a layer for the kinds that a file lists: all when it tells none.
uint32_t shape_flags(const std::string& types);
// ... and the list for such flags.
std::string shape_types(uint32_t flags);

// The reference that an application makes for this system. Without one it has a grid that fits
// metres and degrees. GXE_BAD_COORDREF for what is no system.
int32_t set_system(const std::string& system, GX_COORDREF* coordref);
// The system as PROJJSON, "null" when there is none.
int32_t describe_system(const GX_COORDREF& coordref, std::string* json);

}  // namespace kob::parquet

#endif  // KOB_CLIENT_PARQUET_SHAPE_FACTS_H_
