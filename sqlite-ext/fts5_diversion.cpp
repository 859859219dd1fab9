#include "sqlite-ext/fts5_diversion.h"

#include <algorithm>
#include <map>
#include <memory>
#include <new>
#include <string_view>
#include <utility>

#include "sqlite-ext/sql.h"
#include "sqlite-ext/tokenizer.h"

namespace sqlite_ext {
namespace {

/// FTS5's module can't be changed, and another one under its name ends it. So a private connection lends its
/// own: a copy of it, in which only the writes differ, serves the tables of the diverted connection.
struct Diversion : sqlite3_module {
  Diversion(sqlite3* db, TakeFts5Write take) : sqlite3_module(), db(db), take(std::move(take)) {}
  ~Diversion() { sqlite3_close(lender); }
  Diversion(const Diversion&) = delete;

  static Diversion& Of(sqlite3_vtab* table) {
    return *static_cast<Diversion*>(const_cast<sqlite3_module*>(table->pModule));
  }

  sqlite3* const db;
  const TakeFts5Write take;
  sqlite3* lender = nullptr;
  fts5_api* api = nullptr;
  const sqlite3_module* fts5 = nullptr;
  std::map<sqlite3_vtab*, Fts5Table> tables;  // those of the main database
};

// `arguments` are the module, the database, the table, and what stands between the brackets.
int Opened(int code, Diversion& diversion, std::span<const char* const> arguments, sqlite3_vtab* table) {
  if (code != SQLITE_OK || std::string_view(arguments[1]) != "main") return code;
  auto content = Fts5Table::Content::kOwn;
  for (std::string option : arguments.subspan(3)) {
    std::erase_if(option,
                  [](char c) { return std::string_view(" \t\r\n'\"`[]").find(c) != std::string::npos; });
    if (sqlite3_strnicmp(option.c_str(), "content=", 8) == 0)
      content = option.size() == 8 ? Fts5Table::Content::kNone : Fts5Table::Content::kExternal;
  }
  diversion.tables[table] = {arguments[2], content, {}};
  return SQLITE_OK;
}

int Create(sqlite3* db, void* context, int count, const char* const* arguments, sqlite3_vtab** table,
           char** error) {
  auto& diversion = *static_cast<Diversion*>(context);
  const int code = diversion.fts5->xCreate(db, diversion.api, count, arguments, table, error);
  return Opened(code, diversion, {arguments, std::size_t(count)}, *table);
}

int Connect(sqlite3* db, void* context, int count, const char* const* arguments, sqlite3_vtab** table,
            char** error) {
  auto& diversion = *static_cast<Diversion*>(context);
  const int code = diversion.fts5->xConnect(db, diversion.api, count, arguments, table, error);
  return Opened(code, diversion, {arguments, std::size_t(count)}, *table);
}

int Disconnect(sqlite3_vtab* table) {
  Diversion& diversion = Diversion::Of(table);
  diversion.tables.erase(table);
  return diversion.fts5->xDisconnect(table);
}

int Destroy(sqlite3_vtab* table) {
  Diversion& diversion = Diversion::Of(table);
  const int code = diversion.fts5->xDestroy(table);
  if (code == SQLITE_OK) diversion.tables.erase(table);
  return code;
}

int Rename(sqlite3_vtab* table, const char* name) {
  Diversion& diversion = Diversion::Of(table);
  const int code = diversion.fts5->xRename(table, name);
  const auto known = diversion.tables.find(table);
  if (code == SQLITE_OK && known != diversion.tables.end()) known->second.name = name;
  return code;
}

int Update(sqlite3_vtab* table, int count, sqlite3_value** values, sqlite3_int64* rowid) try {
  Diversion& diversion = Diversion::Of(table);
  const auto known = diversion.tables.find(table);
  if (known == diversion.tables.end()) return diversion.fts5->xUpdate(table, count, values, rowid);
  const sqlite3_int64 last_rowid = sqlite3_last_insert_rowid(diversion.db);

  auto& columns = known->second.columns;
  int code = columns.empty() ? ReadColumnNames(diversion.db, known->second.name, &columns) : SQLITE_OK;
  if (code != SQLITE_OK) return code;
  Fts5Write write{.table = known->second, .old_rowid = values[0]};
  if (count > 1) {
    write.rowid = values[1];
    write.values = {values + 2, columns.size()};
    write.command = values[2 + columns.size()];
  }
  if (!diversion.take(write, &code)) return diversion.fts5->xUpdate(table, count, values, rowid);

  // SQLite takes `rowid` for the last inserted one, and none was inserted.
  sqlite3_set_last_insert_rowid(diversion.db, last_rowid);
  *rowid = last_rowid;
  if (code != SQLITE_OK) {
    sqlite3_free(table->zErrMsg);
    table->zErrMsg = sqlite3_mprintf("%s", write.error.c_str());
  }
  return code;
} catch (const std::bad_alloc&) {
  return SQLITE_NOMEM;
}

// FTS5 shows its module to nobody, but hands auxiliary functions the cursor of their query.
void FindModule(const Fts5ExtensionApi* api, Fts5Context* context, sqlite3_context*, int, sqlite3_value**) {
  const sqlite3_vtab* const table = reinterpret_cast<sqlite3_vtab_cursor*>(context)->pVtab;
  if (table) *static_cast<const sqlite3_module**>(api->xUserData(context)) = table->pModule;
}

int Borrow(Diversion& diversion) {
  if (const int code = sqlite3_open(":memory:", &diversion.lender)) return code;
  fts5_api* const api = diversion.api = fts5_api_from_db(diversion.lender);
  if (!api) return SQLITE_ERROR;
  api->xCreateFunction(api, "find_module", &diversion.fts5, FindModule, nullptr);
  sqlite3_exec(diversion.lender,
               "CREATE VIRTUAL TABLE t USING fts5(x); INSERT INTO t VALUES ('x');"
               "SELECT find_module(t) FROM t WHERE t MATCH 'x'; DROP TABLE t",
               nullptr, nullptr, nullptr);

  // All this rests on how FTS5 is made, so it has to look like FTS5.
  const sqlite3_module* const fts5 = diversion.fts5;
  if (!fts5 || fts5->iVersion < 3 || !fts5->xCreate || !fts5->xConnect || !fts5->xDisconnect ||
      !fts5->xDestroy || !fts5->xRename || !fts5->xUpdate || !fts5->xShadowName ||
      !fts5->xShadowName("docsize"))
    return SQLITE_ERROR;
  static_cast<sqlite3_module&>(diversion) = *fts5;
  diversion.iVersion = 3;  // that of a later SQLite has more members than are copied here
  diversion.xCreate = Create;
  diversion.xConnect = Connect;
  diversion.xDisconnect = Disconnect;
  diversion.xDestroy = Destroy;
  diversion.xRename = Rename;
  diversion.xUpdate = Update;
  return SQLITE_OK;
}

// What "SELECT fts5(?)" answers to whoever wants to make a tokenizer known.
void GiveApi(sqlite3_context* context, int, sqlite3_value** values) {
  if (const auto out = static_cast<fts5_api**>(sqlite3_value_pointer(values[0], "fts5_api_ptr")))
    *out = static_cast<fts5_api*>(sqlite3_user_data(context));
}

}  // namespace

int DivertFts5(sqlite3* db, TakeFts5Write take) {
  if (!sqlite3_get_autocommit(db)) return SQLITE_BUSY;
  // Disconnects the tables, and so ends the statements that FTS5 itself keeps. Any other may hold a table.
  sqlite3_exec(db, "PRAGMA writable_schema=RESET", nullptr, nullptr, nullptr);
  if (sqlite3_next_stmt(db, nullptr)) return SQLITE_BUSY;

  auto diversion = std::make_unique<Diversion>(db, std::move(take));
  if (const int code = Borrow(*diversion)) return code;
  // These point into the FTS5 that ends now.
  sqlite3_create_module(db, "fts5vocab", nullptr, nullptr);
  sqlite3_create_function(db, "fts5_locale", 2, SQLITE_UTF8, nullptr, nullptr, nullptr, nullptr);
  fts5_api* const api = diversion->api;
  const sqlite3_module* const module = diversion.get();
  const auto end = [](void* diversion) { delete static_cast<Diversion*>(diversion); };
  if (const int code = sqlite3_create_module_v2(db, "fts5", module, diversion.release(), end)) return code;
  if (const int code = sqlite3_create_function(db, "fts5", 1, SQLITE_UTF8, api, GiveApi, nullptr, nullptr))
    return code;
  return sqlite3_init_fts_mobile_tokenizer(db);
}

}  // namespace sqlite_ext
