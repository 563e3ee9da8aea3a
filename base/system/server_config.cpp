#include "base/system/server_config.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <optional>
#include <set>
#include <span>
#include <string>

#include "base/system/codepage.h"
#include "base/system/config_lines.h"
#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/text.h"

namespace kob {
namespace {

constexpr GX_SERVERINFO kDefaults = [] {
  GX_SERVERINFO config{};
  config.max_connections = 999999;
  config.reserved4[4] = 500;
  config.child_timeout = 10;
  config.min_net_block_size = 16384;
  config.max_net_block_size = 65536;
  config.min_net_obj_count = 512;
  config.max_blob_size = -1;
  config.max_mem_blob = 1000000;
  config.auto_commit_freq = 1000;
  config.max_init_feats = 10000;
  config.max_distinct = 512;
  config.stream_pool_size = 6;
  config.shape_points_buf_size = 400000;
  config.attr_buf_size = 50000;
  config.raster_buf_size = 204800;
  config.max_array_size = 100;
  config.max_array_bytes = 550000;
  config.max_time_diff = -1;
  config.status = 1;
  config.state_caching = 1;
  config.default_precision = 64;
  config.tlm_interval = 1;
  config.hold_log_pool_tables = 1;
  config.small_id_block = 16;
  config.errlog_mode = 7;
  config.procstats = -1;
  config.disable_auto_reg = 1;
  config.trim_locking_type = GX_TRIM_LOCKING_COMPRESS;
  config.max_grids_per_feat = 8000;
  config.purge_threshold = -1;
  config.reserved4000 = -1;
  config.reserved4008 = 1;
  return config;
}();

// What a value may be.
enum class Form {
  kPositive,       // the first digits on the line, but not 0
  kNumber,         // the first digits
  kSigned,         // a minus sign counts
  kSignedNonZero,  //
  kFromMinusOne,   //
  kBlobSize,       // like kFromMinusOne, or a word for "no limit"
  kSwitch,         // on, yes, true; off, no, false
  kPrecision,      // 64, high; 32, basic
  kErrorLog,       // letters
  kTrimLocking,    // 1 to 3, or a word
  kFolder,         // TEMP
  kIgnored
};

// What is said when a parameter is missing or wrong.
enum Messages : uint8_t {
  kSilent = 0,
  kTellMissing = 1,
  kTellWrong = 2,
  kOnlyOracle = 4,
  kAll = 3
};

struct Parameter {
  std::string_view name;
  Form form;
  int32_t GX_SERVERINFO::*field;
  uint8_t messages;
  const char* default_word = nullptr;  // named when a word is wrong
};

using C = GX_SERVERINFO;

// In the order in which a line is tried: it may begin with the name and go on.
constexpr Parameter kParameters[] = {
    {"CONNECTIONS", Form::kPositive, &C::max_connections, kAll},
    {"TIMEOUT", Form::kPositive, &C::child_timeout, kSilent},
    {"MINBUFSIZE", Form::kPositive, &C::min_net_block_size, kAll},
    {"MAXBUFSIZE", Form::kPositive, &C::max_net_block_size, kAll},
    {"MINBUFOBJECTS", Form::kPositive, &C::min_net_obj_count, kAll},
    {"MAXBUFCOUNT", Form::kPositive, &C::min_net_obj_count, kSilent},
    {"TEMP", Form::kFolder, nullptr, kAll},
    {"LOGS", Form::kIgnored, nullptr, kSilent},
    {"MAXBLOBSIZE", Form::kBlobSize, &C::max_blob_size, kAll, "GX_UNLIMITED_BLOBSIZE"},
    {"BLOBMEM", Form::kSignedNonZero, &C::max_mem_blob, kAll},
    {"AUTOCOMMIT", Form::kNumber, &C::auto_commit_freq, kAll},
    {"MAXINITIALFEATS", Form::kSignedNonZero, &C::max_init_feats, kAll},
    {"MAXDISTINCT", Form::kNumber, &C::max_distinct, kAll},
    {"STREAMPOOLSIZE", Form::kNumber, &C::stream_pool_size, kAll},
    {"SHAPEPTSBUFSIZE", Form::kNumber, &C::shape_points_buf_size, kSilent},
    {"ATTRBUFSIZE", Form::kNumber, &C::attr_buf_size, kAll},
    {"RASTERBUFSIZE", Form::kNumber, &C::raster_buf_size, kAll},
    {"MAXARRAYSIZE", Form::kNumber, &C::max_array_size, kAll},
    {"MAXARRAYBYTES", Form::kNumber, &C::max_array_bytes, kAll},
    {"MAXTIMEDIFF", Form::kSigned, &C::max_time_diff, kAll},
    {"STATECACHING", Form::kSwitch, &C::state_caching, kSilent},
    {"STATEAUTOLOCKING", Form::kSwitch, &C::state_autolocking, kAll, "FALSE"},
    {"LAYERAUTOLOCKING", Form::kSwitch, &C::layer_autolocking, kAll, "FALSE"},
    {"INT64TYPES", Form::kSwitch, &C::int64_types, kAll, "FALSE"},
    {"TCPKEEPALIVE", Form::kSwitch, &C::tcp_keepalive, kAll, "FALSE"},
    {"READONLY", Form::kSwitch, &C::instance_read_only, kAll, "FALSE"},
    {"DEFAULTPRECISION", Form::kPrecision, &C::default_precision, kTellMissing},
    {"TLMINTERVAL", Form::kFromMinusOne, &C::tlm_interval, kAll},
    {"MAXSTANDALONELOGS", Form::kNumber, &C::max_standalone_logs, kAll},
    {"ALLOWSESSIONLOGFILE", Form::kSwitch, &C::allow_session_logfile, kAll, "TRUE"},
    {"LOGFILEPOOLSIZE", Form::kNumber, &C::logfile_pool_size, kAll},
    {"HOLDLOGPOOLTABLES", Form::kSwitch, &C::hold_log_pool_tables, kAll, "TRUE"},
    {"LARGEIDBLOCK", Form::kNumber, &C::large_id_block, kAll},
    {"SMALLIDBLOCK", Form::kNumber, &C::small_id_block, kAll},
    {"ERRLOGMODE", Form::kErrorLog, &C::errlog_mode, kAll},
    {"PROCSTATS", Form::kSigned, &C::procstats, kAll},
    {"PRECISION10", Form::kSwitch, &C::precision10, kAll | kOnlyOracle, "FALSE"},
    {"DETECT8XNULLSHAPE", Form::kSwitch, &C::detect_8x_null_shape, kAll | kOnlyOracle, "FALSE"},
    {"DISABLEDC", Form::kSwitch, &C::disable_dc, kSilent},
    {"TRIMLOCKINGTYPE", Form::kTrimLocking, &C::trim_locking_type, kAll | kOnlyOracle,
     "GX_TRIM_LOCKING_COMPRESS"},
    {"MAXGRIDSPERFEAT", Form::kPositive, &C::max_grids_per_feat, kAll},
    {"ENABLELASTEDITTIME", Form::kSwitch, &C::enable_last_edit_time, kSilent},
    {"PURGETHRESHOLD", Form::kNumber, &C::purge_threshold, kSilent},
};

// The order in which missing parameters are told.
constexpr std::string_view kMissingOrder[] = {"TEMP",
                                              "ATTRBUFSIZE",
                                              "RASTERBUFSIZE",
                                              "MAXARRAYSIZE",
                                              "CONNECTIONS",
                                              "MINBUFSIZE",
                                              "MAXBUFSIZE",
                                              "MINBUFOBJECTS",
                                              "MAXBLOBSIZE",
                                              "BLOBMEM",
                                              "AUTOCOMMIT",
                                              "MAXINITIALFEATS",
                                              "MAXDISTINCT",
                                              "STREAMPOOLSIZE",
                                              "MAXARRAYBYTES",
                                              "STATEAUTOLOCKING",
                                              "LAYERAUTOLOCKING",
                                              "INT64TYPES",
                                              "TCPKEEPALIVE",
                                              "READONLY",
                                              "DEFAULTPRECISION",
                                              "MAXTIMEDIFF",
                                              "TLMINTERVAL",
                                              "MAXSTANDALONELOGS",
                                              "ALLOWSESSIONLOGFILE",
                                              "LOGFILEPOOLSIZE",
                                              "HOLDLOGPOOLTABLES",
                                              "LARGEIDBLOCK",
                                              "SMALLIDBLOCK",
                                              "ERRLOGMODE",
                                              "PROCSTATS",
                                              "PRECISION10",
                                              "DETECT8XNULLSHAPE",
                                              "TRIMLOCKINGTYPE",
                                              "MAXGRIDSPERFEAT"};

const Parameter& parameter_named(std::string_view name) {
  return *std::ranges::find(kParameters, name, &Parameter::name);
}

std::optional<int32_t> read_number(std::string_view text, bool with_sign) {
  const size_t start = text.find_first_of(with_sign ? "-0123456789" : "0123456789");
  if (start == text.npos) return std::nullopt;
  const long long value = std::strtoll(std::string(text.substr(start)).c_str(), nullptr, 10);
  return static_cast<int32_t>(std::clamp<long long>(value, INT32_MIN, INT32_MAX));
}

std::optional<int32_t> read_switch(std::string_view word) {
  for (const char* on : {"on", "yes", "true"}) {
    if (starts_ignoring_case(word, on)) return 1;
  }
  for (const char* off : {"off", "no", "false"}) {
    if (starts_ignoring_case(word, off)) return 0;
  }
  return std::nullopt;
}

std::optional<int32_t> read_precision(std::string_view word) {
  if (word.starts_with("64") || starts_ignoring_case(word, "high")) return 64;
  if (word.starts_with("32") || starts_ignoring_case(word, "basic")) return 32;
  return std::nullopt;
}

std::optional<int32_t> read_trim_locking(std::string_view word) {
  struct Name {
    const char* name;
    int32_t type;
  };
  constexpr Name kNames[] = {{"GX_TRIM_LOCKING_NONE", 1},
                             {"Never", 1},
                             {"GX_TRIM_LOCKING_ALL", 2},
                             {"Always", 2},
                             {"GX_TRIM_LOCKING_COMPRESS", 3},
                             {"Compress", 3},
                             {"Only", 3}};
  for (const Name& known : kNames) {
    if (equal_ignoring_case(word, known.name)) return known.type;
  }
  const auto number = read_number(word.substr(0, word.find_first_not_of("0123456789")), false);
  return number && *number >= 1 && *number <= 3 ? number : std::nullopt;
}

// Letters for the bits of the error log's mode, in their order.
constexpr std::string_view kErrorLogLetters = "TIC";
constexpr int32_t kWholeErrorLog = 7;

std::optional<int32_t> read_error_log(std::string_view letters) {
  if (equal_ignoring_case(letters, "NONE") || equal_ignoring_case(letters, "NULL")) return 0;
  int32_t mask = 0;
  for (const char letter : letters) {
    const size_t bit = kErrorLogLetters.find(letter);
    if (bit == kErrorLogLetters.npos) return std::nullopt;
    mask |= 1 << bit;
  }
  return mask;
}

std::optional<int32_t> read_blob_size(std::string_view word) {
  if (equal_ignoring_case(word, "GX_UNLIMITED_BLOBSIZE")) return -1;
  const bool is_number = word.find_first_of("-0123456789") == 0;
  const auto size = is_number ? read_number(word, true) : std::nullopt;
  return size && *size >= -1 ? size : std::nullopt;
}

// Numbers are looked for in the whole line, others are its first word.
std::optional<int32_t> read_as(Form form, std::string_view word, std::string_view line) {
  switch (form) {
    case Form::kPositive:
    case Form::kNumber:
      return read_number(line, false);
    case Form::kSigned:
    case Form::kSignedNonZero:
    case Form::kFromMinusOne:
      return read_number(line, true);
    case Form::kBlobSize:
      return read_blob_size(word);
    case Form::kSwitch:
      return read_switch(word);
    case Form::kPrecision:
      return read_precision(word);
    case Form::kErrorLog:
      return word.empty() ? std::nullopt : read_error_log(word);
    case Form::kTrimLocking:
      return read_trim_locking(word);
    case Form::kFolder:
    case Form::kIgnored:
      break;
  }
  return std::nullopt;
}

void say_wrong(std::string_view name, std::string_view word, const char* default_value) {
  std::fprintf(stderr, "\nError  : Parameter \"%s\" with invalid value \"%s\"\n",
               std::string(name).c_str(), std::string(word).c_str());
  if (!default_value) return;
  std::fprintf(stderr, "Warning: Setting %s to default value %s.\n", std::string(name).c_str(),
               default_value);
}

int32_t put_wide(std::span<WChar> field, const std::string& text) {
  const int32_t status = GXS_toWChars(field.data(), text.c_str(), nullptr,
                                      static_cast<int32_t>(field.size()), nullptr);
  if (status) field[0] = 0;
  return status;
}

class ConfigurationReader {
 public:
  ConfigurationReader(GX_SERVERINFO* config, int32_t dbms_id, bool quiet)
      : config_(*config), is_oracle_(dbms_id == kOracle), quiet_(quiet) {}

