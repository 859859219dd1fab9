// A coroutine, run to its end.
#pragma once
#include <gtest/gtest.h>

#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <exception>
#include <utility>

#include "nolm/base/thread.h"

// Runs the coroutine on the calling thread, blocks until its io_context has no work left, and
// fails the test if an exception escapes.
inline void Finish(boost::asio::awaitable<void> coroutine) {
  nolm::base::BlockSigpipeOnThisThread();
  boost::asio::io_context context(1);
  boost::asio::co_spawn(context, std::move(coroutine), [](std::exception_ptr error) { EXPECT_FALSE(error); });
  context.run();
}
