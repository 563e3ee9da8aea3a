/*
 * Sets up a channel over one of two transports, an XDR stream or one end of a link within the
 * process, and keeps the settings that both need. CH_create makes at most one of them, so the
 * setters store a value in the channel and pass it on to whichever exists. Release, side and
 * character set have to be known before the converter is chosen from them. Commands then go
 * through the typed items, and are shown in the intercept file if one is open. On a link within
 * the process, a server's wait for a command also governs which thread carries it on.
 */
#include "base/protocol/channel.h"

#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "base/protocol/primitives.h"
#include "base/system/whole_characters.h"
#include "base/thread/processors.h"

namespace kob {

const Intercept* intercept = nullptr;

// Does nothing for an XDR channel, which has no end.
void close_link(CHANLSYS* channel) {
  if (channel && channel->end) channel->end->close();
}

// Unlike close_link this needs a channel that isn't null. It closes the two directions one by one,
// and `in` may not be there yet.
void end_link(CHANLSYS* channel) {
  if (!channel->end) return;
  channel->end->out->close();
  if (channel->end->in) channel->end->in->close();
}

const char* command_name(int32_t code) {
  // The macro drops the code, so a name is found by its place alone. The list must be in the order
  // of the codes and without gaps, or all names behind a gap would shift.
  static constexpr const char* kNames[] = {
#define KOB_COMMAND(code, name) #name,
#include "base/protocol/command_names.inc"
#undef KOB_COMMAND
  };
  return code >= 0 && code < static_cast<int32_t>(std::size(kNames)) ? kNames[code] : nullptr;
}

void show(const CHANLSYS* channel, Item item, const void* value, int64_t count, int32_t flag,
          const char* mark) {
  // There is no test for null here: callers come only with an open intercept_file, and
  // open_intercept sets that only when `intercept` is there.
  intercept->show(channel->intercept_file, item, value, count, flag, mark);
}

namespace {

void print_header(const CHANLSYS* channel, const WChar* information) {
  const auto line = [&](const std::string& text) {
    intercept->line(channel->intercept_file, text.c_str(), nullptr);
  };
  line("Additional Information:");
  line(channel->transport == CH_XDR ? "\tCommunication type XDR"
                                    : "\tCommunication type COORDINATED MEMORY");
  if (information) {
    // A text of 1021 bytes or more is cut to at most 1020, and with the dots makes no more than
    // 1023. One that can't be converted leaves an empty line.
    constexpr size_t kLongest = 1020;
    std::string text = narrow(view(information)).value_or("");
    if (text.size() > kLongest) text = std::string(whole_characters(text, kLongest)) + "...";
    line(text);
  }
  line(std::string(74, '-'));
  line(" ");
}

void open_intercept(CHANLSYS* channel, int32_t side, const WChar* information) {
  if (!intercept) return;
  // Empty from the start, since the message below prints it even if `open` failed before it had a
  // name.
  char name[1024] = "";
  if (!intercept->open(&channel->intercept_file, &channel->intercept_flags, name, side,
                       channel->log)) {
    GXS_print_koberr(channel->log, 0, "ERROR OPENING INTERCEPT FILE %s. ABORT INTERCEPTION !\n",
                     name);
    // Whatever `open` left behind is cleared, so that the channel works on as one that is not
    // watched.
    channel->intercept_file = nullptr;
    channel->intercept_flags = 0;
  }
  if (channel->intercept_file) print_header(channel, information);
}

}  // namespace
}  // namespace kob

// The new channel starts with all fields zero or null. The log is borrowed: CH_destroy leaves it
// alone.
CHANLSYS* CH_create(int32_t kind, uint32_t old_protocol, const int* socket, int32_t intercept_side,
                    const WChar* information, GXS_ERRLOG* log) try {
  auto channel = std::make_unique<CHANLSYS>();
  channel->log = log;
  channel->old_protocol = old_protocol;
  channel->side = kob::kClientSide;
  if (kind == CH_KIND_XDR) {
    channel->transport = CH_XDR;
    channel->xdr = XDR_create(socket, 4096, 8192);
    if (!channel->xdr) return nullptr;
  } else if (kind == CH_KIND_IN_PROCESS) {
    channel->transport = CH_IN_PROCESS;
    channel->end = CMEM_create(log);
    if (!channel->end) return nullptr;
  } else {
    // An unknown kind still gives a channel and not null; on_transport then answers each item with
    // GXE_FAILED.
    channel->transport = static_cast<uint32_t>(-1);  // every item fails
  }
  // Comes last because the header names the transport and a failure is written to the log.
  kob::open_intercept(channel.get(), intercept_side, information);
  return channel.release();
} catch (const std::bad_alloc&) {
  return nullptr;
}

