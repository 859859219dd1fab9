/*
 * Enciphers and deciphers database pages in place with AES-128, through two OpenSSL contexts that
 * are made once from the key and used again by later calls.
 */
#include "sqlite-ext/page_cipher.h"

#include <algorithm>
#include <array>

namespace sqlite_ext {

PageCipher::PageCipher(std::string_view key) {
  std::array<unsigned char, kBlock> bytes;
  bytes.fill(0x5a);  // files depend on it
  std::copy_n(key.begin(), std::min(key.size(), bytes.size()), bytes.begin());
  const auto make = [&](bool encipher) {
    Context context(EVP_CIPHER_CTX_new());
    if (!context ||
        !EVP_CipherInit_ex(context.get(), EVP_aes_128_ecb(), nullptr, bytes.data(), nullptr, encipher))
      return Context();
    // With padding, deciphering would hold back the last block, and `done` would fall short of
    // `size`.
    EVP_CIPHER_CTX_set_padding(context.get(), 0);
    return context;
  };
  encipher_ = make(true);
  decipher_ = make(false);
}

bool PageCipher::Run(const Context& context, unsigned char* bytes, int size) {
  int done = 0;
  return context && EVP_CipherUpdate(context.get(), bytes, &done, bytes, size) && done == size;
}

}  // namespace sqlite_ext
