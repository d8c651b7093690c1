/*
 * Encrypts secrets for storage and decrypts them again, with one random key kept in a file that is
 * written for its owner alone. Protect takes the key from there, or makes and stores one, and
 * seals the text under a new nonce. Unprotect cuts the result apart in the same order and gives
 * the text back only if the tag fits, so both need the same key file.
 */
#include "platform/secrets.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <fstream>
#include <memory>

#include "platform/descriptors.h"
#include "platform/replacement.h"

namespace recomp::platform {
namespace {

namespace fs = std::filesystem;

// AES-256-GCM. What is sealed is the nonce, the tag and the encrypted bytes.
constexpr size_t kKeySize = 32, kNonceSize = 12, kTagSize = 16;

unsigned char* Bytes(std::string& text) {
  return reinterpret_cast<unsigned char*>(text.data());
}

bool Randomise(std::string& bytes) {
  return RAND_bytes(Bytes(bytes), static_cast<int>(bytes.size())) == 1;
}

// The string must have its kKeySize bytes already. A shorter file makes the read fail and counts
// as no key.
bool ReadKey(const fs::path& file, std::string& key) {
  return !std::ifstream(file, std::ios::binary).read(key.data(), kKeySize).fail();
}

// In place. Encrypting makes the tag, decrypting checks it.
bool Crypt(bool encrypt, std::string& key, std::string& nonce, std::string& tag,
           std::string& text) {
  const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> owner(EVP_CIPHER_CTX_new(),
                                                                         EVP_CIPHER_CTX_free);
  EVP_CIPHER_CTX* const cipher = owner.get();
  const auto pass_tag = [&](int way) {
    return EVP_CIPHER_CTX_ctrl(cipher, way, kTagSize, tag.data()) == 1;
  };
  int size = 0;
  // Decrypting sets the tag before the final call, which compares it; encrypting fetches it
  // afterwards, when it is complete. GCM keeps the length, so the text can be overwritten in
  // place.
  return cipher &&
         EVP_CipherInit_ex(cipher, EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(nonce), encrypt) ==
             1 &&
         EVP_CipherUpdate(cipher, Bytes(text), &size, Bytes(text), static_cast<int>(text.size())) ==
             1 &&
         (encrypt || pass_tag(EVP_CTRL_GCM_SET_TAG)) &&
         EVP_CipherFinal_ex(cipher, Bytes(text) + size, &size) == 1 &&
         (!encrypt || pass_tag(EVP_CTRL_GCM_GET_TAG));
}

}  // namespace

std::optional<std::string> Protect(std::string_view secret, const fs::path& key_file) {
  std::string key(kKeySize, 0), nonce(kNonceSize, 0), tag(kTagSize, 0), text(secret);
  // A new key is stored before its first use, or the sealed text could never be opened again.
  if (!ReadKey(key_file, key) && (!Randomise(key) || WritePrivateFile(key_file, key)))
    return std::nullopt;
  // GCM needs a different nonce for every text under one key.
  if (!Randomise(nonce) || !Crypt(true, key, nonce, tag, text)) return std::nullopt;
  return nonce + tag + text;
}

std::optional<std::string> Unprotect(std::string_view sealed, const fs::path& key_file) {
  std::string key(kKeySize, 0);
  // A secret of 10 bytes is sealed as 12 + 16 + 10 = 38; an empty one gives 28, the least accepted
  // here.
  if (sealed.size() < kNonceSize + kTagSize || !ReadKey(key_file, key)) return std::nullopt;
  std::string nonce(sealed.substr(0, kNonceSize)), tag(sealed.substr(kNonceSize, kTagSize));
  std::string text(sealed.substr(kNonceSize + kTagSize));
  return Crypt(false, key, nonce, tag, text) ? std::optional(text) : std::nullopt;
}

std::error_code WritePrivateFile(const fs::path& file, std::string_view contents) {
  std::error_code error;
  fs::create_directories(file.parent_path(), error);
  // This narrows a folder that existed before, too, so other users lose access to whatever else is
  // in it.
  if (!error) fs::permissions(file.parent_path(), fs::perms::owner_all, error);
  if (error) return error;
  FileReplacement replacement(file, error);
  // Done while the part is still empty, so the contents never lie in a file with wider
  // permissions.
  if (!error)
    fs::permissions(replacement.part(), fs::perms::owner_read | fs::perms::owner_write, error);
  size_t written = 0;
  if (!error) error = Write(replacement.fd(), contents.data(), contents.size(), written);
  return error ? error : replacement.Commit();
}

}  // namespace recomp::platform