void CH_destroy(CHANLSYS* channel) {
  if (!channel) return;
  // The transports go before the converter, since CH_set_converter gave it to them too.
  if (channel->xdr) XDR_destroy(channel->xdr, 1);
  CMEM_destroy(channel->end);
  if (channel->intercept_file && kob::intercept) kob::intercept->close(&channel->intercept_file);
  if (channel->close_converter) channel->close_converter(channel->converter);
  delete channel;
}

// On an XDR channel, or when the slot can't hold, out_ is null and both constructor and destructor
// do nothing.
kob::Together::Together(const CHANLSYS* channel)
    : out_(channel->end && channel->end->out->can_hold() ? channel->end->out.get() : nullptr) {
  if (out_) out_->hold();
}
kob::Together::~Together() {
  if (out_) out_->publish();
}

// Within a process there is nothing to push out, so this succeeds at once.
int32_t CH_flush(CHANLSYS* channel) {
  return kob::on_transport(channel, XDR_flush, [](CMEM_END&) { return GXE_SUCCESS; });
}

int32_t CH_data_waiting(CHANLSYS* channel) {
  return kob::on_transport(channel, kob::data_waiting, [](CMEM_END& end) {
    if (CMEM_data_waiting(&end)) return 1;
    // Who looks again and again doesn't wait, so the other side has to work by itself.
    end.out->part();
    return 0;
  });
}

// The channel's copy decides layouts and the converter; the transport keeps one of its own, so
// both must be set together.
void CH_set_release(CHANLSYS* channel, int32_t release) {
  channel->release = release;
  if (channel->xdr) XDR_set_release(channel->xdr, release);
  if (channel->end) CMEM_set_release(channel->end, release);
}

int32_t CH_get_release(const CHANLSYS* channel, int32_t* release) {
  if (release) *release = channel->release;
  return GXE_SUCCESS;
}

void CH_set_client_or_server(CHANLSYS* channel, uint32_t side) {
  channel->side = side;
  if (channel->xdr) kob::stream_of(channel->xdr)->side = side;
  if (channel->end) CMEM_set_client_or_server(channel->end, side);
}

int32_t CH_get_client_or_server(const CHANLSYS* channel, uint32_t* side) {
  if (side) *side = channel->side;
  return GXE_SUCCESS;
}

void CH_set_clntcharset(CHANLSYS* channel, const char* name) {
  // The array has 129 places with the final zero, so 128 characters fit. A longer name is ignored,
  // and the earlier one stays.
  if (!name || strlen(name) >= sizeof channel->client_charset) return;
  strcpy(channel->client_charset, name);
}

int32_t CH_set_converter(CHANLSYS* channel, void* object,
                         void* (*open)(const char* name, int32_t* status),
                         void (*close)(void* converter), kob::FromWide from_wide,
                         kob::ToWide to_wide) {
  // Until the new converter is open and in use, texts go through that of an earlier call.
  void* converter = nullptr;
  // The caller's object is used as it is only for releases before kScsuTexts.server. With an
  // object, 92006 adopts it and 92007 opens SCSU; without one, 89102 opens the client's character
  // set and 89103 opens SCSU.
  const bool adopt = object && channel->release < kob::kScsuTexts.server;
  if (!adopt) {
    const char* charset = *channel->client_charset ? channel->client_charset : nullptr;
    const bool scsu = object || channel->release >= kob::kScsuTexts.client;
    int32_t status = GXE_SUCCESS;
    converter = open(scsu ? "SCSU" : charset, &status);
    if (status != GXE_SUCCESS) return status;
  }
  if (channel->close_converter) channel->close_converter(channel->converter);
  channel->converter = converter;
  // An adopted object remains the caller's, so there is no function to close it, neither here at
  // the next change nor in CH_destroy.
  channel->close_converter = adopt ? nullptr : close;
  channel->converter_object = adopt ? object : nullptr;
  channel->from_wide = from_wide;
  channel->to_wide = to_wide;
  // The channel has switched already when the transport is told, so a failure returned from here
  // doesn't bring the old converter back.
  if (channel->xdr)
    return XDR_set_converter(channel->xdr, channel->side, channel->converter_object,
                             channel->converter, from_wide, to_wide);
  if (channel->end)
    return CMEM_set_converter(channel->end, channel->side, channel->converter_object,
                              channel->converter, from_wide, to_wide);
  return GXE_SUCCESS;
}

