#include "sqlite-ext/tokenizer.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "sqlite-ext/pinyin.h"

namespace {

using Emit = int (*)(void* context, int flags, const char* token, int size, int start, int end);

constexpr std::size_t kLongestNumber = 64;  // a longer text in a number column isn't indexed
constexpr std::size_t kLongestRun = 64, kLongestWindow = 5;
// Of one window. A few characters with many readings each would make millions, and somebody may take them
// for a name.
constexpr int kMostCombinations = 1000;

// Where options name several kinds for a column, the greatest counts.
enum class Kind : std::uint8_t { kText, kName, kNone, kOne, kNumber };
constexpr std::pair<std::string_view, Kind> kKinds[] = {
    {"name", Kind::kName}, {"number", Kind::kNumber}, {"one", Kind::kOne}, {"none", Kind::kNone}};

// Not the C library's, which ask the process's locale: what one run indexes another has to find.
bool IsAscii(char c) { return !(c & 0x80); }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }
char Lower(char c) { return c >= 'A' && c <= 'Z' ? char(c + 'a' - 'A') : c; }
bool IsWordChar(char c) { return IsDigit(c) || (Lower(c) >= 'a' && Lower(c) <= 'z') || c == '_'; }

template <class Each>
void ForEachPart(std::string_view list, char separator, Each each) {
  for (std::size_t end; (end = list.find(separator)) != list.npos; list.remove_prefix(end + 1))
    each(list.substr(0, end));
  each(list);
}

/// One for each table that uses it.
class Tokenizer {
 public:
  ~Tokenizer() {
    if (unicode_) unicode61_.xDelete(unicode_);
  }

  int Create(fts5_api* api, std::span<const char*> options);
  int Tokenize(void* context, int flags, std::string_view text, Emit emit);

 private:
  int ColumnOf(void* context);
  void TokenizeText(std::string_view text, bool is_query, bool with_pinyin);
  void TokenizeNumber(std::string_view text);
  void Fold(std::string_view character);
  void EndRun();
  void EmitCombinations(std::span<const std::string_view> window);
  void EmitToken(std::string_view token, std::size_t start, std::size_t end, int flags = 0);

  fts5_api* api_;
  // FTS5's own tokenizer, which knows the letters outside ASCII.
  fts5_tokenizer unicode61_{};
  Fts5Tokenizer* unicode_ = nullptr;
  bool is_token_char_[128];
  std::vector<Kind> kinds_;  // by column
  int removed_ = -1;         // the column whose text went out of the index last

  // The text at hand
  void* context_;
  Emit emit_;
  int result_;                         // of the first call that wanted no more tokens
  std::string token_;                  // keeps its memory from text to text
  std::vector<std::string_view> run_;  // readings of the characters in a row
  int combinations_;                   // of the window at hand
};

int Tokenizer::Create(fts5_api* api, std::span<const char*> options) {
  api_ = api;
  for (int c = 0; c < 128; ++c) is_token_char_[c] = IsWordChar(char(c));
  std::vector<const char*> inherited;
  if (options.size() % 2) return SQLITE_ERROR;
  for (; !options.empty(); options = options.subspan(2)) {
    const std::string_view value = options[1];
    const auto is = [&](const char* name) { return sqlite3_stricmp(options[0], name) == 0; };
    if (is("fields_explain")) {
      std::size_t column = 0;
      ForEachPart(value, ',', [&](std::string_view part) {
        kinds_.resize(std::max(kinds_.size(), ++column));
        const auto kind = std::find_if(std::begin(kKinds), std::end(kKinds),
                                       [part](const auto& entry) { return part.starts_with(entry.first); });
        if (kind != std::end(kKinds)) kinds_[column - 1] = std::max(kinds_[column - 1], kind->second);
      });
      continue;
    }
    if (is("tokenchars") || is("separators")) {
      for (const char c : value)
        if (IsAscii(c)) is_token_char_[int(c)] = is("tokenchars");
    } else if (!is("remove_diacritics") || (value != "0" && value != "1")) {
      return SQLITE_ERROR;
    }
    inherited.insert(inherited.end(), {options[0], options[1]});
  }
  void* context = nullptr;
  if (const int code = api->xFindTokenizer(api, "unicode61", &context, &unicode61_)) return code;
  return unicode61_.xCreate(context, inherited.data(), int(inherited.size()), &unicode_);
}

