#include "nolm/ryx/network_service.h"

#include <gtest/gtest.h>

#include <vector>

namespace nolm::ryx {
namespace {

struct Probe : NetworkInterface {
  bool IsNetworkAvailable() override { return true; }
  int net_type() override { return 5; }
  int LocalIpstack() override { return 3; }
};

TEST(NetworkServiceTest, AnswersNoNetworkUntilAProbeIsThere) {
  auto& service = NetworkService::GetInstance();
  service.set_impl(nullptr);
  EXPECT_FALSE(service.IsNetworkAvailable());
  EXPECT_EQ(service.net_type(), 0);
  EXPECT_EQ(service.LocalIpstack(), 0);

  service.set_impl(std::make_shared<Probe>());
  EXPECT_TRUE(service.IsNetworkAvailable());
  EXPECT_EQ(service.net_type(), 5);
  EXPECT_EQ(service.LocalIpstack(), 3);
}

TEST(NetworkServiceTest, CallsListenersInTheOrderOfTheirKeys) {
  auto& service = NetworkService::GetInstance();
  std::vector<int> heard;
  const auto listener = [&](int name) { return [&heard, name](bool) { heard.push_back(name); }; };
  EXPECT_FALSE(service.RegisterListener(0, listener(0)));
  EXPECT_FALSE(service.RegisterListener(5, {}));
  for (int key : {9, 2, 5, 7}) EXPECT_TRUE(service.RegisterListener(key, listener(key)));
  EXPECT_TRUE(service.RegisterListener(7, listener(70)));
  EXPECT_TRUE(service.RemoveListener(99));

  // A listener may change the list while it is being called.
  service.RegisterListener(1, [&](bool available) {
    EXPECT_FALSE(available);
    service.RemoveListener(1);
    service.RemoveListener(9);
  });
  NotifyNetworkChange(false);
  EXPECT_EQ(heard, (std::vector{2, 5, 70, 9}));

  heard.clear();
  NotifyNetworkChange(true);
  EXPECT_EQ(heard, (std::vector{2, 5, 70}));
  for (int key : {2, 5, 7}) service.RemoveListener(key);
}

TEST(NetworkServiceTest, TellsItsObserverApartFromTheListeners) {
  struct Observer : NetworkObserver {
    void OnNetworkStatusChange(bool available) override {
      heard.push_back(available);
      NetworkService::GetInstance().SetObserver(nullptr, {});  // and still the function hears this change
    }
    std::vector<bool> heard;
  };
  auto& service = NetworkService::GetInstance();
  const auto observer = std::make_shared<Observer>();
  std::vector<bool> function_heard;
  service.SetObserver(observer, [&](bool available) { function_heard.push_back(available); });
  service.NotifyNetworkStatusChange(false);
  service.OnNetworkStatusChange(true);
  service.OnNetworkStatusChange(false);
  EXPECT_EQ(observer->heard, std::vector{true});
  EXPECT_EQ(function_heard, std::vector{true});
}

}  // namespace
}  // namespace nolm::ryx