  void read_line(std::string_view line) {
    line = trim(line.substr(0, line.find('#')));
    for (const Parameter& parameter : kParameters) {
      if (!starts_ignoring_case(line, parameter.name)) continue;
      read_value(parameter, line.substr(parameter.name.size()));
      return;
    }
  }

  void tell_missing() {
    for (std::string_view name : kMissingOrder) {
      const Parameter& parameter = parameter_named(name);
      if (given_.contains(name) || ((parameter.messages & kOnlyOracle) && !is_oracle_)) continue;
      std::fprintf(stderr, "WARNING: Parameter \"%s\" not found in talmun.defs file!\n",
                   name.data());
      if (name == "MINBUFOBJECTS" && given_.contains("MAXBUFCOUNT")) {
        std::fprintf(stderr, "WARNING: taking value %d from obsolete parameter \"%s\"\n",
                     config_.min_net_obj_count, "MAXBUFCOUNT");
        continue;
      }
      std::fprintf(stderr, "WARNING: Setting %s to \"%s\"\n", name.data(),
                   value_text(parameter).c_str());
    }
  }

  void correct_ranges() {
    correct("TLMINTERVAL", config_.tlm_interval == 0, 1);
    for (const char* name :
         {"MAXSTANDALONELOGS", "LOGFILEPOOLSIZE", "LARGEIDBLOCK", "SMALLIDBLOCK"}) {
      correct(name, config_.*parameter_named(name).field < 0, 0);
    }
    correct("PROCSTATS", config_.procstats < -1, -1);
  }

