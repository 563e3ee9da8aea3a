#include "own/database/servers.h"

#include <netdb.h>
#include <sys/socket.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

using std::chrono::seconds;

// For a server behind which there is another one, and for the last.
constexpr seconds kShort{5}, kLong{30};

// What libpq would go by for these names: what it is told, or finds in its service file or in the
// environment.
class Options {
 public:
  explicit Options(const Parameters& given) {
    const auto free_all = [](PQconninfoOption* all) { PQconninfoFree(all); };
    const std::unique_ptr<PQconninfoOption, decltype(free_all)> found(PQconndefaults(), free_all);
    for (const PQconninfoOption* one = found.get(); one && one->keyword; ++one)
      if (const auto value = values_.find(one->keyword); value != values_.end() && one->val)
        value->second = one->val;
    // libpq has a variable for each of the others.
    const char* const vanished = std::getenv("PGTCP_USER_TIMEOUT");
    if (vanished && values_["tcp_user_timeout"].empty()) values_["tcp_user_timeout"] = vanished;
    for (const Parameter& parameter : given)
      if (const auto value = values_.find(parameter.name);
          value != values_.end() && !parameter.value.empty())
        value->second = parameter.value;
  }
  const std::string& operator[](std::string_view name) const { return values_.find(name)->second; }
  // 0 for what is no number.
  int number(std::string_view name) const {
    const std::string& text = (*this)[name];
    int value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
  }

 private:
  std::map<std::string, std::string, std::less<>> values_ = {{"host", ""},
                                                             {"hostaddr", ""},
                                                             {"port", ""},
                                                             {"target_session_attrs", ""},
                                                             {"connect_timeout", ""},
                                                             {"tcp_user_timeout", ""},
                                                             {"keepalives_idle", ""},
                                                             {"keepalives_interval", ""},
                                                             {"keepalives_count", ""}};
};

Parameters with(const Parameters& given, const Parameters& others) {
  Parameters all = others;
  for (const Parameter& parameter : given)
    if (std::ranges::none_of(others, [&](const Parameter& other) {
          return std::string_view(other.name) == parameter.name;
        }))
      all.push_back(parameter);
  return all;
}

// A machine that has vanished says nothing. While something is on its way to it TCP gives it up
// after this time, and while an answer is awaited the signs of life, which are over as late.
Parameters with_patience(const Parameters& given, const Options& options) {
  constexpr int kPatience = 60'000;  // milliseconds
  const int told = options.number("tcp_user_timeout"), patience = told > 0 ? told : kPatience,
            idle = std::max(patience / 2000, 1), interval = std::max(patience / 6000, 1);
  Parameters all = {{"tcp_user_timeout", std::to_string(patience)}};
  const auto add = [&](const char* name, int value) {
    all.emplace_back(name, options[name].empty() ? std::to_string(value) : options[name]);
  };
  add("keepalives_idle", idle);
  add("keepalives_interval", interval);
  add("keepalives_count", 3);
  return with(given, all);
}

// "a,,b": the second one is libpq's own.
std::vector<std::string> parts_of(std::string_view list) {
  std::vector<std::string> parts;
  for (size_t at = 0; at <= list.size();) {
    const size_t end = std::min(list.find(',', at), list.size());
    parts.emplace_back(list.substr(at, end - at));
    at = end + 1;
  }
  return parts;
}

struct Server {
  std::string host, address, port;
  std::string told() const {
    const bool has_both = !host.empty() && !address.empty() && host != address;
    return (has_both       ? host + " (" + address + ")"
            : host.empty() ? address
                           : host) +
           ", port " + port;
  }
  // Sockets in the file system have no address, and the host may be an address itself.
  bool has_name() const {
    return address.empty() && !host.empty() && !host.starts_with('/') && !host.starts_with('@');
  }
};

// None when the lists don't fit together, which libpq tells by itself.
std::vector<Server> servers_in(const Options& options) {
  const std::vector<std::string> hosts = parts_of(options["host"]),
                                 addresses = parts_of(options["hostaddr"]),
                                 ports = parts_of(options["port"]);
  const size_t count = options["hostaddr"].empty() ? hosts.size() : addresses.size();
  if ((!options["host"].empty() && hosts.size() != count) ||
      (ports.size() != 1 && ports.size() != count))
    return {};
  std::vector<Server> servers;
  for (size_t i = 0; i < count; ++i)
    servers.push_back({options["host"].empty() ? "" : hosts[i],
                       options["hostaddr"].empty() ? "" : addresses[i],
                       ports[ports.size() == 1 ? 0 : i]});
  return servers;
}

