/*
 * Codes the description of a parametric shape field by field, in the direction the XDR stream is
 * set to. Type and flags go first, as they decide which fields follow.
 */
#include "base/feature/parametric_xdr.h"

#include "base/system/xdr_codes.h"

int32_t xdr_PARAMETRIC_SHAPE(XDR* xdr, PARAMETRIC_SHAPE* p) {
  using kob::code;
  // Both travel as wider locals and are stored back afterwards, which matters when the stream
  // decodes.
  uint32_t type = p->type & 0xffff, flags = p->flags;
  if (!code(xdr, &type) || !code(xdr, &flags)) return 0;
  p->type = type & 0xffff;
  p->flags = static_cast<uint16_t>(flags);
  if (p->type == GX_PARAMETRIC_NONE) return 1;
  // Without this test the default case below would take an unknown type for a wedge.
  if (p->type > GX_PARAMETRIC_WEDGE) return 0;
  if (!code(xdr, &p->x) || !code(xdr, &p->y)) return 0;
  if ((p->flags & GX_PARAMETRIC_HAS_Z) && !code(xdr, &p->z)) return 0;
  if ((p->flags & GX_PARAMETRIC_HAS_M) && !code(xdr, &p->m)) return 0;
  switch (p->type) {
    case GX_PARAMETRIC_CIRCLE:
      return code(xdr, &p->circle.radius) && code(xdr, &p->circle.num_pts);
    case GX_PARAMETRIC_ELLIPSE:
      return code(xdr, &p->ellipse.semi_major_axis) && code(xdr, &p->ellipse.semi_minor_axis) &&
             code(xdr, &p->ellipse.angle) && code(xdr, &p->ellipse.num_pts);
    default:
      return code(xdr, &p->wedge.start_angle) && code(xdr, &p->wedge.end_angle) &&
             code(xdr, &p->wedge.outer_radius) && code(xdr, &p->wedge.inner_radius) &&
             code(xdr, &p->wedge.num_pts);
  }
}
