#pragma once

namespace nolm::base {

/// Lets a unique_ptr release what a C library made: std::unique_ptr<BIO, Free<BIO_free>>.
template <auto kFunction>
struct Free {
  template <class T>
  void operator()(T* object) const {
    kFunction(object);
  }
};

}  // namespace nolm::base
