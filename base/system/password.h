// Packed passwords, and signatures of texts.
//
// A password never rests or travels as it is. Five schemes pack it, so that older peers still
// understand what they get; the peer's release chooses:
//
//   scheme            client's peer from release   server's peer from release
//   0  scrambled                              0                            0
//   1  scrambled                          83001                        83001
//   2  scrambled                          90000                        89000
//   4  AES-256-CBC                       101007                        89305
//
// A text of scheme 4 begins with ".h"; a scrambled one never begins with ".". Each packing carries
// the time at which it was made.
//
// The keys are a setting: KOBKEYFILE names a file, else it is "kob/keys" in the user's
// configuration folder. It is made from random bytes at its first use, readable by its owner only.
// A client and a server library of one process share them through this code. Where no file can be
// kept, the keys last as long as the process.
#ifndef KOB_BASE_SYSTEM_PASSWORD_H_
#define KOB_BASE_SYSTEM_PASSWORD_H_

#include <optional>
#include <string>
#include <string_view>

#include "kob/types.h"

namespace kob::password {

enum Scheme { kScramble0 = 0, kScramble1 = 1, kScramble2 = 2, kScramble3 = 3, kAes = 4 };

Scheme scheme_for_product_release(int32_t release);
Scheme scheme_for_internal_release(int32_t release);

struct Unpacked {
  std::string text;  // wipe it after use
  uint32_t time;     // seconds since 1970, when it was packed
};

// Nothing comes back for a scheme that does not exist, a damaged text, or one packed with other
// keys.
std::optional<std::string> pack(std::string_view text, int32_t scheme);
std::optional<Unpacked> unpack(std::string_view packed, int32_t scheme);

// Overwrites a secret in a way that no compiler leaves out.
void wipe(std::string& secret);
void wipe(std::u16string& secret);

}  // namespace kob::password

// Packing for server programs. Lengths come back, or -1, or -999 without memory. Outputs must have
// room for the packed length and a terminator.
GX_API int32_t OVRA_string_repack(const char* text, int32_t scheme, char* packed);
GX_API int32_t OVRA_string_unpack(const char* packed, int32_t scheme, char* text, uint32_t* time);
GX_API int32_t OVRA_string_pack_length(const char* text, int32_t scheme);
GX_API int32_t OVRA_string_is_new(const char* packed, int32_t* scheme);
GX_API int32_t OVRA_get_jclient_key(char* key);  // 9 bytes

GX_API int32_t GXS_string_pack_length(const char* text, int32_t product_release);
GX_API int32_t GXS_string_pack_lengthW(const WChar* text, int32_t product_release);
GX_API int32_t GXS_string_repack(const char* text, int32_t product_release, char* packed);
GX_API int32_t GXS_string_unpack(const char* packed, int32_t internal_release, char* text,
                                 uint32_t* time);
GX_API int32_t GXS_string_mem2net(const char* text, char* packed);
GX_API int32_t GXS_string_net2mem(const char* packed, char* text, uint32_t* time);
GX_API int32_t GXS_string_is_new(const char* packed, int32_t* product_release);
// Always scheme 4; 0 or an error.
GX_API int32_t GXS_string_repackW(const WChar* text, char* packed);
GX_API int32_t GXS_string_unpackW(const char* packed, int32_t capacity, WChar* text,
                                  uint32_t* time);

// Signatures of 64 bytes, made with a key of the setting above.
GX_API int32_t GXS_string_signature(const WChar* text, uint8_t* signature);
GX_API int32_t GXS_string_matches_signature(const WChar* text, const uint8_t* signature);
// 64 hexadecimal digits and a terminator.
GX_API int32_t GXS_string_sha256_hash_string(const WChar* text, char* hash);

#endif  // KOB_BASE_SYSTEM_PASSWORD_H_