void CH_clear_converter(CHANLSYS* channel) {
  if (channel) channel->converter = nullptr;
}

void CH_get_converter(const CHANLSYS* channel, void** object, void** converter,
                      kob::FromWide* from_wide, kob::ToWide* to_wide) {
  *object = channel->converter_object;
  *converter = channel->converter;
  *from_wide = channel->from_wide;
  *to_wide = channel->to_wide;
}

void CH_set_dbms_id(CHANLSYS* channel, int32_t dbms_id) {
  channel->dbms_id = dbms_id;
}

uint32_t CH_check_kob30_protocol(const CHANLSYS* channel) {
  return channel ? channel->old_protocol : 0;
}

int32_t CH_is_xdr_type(const CHANLSYS* channel) {
  return channel && channel->transport == CH_XDR;
}

// Channels without an end, such as those over XDR, are left as they are.
void CH_CMEM_readjust_chanlsys(CHANLSYS* a, CHANLSYS* b) {
  if (a && b && a->end && b->end) CMEM_link_ends(a->end, b->end);
}

int32_t CH_write_command(CHANLSYS* channel, int32_t code) {
  // CH_INTERCEPT_COMMANDS alone shows the commands without the other items. A command is shown
  // before it is written, but in CH_read_command only after it has arrived.
  if (channel->intercept_file &&
      (channel->intercept_flags & (CH_INTERCEPT_WRITES | CH_INTERCEPT_COMMANDS)))
    kob::show(channel, kob::Item::kCommand, &code, 1, 0, "W");
  return kob::write_value(channel, code);
}

// Null over XDR and before the end has its `in`; callers take that as a server that is always on
// its own thread.
static kob::Turn* turn_of(CHANLSYS* channel) {
  return channel->end && channel->end->in ? &channel->end->in->turn() : nullptr;
}

int32_t CH_await_command(CHANLSYS* channel, int32_t* code) {
  kob::Turn* const turn = turn_of(channel);
  if (turn) turn->let_rest(true);
  const int32_t status = CH_read_command(channel, code);
  // Taken back whatever the status, so that the thread may change only during this wait.
  if (turn) turn->let_rest(false);
  return status;
}

int32_t CH_may_work_beside(CHANLSYS* channel, int32_t is_long) {
  kob::Turn* const turn = turn_of(channel);
  // The processor is looked for only when long work is still on the client's thread. Short work
  // there stays, and the answer is 0.
  if (turn && !turn->is_at_home() && is_long && kob::has_free_processor()) turn->come_home();
  return !turn || turn->is_at_home();
}

void CH_come_home(CHANLSYS* channel) {
  if (kob::Turn* const turn = turn_of(channel)) turn->come_home();
}

int32_t CH_read_command(CHANLSYS* channel, int32_t* code) {
  // What is left of the command before would be taken for this one.
  if (channel->end && channel->end->in && channel->end->in->left() > 0) {
    kob::close_link(channel);
    return GXE_FAILED;
  }
  const int32_t status = kob::read_value(channel, code);
  if (status == GXE_SUCCESS && channel->intercept_file &&
      (channel->intercept_flags & (CH_INTERCEPT_READS | CH_INTERCEPT_COMMANDS)))
    kob::show(channel, kob::Item::kCommand, code, 1, 0, "R");
  return status;
}
