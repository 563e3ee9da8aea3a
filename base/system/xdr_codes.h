// XDR forms of the scalar types, by their width: "long" is 32 bits in this protocol, which is not
// what the library's xdr_long takes.
#ifndef KOB_BASE_SYSTEM_XDR_CODES_H_
#define KOB_BASE_SYSTEM_XDR_CODES_H_

#include <rpc/types.h>
// types.h has to come first.
#include <rpc/xdr.h>

#include <cstdint>

namespace kob {

inline bool code(XDR* xdr, int32_t* value) {
  return xdr_int32_t(xdr, value);
}
inline bool code(XDR* xdr, uint32_t* value) {
  return xdr_u_int32_t(xdr, value);
}
inline bool code(XDR* xdr, int16_t* value) {  // travels with 4 bytes
  int32_t wide = *value;
  if (!xdr_int32_t(xdr, &wide)) return false;
  *value = static_cast<int16_t>(wide);
  return true;
}
inline bool code(XDR* xdr, int64_t* value) {
  return xdr_int64_t(xdr, value);
}
inline bool code(XDR* xdr, uint64_t* value) {
  return xdr_u_int64_t(xdr, value);
}
inline bool code(XDR* xdr, float* value) {
  return xdr_float(xdr, value);
}
inline bool code(XDR* xdr, double* value) {
  return xdr_double(xdr, value);
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_XDR_CODES_H_
