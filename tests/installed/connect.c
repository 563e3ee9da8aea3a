// A program of a user, in C: connects to a new SQLite store, whose path is its argument. Built with
// LOAD it is not linked with the library but loads the one that it gets as a second argument, as
// plug-ins and bindings for other languages do.
#include <dlfcn.h>
#include <stdio.h>

#include "kob.h"

#ifdef LOAD
#define CALL(function) ((__typeof__(function)*)dlsym(library, #function))
#else
#define CALL(function) function
#endif

int main(int argc, char** argv) {
#ifdef LOAD
  void* library = dlopen(argv[argc - 1], RTLD_NOW);
  if (!library) {
    puts(dlerror());
    return 1;
  }
#endif
  char instance[512];
  GX_ERROR_A error;
  GX_CONNECTION* connection = NULL;
  snprintf(instance, sizeof instance, "kob:sqlite:%s", argc > 1 ? argv[1] : "");
  if (CALL(GX_connection_create)(NULL, instance, NULL, NULL, NULL, &error, &connection)) {
    puts(error.err_msg1);
    return 1;
  }
  CALL(GX_connection_free)(connection);
  return 0;
}
