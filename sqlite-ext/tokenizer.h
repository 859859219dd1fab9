// "mobile", an FTS5 tokenizer for searching Chinese and Latin text:
//   CREATE VIRTUAL TABLE people USING fts5(name, phone, tokenize="mobile fields_explain 'name,number'")
//
// It takes the options of FTS5's unicode61 ("remove_diacritics", "tokenchars", "separators"), and
// "fields_explain" with a kind for each column, or nothing between the commas:
//   name    pinyin finds it too: each character by the beginnings of its readings, and two to five
//           characters in a row by readings and initials
//   number  found by its digits and by their ends, down to four digits
//   one     the whole value is one word
//   none    not found at all
// FTS5's 'delete' command doesn't tell columns apart: on a table with kinds it fails.
#pragma once
#include <sqlite3.h>

#pragma GCC visibility push(default)
#ifdef __cplusplus
extern "C" {
#endif

/// Gives the connection the tokenizer, and the SQL function chinese_to_pinyin(text): the readings of the
/// text's first character, "#" between them, or NULL. Answers SQLite's code.
int sqlite3_init_fts_mobile_tokenizer(sqlite3* db);

/// The tokenizer alone.
int sqlite3Fts5TokenizerInitMobile(fts5_api* api);

/// FTS5's interface of the connection, or null.
fts5_api* fts5_api_from_db(sqlite3* db);

#ifdef __cplusplus
}
#endif
#pragma GCC visibility pop
