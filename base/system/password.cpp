#include "base/system/password.h"

#include <fcntl.h>
#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/sha.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <ctime>
#include <memory>

#include "base/system/codepage.h"
#include "base/system/environment.h"
#include "base/system/format.h"
#include "base/system/out_of_memory.h"
#include "base/system/path.h"
#include "base/system/random.h"
#include "base/system/text.h"

namespace kob::password {
namespace {

constexpr size_t kStamp = 8;  // digits of the time in a packed text

// The key file is this record, byte for byte.
struct Keys {
  uint8_t schemes[5][16];
  uint8_t signature[16];
  char client[8];
};

bool read_keys(const std::string& path, Keys* keys) {
  std::string bytes;
  if (!path::read_file(path, &bytes) || bytes.size() != sizeof(Keys)) return false;
  std::memcpy(keys, bytes.data(), sizeof(Keys));
  OPENSSL_cleanse(bytes.data(), bytes.size());
  return true;
}

bool write_new(const std::string& path, const Keys& keys) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file < 0) return false;
  const bool written =
      write(file, &keys, sizeof keys) == static_cast<ssize_t>(sizeof keys) && fsync(file) == 0;
  close(file);
  if (!written) unlink(path.c_str());
  return written;
}

// Writes beside the target and links it into place, so that two processes that start together end
// up with the same keys: the second finds the first one's. Some file systems have no links; there
// the file itself is written.
void write_keys(const std::string& path, const Keys& keys) {
  for (size_t slash = 1; (slash = path.find('/', slash)) != std::string::npos; ++slash) {
    mkdir(path.substr(0, slash).c_str(), 0700);
  }
  const std::string draft = path + format(".%d", static_cast<int32_t>(getpid()));
  if (!write_new(draft, keys)) return;
  if (link(draft.c_str(), path.c_str()) != 0 && errno != EEXIST) write_new(path, keys);
  unlink(draft.c_str());
}

std::string key_file() {
  if (auto named = environment::get_non_empty("KOBKEYFILE")) return *named;
  if (auto folder = environment::get_non_empty("XDG_CONFIG_HOME"))
    return path::join(*folder, "kob/keys");
  if (auto home = environment::get_non_empty("HOME")) return path::join(*home, ".config/kob/keys");
  return {};
}

Keys load_keys() {
  Keys keys;
  const std::string path = key_file();
  if (!path.empty() && read_keys(path, &keys)) return keys;
  if (getentropy(&keys, sizeof keys)) throw std::bad_alloc();
  for (char& letter : keys.client)
    letter = static_cast<char>('!' + static_cast<uint8_t>(letter) % 94);
  if (path.empty()) return keys;
  write_keys(path, keys);
  Keys kept;
  return read_keys(path, &kept) ? kept : keys;
}

const Keys& keys() {
  static const Keys loaded = load_keys();
  return loaded;
}

// The values that scramble. Every byte of a scrambled text lies in 1 to 255, and the first key
// value keeps its first byte from being ".", which marks the newer scheme.
int scramble_key(int32_t scheme, size_t i) {
  const int value = keys().schemes[scheme][i % 16];
  return i % 16 == 0 ? 15 + value % 162 : 1 + value % 255;
}

uint32_t random_number() {
  uint32_t seed = 0;
  if (getentropy(&seed, sizeof seed)) throw std::bad_alloc();
  GXS_GenRandom_State state;
  GXS_GenRandom_SetSeed(seed, &state);
  return GXS_GenRandom(&state);
}

// The text with the digits of the time around and in it: 8, first letter, 7, rest, 6, 5, 4, 3,
// 2, 1.
std::string plain_block(std::string_view text) {
  const std::string stamp = format("%08X", static_cast<uint32_t>(std::time(nullptr)));
  std::string block;
  block.reserve(text.size() + kStamp);
  block.push_back(stamp[7]);
  block.push_back(text[0]);
  block.push_back(stamp[6]);
  block.append(text.substr(1));
  for (int i = 5; i >= 0; --i) block.push_back(stamp[i]);
  return block;
}

