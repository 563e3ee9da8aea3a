// The description of a parametric shape in XDR:
//
//   type, flags             unsigned short each; type 0 ends here
//   x, y, [z], [m]          hyper, by the flags
//   circle                  radius hyper, num_pts int
//   ellipse                 semi-major and semi-minor axis hyper, angle double, num_pts int
//   wedge                   start and end angle double, outer and inner radius hyper, num_pts int
#ifndef KOB_BASE_FEATURE_PARAMETRIC_XDR_H_
#define KOB_BASE_FEATURE_PARAMETRIC_XDR_H_

#include <rpc/types.h>
// types.h has to come first.
#include <rpc/xdr.h>

#include "kob/shape.h"

GX_API int32_t xdr_PARAMETRIC_SHAPE(XDR* xdr, PARAMETRIC_SHAPE* parametric);

#endif  // KOB_BASE_FEATURE_PARAMETRIC_XDR_H_
