// Logins over the network to a PostgreSQL server that demands TLS.
#include <arpa/inet.h>
#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "kob.h"
#include "tests/support/test_store.h"

namespace {

using testing::HasSubstr;

// One that nobody uses now.
int free_port() {
  // The port stays 0, which lets the system choose a free one in bind; getsockname then tells
  // which. The socket is closed again so that the server can take the port.
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof address;
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  EXPECT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  EXPECT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);
  close(listener);
  return ntohs(address.sin_port);
}

// Gives each test a server of its own, with its own folder and port. log_in() turns a login into
// text, so that a test can compare success and the words of a refusal alike.
class PostgresqlTls : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_EQ(run(KOB_CLUSTER " start '" + folder_ + "' " + port_), 0);
    // A folder as the host means the Unix socket in it, so the role is made without a login over
    // the network. with_password has to exist by then, or IN ROLE fails.
    ASSERT_EQ(
        run("PATH=/usr/lib/postgresql/15/bin:$PATH psql -Xq -h '" + folder_ + "' -p " + port_ +
            " postgres -c \"CREATE ROLE anna LOGIN PASSWORD 'geheim' IN ROLE with_password\""),
        0);
  }
  void TearDown() override { run(KOB_CLUSTER " stop '" + folder_ + "'"); }
  static int run(const std::string& command) { return std::system(command.c_str()); }

  // With settings of PostgreSQL's own. Gives what is said of a refusal, or "in".
  std::string log_in(const std::string& host, const std::string& settings,
                     const char* password = "geheim") {
    GX_ERROR_A error{};
    GX_CONNECTION* handle = nullptr;
    const std::string instance = "kob:postgresql:" + host + "," + port_ + ":postgres;" + settings;
    const int32_t status =
        GX_connection_create(nullptr, instance.c_str(), nullptr, "anna", password, &error, &handle);
    if (status) return std::string(error.err_msg1) + error.err_msg2;
    // A login alone is not enough: one that had fallen back to plain text would also give "in", so
    // the server is asked as well.
    EXPECT_TRUE(is_encrypted(handle));
    GX_connection_free(handle);
    return "in";
  }
  static bool is_encrypted(GX_CONNECTION* handle) {
    GX_STREAM* stream = nullptr;
    // Stays 0 when a call below fails, which then counts as not encrypted.
    int32_t answer = 0;
    EXPECT_EQ(GX_stream_create(handle, &stream), 0);
    EXPECT_EQ(GX_stream_prepare_sql(
                  stream, "SELECT ssl::int FROM pg_stat_ssl WHERE pid = pg_backend_pid()"),
              0);
    EXPECT_EQ(GX_stream_execute(stream), 0);
    EXPECT_EQ(GX_stream_fetch(stream), 0);
    EXPECT_EQ(GX_stream_get_integer(stream, 1, &answer), 0);
    GX_stream_free(stream);
    return answer == 1;
  }

  // Must stand before folder_, which is made from it: members are initialised in the order of
  // their declaration.
  const kob::test::TempFolder files_;
  const std::string folder_ = files_.file("server"), port_ = std::to_string(free_port());
};

TEST_F(PostgresqlTls, IsAsStrictAsItIsToldToBe) {
  const std::string own = "PGSSLROOTCERT=" + folder_ + "/server.crt",
                    other = "PGSSLROOTCERT=" + files_.file("other.crt");
  // This certificate also names localhost but has another key, so its refusal below is a matter of
  // trust and not of the name.
  ASSERT_EQ(
      run("openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=localhost -keyout /dev/null -out '" +
          files_.file("other.crt") + "' 2>/dev/null"),
      0);
  EXPECT_EQ(log_in("localhost", "PGSSLMODE=verify-full;" + own), "in");
  EXPECT_EQ(log_in("localhost", "PGSSLMODE=require"), "in");
  EXPECT_THAT(log_in("localhost", "PGSSLMODE=disable"), HasSubstr("no encryption"));
  EXPECT_THAT(log_in("localhost", "PGSSLMODE=verify-full;" + other), HasSubstr("certificate"));
  // The same server and a trusted certificate, but the address is not the name it was made for.
  EXPECT_THAT(log_in("127.0.0.1", "PGSSLMODE=verify-full;" + own), HasSubstr("does not match"));
  EXPECT_THAT(log_in("localhost", "PGSSLMODE=verify-full;" + own, "falsch"), HasSubstr("password"));
}

}  // namespace
