// What a function writes on a stream that it is given.
#ifndef KOB_TESTS_SUPPORT_PRINTED_H_
#define KOB_TESTS_SUPPORT_PRINTED_H_

#include <cstdio>
#include <cstdlib>
#include <string>

namespace kob::test {

template <class Print>
std::string printed(Print&& print) {
  char* text = nullptr;
  size_t size = 0;
  FILE* file = open_memstream(&text, &size);
  print(file);
  std::fclose(file);
  std::string result(text, size);
  std::free(text);
  return result;
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_PRINTED_H_
