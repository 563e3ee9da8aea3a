// What a database can do beyond rows and shapes: functions of include/kob/setup.h.
#include "base/system/dbms.h"
#include "base/system/format.h"
#include "client/admin/info_message.h"
#include "client/admin/setup_questions.h"
#include "kob/database.h"
#include "kob/setup.h"

namespace kob {
namespace {

// --- XML ---

enum : int32_t { kNothing = 0, kTextIsSearched = 1, kHasXml = 2 };

// DBMSs that are asked by a statement of their text search: whoever can prepare it has it.
struct TextSearch {
  // `without` holds the flags for when no statement can be prepared: DB2 then still has 2, and 3
  // once its text search is found, while Oracle and Informix go from 0 to 1.
  int32_t dbms, without;
  // Tried in this order until one can be prepared, so either of the two functions is enough for
  // Informix.
  std::initializer_list<const WChar*> statements;
  const WChar* message;
};
const TextSearch kTextSearches[] = {
    {kOracle,
     kNothing,
     {u"select 1 from CTXSYS.CTX_CLASSES"},
     u"Oracle Text package is not installed."},
    {kInformix,
     kNothing,
     {u"EXECUTE FUNCTION bts_release()", u"EXECUTE FUNCTION etx_release()"},
     u"Text Search DataBlade Module not registered in the database."},
    {kDb2, kHasXml, {u"SELECT * FROM SYSIBMTS.TSDEFAULTS"}, u"DB2 Text Search is not enabled."}};

int32_t find_text_search(Request& r, const TextSearch& search, int32_t* flags, Text* message) {
  *flags = search.without;
  for (const WChar* statement : search.statements) {
    const int32_t status = try_to_prepare(r, statement);
    // Such a status doesn't tell whether text search is there, so it ends the search and goes to
    // the caller. Any other failure is a no to this statement alone, and the next one gets its
    // turn.
    if (is_no_answer(status)) return status;
    if (status) continue;
    *flags |= kTextIsSearched;
    return GXE_SUCCESS;
  }
  clear(&r.connection().error);  // that there is none is no failure
  *message = search.message;
  return GXE_SUCCESS;
}

// NULL is a no.
int32_t ask_whether(Request& r, const Text& sql, bool* answer) {
  int64_t number = 0;
  // Only a 1 that was really read is a yes. After any failure the answer is already false, so
  // turning the NULL status into success below is enough to make it a no.
  const int32_t status = ask_number(r, sql, &number);
  *answer = !status && number == 1;
  return status == GXE_NULL_VALUE ? GXE_SUCCESS : status;
}

// Expects flags that already hold kHasXml and only adds to them, so the result is 2 or 3. Without
// an installation it ends early, since neither version nor database can change the answer then.
int32_t ask_sql_server(Request& r, int32_t* flags, Text* message) {
  constexpr int32_t kFirstAlwaysEnabled = 10;
  // `is_enabled` starts as true because versions from 10 on skip the question about the database.
  // Below 10, the answer to that question replaces it.
  bool is_installed = false, is_enabled = true;
  if (int32_t status = ask_whether(
          r, u"SELECT CONVERT(INTEGER,SERVERPROPERTY('IsFullTextInstalled'))", &is_installed))
    return status;
  if (!is_installed) {
    *message = u"Full-Text Search is not installed.";
    return GXE_SUCCESS;
  }
  int32_t version = 0;
  if (int32_t status = ask_sql_server_version(r, &version)) return status;
  if (version < kFirstAlwaysEnabled) {
    Text database;
    if (int32_t status = ask_name(r, GX_connection_get_admin_databaseW, &database)) return status;
    if (int32_t status = ask_whether(r,
                                     u"select CONVERT(INTEGER,DATABASEPROPERTY(" +
                                         as_national(database) + u",'IsFulltextEnabled'))",
                                     &is_enabled))
      return status;
  }
  if (is_enabled) {
    *flags |= kTextIsSearched;
  } else {
    *message = u"Full-Text Search is not enabled.";
  }
  return GXE_SUCCESS;
}

// The table of text searches goes first, so the switch only sees DBMSs that aren't in it: kOracle,
// kInformix and kDb2 need no case there, and a new row in the table would take precedence over a
// case.
int32_t get_xml_flags(Request& r, const DbmsInfo& dbms, int32_t* flags, Text* message) {
  constexpr int kAzure = 23;
  for (const TextSearch& search : kTextSearches)
    if (search.dbms == dbms.id) return find_text_search(r, search, flags, message);
  switch (dbms.id) {
    case kSqlServer:
      *flags = kHasXml;
      return dbms.has_any({kAzure}) ? GXE_SUCCESS : ask_sql_server(r, flags, message);
    case kPostgresql:
      *flags = kHasXml | kTextIsSearched;
      return GXE_SUCCESS;
    case kDb2Zos:
    case kHana:
      *flags = kHasXml;
      return GXE_SUCCESS;
    case kSqlite:
      *flags = kTextIsSearched;
      return GXE_SUCCESS;
    default:
      return GXE_NOT_IMPLEMENTED;
  }
}

int32_t get_xml_flags(GX_CONNECTION* handle, int32_t* flags, WChar** place) {
  return request_with_message(handle, place, [&](Request& r, Text* message) {
    if (!flags) return GXE_NULL_POINTER;
    *flags = 0;
    // The flags are zero by now, so a failure to get the DBMS, or one that the switch doesn't
    // list, leaves 0 with the caller and not an old value.
    DbmsInfo dbms;
    const int32_t status = get_dbms(r, &dbms);
    return status ? status : get_xml_flags(r, dbms, flags, message);
  });
}

// --- Snapshots, CAD data ---

Text why_no_snapshots(Request& r, int32_t status) {
  if (status != GXE_UPGRADE_NEEDS_EXCLUSIVE)
    return u"Fail to enable database option ALLOW_SNAPSHOT_ISOLATION and READ_COMMITTED_SNAPSHOT.";
  Text database;
  // The status is ignored because this text already reports another failure. If the name stays
  // empty, the message just says "database." without the part in parentheses.
  ask_name(r, GX_connection_get_admin_databaseW, &database);
  if (!database.empty()) database = u" (" + database + u")";
  return format_wide(
      "ERROR: Failed to enable database option READ_COMMITTED_SNAPSHOT on SQL Server "
      "database%U.\nClose all other connections to the database and try again\n",
      database.c_str());
}

int32_t enable_snapshots(GX_CONNECTION* handle, WChar** place) {
  return request_with_message(handle, place, [&](Request& r, Text* message) {
    constexpr int32_t kFirstRelease = 103007, kLastWithout = 10;
    DbmsInfo dbms;
    if (int32_t status = get_dbms(r, &dbms)) return status;
    // Elsewhere there is nothing to enable, which counts as success. This comes before the check
    // of the release, so a server of any release gives the same answer for those DBMSs.
    if (dbms.id != kSqlServer) return GXE_SUCCESS;
    if (int32_t status = r.needs(kFirstRelease)) return status;
    int32_t version = 0;
    if (int32_t status = ask_sql_server_version(r, &version)) return status;
    // Version 10 is still refused, 11 is the first to pass. The command isn't sent for a refused
    // version, and no message is given.
    if (version <= kLastWithout) return GXE_DATABASE_RELEASE_UNSUPPORTED;
    const int32_t status = r.call(Command::EnableSnapshot);
    // The message explains a refusal that did come back. When there was no answer, the text would
    // blame the database option for something else, so the status goes back alone.
    if (status && !is_no_answer(status)) *message = why_no_snapshots(r, status);
    return status;
  });
}

int32_t set_inline_cad(GX_CONNECTION* handle, int32_t on) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kFirstRelease = 103006;
    // The release is checked first, so that a server which fails the check never gets the command.
    const int32_t status = r.needs(kFirstRelease);
    return status ? status : r.call(Command::SetInlineCad, on);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_is_instance_xml_enabledW(GX_CONNECTION* connection,
                                               int32_t* isInstanceXMLEnabled, WChar** infoMessage) {
  return TRACED(get_xml_flags(connection, isInstanceXMLEnabled, infoMessage), ADR(connection),
                ADR(infoMessage).as("InfoMessage"), OUT(isInstanceXMLEnabled),
                OUT_MESSAGE(infoMessage));
}
int32_t GX_connection_is_instance_xml_enabled(GX_CONNECTION* connection,
                                              int32_t* isInstanceXMLEnabled, char** infoMessage) {
  // The wide function does the work and the tracing. If its message can't be converted or copied,
  // that failure replaces its status, whereas in request_with_message the status of the body wins.
  return narrow_message(infoMessage, [&](WChar** message) {
    return GX_connection_is_instance_xml_enabledW(connection, isInstanceXMLEnabled, message);
  });
}
int32_t GX_connection_enable_snapshot(GX_CONNECTION* connection, WChar** InfoMessage) {
  return TRACED(enable_snapshots(connection, InfoMessage), ADR(connection), ADR(InfoMessage),
                OUT_MESSAGE(InfoMessage));
}
int32_t GX_connection_set_inline_cad(GX_CONNECTION* connection, int32_t enable_inline_cad) {
  return TRACED(set_inline_cad(connection, enable_inline_cad), ADR(connection),
                IN_AS(bool, enable_inline_cad));
}