std::optional<Unpacked> open_block(std::string_view block) {
  if (block.size() <= kStamp) return std::nullopt;
  const size_t length = block.size() - kStamp;
  Unpacked result{{}, 0};
  result.text.reserve(length);
  result.text.push_back(block[1]);
  result.text.append(block.substr(3, length - 1));
  std::string stamp;
  for (size_t i = block.size(); i > block.size() - 6; --i) stamp.push_back(block[i - 1]);
  stamp.push_back(block[2]);
  stamp.push_back(block[0]);
  result.time = static_cast<uint32_t>(std::strtoul(stamp.c_str(), nullptr, 16));
  return result;
}

std::string scramble(const std::string& block, int32_t scheme) {
  std::string input(1, static_cast<char>(random_number() % 93 + 33));
  input += block;
  std::string output;
  output.reserve(input.size() + 1);
  for (size_t i = 0; i < input.size(); ++i) {
    size_t sum = static_cast<uint8_t>(input[i]) - 1 + i + scramble_key(scheme, i) - 1;
    if (i > 0) sum += static_cast<uint8_t>(output[i - 1]) - 1;
    output.push_back(static_cast<char>(sum % 255 + 1));
  }
  wipe(input);
  output.push_back(static_cast<char>(random_number() % 26 + 'A'));
  return output;
}

std::string unscramble(std::string_view packed, int32_t scheme) {
  std::string block;
  for (size_t i = 1; i + 1 < packed.size(); ++i) {
    const int64_t sum = static_cast<uint8_t>(packed[i]) - 1 - static_cast<int64_t>(i) -
                        (scramble_key(scheme, i) - 1) - (static_cast<uint8_t>(packed[i - 1]) - 1);
    block.push_back(static_cast<char>((sum % 255 + 255) % 255 + 1));
  }
  return block;
}

// When memory ends while OpenSSL is used for the first time, it would read through null pointers
// from then on.
void need_openssl() {
  if (!OSSL_LIB_CTX_get0_global_default()) throw std::bad_alloc();
}

struct CipherKey {
  unsigned char key[32], vector[16];
  explicit CipherKey(int32_t scheme) {
    need_openssl();
    // No salt and a fixed vector: the format has no room for either.
    if (!EVP_BytesToKey(EVP_aes_256_cbc(), EVP_sha1(), nullptr, keys().schemes[scheme], 16, 5, key,
                        vector))
      throw std::bad_alloc();
  }
  ~CipherKey() { OPENSSL_cleanse(this, sizeof *this); }
};

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

std::optional<std::string> run_cipher(const std::string& input, int32_t scheme, int encrypt) {
  const CipherKey key(scheme);
  const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
  std::string output(input.size() + 32, '\0');
  auto* out = reinterpret_cast<unsigned char*>(output.data());
  int first = 0, last = 0;
  const bool done =
      cipher &&
      EVP_CipherInit_ex(cipher.get(), EVP_aes_256_cbc(), nullptr, key.key, key.vector, encrypt) &&
      EVP_CipherUpdate(cipher.get(), out, &first,
                       reinterpret_cast<const unsigned char*>(input.data()),
                       static_cast<int>(input.size())) &&
      EVP_CipherFinal_ex(cipher.get(), out + first, &last);
  if (!done) {
    wipe(output);
    return std::nullopt;
  }
  output.resize(first + last);
  return output;
}

struct Coder : std::unique_ptr<EVP_ENCODE_CTX, decltype(&EVP_ENCODE_CTX_free)> {
  Coder() : unique_ptr(EVP_ENCODE_CTX_new(), EVP_ENCODE_CTX_free) {
    if (!*this) throw std::bad_alloc();
  }
};

std::string to_base64(const std::string& bytes) {
  const Coder coder;
  std::string text(bytes.size() / 3 * 4 + bytes.size() / 32 + 80, '\0');
  auto* out = reinterpret_cast<unsigned char*>(text.data());
  int first = 0, last = 0;
  EVP_EncodeInit(coder.get());
  EVP_EncodeUpdate(coder.get(), out, &first, reinterpret_cast<const unsigned char*>(bytes.data()),
                   static_cast<int>(bytes.size()));
  EVP_EncodeFinal(coder.get(), out + first, &last);
  text.resize(first + last);
  return text;
}

