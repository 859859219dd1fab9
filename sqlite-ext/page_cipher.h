// The cipher of database pages: AES-128, each block of 16 bytes on its own.
#pragma once
#include <openssl/evp.h>

#include <memory>
#include <string_view>

namespace sqlite_ext {

class PageCipher {
 public:
  static constexpr int kBlock = 16;

  /// The key is the first 16 bytes; a shorter one is filled up.
  explicit PageCipher(std::string_view key);

  // `size` is a multiple of a block. In place. False when OpenSSL fails.
  bool Encipher(unsigned char* bytes, int size) const { return Run(encipher_, bytes, size); }
  bool Decipher(unsigned char* bytes, int size) const { return Run(decipher_, bytes, size); }

 private:
  struct Free {
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
  };
  using Context = std::unique_ptr<EVP_CIPHER_CTX, Free>;

  static bool Run(const Context& context, unsigned char* bytes, int size);

  Context encipher_, decipher_;  // none when it couldn't be made
};

}  // namespace sqlite_ext