 private:
  void read_value(const Parameter& parameter, std::string_view rest) {
    const std::string_view word = take_word(&rest);
    const std::string_view all = {word.data(), word.size() + rest.size()};
    if (parameter.form == Form::kIgnored) return;
    if (parameter.form == Form::kFolder) return read_folder(parameter.name, word);
    std::optional<int32_t> value = read_as(parameter.form, word, all);
    if (!value && parameter.form == Form::kErrorLog && !word.empty()) {
      complain(parameter.name, word, "TIC");
      value = kWholeErrorLog;
    }
    if (!value) {
      if (word.empty() || !parameter.default_word) return;
      given_.insert(parameter.name);
      if ((parameter.messages & kOnlyOracle) && !is_oracle_) return;
      complain(parameter.name, word, parameter.default_word);
      return;
    }
    if (parameter.name == "MAXBUFCOUNT" && given_.contains("MINBUFOBJECTS")) return;
    given_.insert(parameter.name);
    const bool needs_value =
        parameter.form == Form::kPositive || parameter.form == Form::kSignedNonZero;
    const bool too_small = parameter.form == Form::kFromMinusOne && *value < -1;
    if (!(needs_value && *value == 0) && !too_small) config_.*parameter.field = *value;
  }

  void read_folder(std::string_view name, std::string_view word) {
    if (word.empty()) return;
    given_.insert(name);
    if (put_wide(config_.tmp_path, std::string(word))) complain(name, word, nullptr);
  }

