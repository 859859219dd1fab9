// The HTTP client that discovery uses when no other is registered.
#pragma once
#include <memory>

#include "nolm/base/task_loop.h"
#include "nolm/ryx/moravel_service.h"

namespace nolm::ryx {

/// One GET after the other, on a thread of its own and over https only. Its end fails them all, at once.
class HttpsClient final : public service::HttpInterface {
 public:
  static constexpr std::size_t kMaxBody = 1 << 20;

  HttpsClient();
  ~HttpsClient() override;
  void Fetch(const std::string& url, std::function<void(const std::string& body)> on_success,
             std::function<void(const base::ErrorResult& error)> on_failure) override;

 private:
  struct Exchanges;

  const std::shared_ptr<Exchanges> exchanges_;
  base::WorkThread thread_{"moravel_http"};
};

}  // namespace nolm::ryx
