#include "base/protocol/xdr_items.h"

using namespace kob;

namespace {

// A channel around the stream for as long as one item takes. Nobody watches it.
template <class Move, class... Arguments>
int32_t over(XDR* xdr, Move&& move, Arguments... arguments) {
  const XdrStream* stream = xdr ? stream_of(xdr) : nullptr;
  if (!stream) return GXE_FAILED;
  CHANLSYS channel{};
  channel.transport = CH_XDR;
  channel.xdr = xdr;
  channel.release = stream->release;
  channel.side = stream->side;
  return move(&channel, arguments...);
}

}  // namespace

#define KOB_UNPACK(...) __VA_ARGS__
#define KOB_XDR_ITEM(name, parameters, arguments)      \
  int32_t XDR_##name parameters {                      \
    return over(xdr, CH_##name, KOB_UNPACK arguments); \
  }
#include "base/protocol/xdr_items.inc"
