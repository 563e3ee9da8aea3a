// The login of a client: a record comes through one pipe, and the answer goes through another.
#ifndef KOB_SERVER_COMMON_LOGIN_H_
#define KOB_SERVER_COMMON_LOGIN_H_

#include <memory>
#include <string>

#include "client/base/system/pipe.h"
#include "client/connection/server_thread.h"
#include "client/protocol/channel.h"

namespace kob::server {

// The two pipes, which are this side's to close.
class Login {
 public:
  explicit Login(const GXS_SERVER_ARGUMENTS& arguments);
  ~Login();
  Login(const Login&) = delete;

  // Takes the whole record. False when the client has gone.
  bool read();
  // With the user's name in the database. The client reads from the channel as soon as it has this.
  bool accept(const char16_t* user);
  // What the DBMS said goes only with GXE_DBMS_ERROR.
  void refuse(int32_t status, int32_t number, const std::u16string& message);

 private:
  bool skip_number();
  bool skip_text();
  bool skip_wide_text();

  const LO_HANDLE to_client_, from_client_;
};

struct DestroyChannel {
  void operator()(CHANLSYS* channel) const { CH_destroy(channel); }
};
using Channel = std::unique_ptr<CHANLSYS, DestroyChannel>;
// This side's end of a channel, to be joined with the client's. Null without memory.
Channel make_channel();

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_LOGIN_H_
