#include "server/store/layers/coordref_columns.h"

#include <cstdlib>
#include <cstring>

#include "base/geometry/tq.h"

namespace kob::store {

void read_coordref(const Statement& row, int first, GX_COORDREF* coordref) {
  GX_COORDREF& c = *coordref;
  TqCoordRefSetXY(&c, row.real(first), row.real(first + 1), row.real(first + 2));
  TqCoordRefSetZ(&c, row.real(first + 3), row.real(first + 4));
  TqCoordRefSetM(&c, row.real(first + 5), row.real(first + 6));
  c.xy_cluster_tol = row.real(first + 7);
  c.z_cluster_tol = row.real(first + 8);
  c.m_cluster_tol = row.real(first + 9);
  c.id = static_cast<int32_t>(row.number(first + 10));
  const std::string_view text = row.bytes(first + 11);
  c.description = strndup(text.data(), text.size());
}

void bind_coordref(Statement& statement, int first, const GX_COORDREF& c) {
  int place = first;
  for (const double value : {c.falsex, c.falsey, c.xyunits, c.falsez, c.zunits, c.falsem, c.munits,
                             c.xy_cluster_tol, c.z_cluster_tol, c.m_cluster_tol}) {
    statement.bind(place++, value);
  }
  statement.bind(place, int64_t{c.id}).bind(place + 1, std::string_view(text_of(c)));
}

}  // namespace kob::store
