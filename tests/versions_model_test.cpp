// Random work of an office at tables with versions, compared with plain maps. People edit drafts
// and versions of their own, publish them, take back what was published and tidy up, while an
// administrator changes the columns of the table. Whatever they look at, drafts, DEFAULT or the
// table as it once was, has to be what the maps say.
#include <cstdlib>
#include <optional>
#include <random>
#include <utility>

#include "kob/archive.h"
#include "tests/support/archive.h"
#include "tests/support/parcels.h"

namespace {

using kob::test::TestStore;

// A row: where it lies, and the values of its columns as texts. Columns have numbers of their own,
// since their names change.
struct Lot {
  // Only x varies. The points that write makes all have 1 as their y.
  double x = 0;
  std::map<int, std::string> values;
  // Compares the numbers of the columns too, so a lot that lacks a column differs from one that
  // has nothing in it.
  bool operator==(const Lot&) const = default;
};
using Lots = std::map<int32_t, Lot>;

// GoogleTest finds this by its name and argument, and prints lots with it when a comparison fails.
// The values come in the order of the column numbers.
void PrintTo(const Lot& lot, std::ostream* out) {
  *out << "at " << lot.x;
  for (const auto& [column, value] : lot.values) *out << ' ' << value;
}

// Stands for NULL on both sides: all_values makes the store write it, and the model keeps it as
// the value of a column that was never filled.
constexpr char kNothing[] = "-";

// Decides which setter write uses for a value. The model itself knows texts only.
enum class Type { kInt32, kInt64, kText };
struct Column {
  std::string name;
  Type type = Type::kInt32;
  std::string usual = kNothing;  // what a new row has there
};

// What there is, by plain maps.
struct Model {
  // The rows are all that one sees in the state, not just what differs from the parent. The ids in
  // changed are those edited in this very state, including rows that were removed there.
  struct State {
    int64_t parent = 0;
    Lots rows;
    std::set<int32_t> changed;
  };

  const Lots& rows(int64_t state) const { return states.at(state).rows; }
  // The state and its ancestors, without the base. With 4 grown from 2 and 2 from 0, the line of 4
  // is 2 and 4, and that of 0 is empty.
  std::set<int64_t> line(int64_t id) const {
    std::set<int64_t> ids;
    for (; id; id = states.at(id).parent) ids.insert(id);
    return ids;
  }
  // Everything has grown from the base, which no line contains. A state also counts as grown from
  // itself.
  bool has_grown(int64_t state, int64_t from) const { return !from || line(state).contains(from); }
  // On the line of one state and not on that of the other.
  std::set<int32_t> changed(int64_t here, int64_t there) const {
    // Edits that both share cancel out, so what remains was done after the two lines parted. The
    // order of the arguments matters.
    const std::set<int64_t> others = line(there);
    std::set<int32_t> rows;
    for (const int64_t id : line(here))
      if (!others.contains(id))
        rows.insert(states.at(id).changed.begin(), states.at(id).changed.end());
    return rows;
  }
  // The rows of a type of differences, see GX_stream_set_state64.
  Lots differences(int64_t here, int64_t there, int32_t type) const {
    // The type follows from where the row still exists and whether the other side edited it as
    // well. A row removed here and edited there is of type 6; had it been left alone there, type
    // 5. A row that is gone from both gets 0 and so belongs to no type, even if both removed it.
    const std::set<int32_t> theirs = changed(there, here);
    const Lots &a = rows(here), &b = rows(there);
    Lots found;
    for (const int32_t id : changed(here, there)) {
      const bool is_here = a.contains(id), is_there = b.contains(id), both = theirs.contains(id);
      const int32_t its_type = is_here && is_there ? (both ? 3 : 2)
                               : is_here           ? (both ? 4 : 1)
                               : is_there          ? (both ? 6 : 5)
                                                   : 0;
      // A row of type 5 or 6 no longer exists here, so it is shown as the other state has it.
      if (its_type == type) found[id] = is_here ? a.at(id) : b.at(id);
    }
    return found;
  }
  // The state gets these rows as another one has them.
  void take_over(int64_t state, int64_t from, const std::set<int32_t>& ids) {
    State& here = states.at(state);
    const Lots& there = rows(from);
    for (const int32_t id : ids) {
      // Erased first, so that a row which the other state lacks disappears here too. Its id still
      // goes into changed, because a removal is an edit like any other.
      here.rows.erase(id);
      if (there.contains(id)) here.rows[id] = there.at(id);
      here.changed.insert(id);
    }
  }
  template <class Change>
  void for_each_row(Change&& change) {
    // A change of columns applies to all states, even those that are gone, and to the whole past,
    // since all of them are read through the columns of today.
    for (auto& [id, state] : states)
      for (auto& [row, lot] : state.rows) change(lot);
    for (auto& [moment, rows] : past)
      for (auto& [row, lot] : rows) change(lot);
  }

  std::map<int64_t, State> states{{0, {}}};  // also those that are gone, for the lines of others
  // The states that the store still has. Only these may be looked at or built upon.
  std::set<int64_t> alive{0};
  std::map<std::string, int64_t> versions{{"DEFAULT", 0}};
  std::map<double, Lots> past;  // DEFAULT from these moments on
};

class Office : public kob::test::Parcels, public testing::WithParamInterface<int> {
 protected:
  // The state in begun is where DEFAULT stood and mine is the edit that grew from it. The copy in
  // seen lets hand_over try to move DEFAULT as somebody who doesn't know what happened meanwhile.
  struct Draft {
    int64_t begun, mine;
    GX_VERSIONINFO seen;  // DEFAULT, when it was begun
  };
  // Each person has a connection of their own, so that they see each other's work only through the
  // store.
  struct Person {
    std::string role;
    GX_CONNECTION* handle = nullptr;
    GX_STREAM* stream = nullptr;
    std::optional<Draft> draft;
    // Keeps its query, whatever becomes of the table.
    GX_STREAM* reader = nullptr;
    // With -1 there is no kept query. No state has that number, so expect_kept_query will define a
    // new one.
    int64_t read_state = -1;
    int changes_before = 0;
  };

