// Signs requests to servers of the host's own, and a few checks. No state.
#pragma once
#include <map>
#include <string>
#include <string_view>

#include "api/Export.h"

// The headers that take part in a signature.
inline constexpr const char* APP_ID_KEY = "a-app-id";
inline constexpr const char* SIGNATURE_KEY = "a-signature";
inline constexpr const char* SIGNATURE_METHOD_KEY = "a-signature-method";
inline constexpr const char* TIMESTAMP_KEY = "a-timestamp";
inline constexpr const char* SIGNATURE_VERSION_KEY = "a-signature-version";
inline constexpr const char* SIGNATURE_NONCE_KEY = "a-signature-nonce";

class HALVERN_API TEQOUtility {
 public:
  using Texts = std::map<std::string, std::string>;

  /// The percent-encoded signature. Of the headers only the six above count.
  static std::string getSignedRequestStringWithSecret(const std::string& secret, const std::string& method,
                                                      const std::string& path, const Texts& parameters,
                                                      const Texts& headers);
  static std::string canonicalizedStringWithDictionary(const Texts& texts);
  static std::string buildSignString(const std::string& method, const std::string& path,
                                     const std::string& queryString, const std::string& headerString);
  static std::string signWithString(const std::string& text, const std::string& secret);
  static std::string encodeToPercentEscapeString(std::string_view text);

  static std::string currentDateString();  // UTC, "yyyy-MM-dd'T'HH:mm:ss'Z'"
  static std::string randomNumString();    // 0 to 99
  static bool currentDeviceiPad();
  static bool currentDeviceiPhone();
  static bool isNum(std::string_view text);             // only digits; true for none
  static bool isNumOrCharacter(std::string_view text);  // only digits and letters; true for none
};

class HALVERN_API TEQOHMACSHA1 {
 public:
  static std::string hmacsha1(const std::string& text, const std::string& key);  // in Base64
};
