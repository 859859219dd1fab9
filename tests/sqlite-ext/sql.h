// What the tests of this folder ask a database.
#pragma once
#include <sqlite3.h>

#include <string>

#include "sqlite-ext/sql.h"

using sqlite_ext::Database;

inline Database Open(const std::string& path) {
  sqlite3* db = nullptr;
  sqlite3_open(path.c_str(), &db);
  return Database(db);
}

/// All values that the statements give, with "|" between them, or the error.
inline std::string Sql(sqlite3* db, const std::string& sql) {
  std::string values;
  const auto add = [](void* out, int count, char** row, char**) {
    auto& values = *static_cast<std::string*>(out);
    for (int at = 0; at < count; ++at) {
      if (!values.empty()) values += '|';
      values += row[at] ? row[at] : "NULL";
    }
    return 0;
  };
  return sqlite3_exec(db, sql.c_str(), add, &values, nullptr) == SQLITE_OK ? values : sqlite3_errmsg(db);
}
inline std::string Sql(const Database& db, const std::string& sql) { return Sql(db.get(), sql); }
