// A record that lies in a table of the catalogue names its columns once, in their order:
//
//   template <class Columns>
//   void columns(Columns& c, GX_REGINFO& r) {
//     c("table_name", r.table_name);
//     c("object_flags", r.object_flags);
//   }
//
// The lists in SQL, reading and binding follow from that.
#ifndef KOB_SERVER_STORE_SESSION_CATALOGUE_ROW_H_
#define KOB_SERVER_STORE_SESSION_CATALOGUE_ROW_H_

#include <memory>
#include <string>
#include <type_traits>

#include "base/system/text.h"
#include "server/store/layers/coordref_columns.h"

namespace kob::store {

// "a, b", and "?, ?" for them.
struct ColumnList {
  template <class Value>
  void operator()(const char* name, Value&) {
    add_to(names, name);
    markers += markers.empty() ? "?" : ", ?";
  }
  void operator()(GX_COORDREF*) {
    for (const char* name : kCoordrefColumns) (*this)(name, name);
  }
  std::string names, markers;
};

class ColumnReader {
 public:
  ColumnReader(const Statement& row, int first) : row_(row), column_(first) {}
  template <class Value>
  void operator()(const char*, Value& value) {
    const int column = column_++;
    if constexpr (std::is_array_v<Value>)
      put(value, row_.text(column));
    else if constexpr (std::is_floating_point_v<Value>)
      value = row_.real(column);
    else
      value = static_cast<Value>(row_.number(column));
  }
  void operator()(GX_COORDREF* coordref) {
    read_coordref(row_, column_, coordref);
    column_ += std::size(kCoordrefColumns);
  }

 private:
  const Statement& row_;
  int column_;
};

class ColumnBinder {
 public:
  explicit ColumnBinder(Statement& statement) : statement_(statement) {}
  template <class Value>
  void operator()(const char*, const Value& value) {
    const int place = place_++;
    if constexpr (std::is_array_v<Value>)
      statement_.bind(place, view(value));
    else if constexpr (std::is_floating_point_v<Value>)
      statement_.bind(place, value);
    else
      statement_.bind(place, static_cast<int64_t>(value));
  }
  void operator()(GX_COORDREF* coordref) {
    bind_coordref(statement_, place_, *coordref);
    place_ += std::size(kCoordrefColumns);
  }
  int next() const { return place_; }

 private:
  Statement& statement_;
  int place_ = 1;
};

// Made once, and never destroyed: sessions may outlast the objects of the library.
template <class Record>
const ColumnList& columns_of() {
  static const ColumnList& known = *[] {
    auto list = std::make_unique<ColumnList>();
    Record record{};
    columns(*list, record);
    return list.release();
  }();
  return known;
}
template <class Record>
void read_columns(const Statement& row, int first, Record& record) {
  ColumnReader reader(row, first);
  columns(reader, record);
}
// From the first marker on. Gives the next one.
template <class Record>
int bind_columns(Statement& statement, Record& record) {
  ColumnBinder binder(statement);
  columns(binder, record);
  return binder.next();
}

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_CATALOGUE_ROW_H_