  // From 0 to n - 1, so n must not be 0. The plain remainder keeps a seed repeatable, where the
  // standard distributions may differ from library to library.
  int32_t below(size_t n) { return static_cast<int32_t>(random_() % n); }
  bool once_in(size_t n) { return below(n) == 0; }
  // Steps through the list, as sets and maps have no index. The list must not be empty, and what
  // comes back is a copy.
  template <class List>
  auto any_of(const List& list) {
    return *std::next(list.begin(), below(list.size()));
  }

  // --- People ---

  Person& administrator() { return people_[0]; }
  // Only the clerk has a role by name. In SQLite nobody does, so there is no clerk.
  bool is_clerk() const { return !me_->role.empty(); }
  // The helpers work with handle_ and stream_, so from here on everything is done and seen as this
  // person, until somebody calls this again.
  void be(Person& person) {
    me_ = &person;
    handle_ = person.handle;
    stream_ = person.stream;
  }
  void come(Person& person) {
    person.handle = new_connection(person.role);
    ASSERT_EQ(GX_stream_create(person.handle, &person.stream), 0);
    ASSERT_EQ(GX_stream_create(person.handle, &person.reader), 0);
  }
  void leave(Person& person) {
    // The streams belong to the connection and go before it.
    GX_stream_free(person.reader);
    GX_stream_free(person.stream);
    GX_connection_free(person.handle);
    person.draft.reset();  // whoever comes next may tidy it away
    // The stream with the kept query is gone, so the next look has to define it anew.
    person.read_state = -1;
  }
  // Names that mean other columns now are followed when the owner comes. Others are told so.
  void let_owner_come() {
    // A connection without a role is the owner's. Opening it is enough, so it is closed again at
    // once.
    GX_connection_free(new_connection());
    waits_for_owner_ = false;
  }
  template <class Work>
  int32_t do_or_call_owner(Work&& work) {
    // The work may run twice, so it has to set up everything from the beginning, as insert_lot
    // does with its columns and its lot. The second attempt is made only for a clerk, and only
    // while a change of the table waits for its owner.
    const int32_t status = work();
    if (!status || !waits_for_owner_ || !is_clerk()) return status;
    let_owner_come();
    return work();
  }

  // --- Rows ---

  std::string all_values() const {
    // All columns become one text, so that one query serves whatever columns there are. Each value
    // is followed by a comma: 12 and nothing give 12,-, in the order of the column numbers. No
    // value contains a comma itself.
    std::string sql = "''";
    for (const auto& [number, column] : columns_)
      sql += " || coalesce(CAST(" + column.name + " AS varchar(99)), '-') || ','";
    return sql;
  }
  int32_t define(GX_STREAM* stream, const std::string& values) {
    // The three columns are what fetch expects at places 1 to 3: the id, the shape and one text.
    const char *columns[] = {"id", "place", values.c_str()}, *tables[] = {"parcels"};
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(tables), const_cast<char*>(where_)};
    return GX_stream_query(stream, 3, columns, &construct);
  }
  int32_t fetch(GX_STREAM* stream, Lots* lots) {
    GX_SHAPE* shape = nullptr;
    GX_shape_create(nullptr, &shape);
    int32_t status = GX_stream_execute(stream);
    // Runs until a status other than 0 comes. The end of the rows is such a status and is turned
    // into success below; any other is returned, with the lots read so far.
    while (!status && !(status = GX_stream_fetch(stream))) {
      int32_t id = 0;
      char text[2000] = "";
      GX_ENVELOPE at{};
      EXPECT_EQ(GX_stream_get_integer(stream, 1, &id), 0);
      EXPECT_EQ(GX_stream_get_shape(stream, 2, shape), 0);
      EXPECT_EQ(GX_shape_get_extent(shape, 0, &at), 0);
      EXPECT_EQ(GX_stream_get_string(stream, 3, text), 0);
      Lot lot{at.minx, {}};
      std::string_view rest = text;
      for (const auto& [number, column] : columns_) {
        // From 12,-, this takes 12 and leaves -, for the next column. If no comma is left, the
        // value is all of the rest. On an empty rest, size() - 1 wraps around and the + 1 brings
        // it back to 0, so nothing is removed and the remaining columns get empty texts.
        const size_t end = rest.find(',');
        lot.values[number] = rest.substr(0, end);
        rest.remove_prefix(std::min(end, rest.size() - 1) + 1);
      }
      // A row that comes twice would vanish silently in a map, so it is reported here.
      EXPECT_TRUE(lots->emplace(id, lot).second) << "twice: " << id;
    }
    GX_shape_free(shape);
    return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
  }
  // What the stream sees, all or from x on.
  Lots read_lots(double from = -1) {
    Lots lots;
    // Each step is taken only if those before it succeeded, so the status reported is that of the
    // first failure.
    int32_t status = define(stream_, all_values());
    if (!status && from >= 0) status = set_window(from);
    if (!status) status = fetch(stream_, &lots);
    EXPECT_EQ(status, 0) << why();
    // Closed with 0, unlike elsewhere: expect_state reads twice after a single call of see, so the
    // stream has to keep its state.
    GX_stream_close(stream_, 0);
    return lots;
  }
  std::string why() {
    GX_ERROR_A error{};
    GX_stream_get_ext_error(stream_, &error);
    return std::string(error.err_msg1) + " / " + last_error();
  }
  // Takes a copy and leaves the model as it is. A lot that lies exactly at the limit stays.
  static Lots from_on(Lots lots, double from) {
    std::erase_if(lots, [&](const auto& row) { return row.second.x < from; });
    return lots;
  }

