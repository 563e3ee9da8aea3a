// A coordinate reference within a row of the catalogue: false origins and units, cluster
// tolerances, number of the system, and its text. Nobody here needs to understand the text; who
// needs the system makes it.
#ifndef KOB_SERVER_STORE_LAYERS_COORDREF_COLUMNS_H_
#define KOB_SERVER_STORE_LAYERS_COORDREF_COLUMNS_H_

#include "kob/coordref.h"
#include "own/database/database.h"

namespace kob::store {

constexpr const char* kCoordrefColumns[] = {
    "falsex", "falsey",         "xyunits",       "falsez",        "zunits",      "falsem",
    "munits", "xy_cluster_tol", "z_cluster_tol", "m_cluster_tol", "coordsys_id", "srtext"};

// `first` is the column, or the marker, of the false x; the others follow.
void read_coordref(const Statement& row, int first, GX_COORDREF* coordref);
void bind_coordref(Statement& statement, int first, const GX_COORDREF& coordref);

// Never null.
inline const char* text_of(const GX_COORDREF& coordref) {
  return coordref.description ? coordref.description : "";
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_COORDREF_COLUMNS_H_
