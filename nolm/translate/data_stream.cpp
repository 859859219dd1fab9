#include "nolm/translate/data_stream.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>

#include "nolm/base/file.h"
#include "nolm/base/text.h"
#include "nolm/ryx/date_time.h"

namespace nolm::ryx {

bool DataStream::Open(const std::string& prefix, std::string id) {
  constexpr std::string_view kPlain = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789._-";
  std::ranges::replace_if(
      id, [&](char c) { return kPlain.find(c) == kPlain.npos; }, '_');
  const std::filesystem::path path = base::Concat(prefix, id, DateTime::CurrentSteadyClockMillis());
  base::Folder(path.parent_path(), true);
  const int fd = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (fd < 0) return false;
  unlink(path.c_str());
  file_.reset(fdopen(fd, "r+b"));
  std::setvbuf(file_.get(), nullptr, _IONBF, 0);  // a disk that is full is noticed at once
  return true;
}

bool DataStream::Append(std::string_view bytes) {
  if (!file_ || fseeko(file_.get(), written_, SEEK_SET) != 0 ||
      std::fwrite(bytes.data(), 1, bytes.size(), file_.get()) != bytes.size())
    return false;
  written_ += static_cast<std::int64_t>(bytes.size());
  return true;
}

bool DataStream::Read(std::int64_t size, std::string* bytes) {
  bytes->resize(static_cast<std::size_t>(std::min(size, remaining())));
  if (!file_ || fseeko(file_.get(), read_, SEEK_SET) != 0 ||
      std::fread(bytes->data(), 1, bytes->size(), file_.get()) != bytes->size())
    return false;
  read_ += static_cast<std::int64_t>(bytes->size());
  return true;
}

}  // namespace nolm::ryx