  Lot new_lot() {
    Lot lot{static_cast<double>(below(100)), {}};
    // The usual values are what the store fills in for columns that an insert doesn't name. Those
    // that are named get theirs in write.
    for (const auto& [number, column] : columns_) lot.values[number] = column.usual;
    return lot;
  }
  // Gives some columns new values.
  int32_t write(Lot* lot) {
    lot->x = below(100);
    GX_SHAPE* point = nullptr;
    const GX_POINT at{lot->x, 1};
    GX_shape_create(plane_, &point);
    GX_shape_generate_point(1, &at, nullptr, nullptr, point);
    // The shape is always the first value, and the columns in written_ follow from place 2, in the
    // order in which choose_columns named them.
    int32_t status = GX_stream_set_shape(stream_, 1, point);
    GX_shape_free(point);
    int16_t place = 1;
    for (const int number : written_) {
      // The same number in each form that a setter may need. The model keeps the text, so 407
      // stays equal when its column becomes wider.
      const int32_t value = below(1000);
      const int64_t wide = value;
      const std::string text = std::to_string(value);
      const Type type = columns_.at(number).type;
      ++place;
      // After a failure nothing more is set, and the first bad status is returned instead of
      // executing.
      if (!status)
        status = type == Type::kInt32   ? GX_stream_set_integer(stream_, place, &value)
                 : type == Type::kInt64 ? GX_stream_set_int64(stream_, place, &wide)
                                        : GX_stream_set_string(stream_, place, text.c_str());
      lot->values[number] = text;
    }
    return status ? status : GX_stream_execute(stream_);
  }
  // The columns that the next statement names. The first one always has a value.
  std::vector<const char*> choose_columns(bool is_new) {
    written_.clear();
    // The pointers lead into the names in columns_, so they hold only until a column is renamed or
    // dropped. An update may name nothing but the place.
    std::vector<const char*> names = {"place"};
    for (const auto& [number, column] : columns_)
      if ((is_new && number == 0) || once_in(2)) {
        written_.push_back(number);
        names.push_back(column.name.c_str());
      }
    return names;
  }
  void insert_lot(int64_t state) {
    Lot lot;
    int32_t id = 0;
    const int32_t status = do_or_call_owner([&] {
      const std::vector<const char*> names = choose_columns(true);
      // Made inside the lambda, because a second attempt chooses other columns and must not keep
      // values from the first.
      lot = new_lot();
      int32_t failed = see(state);
      if (!failed)
        failed = GX_stream_insert_table(stream_, "parcels", static_cast<int16_t>(names.size()),
                                        const_cast<const char**>(names.data()));
      if (!failed) failed = write(&lot);
      // The store gives out the id, and the model needs it as its key.
      if (!failed) failed = GX_stream_last_inserted_row_id(stream_, &id);
      return failed;
    });
    ASSERT_EQ(status, 0) << why();
    GX_stream_close(stream_, 1);
    Model::State& model = model_.states.at(state);
    // The id must not belong to a row that is in the state already.
    EXPECT_FALSE(model.rows.contains(id));
    model.rows[id] = lot;
    model.changed.insert(id);
  }
  void update_lot(int64_t state, int32_t id) {
    Model::State& model = model_.states.at(state);
    const bool is_there = model.rows.contains(id);
    Lot lot;
    const int32_t status = do_or_call_owner([&] {
      const std::vector<const char*> names = choose_columns(false);
      // An update leaves the columns it doesn't name as they were, so the lot starts from its
      // present values.
      lot = is_there ? model.rows.at(id) : Lot();
      int32_t failed = see(state);
      if (!failed)
        failed = GX_stream_update_table(stream_, "parcels", static_cast<int16_t>(names.size()),
                                        const_cast<const char**>(names.data()),
                                        ("id = " + std::to_string(id)).c_str());
      return failed ? failed : write(&lot);
    });
    // An id that isn't in the state is tried on purpose: the store has to say that no row was
    // updated, and the model then stays unchanged.
    ASSERT_EQ(status, is_there ? 0 : GXE_NO_ROWS_UPDATED) << why();
    GX_stream_close(stream_, 1);
    if (!is_there) return;
    model.rows[id] = lot;
    model.changed.insert(id);
  }
  void remove_lot(int64_t state, int32_t id) {
    Model::State& model = model_.states.at(state);
    const bool is_there = model.rows.contains(id);
    // Removing has its own code for a missing row, different from that of an update.
    ASSERT_EQ(do_or_call_owner([&] { return remove(state, id); }), is_there ? 0 : GXE_ROW_NOT_FOUND)
        << why();
    if (!is_there) return;
    model.rows.erase(id);
    model.changed.insert(id);
  }
  void edit_in(int64_t state) {
    const Lots& rows = model_.rows(state);
    // Usually a row that exists, but once in eight times any id from 1 to 30, which may never have
    // existed or may be gone in this state.
    const int32_t id = rows.empty() || once_in(8) ? below(30) + 1 : any_of(rows).first;
    // One edit in four is an insert, one a removal, and the other two are updates.
    switch (below(4)) {
      case 0:
        return insert_lot(state);
      case 1:
        return remove_lot(state, id);
      default:
        return update_lot(state, id);
    }
  }

  // --- States and versions ---