/// The number of the column whose text FTS5 hands over, or -1. It stands behind the first pointer of FTS5's
/// context, but not for a text that goes out of the index. Then FTS5's own look-up stands on the row, and the
/// texts come in the order of the columns, without those that are NULL or not indexed. The text itself
/// doesn't tell: it may be a copy, and another column may hold the same.
int Tokenizer::ColumnOf(void* context) {
  int column;
  std::memcpy(&column, static_cast<void**>(context) + 1, sizeof column);
  if (column != -1) return column;

  // The context begins with a pointer to FTS5's storage, that with one to its settings, and those with the
  // connection. The storage holds the look-up, once: a row that is kept for later is there twice.
  void** const storage = *static_cast<void***>(context);
  const std::span<void*> members(storage, sqlite3_msize(storage) / sizeof(void*));
  void** settings = static_cast<void**>(storage[0]);
  sqlite3* const db = static_cast<sqlite3*>(settings[0]);
  sqlite3_stmt* row = nullptr;
  do {
    row = sqlite3_next_stmt(db, row);
  } while (row && (!sqlite3_data_count(row) || std::count(members.begin(), members.end(), row) != 1));
  if (!row) return -1;

  // Behind the connection, and in newer releases FTS5's interface, are two names, the number of columns,
  // their names, and which aren't indexed. In the row, its id comes first.
  settings += settings[1] == api_ ? 2 : 1;
  int columns;
  std::memcpy(&columns, &settings[2], sizeof columns);
  if (columns >= sqlite3_data_count(row)) return -1;
  const auto* const is_unindexed = static_cast<const unsigned char*>(settings[4]);
  if (sqlite3_stmt_status(row, SQLITE_STMTSTATUS_RUN, true)) removed_ = -1;  // it is another row
  do {
    if (++removed_ >= columns) return -1;
  } while (is_unindexed[removed_] || sqlite3_column_type(row, removed_ + 1) == SQLITE_NULL);
  return removed_;
}

int Tokenizer::Tokenize(void* context, int flags, std::string_view text, Emit emit) {
  Kind kind = Kind::kText;
  if (flags == FTS5_TOKENIZE_DOCUMENT && !kinds_.empty()) {
    const int column = ColumnOf(context);
    if (column == -1) return SQLITE_ERROR;  // what was indexed would stay there, and damage the index
    if (std::size_t(column) < kinds_.size()) kind = kinds_[column];
  }
  context_ = context;
  emit_ = emit;
  result_ = SQLITE_OK;
  switch (kind) {
    case Kind::kNone:
      break;
    case Kind::kNumber:
      TokenizeNumber(text);
      break;
    case Kind::kOne:
      token_.resize(text.size());
      std::transform(text.begin(), text.end(), token_.begin(), Lower);
      EmitToken(token_, 0, text.size());
      break;
    default:
      TokenizeText(text, flags == FTS5_TOKENIZE_QUERY, kind == Kind::kName);
  }
  return result_ == SQLITE_DONE ? SQLITE_OK : result_;
}

// A query's ASCII characters are one token up to the next other character, with all that is between them.
void Tokenizer::TokenizeText(std::string_view text, bool is_query, bool with_pinyin) {
  const auto continues = [&](std::size_t at) {
    return at < text.size() && IsAscii(text[at]) && (is_query || is_token_char_[int(text[at])]);
  };
  run_.clear();
  for (std::size_t at = 0; at < text.size() && !result_;) {
    const std::size_t start = at;
    if (IsAscii(text[start])) {
      EndRun();
      for (token_.clear(); continues(at); ++at) token_ += Lower(text[at]);
      if (at > start)
        EmitToken(token_, start, at);
      else
        ++at;
      continue;
    }
    // As SQLite reads UTF-8: a first byte takes all that continue it.
    const bool is_first_byte = (text[at++] & 0x40) != 0;
    while (is_first_byte && at < text.size() && (text[at] & 0xC0) == 0x80) ++at;
    Fold(text.substr(start, at - start));
    if (token_.empty()) {  // neither letter nor digit
      EndRun();
      continue;
    }
    EmitToken(token_, start, at);
    const char* const readings = with_pinyin ? chinese_to_pinyin_multi(token_.c_str()) : nullptr;
    if (!readings) continue;
    ForEachPart(readings, '#', [&](std::string_view reading) {
      for (std::size_t size = 1; size <= reading.size(); ++size)
        EmitToken(reading.substr(0, size), start, at, FTS5_TOKEN_COLOCATED);
    });
    if (run_.size() <= kLongestRun) run_.push_back(readings);  // one more tells that it is too long
  }
  EndRun();
}

void Tokenizer::TokenizeNumber(std::string_view text) {
  if (text.size() > kLongestNumber) return;
  token_.clear();
  std::copy_if(text.begin(), text.end(), std::back_inserter(token_), IsDigit);
  const std::string_view digits = token_;
  EmitToken(digits, 0, digits.size());
  for (std::size_t start = 1; start + 4 <= digits.size(); ++start)
    EmitToken(digits.substr(start), start, digits.size(), FTS5_TOKEN_COLOCATED);
}

