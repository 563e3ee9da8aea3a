// What the checks of a set-up ask, and how.
#ifndef KOB_CLIENT_ADMIN_SETUP_QUESTIONS_H_
#define KOB_CLIENT_ADMIN_SETUP_QUESTIONS_H_

#include <initializer_list>

#include "client/stream/sql_question.h"
#include "kob/release.h"

namespace kob {

// The DBMS of a connection with its properties, which are bits counted from 0.
struct DbmsInfo {
  int32_t id = 0;
  int64_t properties = 0;

  bool has_any(std::initializer_list<int> bits) const {
    for (const int bit : bits)
      if (properties >> bit & 1) return true;
    return false;
  }
};
int32_t get_dbms(Request& r, DbmsInfo* dbms);

// 0 when the DBMS could run the statement. What it says else goes into the connection's error
// record.
int32_t try_to_prepare(Request& r, const WChar* sql);

// The first column of the first row, a whole number. What the DBMS says of a failure goes into the
// connection's error record.
int32_t ask_number(Request& r, const Text& sql, int64_t* answer);
// Texts of one column.
int32_t ask_texts(Request& r, const Text& sql, std::vector<Text>* texts);
// The release of the engine's tables of a schema.
int32_t ask_release_of(Request& r, TextView schema, GX_RELEASE* release);

// Whatever is done while it lives, the connection's error record is the old one again afterwards.
class KeptError {
 public:
  explicit KeptError(Request& r) : record_(r.connection().error), error_(record_) {}
  ~KeptError() { record_ = error_; }
  KeptError(const KeptError&) = delete;

 private:
  GX_ERROR& record_;
  const GX_ERROR error_;
};

// For getters of names: ask_name(r, GX_connection_get_user_nameW, &user).
int32_t ask_name(Request& r, int32_t (*get)(GX_CONNECTION*, WChar*), Text* name);
// The main administrator of the engine's tables, and the name of his schema and database. Some
// DBMSs answer in capitals.
bool is_kob(TextView name);

// A text for SQL Server, with letters of any script.
Text as_national(TextView text);

}  // namespace kob

#endif  // KOB_CLIENT_ADMIN_SETUP_QUESTIONS_H_