  int64_t new_edit(int64_t parent) {
    EXPECT_EQ(GX_state_new_edit64(handle_, state_, parent, state_), 0) << last_error();
    const int64_t id = state_->state_id;
    // A new state sees what its parent sees and has changed nothing yet.
    note_state(id, {parent, model_.rows(parent), {}});
    return id;
  }
  void note_state(int64_t id, Model::State state) {
    // Must be new even compared with states that were deleted, as the model keeps those for the
    // lines of their descendants.
    EXPECT_FALSE(model_.states.contains(id)) << id;
    model_.states[id] = std::move(state);
    model_.alive.insert(id);
  }
  int64_t where(const std::string& version) {
    // Also fills version_, from which move_on later starts. Some callers call this for that effect
    // alone.
    EXPECT_EQ(GX_version_get_info(handle_, version.c_str(), version_), 0) << version;
    EXPECT_EQ(version_->state_id, model_.versions.at(version)) << version;
    return version_->state_id;
  }
  // From where `version_` was read.
  int32_t move_on(const std::string& version, int64_t state) {
    const int64_t from = model_.versions.at(version);
    // The store must refuse if the version has moved since version_ was read. DEFAULT may besides
    // move only along a line, forwards or back, while other versions may go anywhere. If 6 and 7
    // both grew from 5, DEFAULT can't go from 6 to 7, but a plan can.
    const bool is_default = version == "DEFAULT",
               is_allowed =
                   version_->state_id == from &&
                   (!is_default || model_.has_grown(state, from) || model_.has_grown(from, state));
    const int32_t status = GX_version_change_state64(handle_, version_, state);
    EXPECT_EQ(status, is_allowed ? 0 : GXE_VERSION_HAS_MOVED) << version << ": " << last_error();
    if (status) return status;
    model_.versions[version] = state;
    // Remembered for note_past, which records the new rows of DEFAULT when the work is done.
    if (is_default) has_moved_ = true;
    return status;
  }
  // The last moment of a change of DEFAULT.
  double moment() {
    const WChar* tables[] = {u"parcels"};
    double now = 0;
    // Nothing is compared here; the call is made for the moment that it returns.
    EXPECT_EQ(GX_archive_differences_init(handle_, 1, tables, &now), 0) << last_error();
    return now;
  }
  void note_past() {
    // Asks and clears the flag in one go. Work that didn't move DEFAULT adds no moment to the
    // past.
    if (!std::exchange(has_moved_, false)) return;
    model_.past[moment()] = model_.rows(model_.versions.at("DEFAULT"));
  }

  // What both have done, in a state to which DEFAULT can move.
  int64_t bring_together(int64_t theirs, int64_t mine) {
    std::set<int32_t> conflicts, only_mine;
    // Types 3, 4 and 6 are rows that both sides edited, the others rows that only mine did. A row
    // that both removed is in neither group and so is no conflict.
    for (const int32_t type : {3, 4, 6})
      for (const auto& [id, lot] : model_.differences(mine, theirs, type)) conflicts.insert(id);
    for (const int32_t type : {1, 2, 5})
      for (const auto& [id, lot] : model_.differences(mine, theirs, type)) only_mine.insert(id);
    const int32_t status =
        do_or_call_owner([&] { return GX_state_merge64(handle_, theirs, mine, state_); });
    // The store merges by itself exactly when no row was edited on both sides.
    EXPECT_EQ(status, conflicts.empty() ? 0 : GXE_ROWS_UPDATED_SINCE_RECONCILE) << last_error();
    if (!status) {
      // Merging makes a state that grows from theirs and gets the rows changed in mine. Growing
      // from theirs is what allows DEFAULT to move there.
      const int64_t merged = state_->state_id;
      const std::set<int32_t> changed = model_.changed(mine, theirs);
      note_state(merged, {theirs, model_.rows(theirs), {}});
      model_.take_over(merged, mine, changed);
      return merged;
    }
    const int64_t next = new_edit(theirs);
    // With conflicts it is done by hand: all that only mine changed is taken, and for each
    // conflict chance decides. What isn't taken stays as theirs has it.
    std::set<int32_t> taken = only_mine;
    for (const int32_t id : conflicts)
      if (once_in(2)) taken.insert(id);
    if (!taken.empty()) {
      const std::vector<int64_t> ids(taken.begin(), taken.end());
      EXPECT_EQ(do_or_call_owner([&] {
                  // The stream stands in the new state with mine as the other one, and the rows
                  // are copied from mine. Among them are rows that mine removed, which have to
                  // disappear.
                  const int32_t failed = see(next, mine, 1);
                  return failed ? failed
                                : GX_stream_copy_state_rows64(stream_, "parcels", ids.data(),
                                                              static_cast<int64_t>(ids.size()));
                }),
                0)
          << why();
      GX_stream_close(stream_, 1);
      model_.take_over(next, mine, taken);
    }
    EXPECT_EQ(GX_state_close64(handle_, next), 0) << last_error();
    return next;
  }

  // --- What people do ---

