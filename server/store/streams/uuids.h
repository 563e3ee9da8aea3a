// UUIDs by which clients ask for rows.
#ifndef KOB_SERVER_STORE_STREAMS_UUIDS_H_
#define KOB_SERVER_STORE_STREAMS_UUIDS_H_

#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// Each as the column holds it, or nothing for a text that is no UUID. A column of another type may
// hold any text, and these stay as they were sent.
std::vector<std::u16string> held_uuids(Session& s, std::u16string_view table,
                                       std::u16string_view column, const server::Uuids& given);
bool has_uuids(Session& s, std::u16string_view table, std::u16string_view column);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_UUIDS_H_
