// Why PostgreSQL could not do something, for people and for whoever has to decide by it.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_FAILURE_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_FAILURE_H_

#include <libpq-fe.h>

#include <string>
#include <string_view>

namespace kob::store {

// The five letters by which SQL calls a failure ("42P01"), as one number: 6 bits for each.
constexpr int sqlstate(std::string_view letters) {
  int number = 0;
  for (const char c : letters) number = number << 6 | (c >= 'A' ? c - 'A' + 10 : c - '0');
  return number;
}
std::string letters_of(int sqlstate);

struct Failure {
  int number = 0;  // see sqlstate()
  std::u16string message;
  // PostgreSQL has refused the work, and nothing of it is stored. What it says when it ends a
  // session may come behind a commit, and means nothing for that.
  bool is_refusal = false;

  explicit operator bool() const { return number != 0; }
  // The first two letters, which are common to all of a kind.
  int kind() const { return number >> 18; }
  bool is(std::string_view letters) const { return number == sqlstate(letters); }
};

// Others had a lock for longer than anybody waits.
inline constexpr char kWaitedTooLong[] = "55P03";
// The transaction sees tables by other names than PostgreSQL does (names.cpp).
inline constexpr char kSeesFormerNames[] = "KB015";

// What the server itself finds wrong, in the numbers that PostgreSQL has for it.
constexpr int kWrongSql = sqlstate("42601"), kNoSuchColumn = sqlstate("42703"),
              kNotBound = sqlstate("08P01"), kMisuse = sqlstate("26000"),
              kNoMemory = sqlstate("53200"), kIsDamaged = sqlstate("XX001"),
              kHasGone = sqlstate("40000"), kSchemaChanged = sqlstate("0A000"),
              kIsNotUnique = sqlstate("23505"), kIdIsTaken = sqlstate("23505"),
              kUnsupported = sqlstate("0A000");
// Half a character, or a zero, which no text in the database can hold.
constexpr int kHalfCharacter = sqlstate("22021");
constexpr int kConnectionLost = sqlstate("08006");
// A premise doesn't hold, and nothing was done (Backend::presume).
constexpr int kNotAsKnown = sqlstate("KB010");

// Of a result that has failed; of the connection where there is none, or where that has gone.
Failure failure_of(const PGconn* connection, const PGresult* result);
// Why nobody could log in: what the server has said, or that there is none.
Failure refusal_of(const PGconn* connection);
// Is the text of SQL wrong, or is what it names not there? That is how one asks whether it is.
bool is_mistake(int number);
// Does a table refuse a row for what is in it? By a condition, by a type, or by a trigger.
bool refuses_row(int number);

// What clients are told of it besides its number and text, and read: "SQLSTATE=42P01".
std::u16string state_of(int number);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_FAILURE_H_
