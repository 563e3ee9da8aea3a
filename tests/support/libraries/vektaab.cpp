// The SQLite server behind a link that breaks. It stands between a client and the real server
// library, hands each post on, and does harm to one of them. The folder of the store says which:
// ".../cut-17/city.db" cuts the 17th post of the session short. The folder gets a file "posts" with
// their number.
//
//   cut      the post is too short
//   long     it is too long
//   closed   the link ends with it
//   lost     it never arrives, nor does anything behind it from the same side
#include <dlfcn.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/protocol/channel.h"
#include "client/connection/server_thread.h"

namespace {

struct DestroyChannel {
  void operator()(CHANLSYS* channel) const { CH_destroy(channel); }
};
using Channel = std::unique_ptr<CHANLSYS, DestroyChannel>;
using kob::Slot;

Channel make_channel() {
  return Channel(CH_create(CH_KIND_IN_PROCESS, 0, nullptr, 0, nullptr, nullptr));
}

struct Harm {
  std::string kind;
  int post = 0;
};

class Relay {
 public:
  Relay(Slot& from_client, Slot& to_server, Slot& from_server, Slot& to_client, Harm harm)
      : client_{from_client, to_server}, server_{from_server, to_client}, harm_(std::move(harm)) {}
  ~Relay() {
    for (Slot* slot : {&client_.from, &client_.to, &server_.from, &server_.to}) slot->close();
  }

  // Gives the number of posts.
  int work() {
    auto last = std::chrono::steady_clock::now();
    while (!is_over_) {
      if (client_.from.has_data()) {
        hand_on(client_);
      } else if (server_.from.has_data()) {
        hand_on(server_);
      } else if (client_.from.is_closed() || server_.from.is_closed()) {
        break;
      } else {
        // Without this relay between them, two sides that wait for each other would notice.
        constexpr auto kLongest = std::chrono::milliseconds(50);
        if (harm_.post && posts_ >= harm_.post &&
            std::chrono::steady_clock::now() - last > kLongest)
          break;
        client_.to.part();  // nobody here carries the server on
        usleep(20);
        continue;
      }
      last = std::chrono::steady_clock::now();
    }
    return posts_;
  }

 private:
  struct Direction {
    Slot &from, &to;
    bool is_lost = false;
  };

  void hand_on(Direction& direction) {
    if (!direction.from.take_with(0, [](const char*) {})) return;
    std::vector<char> bytes(direction.from.left());
    if (!direction.from.take(bytes.data(), bytes.size())) return;
    if (direction.is_lost) return;
    if (++posts_ == harm_.post) {
      if (harm_.kind == "lost") direction.is_lost = true;
      if (direction.is_lost) return;
      is_over_ = harm_.kind == "closed";
      if (is_over_) return;
      bytes.resize(harm_.kind == "cut" ? bytes.size() - 1 : bytes.size() + 8);
    }
    direction.to.post(bytes.data(), bytes.size());
  }

  Direction client_, server_;
  const Harm harm_;
  int posts_ = 0;
  bool is_over_ = false;
};

// Passes the server's answer to the login on. When its first byte is here, the channel is joined.
void pass_answer(int from, int to) {
  char bytes[4096];
  for (ssize_t count; (count = read(from, bytes, sizeof bytes)) > 0;)
    if (write(to, bytes, static_cast<size_t>(count)) != count) break;
  close(from);
  close(to);
}

void run(const GXS_SERVER_ARGUMENTS& arguments) {
  const std::filesystem::path folder = std::filesystem::path(arguments.texts[3]).parent_path();
  const std::string name = folder.filename();
  const size_t dash = name.find('-');
  const Harm harm{name.substr(0, dash), std::atoi(name.c_str() + dash + 1)};

  using Entry = void (*)(GXS_SERVER_ARGUMENTS*);
  // The real one lies beside libkob.so.
  Dl_info kob{};
  dladdr(reinterpret_cast<const void*>(&CH_create), &kob);
  const auto file = std::filesystem::path(kob.dli_fname).replace_filename("vektasqlite.so");
  void* const library = dlopen(file.c_str(), RTLD_NOW);
  const auto entry = reinterpret_cast<Entry>(library ? dlsym(library, "S_vekta_main") : nullptr);
  int ends[2];
  if (!entry || socketpair(AF_UNIX, SOCK_STREAM, 0, ends)) return;

  const Channel clients = make_channel(), servers = make_channel();
  CH_CMEM_readjust_chanlsys(arguments.channel, clients.get());
  const std::string answer_end = std::to_string(ends[1]);
  std::vector<const char*> texts(arguments.texts, arguments.texts + arguments.count);
  texts[7] = answer_end.c_str();
  GXS_SERVER_ARGUMENTS own{arguments.count, texts.data(), servers.get()};
  std::thread server([&] {
    entry(&own);
    servers->end->out->close();
    if (servers->end->in) servers->end->in->close();
  });
  pass_answer(ends[0], std::atoi(arguments.texts[7]));
  int posts = 0;
  if (const auto from_server = servers->end->in) {
    Relay relay(*clients->end->in, *servers->end->out, *from_server, *clients->end->out, harm);
    posts = relay.work();
  }
  server.join();
  std::ofstream(folder / "posts") << posts;
}

}  // namespace

extern "C" GX_API void S_vekta_main(GXS_SERVER_ARGUMENTS* arguments) {
  run(*arguments);
}
