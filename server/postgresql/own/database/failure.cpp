#include "own/database/failure.h"

#include <algorithm>

#include "kob/error.h"
#include "server/store/database/texts.h"

namespace kob::store {

std::string letters_of(int sqlstate) {
  std::string letters(5, '0');
  for (size_t i = letters.size(); i-- > 0; sqlstate >>= 6) {
    const int value = sqlstate & 63;
    letters[i] = static_cast<char>(value < 10 ? '0' + value : 'A' + value - 10);
  }
  return letters;
}

namespace {

// libpq ends its texts with a line feed. Of a document that is none PostgreSQL tells each mistake,
// which may be hundreds of megabytes: clients get no more than their record holds.
std::u16string without_end(std::string_view text) {
  constexpr size_t kMost = sizeof(GX_ERROR::err_msg2) / sizeof(WChar) * 3;  // in UTF-8
  if (text.size() > kMost) {
    size_t end = kMost;
    while (end > 0 && (text[end] & 0xc0) == 0x80) --end;  // within a letter
    text = text.substr(0, end);
  }
  while (text.ends_with('\n')) text.remove_suffix(1);
  return from_utf8(text);
}

// The first message of several, each of which goes on in lines that begin with a tab. libpq adds
// one whenever somebody tries to use a connection that is gone; why it went is what the first one
// says.
std::string_view first_message(std::string_view text) {
  size_t end = text.find('\n');
  while (end < text.size() && text.substr(end + 1).starts_with('\t'))
    end = text.find('\n', end + 1);
  return text.substr(0, end);
}

// A server that starts, recovers or goes down tells so, and has no connection for anybody then.
int number_of(std::string_view state) {
  return state.starts_with("57P0") ? kConnectionLost : sqlstate(state);
}

}  // namespace

Failure failure_of(const PGconn* connection, const PGresult* result) {
  const char* state = result ? PQresultErrorField(result, PG_DIAG_SQLSTATE) : nullptr;
  if (!state) {
    // The connection has ended, or libpq had no memory for a result.
    const std::u16string message = from_utf8(first_message(PQerrorMessage(connection)));
    const bool is_lost = PQstatus(connection) != CONNECTION_OK;
    return {is_lost ? kConnectionLost : kNoMemory, message.empty() ? u"out of memory" : message};
  }
  std::u16string message = without_end(PQresultErrorField(result, PG_DIAG_MESSAGE_PRIMARY));
  if (const char* detail = PQresultErrorField(result, PG_DIAG_MESSAGE_DETAIL))
    message += u": " + without_end(detail);
  const char* severity = PQresultErrorField(result, PG_DIAG_SEVERITY_NONLOCALIZED);
  return {number_of(state), std::move(message), severity && std::string_view(severity) == "ERROR"};
}

// "... failed: FATAL:  28P01: password authentication failed for user "anna"\nLOCATION:  ..."
Failure refusal_of(const PGconn* connection) {
  const std::string_view text = PQerrorMessage(connection);
  constexpr size_t kLetters = 5;
  const auto is_letter = [](char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z'); };
  for (size_t place = text.find(":  "); place != text.npos; place = text.find(":  ", place + 1)) {
    const std::string_view state = text.substr(place + 3, kLetters), rest = text.substr(place + 3);
    if (!rest.substr(state.size()).starts_with(": ") || !std::ranges::all_of(state, is_letter))
      continue;
    const std::string_view message = rest.substr(kLetters + 2);
    return {number_of(state), without_end(message.substr(0, message.find('\n'))), true};
  }
  // libpq itself gives up when the server wants a password and there is none.
  const bool lacks_password = PQconnectionNeedsPassword(connection) != 0;
  return {lacks_password ? sqlstate("28P01") : kConnectionLost, without_end(text)};
}

bool is_mistake(int number) {
  return Failure{number, {}}.kind() == sqlstate("42") && number != sqlstate("42501");
}

bool refuses_row(int number) {
  const int kind = Failure{number, {}}.kind();
  return kind == sqlstate("23") || kind == sqlstate("22") || kind == sqlstate("P0");
}

std::u16string state_of(int number) {
  // What the server itself refuses is nothing that PostgreSQL has said.
  return number && number != kMisuse ? u"SQLSTATE=" + from_utf8(letters_of(number))
                                     : std::u16string();
}

}  // namespace kob::store
