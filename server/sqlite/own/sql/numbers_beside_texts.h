// "count(*) > '1'", and "abs(change) < ?" with the text of a number, as programs bind what people
// have typed into a form. To SQLite each text is greater than each number that is computed, so a
// DELETE would take all rows. A column makes a number of the text by itself, and so does a CAST.
// For all others the text becomes one, so that they stay what an index, also one of a view's table,
// knows:
//
//   abs(change) < ?        abs(change) < kob_number(?, 0)
//
// What is the text of no number can't stand there, nor in a sum: "fee < '12,5'" would hold for all
// fees, and "fee * '1,19'" leave them what they are.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_NUMBERS_BESIDE_TEXTS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_NUMBERS_BESIDE_TEXTS_H_

#include <string>

#include "own/database/statement.h"

namespace kob::store {

class Session;
class WordedText;

// Refuses texts of no numbers beside them, and tells the markers to which none can be bound.
// Columns without a type hold anything, and some that others have declared as numbers have texts,
// which can be looked for. `text`: before fractions.h gives it other words.
Wording without_other_texts(Session& s, const WordedText& text);

// The statement with such numbers; empty where it needs none. `is_kept`: for other programs, too,
// which know no functions of ours.
std::string with_numbers_beside_texts(Session& s, const WordedText& text, bool is_kept = false);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_NUMBERS_BESIDE_TEXTS_H_
