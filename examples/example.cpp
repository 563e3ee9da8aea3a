#include <cstdio>

#include "kob.h"

int main() {
  const int32_t codes[] = {GXE_SUCCESS, GXE_TABLE_NOT_FOUND, GXE_NULL_VALUE};
  for (int32_t code : codes) {
    char text[GX_ERROR_TEXT_SIZE];
    GX_error_get_string(code, text);
    std::printf("%6d  %s\n", code, text);
  }
}
