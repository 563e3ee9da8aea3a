// The messages between a server program and a client that reaches it over a network, before the
// first command: what the client asks for, who it is, and the answer. Server programs send them;
// the library has their coders, so that all of them write the same bytes.
//
// What a field means is the server programs' affair: fields are named by their place in the record.
// Texts are 8-bit; each has a limit, and its room is one byte more, for the terminator.
#ifndef KOB_BASE_PROTOCOL_OPEN_MESSAGES_H_
#define KOB_BASE_PROTOCOL_OPEN_MESSAGES_H_

#include "base/protocol/xdr_stream.h"

// A reader fills the buffers that the fields point to.
typedef struct CLIENT_USER_INFO {
  char* text1;  // at most 512 bytes, like the next
  char* text2;
} CLIENT_USER_INFO;

// "allocated" texts: a reader that finds null allocates them, and the record's owner frees them,
// also after a failure. All others must have their buffer.
typedef struct REQ4IO {
  int32_t number1;
  char* text2;  // 256, allocated
  char* text3;  // 256, allocated
  char* text4;  // 512
  int32_t number5;
  CLIENT_USER_INFO user;
  int32_t number7;
} REQ4IO;

typedef struct REQ4IO_OLD {
  int32_t number1;
  char* text2;      // 256, allocated
  char* text3;      // 256, allocated
  char* text4;      // 256
  char* text5;      // 256, allocated
  char* text6;      // 65, allocated
  int32_t number7;  // sent after the next one
  int32_t number8;
  int32_t number9;
  CLIENT_USER_INFO user;
  int32_t number11;
} REQ4IO_OLD;

typedef struct OPEN_RES {
  int32_t numbers[11];
  char text12[513];
  char text13[513];
} OPEN_RES;

typedef struct OPEN_RES_OLD {
  int32_t numbers[9];
} OPEN_RES_OLD;

typedef struct XDR_MESSAGE {
  int32_t number1;
  char text2[513];
} XDR_MESSAGE;

typedef struct XDR_REQUEST {
  int32_t number1;
  char text2[66];
  char texts[4][130];
  char text7[11];
  int32_t numbers[5];
} XDR_REQUEST;

// Coders for any XDR stream: non-zero when every field was coded. They neither begin nor end a
// record. After a failure the record keeps what came before.
GX_API bool_t xdr_req4io(XDR* xdr, REQ4IO* record);
GX_API bool_t xdr_req4io_old(XDR* xdr, REQ4IO_OLD* record);
GX_API bool_t xdr_client_user_info(XDR* xdr, CLIENT_USER_INFO* record);
GX_API bool_t xdr_open_res(XDR* xdr, OPEN_RES* record);
GX_API bool_t xdr_open_res_old(XDR* xdr, OPEN_RES_OLD* record);
GX_API bool_t xdr_id_type(XDR* xdr, int32_t* id);
// One character as a number with its sign.
GX_API bool_t xdr_const_char(XDR* xdr, char* character);

// One record of the stream each: 0 or GXE_FAILED.
GX_API int32_t XDR_write_message(XDR* xdr, const XDR_MESSAGE* record);
GX_API int32_t XDR_read_message(XDR* xdr, XDR_MESSAGE* record);
GX_API int32_t XDR_write_request(XDR* xdr, const XDR_REQUEST* record);
GX_API int32_t XDR_read_request(XDR* xdr, XDR_REQUEST* record);

#endif  // KOB_BASE_PROTOCOL_OPEN_MESSAGES_H_