  void work_at_draft() {
    if (!me_->draft) {
      const int64_t seen = where("DEFAULT");
      // Copied at once, since version_ is filled anew whenever somebody asks for a version.
      const GX_VERSIONINFO version = *version_;
      me_->draft = {seen, new_edit(seen), version};
    }
    // One to three edits. An ASSERT in a helper leaves only that helper, so the loop has to ask
    // whether one failed.
    for (int i = below(3); i >= 0 && !HasFatalFailure(); --i) edit_in(me_->draft->mine);
  }
  void hand_over() {
    if (!me_->draft) return;
    // Takes the draft away first, so whatever happens next, the person has none any more.
    const Draft draft = *std::exchange(me_->draft, std::nullopt);
    ASSERT_EQ(GX_state_close64(handle_, draft.mine), 0) << last_error();
    *version_ = draft.seen;
    // Tried with DEFAULT as it was when the draft was begun. If nobody has moved it, the draft
    // itself becomes DEFAULT. Otherwise the refusal is expected, and the draft is brought together
    // with what DEFAULT is now.
    if (!move_on("DEFAULT", draft.mine)) return;
    const int64_t theirs = where("DEFAULT"), merged = bring_together(theirs, draft.mine);
    ASSERT_EQ(move_on("DEFAULT", merged), 0);
    if (once_in(2)) return;  // it stays as long as he does
    // The draft can go, because the merged state grew from theirs and not from it.
    ASSERT_EQ(GX_state_delete64(handle_, draft.mine), 0) << last_error();
    model_.alive.erase(draft.mine);
  }
  void give_up() {
    if (!me_->draft) return;
    const Draft draft = *std::exchange(me_->draft, std::nullopt);
    // Deleted while still open. The model keeps its record of the state and only stops counting it
    // as alive.
    ASSERT_EQ(GX_state_delete64(handle_, draft.mine), 0) << last_error();
    model_.alive.erase(draft.mine);
  }
  // All that belongs to an edit, so that nobody can come between. Others go on reading.
  void publish_at_once() {
    if (me_->draft) return;
    // Has to come before the transaction. In PostgreSQL a failed statement spoils the whole
    // transaction, so a second attempt within it would be of no use.
    if (waits_for_owner_) let_owner_come();
    const Model before = model_;
    ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    const int64_t mine = new_edit(where("DEFAULT"));
    for (int i = below(4); i >= 0 && !HasFatalFailure(); --i) edit_in(mine);
    ASSERT_EQ(GX_state_close64(handle_, mine), 0) << last_error();
    where("DEFAULT");
    ASSERT_EQ(move_on("DEFAULT", mine), 0);
    Person& editor = *me_;
    // Until the commit the others must see the store as it was, so the old model is put in place
    // while they look. Then the editor looks, with the new one.
    const Model after = std::exchange(model_, before);
    for (Person& other : people_)
      if (&other != &editor && once_in(2)) look_as(other);
    model_ = after;
    be(editor);
    expect_state(mine);
    // Two times in three the edit is kept, else it is rolled back.
    const bool is_kept = !once_in(3);
    ASSERT_EQ(is_kept ? GX_connection_commit_transaction(handle_)
                      : GX_connection_rollback_transaction(handle_),
              0)
        << last_error();
    if (is_kept) return;
    // Going back to the whole old model also forgets the ids of the states made here, so the store
    // may give them out again. DEFAULT didn't move after all, so no moment is to be noted.
    model_ = before;
    has_moved_ = false;
  }

  std::string any_version(std::string_view kind) {
    std::vector<std::string> names;
    // Goes by the beginning of the name: p finds plans and points but not DEFAULT. Without a match
    // the result is an empty name.
    for (const auto& [name, state] : model_.versions)
      if (name.starts_with(kind)) names.push_back(name);
    return names.empty() ? "" : any_of(names);
  }
  // Everybody may work with it.
  void make_public_version(const std::string& kind) {
    // Keeps the number of versions small. DEFAULT counts too, so there are at most seven.
    if (model_.versions.size() > 6) return drop_version();
    // The number only goes up, so the name of a dropped version never comes back.
    const std::string name = kind + " " + std::to_string(++num_versions_);
    const int64_t state = where("DEFAULT");
    ASSERT_EQ(GX_versioninfo_set_access(version_, 0), 0);
    version_->owner[0] = 0;  // whoever makes it
    make_version(name, state);
    model_.versions[name] = state;
  }
  void make_plan() { make_public_version("plan"); }
  void make_point() { make_public_version("point"); }
  void drop_version() {
    const std::string name = any_version("p");
    if (name.empty()) return;
    // Whoever was at work, the administrator drops it, and remains the one at work afterwards.
    be(administrator());
    ASSERT_EQ(GX_version_delete(handle_, name.c_str()), 0) << last_error();
    model_.versions.erase(name);
  }
  void work_at_plan() {
    const std::string plan = any_version("plan");
    if (plan.empty()) return make_plan();
    // Each day's work is a state of its own on top of the plan. The version moves there only once
    // it is closed.
    const int64_t day = new_edit(where(plan));
    for (int i = below(4); i >= 0 && !HasFatalFailure(); --i) edit_in(day);
    ASSERT_EQ(GX_state_close64(handle_, day), 0) << last_error();
    ASSERT_EQ(move_on(plan, day), 0);
  }
  void publish_plan() {
    const std::string plan = any_version("plan");
    if (plan.empty()) return;
    // DEFAULT is asked for last, so version_ is right for moving it first. The plan has to be read
    // again before its own move.
    const int64_t mine = where(plan), theirs = where("DEFAULT");
    // There is nothing to publish if both stand in the same state, and the store has to say so
    // rather than make an empty merge.
    if (mine == theirs) {
      EXPECT_EQ(GX_state_merge64(handle_, theirs, mine, state_), GXE_SAME_STATE);
      return;
    }
    const int64_t merged = bring_together(theirs, mine);
    ASSERT_EQ(move_on("DEFAULT", merged), 0);
    where(plan);
    // The plan goes on from what was published. That state may lie beside its own line, which is
    // allowed to a plan.
    ASSERT_EQ(move_on(plan, merged), 0);
  }
  void take_back() {
    // A point marks where DEFAULT once stood. Going back there must show its old rows and must
    // itself become a new moment of the past.
    const std::string point = any_version("point");
    if (point.empty()) return make_point();
    where("DEFAULT");
    move_on("DEFAULT", model_.versions.at(point));  // which is refused where it stands beside
  }

