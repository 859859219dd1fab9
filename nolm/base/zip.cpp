#include "nolm/base/zip.h"

#include <zlib.h>

#include <algorithm>

namespace nolm::base {
namespace {

constexpr int kGzip = 16 + MAX_WBITS;  // the wrapper's header and check sum, and the largest window

void SetInput(z_stream& stream, std::string_view bytes) {
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
  stream.avail_in = static_cast<uInt>(bytes.size());
}

void SetOutput(z_stream& stream, std::string& out, std::size_t used) {
  stream.next_out = reinterpret_cast<Bytef*>(out.data() + used);
  stream.avail_out = static_cast<uInt>(out.size() - used);
}

}  // namespace

std::optional<std::string> Compress(std::string_view bytes, int level) {
  z_stream stream{};
  if (deflateInit2(&stream, level, Z_DEFLATED, kGzip, 9, Z_DEFAULT_STRATEGY) != Z_OK) return {};
  std::string out(deflateBound(&stream, bytes.size()), '\0');
  SetInput(stream, bytes);
  SetOutput(stream, out, 0);
  const int result = deflate(&stream, Z_FINISH);
  out.resize(stream.total_out);
  deflateEnd(&stream);
  if (result != Z_STREAM_END) return {};
  return out;
}

std::optional<std::string> Decompress(std::string_view bytes, std::size_t limit) {
  z_stream stream{};
  if (inflateInit2(&stream, kGzip) != Z_OK) return {};
  SetInput(stream, bytes);
  std::string out;
  int result = Z_OK;
  while (result == Z_OK && out.size() < limit) {  // memory is taken for what comes, not for what is claimed
    out.resize(std::min(limit, std::max<std::size_t>(2 * out.size(), 4 * bytes.size() + 64)));
    SetOutput(stream, out, stream.total_out);
    result = inflate(&stream, Z_NO_FLUSH);
  }
  out.resize(stream.total_out);
  inflateEnd(&stream);
  if (result != Z_STREAM_END) return {};
  return out;
}

}  // namespace nolm::base
