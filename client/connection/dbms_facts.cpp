// What the DBMS of a connection is like (include/kob/connection_names.h): its version, its words,
// and how it takes names.
#include <algorithm>

#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/folded_name.h"
#include "base/system/narrow_output.h"
#include "base/system/text_list.h"
#include "base/system/whole_characters.h"
#include "base/system/wide_string.h"
#include "client/connection/no_server.h"
#include "client/connection/quiet_request.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"

namespace kob {
namespace {

constexpr size_t kVersionRoom = 130, kWordRoom = 32, kObjectRoom = 160;

// --- Versions ---

// The two version commands answer without a status.
int32_t ask_version(Request& r, Command command, Text* answer) {
  WChar version[kVersionRoom] = u"";
  if (int32_t status = r.send(command)) return status;
  if (int32_t status = r.receive(out(version))) return status;
  *answer = view(version);
  return GXE_SUCCESS;
}

int32_t get_version(GX_CONNECTION* handle, WChar* version) {
  return quiet_request(handle, [&](Request& r) {
    if (!version) return GXE_NULL_POINTER;
    Text found;
    const int32_t status = ask_version(r, Command::GetDbmsVersion, &found);
    return status ? status : put({version, kVersionRoom}, found);
  });
}

int32_t get_version_string(GX_CONNECTION* handle, WChar* version) {
  return quiet_request(handle, [&](Request& r) {
    if (!version) return GXE_NULL_POINTER;
    Text& known = r.connection().facts.dbms_version;
    if (known.empty()) {
      if (int32_t status = ask_version(r, Command::GetDbmsVersionString, &known)) return status;
    }
    return put({version, kVersionRoom}, known);
  });
}

// --- Lists of words ---

int32_t fill(Request& r, Command command, const NoServerDriver::TextList NoServerDriver::*entry,
             std::vector<Text>* words) {
  if (!words->empty()) return GXE_SUCCESS;
  std::vector<Text> found;
  const auto read = [&](CHANLSYS* channel) {
    int32_t count = 0;
    if (CH_read_long(channel, &count)) return GXE_NETWORK_IO;
    for (int32_t i = 0; i < count; ++i) {
      WChar word[kWordRoom + 1] = u"";
      if (CH_read_safe_string(channel, word, kWordRoom)) return GXE_NETWORK_IO;
      found.emplace_back(view(word));
    }
    return GXE_SUCCESS;
  };
  const int32_t status = r.driver() ? r.driver()->get_texts(r.driver()->*entry, &found)
                                    : r.call(command, received(read));
  if (!status) words->swap(found);
  return status;
}

template <class Unit, class Convert>
int32_t get_keywords(GX_CONNECTION* handle, int32_t* count, Unit*** list, Convert&& convert) {
  empty_list(count, list);
  return any_request(handle, [&](Request& r) {
    if (!count || !list) return GXE_NULL_POINTER;
    std::vector<Text>& known = r.connection().facts.keywords;
    if (int32_t status = fill(r, Command::GetDbmsResKeyword,
                              &NoServerDriver::dbms_get_reserved_keyword_info, &known)) {
      return status;
    }
    std::vector<std::basic_string<Unit>> words;
    for (const Text& word : known) words.push_back(convert(word));
    return give_texts(words, count, list, kWordRoom);
  });
}

int32_t get_function(GX_CONNECTION* handle, int32_t id, WChar* name) {
  return any_request(handle, [&](Request& r) {
    if (!name) return GXE_NULL_POINTER;
    *name = 0;  // or callers take what is there for a name
    std::vector<Text>& known = r.connection().facts.functions;
    if (int32_t status =
            fill(r, Command::GetDbmsFunction, &NoServerDriver::get_dbms_functions, &known)) {
      return status;
    }
    if (id < 0 || static_cast<size_t>(id) >= known.size()) return GXE_FUNCTION_ID_OUT_OF_RANGE;
    if (int32_t status = put({name, kWordRoom}, known[id])) return status;
    return known[id] == u"NONE" ? GXE_DBMS_UNSUPPORTED : GXE_SUCCESS;
  });
}

// --- Names ---

// What stands in double quotes is meant to the letter. A quote that is never closed is a letter.
Text fold(TextView name, Text (*change)(TextView)) {
  const size_t begin = name.find(u'"'),
               end = begin == name.npos ? begin : name.find(u'"', begin + 1);
  if (end == name.npos) return change(name);
  return change(name.substr(0, begin)).append(name.substr(begin, end + 1 - begin)) +
         fold(name.substr(end + 1), change);
}

int32_t make_case(GX_CONNECTION* handle, const WChar* name, WChar* result, int32_t kind) {
  return request(handle, [&](Request& r) {
    constexpr int64_t kKeepsCase = 1 << 4, kLowerCase = 1 << 25;
    constexpr int32_t kKeptBySqlServer = 1;
    if (!name || !result) return GXE_NULL_POINTER;
    Text text(view(name));
    if (text.size() >= kObjectRoom) return GXE_INVALID_PARAMETER;
    int32_t dbms = 0;
    int64_t properties = 0;
    if (int32_t status = r.call(Command::GetDbmsInfo, out(&dbms), out(&properties))) return status;
    if (!(properties & kKeepsCase)) {
      if (properties & kLowerCase) {
        text = fold(text, dbms == kPostgresql ? folded : lower);
      } else if (dbms != kSqlServer || kind != kKeptBySqlServer) {
        text = fold(text, upper);
      }
    }
    return put({result, kObjectRoom}, text);
  });
}

int32_t get_column_lengths(GX_CONNECTION* handle, int16_t* dbms, int16_t* supported) {
  return request(handle, [&](Request& r) {
    if (!dbms || !supported) return GXE_NULL_POINTER;
    *dbms = r.connection().column_names.dbms;
    *supported = r.connection().column_names.allowed;
    return GXE_SUCCESS;
  });
}

// What a name may take in UTF-8 bytes: of a database, a table, a user, a column, another object.
using Limits = std::array<int32_t, 5>;
enum Identifier : int32_t { kDatabase = 1, kTable, kUser, kColumn, kOther };

Limits limits_of_dbms(int32_t dbms, const Connection& c) {
  constexpr int32_t kAny = INT32_MAX;
  const int32_t column = c.column_names.dbms;
  switch (dbms) {
    case kOracle:
      return {kAny, column, kAny, column, column};
    case kInformix:
    case kSqlServer:
      return {256, 256, 256, 2 * std::min<int32_t>(c.column_names.allowed, column), 256};
    case kDb2:
    case kTeradata:
    case kDameng:
      return {128, 128, 128, column, 128};
    case kPostgresql:
      return {63, 63, 63, column, 63};
    case kDb2Zos:
      return {8, 128, kAny, column, 128};
    case kHana:
      return {127, 127, 127, column, 127};
    case kAltibase:
      return {kAny, 40, 40, column, 40};
    case kBigquery:
      return {128, 128, 128, 128, 128};
    case kRedshift:
      return {127, 127, 127, 127, 127};
    case kSnowflake:
      return {255, 255, 255, 255, 255};
    default:
      return {kAny, kAny, kAny, kAny, kAny};
  }
}

int32_t byte_limit(const Connection& c, int32_t type) {
  constexpr int32_t kLongestPath = 1022;
  if (c.dbms_id == kSqlite && type == kDatabase) return kLongestPath;
  const Limits supported = {2 * c.database_names.allowed, 318, 2 * c.user_names.allowed,
                            2 * c.column_names.allowed, 604};
  return std::min(supported[type - 1], limits_of_dbms(c.dbms_id, c)[type - 1]);
}

int32_t truncate(GX_CONNECTION* handle, WChar* name, int32_t type) {
  return request(handle, [&](Request& r) {
    if (!name) return GXE_NULL_POINTER;
    if (type < kDatabase || type > kOther) return GXE_SUCCESS;
    const Connection& connection = r.connection();
    constexpr int32_t kLongestPath = 511;
    const int32_t database = connection.dbms_id == kSqlite ? kLongestPath : 128;
    const Limits characters = {database, 159, 31, connection.column_names.allowed, 303};
    auto bytes = narrow(view(name));
    if (!bytes) return GXE_CODEPAGE_CONVERSION;
    const auto most_bytes = static_cast<size_t>(std::max(byte_limit(connection, type), 0));
    Text cut = widen(whole_characters(*bytes, most_bytes)).value_or(Text());
    const size_t most = static_cast<size_t>(std::max(characters[type - 1], 0));
    if (cut.size() > most) {
      const bool in_pair = (cut[most] & 0xfc00) == 0xdc00;
      cut.resize(most - (in_pair && most > 0));
    }
    // A name only gets shorter here, so that the caller's buffer has the room.
    return put({name, cut.size() + 1}, cut);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_get_dbms_version(GX_CONNECTION* handle, WChar* dbms_version) {
  return TRACED(get_version(handle, dbms_version), ADR(handle), OUT(dbms_version));
}
int32_t GX_connection_get_dbms_version_string(GX_CONNECTION* handle, WChar* dbms_version_str) {
  return TRACED(get_version_string(handle, dbms_version_str), ADR(handle), OUT(dbms_version_str));
}

int32_t GX_connection_get_keyword_infoW(GX_CONNECTION* handle, int32_t* keyword_count,
                                        WChar*** keyword_list) {
  return TRACED(get_keywords(handle, keyword_count, keyword_list, [](const Text& t) { return t; }),
                ADR(handle), ADR(keyword_count), OPAQUE("STRING", keyword_list), OUT(keyword_count),
                OUT_EACH(*keyword_list, *keyword_count));
}
int32_t GX_connection_get_keyword_info(GX_CONNECTION* handle, int32_t* keyword_count,
                                       char*** keyword_list) {
  return TRACED(get_keywords(handle, keyword_count, keyword_list,
                             [](const Text& t) { return narrow(t).value_or(""); }),
                ADR(handle), ADR(keyword_count), OPAQUE("STRING", keyword_list),
                OUT(keyword_count));
}
void GX_connection_free_keyword_infoW(int32_t keyword_count, WChar** keyword_list) {
  TRACED(free_texts(keyword_count, keyword_list), IN(keyword_count),
         OPAQUE("STRING", keyword_list));
}
void GX_connection_free_keyword_info(int32_t keyword_count, char** keyword_list) {
  free_texts(keyword_count, keyword_list);
}

int32_t GX_connection_get_sql_infoW(GX_CONNECTION* handle, int32_t sql_id, WChar* sql_name) {
  return TRACED(get_function(handle, sql_id, sql_name), ADR(handle), IN(sql_id), ADR(sql_name),
                OUT(sql_name));
}
int32_t GX_connection_get_sql_info(GX_CONNECTION* handle, int32_t sql_id, char* sql_name) {
  if (sql_name) *sql_name = 0;
  return get_narrow<kWordRoom>(
      sql_name, [&](WChar* wide) { return GX_connection_get_sql_infoW(handle, sql_id, wide); });
}

int32_t GX_connection_make_dbms_caseW(GX_CONNECTION* handle, const WChar* object_name_in,
                                      WChar* object_name_out, int32_t name_kind) {
  return TRACED(make_case(handle, object_name_in, object_name_out, name_kind), ADR(handle),
                IN(object_name_in), ADR(object_name_out), OUT(object_name_out));
}
int32_t GX_connection_make_dbms_case(GX_CONNECTION* handle, const char* object_name_in,
                                     char* object_name_out, int32_t name_kind) {
  if (!object_name_in || !object_name_out) return GXE_NULL_POINTER;
  return call_wide(
      [&](const WChar* name) {
        WChar wide[kObjectRoom] = u"";
        const int32_t status = GX_connection_make_dbms_caseW(handle, name, wide, name_kind);
        return status ? status : put_narrow({object_name_out, kObjectRoom}, view(wide));
      },
      NarrowText{object_name_in});
}
int32_t GX_connection_get_support_colname_len(GX_CONNECTION* handle, int16_t* dbms_colname_len,
                                              int16_t* support_colname_len) {
  return TRACED(get_column_lengths(handle, dbms_colname_len, support_colname_len), ADR(handle),
                OUT(dbms_colname_len), OUT(support_colname_len));
}
int32_t GX_connection_truncate_to_limit(GX_CONNECTION* handle, WChar* identifier,
                                        int32_t identifier_type) {
  return TRACED(truncate(handle, identifier, identifier_type), ADR(handle), IN(identifier_type),
                IN(identifier).as("I_identifier"), OUT(identifier).as("O_identifier"));
}
