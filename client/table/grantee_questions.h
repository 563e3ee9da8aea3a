// What questions about grantees have in common.
#ifndef KOB_CLIENT_TABLE_GRANTEE_QUESTIONS_H_
#define KOB_CLIENT_TABLE_GRANTEE_QUESTIONS_H_

#include "client/connection/request.h"
#include "kob/stream.h"

namespace kob {

// From 6.5 on.
int32_t altibase_has_roles(GX_CONNECTION* handle, bool* has_roles);

// What the second column says of a grantee, by the first letter of its text, or by its number.
// `kinds` are pairs of a letter and a digit: "G3R2" is 3 for "G" and 2 for "R". Nothing is a blank.
int32_t read_kind(GX_STREAM* stream, const char* kinds, int32_t otherwise, int32_t* kind);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_GRANTEE_QUESTIONS_H_