  void tidy() {
    ASSERT_EQ(do_or_call_owner([&] { return GX_state_compress_tree(handle_); }), 0) << last_error();
    note_tidied();
  }
  void trim() {
    // Drawn blindly, so the two often don't lie on one line, which the store has to refuse. For a
    // pair that does, the status isn't judged, but note_tidied checks what became of the states.
    const int64_t low = any_of(model_.alive), high = any_of(model_.alive);
    if (low == high || !high) return;
    const int32_t status = GX_state_trim_tree64(handle_, low, high);
    if (!model_.has_grown(high, low)) EXPECT_EQ(status, GXE_STATES_ON_OTHER_BRANCHES);
    note_tidied();
  }
  // The rows of a state go into the table itself.
  void save_to_base() {
    const int64_t state = any_of(model_.alive);
    if (!state) return;
    const int32_t status =
        do_or_call_owner([&] { return GX_state_save_to_base64(handle_, state, below(2)); });
    // Each version has to stand in this state or in one that grew from it, as the others would
    // lose the base they are read from. With DEFAULT still at 0, no other state fits.
    const bool fits_all = std::ranges::all_of(model_.versions, [&](const auto& version) {
      return model_.has_grown(version.second, state);
    });
    if (!fits_all) {
      // A version stands in the way, though the store may notice an open parent first.
      EXPECT_TRUE(status == GXE_STATE_USED_BY_VERSION || status == GXE_PARENT_STATE_OPEN) << status;
    } else if (status) {
      EXPECT_TRUE(status == GXE_STATE_IN_USE || status == GXE_PARENT_STATE_OPEN)
          << status << ": " << last_error();
    } else {
      SCOPED_TRACE(testing::Message() << "saved " << state);
      // Afterwards the base itself, read as state 0, has to show the rows of the saved state.
      be(administrator());
      EXPECT_EQ(see(0), 0);
      EXPECT_EQ(read_lots(), model_.rows(state));
    }
    note_tidied();
  }
  // What anybody needs is there still. The base has the rows that it had as long as a version
  // stands there or something grows from it, else perhaps those that all have in common.
  void note_tidied() {
    be(administrator());
    // Which states go is up to the store, so the model takes over its list and then checks that
    // nothing needed is missing.
    model_.alive = states();
    for (const auto& [name, state] : model_.versions)
      EXPECT_TRUE(model_.alive.contains(state)) << name << " was at " << state;
    for (const Person& person : people_)
      if (person.draft)
        for (const int64_t state : {person.draft->begun, person.draft->mine})
          EXPECT_TRUE(model_.alive.contains(state)) << "somebody works in " << state;
    // As long as a version stands at 0, the model keeps the rows of the base as they are.
    if (std::ranges::any_of(model_.versions, [](const auto& v) { return v.second == 0; })) return;
    EXPECT_EQ(see(0), 0);
    const Lots rows = read_lots();
    GX_stream_close(stream_, 1);
    if (rows == model_.rows(0)) return;
    int64_t common = -1;
    // Looks for a state from which all others have grown, and keeps the last one in rising order.
    // If 6 and 9 both grew from 4, that is 4: its edits may have gone into the base without anyone
    // seeing a difference.
    for (const int64_t state : model_.alive)
      if (state && std::ranges::all_of(model_.alive, [&](int64_t other) {
            return !other || model_.has_grown(other, state);
          }))
        common = state;
    ASSERT_GT(common, 0) << "the base has other rows";
    EXPECT_EQ(rows, model_.rows(common));
    model_.states.at(0).rows = rows;
    // These edits are part of the base now, so differences between states no longer contain them.
    // The states keep their rows.
    for (const int64_t state : model_.line(common)) model_.states.at(state).changed.clear();
  }

  void go_home() {
    Person& person = *me_;
    // A draft is given up without deleting its state, which stays alive until somebody tidies it
    // away. The new connection has to be put to use through be, as the old handles are gone.
    leave(person);
    come(person);
    be(person);
  }

  // --- Columns ---

