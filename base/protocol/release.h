// What the two ends of a channel know of each other, and which layouts follow from it.
//
// A client knows its server by the number of the product's release (103002), a server its client by
// the number of the library's own (89312). So each layout begins at a pair of numbers.
#ifndef KOB_BASE_PROTOCOL_RELEASE_H_
#define KOB_BASE_PROTOCOL_RELEASE_H_

#include "base/protocol/releases.h"
#include "base/protocol/text_coder.h"
#include "kob/types.h"

namespace kob {

enum Side : uint32_t { kServerSide = 0, kClientSide = 1 };

// What our own ends say they are.
constexpr int32_t kOurServer = 109505, kOurClient = 89319;

struct Since {
  // A layout that is new raises both of our own numbers, or our ends would not agree on it.
  constexpr Since(int32_t server, int32_t client) : server(server), client(client) {
    if (server > kOurServer || client > kOurClient) throw "our own releases are older";
  }
  int32_t server;  // the server's release, asked on the client side
  int32_t client;  // the client's release, asked on the server side

  constexpr bool reached(uint32_t side, int32_t peer_release) const {
    return peer_release >= (side == kServerSide ? client : server);
  }
};

constexpr Since kScsuTexts{92007, 89103};  // wide texts, and records as they lie in memory
constexpr Since k64BitIds{kWideIds, 89312};

// Sets a transport's coder up: SCSU or what else `converter` does, but the process code page on the
// client side of an old server.
int32_t set_up(TextCoder* text, uint32_t side, int32_t peer_release, void* object, void* converter,
               FromWide from_wide, ToWide to_wide);

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_RELEASE_H_