std::optional<std::string> from_base64(const std::string& text) {
  const Coder coder;
  std::string bytes(text.size() + 3, '\0');
  auto* out = reinterpret_cast<unsigned char*>(bytes.data());
  int first = 0, last = 0;
  EVP_DecodeInit(coder.get());
  if (EVP_DecodeUpdate(coder.get(), out, &first,
                       reinterpret_cast<const unsigned char*>(text.data()),
                       static_cast<int>(text.size())) < 0 ||
      EVP_DecodeFinal(coder.get(), out + first, &last) < 0) {
    return std::nullopt;
  }
  bytes.resize(first + last);
  return bytes;
}

bool exists(int32_t scheme) {
  return scheme >= kScramble0 && scheme <= kAes;
}

}  // namespace

Scheme scheme_for_product_release(int32_t release) {
  return release < 83001    ? kScramble0
         : release < 90000  ? kScramble1
         : release < 101007 ? kScramble2
                            : kAes;
}

Scheme scheme_for_internal_release(int32_t release) {
  return release < 83001   ? kScramble0
         : release < 89000 ? kScramble1
         : release < 89305 ? kScramble2
                           : kAes;
}

void wipe(std::string& secret) {
  OPENSSL_cleanse(secret.data(), secret.size());
}
void wipe(std::u16string& secret) {
  OPENSSL_cleanse(secret.data(), secret.size() * sizeof(WChar));
}

std::optional<std::string> pack(std::string_view text, int32_t scheme) {
  if (!exists(scheme) || text.size() > INT32_MAX / 2) return std::nullopt;
  if (text.empty()) return std::string();
  std::string block = plain_block(text);
  std::optional<std::string> packed;
  if (scheme != kAes) {
    packed = scramble(block, scheme);
  } else if (const std::optional<std::string> cipher_text = run_cipher(block, scheme, 1)) {
    packed = "." + std::string(1, static_cast<char>('d' + scheme)) + to_base64(*cipher_text);
    std::replace(packed->begin(), packed->end(), '\n', '*');
  }
  wipe(block);
  return packed;
}

std::optional<Unpacked> unpack(std::string_view packed, int32_t scheme) {
  if (!exists(scheme)) return std::nullopt;
  if (packed.empty()) return Unpacked{{}, 0};
  std::optional<std::string> block;
  if (scheme != kAes) {
    block = unscramble(packed, scheme);
  } else {
    if (packed.size() < 2 || packed[0] != '.' || packed[1] != 'd' + scheme) return std::nullopt;
    std::string text(packed.substr(2));
    std::replace(text.begin(), text.end(), '*', '\n');
    const std::optional<std::string> cipher_text = from_base64(text);
    if (cipher_text) block = run_cipher(*cipher_text, scheme, 0);
  }
  if (!block) return std::nullopt;
  std::optional<Unpacked> result = open_block(*block);
  wipe(*block);
  return result;
}

namespace {

int32_t give(const std::optional<std::string>& text, char* to) {
  if (!text) return -1;
  text->copy(to, text->size());
  to[text->size()] = '\0';
  return static_cast<int32_t>(text->size());
}

// Wide text is packed as UTF-8.
std::optional<std::string> secret_utf8(const WChar* text) {
  return narrow(view(text));
}

bool sign(const WChar* text, uint8_t* signature) try {
  need_openssl();
  const TextView units = view(text);
  std::string message(reinterpret_cast<const char*>(units.data()), units.size() * sizeof(WChar));
  message.push_back('\0');
  unsigned int length = 0;
  const bool done = HMAC(EVP_sha512(), keys().signature, sizeof keys().signature,
                         reinterpret_cast<const unsigned char*>(message.data()), message.size(),
                         signature, &length) != nullptr;
  wipe(message);
  return done;
} catch (const std::bad_alloc&) {
  return false;
}

}  // namespace
}  // namespace kob::password

using kob::kNoMemory;
using namespace kob::password;