  // As administrators do it, by a program that knows nothing of states.
  void alter(const std::string& change) {
    // Collected over the whole run, so that a failure shows all the changes that led to it.
    changes_ += "; " + change;
    SCOPED_TRACE(change);
    by_another_program("ALTER TABLE parcels " + change);
    ++num_changes_;
    // The program that changes the table tells nobody, so editors who don't own it may be refused
    // until let_owner_come.
    waits_for_owner_ = true;
  }
  // The count rises for a rename too, so no name is ever used again. Right after this call in
  // add_column it is also the number of the new column.
  std::string new_name() { return "c" + std::to_string(++num_columns_); }
  void add_column() {
    Column column{new_name()};
    const std::string value = std::to_string(below(1000));
    column.type = below(2) ? Type::kText : Type::kInt32;
    std::string sql = "ADD COLUMN " + column.name;
    sql += column.type == Type::kText ? " varchar(40)"
           : TestStore::is_sqlite()   ? " int32"
                                      : " integer";
    // Two in three get a default, and half of those are NOT NULL, which would not work for
    // existing rows without one. With 407 as a text, the end reads NOT NULL DEFAULT '407'.
    if (below(3)) {
      column.usual = value;
      if (below(2)) sql += " NOT NULL";
      sql += " DEFAULT " + (column.type == Type::kText ? "'" + value + "'" : value);
    }
    alter(sql);
    columns_[num_columns_] = column;
    // Rows that were there before have the default as well, in all states and in the past. Without
    // a default they have nothing.
    model_.for_each_row([&](Lot& lot) { lot.values[num_columns_] = column.usual; });
  }
  void rename_column() {
    const int number = any_of(columns_).first;
    const std::string name = new_name();
    alter("RENAME COLUMN " + columns_[number].name + " TO " + name);
    // The model's rows go by number, so only the name changes.
    columns_[number].name = name;
  }
  void drop_column() {
    const int number = any_of(columns_).first;
    // The first column stays for good, since inserts always name it.
    if (number == 0) return;
    const std::string sql = "DROP COLUMN " + columns_[number].name;
    if (TestStore::is_sqlite()) {
      const int32_t status = run(("ALTER TABLE parcels " + sql).c_str());
      // SQLite may refuse because of the versions. Then the table and the model both stay as they
      // were.
      if (status == GXE_NOT_ON_MULTIVERSION) return;
      ASSERT_EQ(status, 0) << sql << ": " << why();
      ++num_changes_;
    } else {
      alter(sql);
    }
    columns_.erase(number);
    model_.for_each_row([&](Lot& lot) { lot.values.erase(number); });
  }
  void widen_column() {
    if (TestStore::is_sqlite()) return;
    Column& column = columns_[any_of(columns_).first];
    // A wider type shows the same text for the same number, so only the choice of setter changes
    // and no row of the model does.
    if (column.type == Type::kInt32) column.type = Type::kInt64;
    alter("ALTER " + column.name + " TYPE " +
          (column.type == Type::kText ? below(2) ? "text" : "varchar(50)" : "bigint"));
  }
  void change_columns() {
    // Keeps the table from growing without end. Adding stands twice in the list below, so it is as
    // likely as two of the other kinds together.
    if (columns_.size() > 6) return drop_column();
    constexpr void (Office::*kChanges[])() = {&Office::add_column, &Office::add_column,
                                              &Office::rename_column, &Office::drop_column,
                                              &Office::widen_column};
    (this->*kChanges[below(std::size(kChanges))])();
  }

  // --- Looks ---

