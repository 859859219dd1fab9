// Applications end without a word to the SDK.
#pragma once
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

/// For a test that ends its process. The threads go on for a while when all that the process destroys at its
/// end is gone: the handler below is the first one, so it runs last. Then this folder goes, too.
inline std::filesystem::path& last_folder = *new std::filesystem::path;

[[gnu::constructor(101)]] static void AddLastHandler() {
  std::atexit([] {
    if (last_folder.empty()) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    std::error_code ignored;
    std::filesystem::remove_all(last_folder, ignored);
  });
}
