// A server's store with one file without an end: everybody gets as much of it as they ask for, and what goes
// up has to be its beginning.
#pragma once
#include <cstring>
#include <functional>
#include <string>

#include "nolm/idl/model.h"
#include "tests/nolm/ryx/tls_peer.h"

// Serves a made-up file over TLS and checks uploads against the same bytes. The call operator
// takes start lines that begin with "RYX /r/File" and picks by their ending, while other requests
// go to TlsPeer::AnswerAll. Part computes the content for both directions, so nothing that is
// uploaded has to be kept.
class FileStore {
 public:
  static constexpr std::int64_t kPart = 256 * 1024;

  static const std::string& Part(std::int64_t number) {
    thread_local std::string part = [] {
      std::string bytes(kPart, '\0');
      for (std::size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<char>(i * i >> 7);
      return bytes;
    }();
    // The pattern is made once per thread, and the number over its first 8 bytes tells the parts
    // apart. The next call on the same thread changes the bytes behind an earlier reference.
    std::memcpy(part.data(), &number, sizeof number);
    return part;
  }

  /// A `TlsPeer` answers with it.
  bool operator()(SSL* ssl, const nolm::ryx::Message& frame, std::string* out) const {
    using nolm::idl::Pack, nolm::idl::Unpack;
    const std::string line = frame.StartLine();
    if (!line.starts_with("RYX /r/File")) return TlsPeer::AnswerAll(frame, out);
    if (line.ends_with("/get")) return Stream(ssl, frame);
    nolm::ryx::Response response(200);
    response.mid = frame.mid;
    response.body = "\x80";
    if (line.ends_with("/pre")) {
      response.body.clear();
      Pack(PreAnswer{"upload", "media", kPart}, &response.body);
    } else if (line.ends_with("/frag")) {
      // Data longer than kPart is refused with 500, since the prefix it is compared with ends
      // there.
      Fragment fragment;
      if (!Unpack(frame.input(), &fragment) ||
          fragment.data != std::string_view(Part(fragment.number)).substr(0, fragment.data.size()))
        response.code = 500;
    }
    *out += response.Dumps(true);
    return !breaks();
  }

  std::function<bool()> breaks = [] { return false; };  // whether the connection ends here

 private:
  // Fields are packed by position, counted from 1, so the order of the members is the wire form.
  struct PreAnswer {
    std::string upload, media;
    std::int64_t length;
  };
  struct Fragment {
    std::string upload, media;
    std::int32_t number = 0;
    std::string data;
  };
  struct Wish {
    std::string size;
  };
  struct Answer {
    std::int64_t offset, number;
    std::string data;
    std::int64_t total;
  };

  bool Stream(SSL* ssl, const nolm::ryx::Message& frame) const {
    Wish wish;
    nolm::idl::Unpack(frame.input(), &wish);
    const auto size = nolm::base::ToInt<std::int64_t>(wish.size);
    for (std::int64_t offset = 0; offset < size; offset += kPart) {
      // With a size of 600000 the parts hold 262144, 262144 and 75712 bytes, under the codes 102,
      // 102 and 200.
      nolm::ryx::Response part(offset + kPart < size ? 102 : 200);
      part.mid = frame.mid;
      part.zip_level = 0;
      const auto length = static_cast<std::size_t>(std::min(kPart, size - offset));
      nolm::idl::Pack(Answer{offset, 0, Part(offset / kPart).substr(0, length), size}, &part.body);
      const std::string bytes = part.Dumps(true);
      if (breaks() || SSL_write(ssl, bytes.data(), static_cast<int>(bytes.size())) <= 0) return false;
    }
    return true;
  }
};
