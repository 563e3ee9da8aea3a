// How the record printers (record_printers.h) write. A printer is a list of its record's lines:
//
//   void state_lock(const Printer& p, const GX_INSTANCE_STATE_LOCK& r) {
//     p("Vekta process id: ", r.server_process_id);
//     p("State ID: ", r.state_id);
//   }
//
// Each line begins with the caller's indent. A value looks as its type says: a wide text comes as
// UTF-8, cut when it is long, a null one as "<null>".
#ifndef KOB_CLIENT_TRACE_PRINTER_H_
#define KOB_CLIENT_TRACE_PRINTER_H_

#include <exception>
#include <string>

#include "base/system/text.h"
#include "client/trace/output.h"
#include "kob.h"

namespace kob::trace {

// A wide text between double quotes.
struct Quoted {
  TextView text;
  bool present = true;
};
template <size_t N>
Quoted quoted(const WChar (&field)[N]) {
  return {view(field)};
}
template <class Pointer>
requires std::is_convertible_v<Pointer, const WChar*> Quoted quoted(Pointer text) {
  const WChar* units = text;
  return {view(units), units != nullptr};
}

// Moments, as "Sat Dec 19 08:23:30 2026".
struct Time {  // seconds since 1970
  int64_t seconds;
};
struct OleDate {  // nothing for 0 and below
  double date;
};

// A number of which only the digits that say something are shown: 1.5, 2.0.
std::string trimmed(double value, int decimals);

// A text as the listings show it; `quotes` between double quotes, and cut a little shorter.
std::string utf8(TextView text, bool quotes = false);

class Printer {
 public:
  Printer(FILE* file, const char* indent) : file_(file), indent_(indent ? indent : "") {}
  // Two columns further in, all in blanks.
  Printer nested() const;

  FILE* file() const { return file_; }
  const char* indent() const { return indent_.c_str(); }

  template <class T>
  void operator()(const char* label, const T& value, const char* after = "\n") const {
    put(file_, indent_);
    put(file_, label);
    show(value);
    put(file_, after);
  }
  // A line, or the part of one, without a value.
  void operator()(const char* text) const { (*this)(text, "", ""); }
  // Without the indent.
  template <class T>
  void show(const T& value) const {
    put(file_, value);
  }
  void show(const Quoted& text) const;
  void show(Time time) const;
  void show(OleDate date) const;
  void show(TextView text) const;
  void show(const WChar* text) const;
  void show(WChar* text) const { show(static_cast<const WChar*>(text)); }
  template <size_t N>
  void show(const WChar (&field)[N]) const {
    show(view(field));
  }
  // Elements on one line.
  template <class List>
  void list(const List& values, const char* between) const {
    const char* before = "";
    for (const auto& value : values) {
      put(file_, before);
      show(value);
      before = between;
    }
  }
  // Texts between quotes.
  void quoted_list(WChar* const* texts, int64_t count, const char* between) const;
  // With `check` an empty one is said to be so.
  void envelope(const GX_ENVELOPE& envelope, bool check) const;
  void range(const char* axis, double min, double max) const;

 private:
  FILE* const file_;
  const std::string indent_;
};

// The body of an exported printer: the lines of each record, with an empty line between them when
// they are to be `separated`.
template <class Record, class Lines>
void print_records(FILE* file, const char* indent, const Record* records, int64_t count,
                   Lines&& lines, bool separated = false) noexcept try {
  const Printer p(file, indent);
  const auto all = items(records, count);
  for (size_t i = 0; i < all.size(); ++i) {
    if (separated && i > 0) put(file, "\n");
    lines(p, all[i]);
  }
} catch (const std::exception&) {
  // What there is no memory for is missing in the listing.
}
template <class Record, class Lines>
void print_record(FILE* file, const char* indent, const Record* record, Lines&& lines) noexcept {
  print_records(file, indent, record, 1, lines);
}

// Words of raster records: "JPEG, quality=75", "merge".
std::string compression_text(int32_t compression);
const char* mosaic_mode_text(int32_t mode);

}  // namespace kob::trace

// The exported printers of record_printers.h from the lines of a record.
#define KOB_DEFINE_RECORD_PRINTER(name, Record, lines)              \
  void name(FILE* file, const Record* record, const char* indent) { \
    kob::trace::print_record(file, indent, record, lines);          \
  }
#define KOB_DEFINE_ARRAY_PRINTER(name, Record, lines, separated)                    \
  void name(FILE* file, const Record* records, int32_t count, const char* indent) { \
    kob::trace::print_records(file, indent, records, count, lines, separated);      \
  }
#define KOB_DEFINE_FLAGGED_PRINTER(name, Record, lines)                                      \
  void name(FILE* file, const Record* records, int32_t count, int32_t, const char* indent) { \
    kob::trace::print_records(file, indent, records, count, lines);                          \
  }

#endif  // KOB_CLIENT_TRACE_PRINTER_H_