int32_t OVRA_string_repack(const char* text, int32_t scheme, char* packed) try {
  return give(pack(text, scheme), packed);
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t OVRA_string_unpack(const char* packed, int32_t scheme, char* text, uint32_t* time) try {
  std::optional<Unpacked> result = unpack(packed, scheme);
  if (!result) return -1;
  const int32_t length = give(result->text, text);
  if (time) *time = result->time;
  wipe(result->text);
  return length;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t OVRA_string_pack_length(const char* text, int32_t scheme) {
  const int64_t length = static_cast<int64_t>(strlen(text));
  if (scheme != kAes) return static_cast<int32_t>(length + 10);
  const int64_t cipher_text = 16 * ((length + 8) / 16 + 1);
  const int64_t base64 = 4 * ((cipher_text + 2) / 3);
  return static_cast<int32_t>(2 + base64 + (base64 + 63) / 64);
}

int32_t OVRA_string_is_new(const char* packed, int32_t* scheme) {
  if (packed[0] != '.') return 0;
  *scheme = packed[1] - 'd';
  return 1;
}

int32_t OVRA_get_jclient_key(char* key) try {
  std::memcpy(key, keys().client, sizeof keys().client);
  key[sizeof keys().client] = '\0';
  return 0;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t GXS_string_pack_length(const char* text, int32_t product_release) {
  return OVRA_string_pack_length(text, scheme_for_product_release(product_release));
}

int32_t GXS_string_pack_lengthW(const WChar* text, int32_t product_release) try {
  std::optional<std::string> secret = secret_utf8(text);
  if (!secret) return GXE_CODEPAGE_CONVERSION;
  const int32_t length = GXS_string_pack_length(secret->c_str(), product_release);
  wipe(*secret);
  return length;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t GXS_string_repack(const char* text, int32_t product_release, char* packed) {
  return OVRA_string_repack(text, scheme_for_product_release(product_release), packed);
}

int32_t GXS_string_unpack(const char* packed, int32_t internal_release, char* text,
                          uint32_t* time) {
  return OVRA_string_unpack(packed, scheme_for_internal_release(internal_release), text, time);
}

int32_t GXS_string_mem2net(const char* text, char* packed) {
  return OVRA_string_repack(text, kScramble0, packed);
}

int32_t GXS_string_net2mem(const char* packed, char* text, uint32_t* time) {
  int32_t scheme = kScramble0;
  OVRA_string_is_new(packed, &scheme);
  return OVRA_string_unpack(packed, scheme, text, time);
}

int32_t GXS_string_is_new(const char* packed, int32_t* product_release) {
  int32_t scheme = 0;
  const int32_t is_new = OVRA_string_is_new(packed, &scheme);
  *product_release = !is_new       ? 0
                     : scheme == 1 ? 83001
                     : scheme == 2 ? 90000
                     : scheme == 4 ? 101007
                                   : 0;
  return is_new;
}

int32_t GXS_string_repackW(const WChar* text, char* packed) try {
  std::optional<std::string> secret = secret_utf8(text);
  if (!secret) return GXE_CODEPAGE_CONVERSION;
  const int32_t length = give(pack(*secret, kAes), packed);
  wipe(*secret);
  return std::min(length, 0);
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t GXS_string_unpackW(const char* packed, int32_t capacity, WChar* text, uint32_t* time) try {
  std::optional<Unpacked> result = unpack(packed, kAes);
  if (!result) return -1;
  const int32_t status =
      GXS_cpgcnv_toWChars(nullptr, text, capacity, result->text.c_str(), -1, nullptr);
  if (status == GXE_SUCCESS) {
    if (time) *time = result->time;
  } else if (capacity > 0) {
    OPENSSL_cleanse(text, capacity * sizeof(WChar));
  }
  wipe(result->text);
  return status;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t GXS_string_signature(const WChar* text, uint8_t* signature) {
  std::memset(signature, 0, SHA512_DIGEST_LENGTH);
  return sign(text, signature) ? 0 : -1;
}

int32_t GXS_string_matches_signature(const WChar* text, const uint8_t* signature) {
  uint8_t own[SHA512_DIGEST_LENGTH];
  const bool equal = sign(text, own) && CRYPTO_memcmp(own, signature, sizeof own) == 0;
  OPENSSL_cleanse(own, sizeof own);
  return equal;
}

int32_t GXS_string_sha256_hash_string(const WChar* text, char* hash) try {
  const std::optional<std::string> bytes = kob::narrow(kob::view(text));
  if (!bytes) return GXE_CODEPAGE_CONVERSION;
  need_openssl();
  unsigned char digest[SHA256_DIGEST_LENGTH];
  if (!SHA256(reinterpret_cast<const unsigned char*>(bytes->data()), bytes->size(), digest))
    return -1;
  std::string digits;
  for (unsigned char byte : digest) digits += kob::format("%2.2x", byte);
  give(digits, hash);
  return 0;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}
