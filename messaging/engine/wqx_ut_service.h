// Usage tracking: what the messaging engine notes of a user's work, for whoever in the application wants it.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

namespace tessmar::wqx {

using WQXUtDimensions = std::map<std::string, std::string>;
using WQXUtMeasures = std::map<std::string, double>;

/// Called on the engine's callback thread.
class WQXUtListener {
 public:
  virtual ~WQXUtListener() = default;
  virtual void OnSuccessReport(const std::string& module, const std::string& monitorPoint,
                               const WQXUtDimensions& extensions) = 0;
  virtual void OnFailReport(const std::string& module, const std::string& monitorPoint,
                            std::int32_t errorCode, const std::string& errorMsg,
                            const WQXUtDimensions& extensions) = 0;
  virtual void OnCountReport(const std::string& module, const std::string& monitorPoint, double count,
                             const WQXUtDimensions& extensions) = 0;
  /// Comes before the first statistic of a point.
  virtual void OnStatRegister(const std::string& module, const std::string& monitorPoint,
                              const std::vector<std::string>& dimensions,
                              const std::vector<std::string>& measures) = 0;
  virtual void OnStatReport(const std::string& module, const std::string& monitorPoint,
                            const WQXUtDimensions& dimensionValues, const WQXUtMeasures& measureValues) = 0;
};

/// From any thread. Nothing is stored: a record goes to those who listen at that time.
class WQXUtService {
 public:
  virtual ~WQXUtService() = default;
  virtual bool AddListener(const std::shared_ptr<WQXUtListener>& listener) = 0;
  virtual bool RemoveListener(const std::shared_ptr<WQXUtListener>& listener) = 0;
  virtual void RemoveAllListeners() = 0;
  // They do nothing where usage isn't tracked.
  virtual void CommitSuccess(const std::string& /*module*/, const std::string& /*monitorPoint*/,
                             const WQXUtDimensions& /*extensions*/) {}
  virtual void CommitFail(const std::string& /*module*/, const std::string& /*monitorPoint*/,
                          std::int32_t /*errorCode*/, const std::string& /*errorMsg*/,
                          const WQXUtDimensions& /*extensions*/) {}
  virtual void CommitCount(const std::string& /*module*/, const std::string& /*monitorPoint*/,
                           double /*count*/, const WQXUtDimensions& /*extensions*/) {}
  virtual void CommitStat(const std::string& /*module*/, const std::string& /*monitorPoint*/,
                          const WQXUtDimensions& /*dimensionValues*/,
                          const WQXUtMeasures& /*measureValues*/) {}
};

}  // namespace tessmar::wqx
