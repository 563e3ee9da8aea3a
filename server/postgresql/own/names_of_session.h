// While it lives, names of tables that this thread reads mean what the session's search path says.
#ifndef KOB_SERVER_POSTGRESQL_OWN_NAMES_OF_SESSION_H_
#define KOB_SERVER_POSTGRESQL_OWN_NAMES_OF_SESSION_H_

namespace kob::store {

class Session;

class NamesOfSession {
 public:
  explicit NamesOfSession(Session& s);
  ~NamesOfSession();
  NamesOfSession(const NamesOfSession&) = delete;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_NAMES_OF_SESSION_H_
