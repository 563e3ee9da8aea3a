// A description of a connection, used through its public functions.
#ifndef KOB_TESTS_SUPPORT_TEST_CONNECTION_INFO_H_
#define KOB_TESTS_SUPPORT_TEST_CONNECTION_INFO_H_

#include <string>

#include "kob/connection_info.h"
#include "tests/support/temp_folder.h"

namespace kob::test {

// What a developer's own environment says of PostgreSQL must not reach a test.
struct NoDefaults {
  // The old values come back when the object is destroyed, so it must outlive the calls that may
  // read these variables. The environment belongs to the whole process, not to one thread.
  ScopedVariable host{"PGHOST", nullptr}, port{"PGPORT", nullptr}, database{"PGDATABASE", nullptr},
      user{"PGUSER", nullptr}, password{"PGPASSWORD", nullptr}, kob{"KOBDATABASE", nullptr};
};

// Owns one handle from its creation until the destructor frees it. Copies are forbidden, as two
// objects would free the same handle.
class ConnectionInfo {
 public:
  ConnectionInfo() { GX_connectioninfo_create(&handle_); }
  explicit ConnectionInfo(int32_t type) : ConnectionInfo() {
    GX_connectioninfo_set_connection_type(handle_, type);
  }
  explicit ConnectionInfo(const std::u16string& instance) : ConnectionInfo() {
    set(GX_CONNECTION_INFO_INSTANCE_NAME, instance);
  }
  ~ConnectionInfo() { GX_connectioninfo_free(handle_); }
  ConnectionInfo(const ConnectionInfo&) = delete;

  GX_CONNECTION_INFO* handle() const { return handle_; }

  int32_t set(uint32_t property, const std::u16string& value) {
    return GX_connectioninfo_set_propertyW(handle_, property, value.c_str());
  }
  // The value; a status that is not 0 stands in its place, and so does a length that is too small.
  std::u16string get(uint32_t property) const {
    int32_t length = 0;
    if (int32_t status = GX_connectioninfo_get_property_len(handle_, property, &length))
      return number(status);
    // One unit more than the length, for the closing zero. The filling shows a getter that reports
    // success and writes nothing: with a length of 3 the result is then "####", not an empty text.
    std::u16string value(length + 1, u'#');
    if (int32_t status = GX_connectioninfo_get_propertyW(handle_, property, value.data()))
      return number(status);
    // Cuts the closing zero off, so that the value compares equal to a plain literal: "abc" has 3
    // units here, not the 4 of the buffer.
    value.resize(std::char_traits<char16_t>::length(value.c_str()));
    return value;
  }
  int32_t type() const {
    // Stays -1 if the call writes nothing; its status is dropped.
    int32_t type = -1;
    GX_connectioninfo_get_connection_type(handle_, &type);
    return type;
  }

  // Each text starts as "#", so a test can tell one that the call left alone from one that it set
  // to empty.
  struct Strings {
    int32_t status = 0;
    char16_t server[1024] = u"#", instance[1024] = u"#", database[512] = u"#", user[129] = u"#",
             password[1024] = u"#";
  };
  Strings strings() const {
    Strings s;
    // The call is given no sizes, so the arrays above must have room for the longest texts that it
    // writes.
    s.status = GX_connectioninfo_get_connection_stringsW(handle_, s.server, s.instance, s.database,
                                                         s.user, s.password);
    return s;
  }

 private:
  static std::u16string number(int32_t status) {
    // Digits and the minus sign are ASCII, so each char can be widened by itself: -4 becomes
    // u"-4".
    const std::string digits = std::to_string(status);
    return {digits.begin(), digits.end()};
  }

  GX_CONNECTION_INFO* handle_ = nullptr;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_TEST_CONNECTION_INFO_H_
