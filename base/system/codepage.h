// Conversions between wide text and 8-bit text: the process code page, which is UTF-8 here, and
// SCSU, the compressed form in which texts cross a channel and rest in export files.
//
// All give GXE_BUFFER_TOO_SMALL for a destination without room (the length that is needed is stored
// where an address was given) and GXE_CODEPAGE_CONVERSION for a text that cannot be converted.
#ifndef KOB_BASE_SYSTEM_CODEPAGE_H_
#define KOB_BASE_SYSTEM_CODEPAGE_H_

#include "kob/types.h"

// A converter block, as connections own one. It holds no state: the process has one code page.
typedef struct GXS_cpgcnv {
  void* reserved;
} GXS_cpgcnv;

GX_API void GXS_cpgcnv_init(GXS_cpgcnv* block);
GX_API int32_t GXS_cpgcnv_open(GXS_cpgcnv* block);
GX_API void GXS_cpgcnv_close(GXS_cpgcnv* block);

// `length` counts what the source has; -1 takes it through its terminator, which then counts in the
// result as well. With a length of its own the source gives no terminator.
GX_API int32_t GXS_cpgcnv_toWChars(GXS_cpgcnv* block, WChar* to, int32_t capacity, const char* from,
                                   int32_t length, int32_t* count);
GX_API int32_t GXS_cpgcnv_fromWChars(GXS_cpgcnv* block, char* to, int32_t capacity,
                                     const WChar* from, int32_t length, int32_t* count);
GX_API int32_t GXS_cpgcnv_fromUTF8(char* to, int32_t* count, int32_t capacity, const char* from,
                                   int32_t length, GXS_cpgcnv* block);
GX_API int32_t GXS_cpgcnv_toUTF8(char* to, int32_t* count, int32_t capacity, const char* from,
                                 int32_t length, GXS_cpgcnv* block);

// The code-page setting of old applications, and the number of the page it selects.
GX_API int32_t GXS_get_codepage(void);
GX_API void GXS_set_codepage(int32_t setting);
GX_API int32_t GXS_get_codepage_id(const int32_t* setting);
GX_API void GXS_InitCpgMutex(void);
GX_API void GXS_FreeCpgMutex(void);

// What a channel converts its texts with: an ICU converter by its name, here always "SCSU".
GX_API void* GXS_ucnv_open(const char* name, int32_t* status);
GX_API void GXS_ucnv_close(void* converter);
GX_API int32_t GXS_ucnv_fromWChars(void* converter, char* to, int32_t capacity, const WChar* from,
                                   int32_t length, int32_t* count);
GX_API int32_t GXS_ucnv_toWChars(void* converter, WChar* to, int32_t capacity, const char* from,
                                 int32_t length, int32_t* count);

// Whole texts. The destination is empty after a failure, but for GXS_fromWChars, which keeps what
// fits. Those without a capacity need 2 x length + 1 units or 3 x length + 1 bytes.
GX_API int32_t GXS_toWChars(WChar* to, const char* from, GXS_cpgcnv* reserved, int32_t capacity,
                            int32_t* count);
GX_API int32_t GXS_fromWChars(char* to, const WChar* from, GXS_cpgcnv* reserved, int32_t capacity,
                              int32_t* count);
GX_API int32_t GXS_wastrcpy(WChar* to, const char* from, GXS_cpgcnv* reserved);
GX_API int32_t GXS_wastrncpy(WChar* to, const char* from, int32_t n, GXS_cpgcnv* reserved);
GX_API int32_t GXS_awstrcpy(char* to, const WChar* from, GXS_cpgcnv* reserved);
GX_API int32_t GXS_awstrncpy(char* to, const WChar* from, int32_t n, GXS_cpgcnv* reserved);

// A converter object with work buffers of its own, for code that converts text after text. A null
// destination gives the result in such a buffer, valid until the next call on the object.
typedef struct GXW_strcnv GXW_strcnv;

GX_API int32_t GXW_strcnv_create(GXW_strcnv** converter);
GX_API void GXW_strcnv_free(GXW_strcnv* converter);
GX_API WChar* GXW_wastrcpy(GXW_strcnv* converter, WChar* to, int32_t* length, const char* from,
                           int32_t* status);
GX_API WChar* GXW_wastrncpy(GXW_strcnv* converter, WChar* to, int32_t* length, const char* from,
                            int32_t n, int32_t* status);
GX_API char* GXW_awstrcpy(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from,
                          int32_t* status);
GX_API char* GXW_awstrncpy(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from,
                           int32_t n, int32_t* status);
GX_API char* GXW_wstrcompress(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from,
                              int32_t* status);
GX_API char* GXW_wstrncompress(GXW_strcnv* converter, char* to, int32_t* length, const WChar* from,
                               int32_t n, int32_t* status);
GX_API WChar* GXW_wstrdecompress(GXW_strcnv* converter, WChar* to, int32_t* length,
                                 const char* from, int32_t n, int32_t* status);
GX_API WChar* GXW_wstrndecompress(GXW_strcnv* converter, WChar* to, int32_t* length,
                                  const char* from, int32_t n, int32_t* status);
GX_API int32_t GXW_strcnv_set_wa_mode(GXW_strcnv* converter, uint32_t mode);
GX_API int32_t GXW_strcnv_set_aw_mode(GXW_strcnv* converter, uint32_t mode);
GX_API int32_t GXW_strcnv_get_status(const GXW_strcnv* converter);
GX_API void GXW_strcnv_clear_status(GXW_strcnv* converter);
GX_API int32_t GXW_strcnv_reset_buffers(GXW_strcnv* converter);

// A wide text for a listing: "<null>" for none, cut at 1,024 bytes with "..." behind it. Valid
// until the thread's next call.
GX_API const char* GXW_sstr(GXW_strcnv* converter, const WChar* text);

#endif  // KOB_BASE_SYSTEM_CODEPAGE_H_