// Leaves the folded character in `token_`, or nothing when it belongs to no word.
void Tokenizer::Fold(std::string_view character) {
  token_.clear();
  unicode61_.xTokenize(unicode_, &token_, FTS5_TOKENIZE_DOCUMENT, character.data(), int(character.size()),
                       [](void* token, int, const char* folded, int size, int, int) {
                         static_cast<std::string*>(token)->assign(folded, size);
                         return SQLITE_OK;
                       });
}

void Tokenizer::EndRun() {
  token_.clear();
  if (run_.size() <= kLongestRun)
    for (std::size_t size = 2; size <= std::min(kLongestWindow, run_.size()); ++size)
      for (std::size_t start = 0; start + size <= run_.size(); ++start) {
        combinations_ = 0;
        EmitCombinations(std::span(run_).subspan(start, size));
      }
  run_.clear();
}

// Behind what `token_` holds already, each character adds a reading, its "zh", "ch" or "sh", or its initial.
void Tokenizer::EmitCombinations(std::span<const std::string_view> window) {
  if (window.empty()) {
    ++combinations_;
    return EmitToken(token_, 0, 0, FTS5_TOKEN_COLOCATED);
  }
  const std::size_t length = token_.size();
  ForEachPart(window.front(), '#', [&](std::string_view reading) {
    const std::size_t initial = reading.substr(1, 1) == "h" ? 2 : 0;
    for (const std::size_t size : {reading.size(), initial, std::size_t(1)}) {
      if (!size || result_ || combinations_ == kMostCombinations) continue;
      token_ += reading.substr(0, size);
      EmitCombinations(window.subspan(1));
      token_.resize(length);
    }
  });
}

void Tokenizer::EmitToken(std::string_view token, std::size_t start, std::size_t end, int flags) {
  token = token.substr(0, token.find('\0'));  // FTS5 stores no more of it, and would find its index damaged
  if (!result_) result_ = emit_(context_, flags, token.data(), int(token.size()), int(start), int(end));
}

int Create(void* api, const char** options, int count, Fts5Tokenizer** out) try {
  auto made = std::make_unique<Tokenizer>();
  const int code = made->Create(static_cast<fts5_api*>(api), {options, std::size_t(count)});
  if (code == SQLITE_OK) *out = reinterpret_cast<Fts5Tokenizer*>(made.release());
  return code;
} catch (const std::bad_alloc&) {
  return SQLITE_NOMEM;
}

void Delete(Fts5Tokenizer* tokenizer) { delete reinterpret_cast<Tokenizer*>(tokenizer); }

int Tokenize(Fts5Tokenizer* tokenizer, void* context, int flags, const char* text, int size, Emit emit) try {
  return reinterpret_cast<Tokenizer*>(tokenizer)->Tokenize(context, flags, {text, std::size_t(size)}, emit);
} catch (const std::bad_alloc&) {
  return SQLITE_NOMEM;
}

void ChineseToPinyin(sqlite3_context* context, int, sqlite3_value** values) {
  const auto text = reinterpret_cast<const char*>(sqlite3_value_text(values[0]));
  sqlite3_result_text(context, chinese_to_pinyin_multi(text), -1, SQLITE_STATIC);
}

}  // namespace

int sqlite3_init_fts_mobile_tokenizer(sqlite3* db) {
  fts5_api* const api = fts5_api_from_db(db);
  if (!api) return SQLITE_ERROR;
  if (const int code = sqlite3Fts5TokenizerInitMobile(api)) return code;
  return sqlite3_create_function(db, "chinese_to_pinyin", 1, SQLITE_UTF8 | SQLITE_DETERMINISTIC, nullptr,
                                 ChineseToPinyin, nullptr, nullptr);
}

int sqlite3Fts5TokenizerInitMobile(fts5_api* api) {
  fts5_tokenizer tokenizer{Create, Delete, Tokenize};
  return api->xCreateTokenizer(api, "mobile", api, &tokenizer, nullptr);
}

fts5_api* fts5_api_from_db(sqlite3* db) {
  fts5_api* api = nullptr;
  sqlite3_stmt* statement = nullptr;
  // A SELECT of newer releases reads the schema, and a connection that is just being opened may have no key
  // yet, or meet a lock. VACUUM INTO only calls the function, and then fails, since that names no file.
  const bool reads_schema = sqlite3_libversion_number() >= 3047000;
  const char* const sql = reads_schema ? "VACUUM INTO fts5(?1)" : "SELECT fts5(?1)";
  if (sqlite3_prepare_v2(db, sql, -1, &statement, nullptr) != SQLITE_OK) return nullptr;
  sqlite3_bind_pointer(statement, 1, &api, "fts5_api_ptr", nullptr);
  sqlite3_step(statement);
  sqlite3_finalize(statement);
  sqlite3_exec(db, "", nullptr, nullptr, nullptr);  // an error that stays would fail the opening
  return api;
}