  void complain(std::string_view name, std::string_view word, const char* default_value) const {
    if (!quiet_) say_wrong(name, word, default_value);
  }

  std::string value_text(const Parameter& parameter) const {
    if (parameter.form == Form::kFolder) return narrow(view(config_.tmp_path)).value_or("");
    const int32_t value = config_.*parameter.field;
    if (parameter.form == Form::kSwitch) return value ? "TRUE" : "FALSE";
    if (parameter.form == Form::kPrecision) return std::to_string(value) + "-bit";
    if (parameter.form == Form::kTrimLocking) return parameter.default_word;
    if (parameter.form == Form::kErrorLog) {
      char letters[5];
      encode_errlogmask(value, letters);
      return letters;
    }
    return std::to_string(value);
  }

  void correct(const char* name, bool wrong, int32_t value) {
    if (!wrong || !given_.contains(name)) return;
    int32_t& field = config_.*parameter_named(name).field;
    std::fprintf(stderr, "WARNING: Parameter \"%s\" has invalid value %d.\n", name, field);
    std::fprintf(stderr, "WARNING: Setting %s to \"%d\"\n", name, value);
    field = value;
  }

  GX_SERVERINFO& config_;
  const bool is_oracle_, quiet_;
  std::set<std::string_view> given_;
};

int32_t read_folders(GX_SERVERINFO* config, bool quiet) {
  put(config->tmp_path, u"/tmp");
  for (const char* name : {"KOBTMP", "TEMP", "TMP"}) {
    const auto folder = environment::get(name);
    if (!folder) continue;
    if (int32_t status = put_wide(config->tmp_path, *folder)) return status;
    break;
  }
  const auto home = environment::get("DUZEDAR");
  if (home) return put_wide(config->home_path, *home);
  if (!quiet) std::fputs("WARNING: DUZEDAR environment variable not found.\n", stderr);
  return GXE_SUCCESS;
}

void correct_buffers(GX_SERVERINFO* config) {
  constexpr int32_t kSmallest = 4096;
  if (config->min_net_block_size < kSmallest) config->min_net_block_size = kSmallest;
  if (config->max_net_block_size < kSmallest) config->max_net_block_size = 3 * kSmallest;
  if (config->max_net_block_size < config->min_net_block_size) {
    std::swap(config->max_net_block_size, config->min_net_block_size);
  }
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t read_configuration(GX_SERVERINFO* config, const char* path, int32_t dbms_id,
                           int32_t quiet) try {
  constexpr size_t kLine = 511;
  if (!config || !path) return GXE_NULL_POINTER;
  *config = kDefaults;
  put(config->log_path, u"UNUSED");
  put(config->reserved3936, u"FALSE");
  if (dbms_id == kSqlServer) {
    config->attr_buf_size = 1000000;
    config->allow_session_logfile = 1;
  }
  if (int32_t status = read_folders(config, quiet)) return status;

  ConfigLines lines(path, kLine);
  if (!lines.is_open()) return GXE_EXTERNAL_FILE_NOT_FOUND;
  ConfigurationReader reader(config, dbms_id, quiet);
  for (std::string_view line; lines.next(&line);) reader.read_line(line);
  if (!quiet) {
    reader.tell_missing();
    reader.correct_ranges();
  }
  correct_buffers(config);

  const int64_t buffers = int64_t{config->attr_buf_size} + config->shape_points_buf_size;
  if (quiet || buffers <= config->max_array_bytes) return GXE_SUCCESS;
  std::fprintf(stderr,
               "\nERROR: Invalid array buffer sizes.\n\t Array buffer sizes (%lld) exceed "
               "MAXARRAYBYTES(%d).\n",
               static_cast<long long>(buffers), config->max_array_bytes);
  return GXE_FAILED;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t decode_errlogmask(const char* letters) {
  const std::string_view all = letters ? letters : "";
  const std::optional<int32_t> mask = read_error_log(all);
  if (!mask) say_wrong("ERRLOGMODE", all, "TIC");
  return mask.value_or(kWholeErrorLog);
}

void encode_errlogmask(int32_t mask, char* letters) {
  char* at = letters;
  for (int bit = 0; bit < 3; ++bit) {
    if (mask & (1 << bit)) *at++ = kErrorLogLetters[bit];
  }
  *at = 0;
  if (at == letters) std::strcpy(letters, "NONE");
}
