// A folder for one test.
#pragma once
#include <cstdlib>
#include <filesystem>
#include <string>

// Creates a uniquely named directory and deletes it with its contents on destruction.
struct TempFolder {
  TempFolder() : path((std::filesystem::temp_directory_path() / "halvern_test.XXXXXX").string()) {
    // mkdtemp replaces the X's inside path itself.
    if (!mkdtemp(path.data())) std::abort();
  }
  ~TempFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
  }
  TempFolder(const TempFolder&) = delete;

  std::string path;
};
