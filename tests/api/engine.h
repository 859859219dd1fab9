// An engine that stands behind a component, as the component sees it.
#pragma once
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "api/Utilities/atomic.h"
#include "platform/json.h"
#include "platform/object.h"
#include "tests/support/journal.h"

/// Takes the place of a class until it goes. What its objects are asked is written down, with the arguments
/// in JSON ("setLowDelay: [true]"), and answered as the table says. They may outlive it: an SDK thread can
/// still be calling one.
class Engine {
  struct Record {
    Journal calls;
    std::function<void(const std::string& operation)> act;
    TEQOAtomic<std::weak_ptr<platform::Object>> delegate;

    void Write(const std::string& operation, const platform::List& arguments) {
      if (act) act(operation);
      calls.Add(arguments.empty() ? operation : operation + " " + platform::ToJson(arguments));
    }
  };
  const std::shared_ptr<Record> record_ = std::make_shared<Record>();

 public:
  using Answers = std::map<std::string, platform::Value>;  // by operation

  Engine(const std::string& class_name, const std::string& create, const Answers& answers)
      : class_name_(class_name), before_(platform::FindClass(class_name)) {
    platform::RegisterClass(
        class_name, platform::MakeObject({{create, [record = record_, create, answers](auto& arguments) {
                                             record->Write(create, arguments);
                                             return platform::Value(MakeObject(record, answers));
                                           }}}));
  }
  ~Engine() { platform::RegisterClass(class_name_, before_); }

  /// Tells the delegate that was set last.
  template <class... Args>
  void Tell(const std::string& operation, const Args&... arguments) const {
    const auto delegate = record_->delegate().lock();
    ASSERT_TRUE(delegate && delegate->Responds(operation)) << operation;
    delegate->Call(operation, arguments...);
  }

  Journal& calls = record_->calls;
  /// What the host does while the engine is made, or does what it is asked. Set before that.
  std::function<void(const std::string& operation)>& act = record_->act;

 private:
  static std::shared_ptr<platform::Object> MakeObject(const std::shared_ptr<Record>& record,
                                                      const Answers& answers) {
    std::map<std::string, platform::Function> operations;
    for (const auto& [name, answer] : answers)
      operations[name] = [record, name = name, answer = answer](const platform::List& arguments) {
        record->Write(name, arguments);
        return answer;
      };
    operations["setDelegate:"] = [record](const platform::List& arguments) {
      record->delegate = arguments.at(0).ToObject();
      record->Write("setDelegate:", arguments);
      return platform::Value();
    };
    return platform::MakeObject(std::move(operations));
  }

  const std::string class_name_;
  const std::shared_ptr<platform::Object> before_;
};
