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
/// in JSON ("setLowDelay: [true]"), and answered as the table says. It outlives its objects.
class Engine {
 public:
  using Answers = std::map<std::string, platform::Value>;  // by operation

  Engine(const std::string& class_name, const std::string& create, const Answers& answers)
      : class_name_(class_name), before_(platform::FindClass(class_name)) {
    platform::RegisterClass(class_name,
                            platform::MakeObject({{create, [this, create, answers](auto& arguments) {
                                                     Write(create, arguments);
                                                     if (while_made) while_made();
                                                     return platform::Value(MakeObject(answers));
                                                   }}}));
  }
  ~Engine() { platform::RegisterClass(class_name_, before_); }

  /// Tells the delegate that was set last.
  template <class... Args>
  void Tell(const std::string& operation, const Args&... arguments) const {
    const auto delegate = delegate_().lock();
    ASSERT_TRUE(delegate && delegate->Responds(operation)) << operation;
    delegate->Call(operation, arguments...);
  }

  Journal calls;
  std::function<void()> while_made;  // what the host does in that moment; set before anybody needs an object

 private:
  void Write(const std::string& operation, const platform::List& arguments) {
    calls.Add(arguments.empty() ? operation : operation + " " + platform::ToJson(arguments));
  }
  std::shared_ptr<platform::Object> MakeObject(const Answers& answers) {
    std::map<std::string, platform::Function> operations;
    for (const auto& [name, answer] : answers)
      operations[name] = [this, name = name, answer = answer](const platform::List& arguments) {
        Write(name, arguments);
        return answer;
      };
    operations["setDelegate:"] = [this](const platform::List& arguments) {
      delegate_ = arguments.at(0).ToObject();
      Write("setDelegate:", arguments);
      return platform::Value();
    };
    return platform::MakeObject(std::move(operations));
  }

  const std::string class_name_;
  const std::shared_ptr<platform::Object> before_;
  TEQOAtomic<std::weak_ptr<platform::Object>> delegate_;
};
