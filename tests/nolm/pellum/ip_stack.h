// A network of another kind than the one this machine has.
#pragma once
#include <memory>

#include "nolm/pellum/local_network.h"

/// From now on the device has these kinds of addresses: 1 IPv4, 2 IPv6, 3 both.
inline void UseIpStack(int stack) {
  struct Network : nolm::ryx::LocalNetworkImplement {
    explicit Network(int stack) : stack(stack) {}
    int LocalIpstack() override { return stack; }
    const int stack;
  };
  nolm::ryx::NetworkService::GetInstance().set_impl(std::make_shared<Network>(stack));
}