// By all addresses that its name has.
Failure look_up(const Server& server, std::vector<Server>* found) {
  *found = {server};
  if (!server.has_name()) return {};
  found->clear();
  addrinfo wanted{}, *list = nullptr;
  wanted.ai_socktype = SOCK_STREAM;
  const int failure = getaddrinfo(server.host.c_str(), nullptr, &wanted, &list);
  const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> all(failure ? nullptr : list,
                                                               freeaddrinfo);
  for (const addrinfo* one = all.get(); one; one = one->ai_next) {
    char address[NI_MAXHOST];
    if (getnameinfo(one->ai_addr, one->ai_addrlen, address, sizeof address, nullptr, 0,
                    NI_NUMERICHOST) == 0)
      found->push_back({server.host, address, server.port});
  }
  if (!found->empty()) return {};
  return {kConnectionLost,
          from_utf8("could not translate host name \"" + server.host +
                    "\" to address: " + gai_strerror(failure ? failure : EAI_NONAME))};
}

class Search {
 public:
  Search(const Parameters& parameters, const ConnectVariables& variables, const Open& open)
      : variables_(variables), open_(open), options_(known(parameters)) {
    parameters_ = with_patience(parameters, options_);
    servers_ = servers_in(options_);
  }

  Failure run() {
    if (servers_.empty()) return open_(parameters_, kLong);
    if (options_["target_session_attrs"] != "prefer-standby") return go_through("", true);
    const Failure failure = go_through("standby", false);
    return is_over(failure) ? failure : go_through("any", true);
  }

 private:
  Options known(const Parameters& parameters) const {
    std::unique_ptr<Options> options;
    variables_.during([&] { options = std::make_unique<Options>(parameters); });
    return *options;
  }
  // Others have the same users and the same databases.
  static bool is_over(const Failure& failure) { return failure.number != kConnectionLost; }

  Failure go_through(const char* wanted, bool is_last_round) {
    Failure failure;
    for (const Server& server : servers_) {
      std::vector<Server> found;
      variables_.during([&] { failure = look_up(server, &found); });
      if (failure) note(failure.message);
      for (const Server& one : found) {
        const bool is_last = is_last_round && &server == &servers_.back() && &one == &found.back();
        failure = attempt(one, wanted, is_last ? kLong : kShort);
        if (is_over(failure)) break;
      }
      if (is_over(failure)) break;
    }
    if (failure) failure.message = tried_;
    return failure;
  }

  Failure attempt(const Server& server, const char* wanted, seconds patience) {
    // As libpq has it, which waits for two seconds at least.
    if (const int told = options_.number("connect_timeout"); told > 0)
      patience = seconds(std::max(told, 2));
    std::string host = server.host, address = server.address;
    // What is empty libpq would look up in the environment, and find the list there. Two of the
    // same are none that is empty.
    if (servers_.size() > 1 && address.empty()) {
      host += "," + host;
      if (!options_["hostaddr"].empty()) address = ",";
    }
    Parameters parameters =
        with(parameters_, {{"host", host}, {"hostaddr", address}, {"port", server.port}});
    if (*wanted) parameters = with(parameters, {{"target_session_attrs", wanted}});
    Failure failure = open_(parameters, patience);
    if (failure.message.empty())
      failure.message = from_utf8(server.told()) + u": the server doesn't answer";
    if (failure) note(failure.message);
    return failure;
  }

  // libpq's advice stands in a second line, and there is room for several servers without it.
  void note(const std::u16string& message) {
    const std::u16string first = message.substr(0, message.find(u'\n'));
    if (tried_.empty()) {
      tried_ = message;
    } else if (tried_.find(first) == tried_.npos) {
      tried_ = tried_.substr(0, tried_.find(u'\n')) + u"; " + first;
    }
  }

  const ConnectVariables& variables_;
  const Open& open_;
  const Options options_;
  Parameters parameters_;
  std::vector<Server> servers_;
  std::u16string tried_;
};

}  // namespace

Failure find_server(const Parameters& parameters, const ConnectVariables& variables,
                    const Open& open) {
  return Search(parameters, variables, open).run();
}

}  // namespace kob::store
