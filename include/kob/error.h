/*
 * Texts of status codes, and the error record that a connection and a stream keep of their last
 * call.
 */
#ifndef KOB_ERROR_H
#define KOB_ERROR_H

#include "kob/types.h"

/* Room for the longest text with its terminator; what a caller's buffer must hold. */
#define GX_ERROR_TEXT_SIZE 256

typedef struct GX_ERROR {
  int32_t kob_error; /* status of the last call */
  int32_t
      ext_error; /* the DBMS's own error number, or the days left after GXE_PASSWORD_EXPIRES_SOON */
  WChar err_msg1[512];
  WChar err_msg2[4096]; /* with the whole of a message that is too long for the other */
} GX_ERROR;
GX_RECORD_SIZE(GX_ERROR, 9224);

/* The record in UTF-8, as the functions without a final W hand it out. */
typedef struct GX_ERROR_A {
  int32_t kob_error;
  int32_t ext_error;
  char err_msg1[512];
  char err_msg2[4096];
} GX_ERROR_A;

/*
 * Copies the text of a status code into the caller's buffer of at least GX_ERROR_TEXT_SIZE
 * characters. GXE_NULL_POINTER without a buffer; GXE_INVALID_PARAMETER for a code that has no text:
 * a number outside the ranges leaves the buffer as it is, an unused one inside them gives "Invalid
 * Error Code". May be called at any time and from any thread.
 */
GX_API int32_t GX_error_get_string(int32_t code, char* text);
GX_API int32_t GX_error_get_stringW(int32_t code, WChar* text);

#endif
