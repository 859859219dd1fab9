// Where a download goes.
#pragma once
#include <filesystem>
#include <string>
#include <string_view>

namespace nolm::ryx {

/// What has the target's name stays as it is until the new file is whole: that is written beside it, and then
/// takes its place, also that of a link. Whatever is neither a file nor a link, such as a device, is written
/// itself. On the file service loop; when an operation fails, errno tells why.
class TargetFile {
 public:
  TargetFile() = default;
  TargetFile(const TargetFile&) = delete;
  ~TargetFile() { Drop(); }

  /// Removes what dead processes have left in a folder: nobody holds its lock.
  static void RemoveLeftovers(const std::filesystem::path& folder);

  bool Open(const std::string& path);
  bool Empty();  // it begins anew
  bool Write(std::string_view bytes);
  bool TakePlace();  // the end, also when it fails
  void Drop();       // nothing is left of it

 private:
  bool Lock() const;

  int fd_ = -1;
  std::string path_, beside_;  // the latter is empty when the target itself is written
};

}  // namespace nolm::ryx
