// Lists files by a wildcard name, in one folder or in all below it too.
#ifndef KOB_BASE_SYSTEM_FILE_SEARCH_H_
#define KOB_BASE_SYSTEM_FILE_SEARCH_H_

#include <memory>
#include <string>
#include <vector>

#include "base/system/kob_string.h"

class GX_CLASS FileSearch {
 public:
  // `message` belongs to the caller; a text that is thrown may lie in it.
  explicit FileSearch(KobString& message);
  virtual ~FileSearch();

  // Begins a search. Case does not matter. In one folder "*" and "?" are wildcards, "*.*" finds
  // names without a point too, and folders are found like files. With `recursive` only files are,
  // and the name may also hold classes, [a-z], and a backslash before a character that stands for
  // itself; links to folders are not followed. Throws a text (const char*) for a name that is
  // missing or ends in a separator.
  void start(const char* name, bool recursive);
  // The next path, valid until the next call; null at the end. In "." it is the name alone, and in
  // the folders below it "./sub/name".
  // A folder that can't be listed is taken as empty.
  const char* next();

 private:
  struct Folder;

  KobString& message;
  std::u32string pattern;  // by characters, in upper case
  std::string result;
  bool recursive = false;
  std::vector<std::unique_ptr<Folder>> folders;  // open ones, the current one last
};

#endif  // KOB_BASE_SYSTEM_FILE_SEARCH_H_
