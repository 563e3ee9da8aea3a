/* Storage parameters, grouped under configuration keywords. */
#ifndef KOB_DIZOVA_H
#define KOB_DIZOVA_H

#include "kob/types.h"

typedef struct GX_DIZOVAPARAM {
  WChar parameter_name[32];
  WChar* config_string; /* at most 8,000 characters, or null */
} GX_DIZOVAPARAM;
GX_RECORD_SIZE(GX_DIZOVAPARAM, 72);

typedef struct GX_DIZOVAKEYWORD {
  WChar keyword[32];
  int32_t num_parameters;
  GX_DIZOVAPARAM* parameters;
} GX_DIZOVAKEYWORD;
GX_RECORD_SIZE(GX_DIZOVAKEYWORD, 80);

/* Names have 1 to 31 characters, values up to 8,001. */

/*
 * Keywords come in lists: pointers to records that lie behind each other, so that the first pointer
 * leads to all of them. There is no list for a count of 0.
 */
GX_API int32_t GX_dizovakeywordinfo_create_list(int32_t keyword_count,
                                                GX_DIZOVAKEYWORD*** keywordInfo);
GX_API void GX_dizovakeywordinfo_free_list(int32_t keyword_count, GX_DIZOVAKEYWORD** keywordInfo);
GX_API int32_t GX_dizovakeywordinfo_get_nameW(const GX_DIZOVAKEYWORD* keywordInfo,
                                              WChar* keyword_name);
GX_API int32_t GX_dizovakeywordinfo_get_name(const GX_DIZOVAKEYWORD* keywordInfo,
                                             char* keyword_name);
GX_API int32_t GX_dizovakeywordinfo_set_nameW(GX_DIZOVAKEYWORD* keywordInfo,
                                              const WChar* keyword_name);
GX_API int32_t GX_dizovakeywordinfo_set_name(GX_DIZOVAKEYWORD* keywordInfo,
                                             const char* keyword_name);
/* Takes a copy. A value replaces that of the parameter with the same name. */
GX_API int32_t GX_dizovakeywordinfo_add_parameter(GX_DIZOVAKEYWORD* keywordInfo,
                                                  const GX_DIZOVAPARAM* parameterInfo);
/* Copies, in a list that goes back with GX_dizovaparameterinfo_free_list. */
GX_API int32_t GX_dizovakeywordinfo_get_parameters(const GX_DIZOVAKEYWORD* keywordInfo,
                                                   int32_t* num_parameters,
                                                   GX_DIZOVAPARAM*** parameterInfo);

GX_API int32_t GX_dizovaparameterinfo_create(GX_DIZOVAPARAM** parameterInfo);
/* A list, or with a count of 1 the address of what was created, which becomes null. */
GX_API void GX_dizovaparameterinfo_free_list(int32_t param_count, GX_DIZOVAPARAM** parameterInfo);
GX_API int32_t GX_dizovaparameterinfo_get_nameW(const GX_DIZOVAPARAM* parameterInfo,
                                                WChar* param_name);
GX_API int32_t GX_dizovaparameterinfo_get_name(const GX_DIZOVAPARAM* parameterInfo,
                                               char* param_name);
GX_API int32_t GX_dizovaparameterinfo_set_nameW(GX_DIZOVAPARAM* parameterInfo,
                                                const WChar* param_name);
GX_API int32_t GX_dizovaparameterinfo_set_name(GX_DIZOVAPARAM* parameterInfo,
                                               const char* param_name);
/* Room for 8,002 characters; in 8-bit text a character may take three bytes. */
GX_API int32_t GX_dizovaparameterinfo_get_valueW(const GX_DIZOVAPARAM* parameterInfo,
                                                 WChar* param_value);
GX_API int32_t GX_dizovaparameterinfo_get_value(const GX_DIZOVAPARAM* parameterInfo,
                                                char* param_value);
