/*
 * Packs rows into bytes, in memory until kMostInMemory is reached and then in a temporary file,
 * and unpacks them in the same order. All rows have to be added before the file is read, because
 * it is rewound just once.
 */
#include "own/database/kept_rows.h"

#include <cstring>
#include <utility>

namespace kob::store {
namespace {

template <class T>
void append(std::string& bytes, T number) {
  bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
}
template <class T>
T take(const char*& place) {
  T number;
  memcpy(&number, place, sizeof number);
  place += sizeof number;
  return number;
}

}  // namespace

bool KeptRows::add(const std::vector<Cell>& row) {
  // The size is checked before the row is added, so the last row in memory may go beyond the
  // limit.
  const bool is_in_memory = !file_ && memory_.size() < kMostInMemory;
  std::string& bytes = is_in_memory ? memory_ : row_;
  if (!is_in_memory) row_.clear();
  const size_t head = bytes.size();
  // Holds the place of the length, which is known only after the cells.
  append(bytes, int64_t{0});
  for (const Cell& cell : row) {
    append(bytes, cell.is_null() ? -1 : static_cast<int32_t>(cell.bytes().size()));
    bytes += cell.bytes();
  }
  const auto length = static_cast<int64_t>(bytes.size() - head - sizeof(int64_t));
  memcpy(bytes.data() + head, &length, sizeof length);
  if (is_in_memory) return true;
  if (!file_) file_.reset(std::tmpfile());
  ++num_in_file_;
  return file_ && std::fwrite(row_.data(), row_.size(), 1, file_.get()) == 1;
}

KeptRows::Found KeptRows::next(std::vector<Cell>& row) {
  const char* place = nullptr;
  if (read_ < memory_.size()) {
    place = memory_.data() + read_;
    // A row with one value of 3 bytes has the length 4 + 3 = 7, and read_ moves by 8 + 7 = 15.
    read_ += sizeof(int64_t) + static_cast<size_t>(take<int64_t>(place));
  } else {
    if (num_in_file_ == 0) return kEnd;
    if (!std::exchange(reads_file_, true) && std::fseek(file_.get(), 0, SEEK_SET)) return kLost;
    int64_t length = 0;
    if (std::fread(&length, sizeof length, 1, file_.get()) != 1) return kLost;
    row_.resize(static_cast<size_t>(length));
    if (length && std::fread(row_.data(), row_.size(), 1, file_.get()) != 1) return kLost;
    --num_in_file_;
    place = row_.data();
  }
  // The number of cells is not stored: `row` needs as many as the row that was added.
  for (Cell& cell : row) {
    const auto length = take<int32_t>(place);
    if (length < 0) {
      cell = Cell({}, cell.form());
      continue;
    }
    cell = Cell({place, static_cast<size_t>(length)}, cell.form());
    place += length;
  }
  return kRow;
}

}  // namespace kob::store
