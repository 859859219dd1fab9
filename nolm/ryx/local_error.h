// The errors that the long link raises itself. The messaging layer maps their codes to public ones.
#pragma once
#include <cstdint>
#include <string>

#include "nolm/base/error_result.h"

namespace nolm::idl {

/// What a server puts into the body of a failed answer.
struct ServiceException {
  std::string code, reason, detail, develop_message, extra, scope;
};

}  // namespace nolm::idl

namespace nolm::ryx {

inline constexpr char kNolmDadEvoScope[] = "DadEvo";

enum class ErrorCode : std::int32_t {
  kNoError = 0,
  kInvalidParam = -1,
  kInvalidOperation = -2,
  kTimeout = -3,
  kNetworkBroken = -4,
  kNoAuthToken = -5,
  kNoConnect = -6,
  kIsAuthing = -7,
  kIsAuthed = -8,
  kTokenIsEmpty = -9,
  kUnknown = -10,
  kUnpackException = -11,
  kCodeReasonNotSet = -12,
  kCleaned = -13,
  kSendRequest = -14,
  kNetworkUnavailable = -15,
  kNetworkTimeout = -16,
};

struct ErrorCodeHelper {
  static std::string Code(ErrorCode code);  // decimal
  static std::string DevelopMessage(ErrorCode code);
};

struct ErrorResultHelper {
  static base::ErrorResult BuildLocalError(ErrorCode code);
  static base::ErrorResult BuildLocalError(std::string code, std::string reason, std::string develop_message);
  static base::ErrorResult BuildLocalError(std::string scope, std::int32_t status, std::string code,
                                           std::string reason, std::string develop_message);
  /// A body that doesn't hold the expected model. It counts as the server's error, not as a local one.
  static base::ErrorResult BuildUnpackError();
  /// Status and `local` stay as they are.
  static void FillErrorWithException(base::ErrorResult* error, const idl::ServiceException& exception);
};

}  // namespace nolm::ryx
