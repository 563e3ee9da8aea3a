// The variables of the environment from which libpq takes what nobody tells it: PGSSLMODE,
// PGPASSWORD, and HOME for its files.
//
// A session may need another connection long after its login. The environment is another one by
// then: the program has changed it, or somebody else is just logging in with variables of his own.
// So a session keeps those of its first connection, and all others get exactly these.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_CONNECT_VARIABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_CONNECT_VARIABLES_H_

#include <string.h>

#include <functional>
#include <string>
#include <vector>

namespace kob::store {

class ConnectVariables {
 public:
  // As the environment has them now.
  ConnectVariables();
  // They are those of the environment, and nobody else changes it, while `work` is done.
  void during(const std::function<void()>& work) const;

 private:
  struct Variable {
    Variable(std::string name, std::string value)
        : name(std::move(name)), value(std::move(value)) {}
    Variable(const Variable&) = default;
    ~Variable() { explicit_bzero(value.data(), value.size()); }  // it may be the password
    bool operator==(const Variable&) const = default;
    std::string name, value;
  };
  using Variables = std::vector<Variable>;
  static Variables present();
  static void replace(const Variables& old, const Variables& wanted);

  Variables variables_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_CONNECT_VARIABLES_H_