  void expect_state(int64_t state) {
    SCOPED_TRACE(testing::Message() << "state " << state);
    ASSERT_EQ(see(state), 0) << why();
    EXPECT_EQ(read_lots(), model_.rows(state));
    // Read a second time through a window, since a search by place may take another way than
    // reading all rows.
    const double from = below(100);
    EXPECT_EQ(read_lots(from), from_on(model_.rows(state), from)) << "from " << from;
    GX_stream_close(stream_, 1);
  }
  void expect_past(double moment, const Lots& rows) {
    SCOPED_TRACE(testing::Message() << "moment " << std::fixed << moment);
    // Takes the stream out of whatever state it was in before a moment is set.
    GX_stream_close(stream_, 1);
    ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, moment, 0, 0), 0) << why();
    EXPECT_EQ(read_lots(), rows);
    const double from = below(100);
    EXPECT_EQ(read_lots(from), from_on(rows, from)) << "from " << from;
    GX_stream_close(stream_, 1);
  }
  void expect_differences(int64_t here, int64_t there) {
    // The base and a state compared with itself are left out. For all other pairs each of the six
    // types is read, also those that should have no rows.
    if (here == there || !here || !there) return;
    for (int32_t type = 1; type <= 6; ++type) {
      SCOPED_TRACE(testing::Message() << here << " and " << there << ", type " << type);
      ASSERT_EQ(see(here, there, type), 0) << why();
      EXPECT_EQ(read_lots(), model_.differences(here, there, type));
    }
    GX_stream_close(stream_, 1);
  }
  // The query was defined long ago.
  void expect_kept_query() {
    // The same query is executed again on each look, until its state is gone. Only then is another
    // state chosen.
    if (!model_.alive.contains(me_->read_state)) {
      me_->read_state = any_of(model_.alive);
      // It names edits by their former columns, which change once more when the owner comes.
      me_->changes_before = num_changes_ - (waits_for_owner_ ? 1 : 0);
      GX_stream_close(me_->reader, 1);
      ASSERT_EQ(GX_stream_set_state64(me_->reader, me_->read_state, -1, 0), 0);
      // Asks for the id instead of the columns, so the query itself doesn't depend on them. When
      // fetch splits it, 17 lands in the first column and the others stay empty.
      ASSERT_EQ(define(me_->reader, "'' || id"), 0);
    }
    SCOPED_TRACE(testing::Message() << "kept query, state " << me_->read_state);
    Lots found, expected = model_.rows(me_->read_state);
    const int32_t status = fetch(me_->reader, &found);
    GX_ERROR_A error{};
    GX_stream_get_ext_error(me_->reader, &error);
    // Being told that the columns changed is allowed only if they did since the query was defined.
    // If 4 changes were made and the owner is still awaited, 3 was noted, so the refusal may come
    // right away. The query is then defined anew on the next look.
    if (status == GXE_SCHEMA_CHANGED && me_->changes_before < num_changes_) {
      me_->read_state = -1;
      return;
    }
    EXPECT_EQ(status, 0) << error.err_msg1;
    // Only the ids and places are compared, since the values hold nothing of the columns.
    for (Lots* lots : {&found, &expected})
      for (auto& [id, lot] : *lots) lot.values.clear();
    EXPECT_EQ(found, expected);
  }
  void look_as(Person& person) {
    be(person);
    SCOPED_TRACE(testing::Message() << "as " << me_ - people_);
    // Half the time the clerk looks before the owner has come. Reading has no second attempt, so
    // it has to work then too.
    if (is_clerk() && waits_for_owner_ && once_in(2)) let_owner_come();
    expect_state(where("DEFAULT"));
    expect_state(any_of(model_.alive));
    if (person.draft) expect_state(person.draft->mine);
    if (once_in(3)) expect_differences(any_of(model_.alive), any_of(model_.alive));
    if (person.draft) expect_differences(person.draft->mine, person.draft->begun);
    expect_kept_query();
    // The latest moment has to show what DEFAULT is now, while the one drawn below may be any
    // since the opening. The past is never empty, because open_office notes the first moment.
    const auto last = model_.past.rbegin();
    expect_past(last->first, last->second);
    const auto [moment, rows] = any_of(model_.past);
    expect_past(moment, rows);
  }

  void work() {
    be(people_[below(std::size(people_))]);
    struct {
      int weight;
      void (Office::*work)();
    } constexpr kWork[] = {
        {14, &Office::work_at_draft},  {8, &Office::hand_over},  {1, &Office::give_up},
        {4, &Office::publish_at_once}, {1, &Office::make_plan},  {5, &Office::work_at_plan},
        {3, &Office::publish_plan},    {1, &Office::make_point}, {2, &Office::take_back},
        {1, &Office::drop_version},    {4, &Office::tidy},       {1, &Office::trim},
        {2, &Office::save_to_base},    {1, &Office::go_home},    {4, &Office::change_columns}};
    int sum = 0;
    for (const auto& kind : kWork) sum += kind.weight;
    // The weights add up to 52. A draw of 15 has 14 taken off for work_at_draft, and the 1 left
    // falls below 0 at hand_over, which is done. From then on the place is negative, so nothing
    // else is.
    int place = below(sum);
    for (const auto& kind : kWork)
      if (place >= 0 && (place -= kind.weight) < 0) (this->*kind.work)();
    // Noted once the work is complete, outside any transaction, so the moment belongs to what
    // everybody can see.
    if (!HasFailure()) note_past();
  }

  void open_office() {
    // Twelve lots from 8 to 96 along x, put in before the table has versions, so they are the rows
    // of the base.
    for (int32_t i = 1; i <= 12; ++i) {
      const int32_t id = insert(0, {i, 8.0 * i});
      model_.states[0].rows[id] = {8.0 * i, {{0, std::to_string(i)}}};
    }
    columns_[0] = {"n"};
    give_versions();
    ASSERT_EQ(kob::test::archive_table(handle_, "parcels", "parcels_past"), 0);
    if (!TestStore::is_sqlite()) {
      // The role is named after the database, as roles in PostgreSQL are shared by all databases
      // of a server.
      people_[2].role = store_.database() + "_clerk";
      store_.psql("CREATE ROLE " + people_[2].role +
                  " LOGIN; GRANT SELECT, INSERT, UPDATE, DELETE ON parcels TO " + people_[2].role);
    }
    // The fixture's own connection is set aside, since be overwrites both fields.
    own_ = {handle_, stream_};
    for (Person& person : people_) come(person);
    be(people_[1]);
    // Holds for this session only, and so for the second person alone.
    if (!TestStore::is_sqlite())
      ASSERT_EQ(run("SET default_transaction_isolation = 'repeatable read'"), 0);
    be(administrator());
    // The first moment, so that there is a past to look at from the first step on.
    model_.past[moment()] = model_.rows(0);
  }
  void close_office() {
    // All connections are closed before the role goes, the clerk's among them.
    for (Person& person : people_) leave(person);
    std::tie(handle_, stream_) = own_;
    const std::string role = people_[2].role;
    // In PostgreSQL a role can't be dropped while it still has rights on a table, so these are
    // taken away first.
    if (!role.empty()) store_.psql("DROP OWNED BY " + role + "; DROP ROLE " + role);
  }

  // All decisions come from this one generator, so an additional draw anywhere changes everything
  // that follows for a given seed.
  std::mt19937 random_;
  Model model_;
  // By the numbers that the values of a lot have too. Number 0 is the column n from the beginning,
  // however it may be called later.
  std::map<int, Column> columns_;
  std::vector<int> written_;  // the columns of the statement at work
  std::string changes_;
  int num_columns_ = 0, num_versions_ = 0, num_changes_ = 0;
  bool has_moved_ = false;        // DEFAULT, since the past was noted
  bool waits_for_owner_ = false;  // the table, for editors who aren't
  std::pair<GX_CONNECTION*, GX_STREAM*> own_;
  // The administrator, the one with the longer view of the store, and the clerk. The pointer me_
  // leads to whoever is at work.
  Person people_[3], *me_ = nullptr;
};

// In PostgreSQL one of the people sees the store as it was when his transaction began, and one is a
// clerk who doesn't own the table.
TEST_P(Office, IsWhatPlainMapsSay) {
  random_.seed(static_cast<unsigned>(GetParam()));
  open_office();
  // Ends at the first failure, as the model and the store have parted by then and later steps
  // would only add noise.
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    SCOPED_TRACE(testing::Message() << "step " << step << changes_);
    work();
    // The one who looks is drawn anew, so mostly it is somebody other than the one who worked.
    if (!HasFailure()) look_as(people_[below(std::size(people_))]);
  }
  close_office();
  EXPECT_EQ(check_indexes(), 0);
}

// KOB_OFFICES tells how many. The number of one is its seed: to have number 17 again take
// KOB_OFFICES=18 and --gtest_filter='*/17'.
int num_offices() {
  const char* set = std::getenv("KOB_OFFICES");
  // Three without the variable. A text that is no number gives 0 and thus no offices at all.
  return set ? std::atoi(set) : 3;
}
// The seeds run from 0 to one less than the number of offices.
INSTANTIATE_TEST_SUITE_P(Seed, Office, testing::Range(0, num_offices()));

}  // namespace
