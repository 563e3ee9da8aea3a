// The files that lie beside a store while it is open: STORE-sessions, STORE-locks, STORE-numbers.
//
// The store, or its folder, may be a stranger's. What lies there under such a name must not lead to
// a file elsewhere, which would be overwritten and get the rights of the store: so these functions
// follow no link and take no file that has another name, too. Who owns it says nothing, since
// several users may share a store.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_BESIDE_STORE_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_BESIDE_STORE_H_

#include <string>

namespace kob::store {

// One that is there, by O_RDONLY or O_RDWR. -1 with errno when it can't be opened.
int open_beside(const std::string& path, int access);
// To read and write; it is made if need be, for all who can use the store.
int open_or_make_beside(const std::string& path, const std::string& store);
// The same for one that SQLite is to open. False with errno when it must not.
//
// To close any descriptor of a file drops all locks that SQLite has there in this process: so this
// opens only what is new, and no other thread may open it until SQLite has.
bool make_beside_for_sqlite(const std::string& path, const std::string& store);

// SQLite makes its files with the rights that the store has then, and leaves them there when nobody
// may write the store. So its owner gives them the present ones, or he never writes it again.
void share_beside(const std::string& path, const std::string& store);

// May SQLite open this name? Then there is nothing, or a file that lies here alone.
bool is_free_beside(const std::string& path);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_BESIDE_STORE_H_