GX_API int32_t GX_dizovaparameterinfo_set_valueW(GX_DIZOVAPARAM* parameterInfo,
                                                 const WChar* param_value);
GX_API int32_t GX_dizovaparameterinfo_set_value(GX_DIZOVAPARAM* parameterInfo,
                                                const char* param_value);

/*
 * A DIZOVA file: all of its keywords, or one. It is written as a whole from records that lie behind
 * each other.
 */
GX_API int32_t GX_dizovainfo_read_fileW(const WChar* file_name, const WChar* keyword,
                                        int32_t* keyword_count,
                                        GX_DIZOVAKEYWORD*** keywordInfoList);
GX_API int32_t GX_dizovainfo_read_file(const char* file_name, const char* keyword,
                                       int32_t* keyword_count, GX_DIZOVAKEYWORD*** keywordInfoList);
GX_API int32_t GX_dizovainfo_write_fileW(int32_t keyword_count,
                                         const GX_DIZOVAKEYWORD* keywordInfoList,
                                         const WChar* file_name);
GX_API int32_t GX_dizovainfo_write_file(int32_t keyword_count,
                                        const GX_DIZOVAKEYWORD* keywordInfoList,
                                        const char* file_name);

/* The parameters that a server works with, and what it says of one that it refuses. */
typedef struct GX_DIZOVA_ERROR {
  WChar keyword[32];
  WChar parameter_name[32];
  WChar message[2048];
} GX_DIZOVA_ERROR;
typedef struct GX_DIZOVA_ERROR_A {
  char keyword[32];
  char parameter_name[32];
  char message[2048];
} GX_DIZOVA_ERROR_A;

/* One keyword or all, with one parameter or all. */
GX_API int32_t GX_dizova_get_listW(GX_CONNECTION* handle, const WChar* keyword,
                                   const WChar* parameter, int32_t* keyword_count,
                                   GX_DIZOVAKEYWORD*** keywordInfoList);
GX_API int32_t GX_dizova_get_list(GX_CONNECTION* handle, const char* keyword, const char* parameter,
                                  int32_t* keyword_count, GX_DIZOVAKEYWORD*** keywordInfoList);
/* The error tells what the server did not take. */
GX_API int32_t GX_dizova_alterW(GX_CONNECTION* handle, int32_t keyword_count,
                                const GX_DIZOVAKEYWORD* keywordInfoList, GX_DIZOVA_ERROR* error);
GX_API int32_t GX_dizova_alter(GX_CONNECTION* handle, int32_t keyword_count,
                               const GX_DIZOVAKEYWORD* keywordInfoList, GX_DIZOVA_ERROR_A* error);
/* A parameter, or the whole keyword. */
GX_API int32_t GX_dizova_delete_dataW(GX_CONNECTION* handle, const WChar* keyword,
                                      const WChar* param_name);
GX_API int32_t GX_dizova_delete_data(GX_CONNECTION* handle, const char* keyword,
                                     const char* param_name);

/* The names of all keywords, and of the parameters that there may be. */
GX_API int32_t GX_dizova_get_keyword_listW(GX_CONNECTION* handle, int32_t* keyword_count,
                                           WChar*** keywords);
GX_API int32_t GX_dizova_get_keyword_list(GX_CONNECTION* handle, int32_t* keyword_count,
                                          char*** keywords);
GX_API void GX_dizova_free_keyword_listW(int32_t keyword_count, WChar** keywords);
GX_API void GX_dizova_free_keyword_list(int32_t keyword_count, char** keywords);
GX_API int32_t GX_dizova_get_parameter_listW(GX_CONNECTION* handle, int32_t* param_count,
                                             WChar*** allowed_params);
GX_API int32_t GX_dizova_get_parameter_list(GX_CONNECTION* handle, int32_t* param_count,
                                            char*** allowed_params);
GX_API void GX_dizova_free_parameter_listW(int32_t param_count, WChar** parameters);
GX_API void GX_dizova_free_parameter_list(int32_t param_count, char** parameters);

#endif
