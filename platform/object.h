// Objects that answer operations by their text name. Libraries that are loaded at run time meet the
// components only here, so neither needs the other's headers.
#pragma once
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/value.h"

#pragma GCC visibility push(default)
namespace platform {

/// One operation. Arguments that the caller left out are nothing.
using Operation = std::function<Value(Object& self, const List& arguments)>;
/// The one table of a class. A name carries a colon for every argument: "createPlayer:config:".
using Operations = std::unordered_map<std::string_view, Operation>;

/// Calls run on the caller's thread.
class Object : public std::enable_shared_from_this<Object> {
 public:
  virtual ~Object();

  bool Responds(std::string_view operation) const { return operations().contains(operation); }

  /// An operation that the object doesn't have answers nothing.
  template <class... Args>
  Value Call(std::string_view operation, Args&&... arguments) {
    return Perform(operation, List{Value(std::forward<Args>(arguments))...});
  }
  Value Perform(std::string_view operation, const List& arguments);

 private:
  virtual const Operations& operations() const;  // none, unless a class has some
};

namespace internal {

/// What a method's parameter makes of a value.
template <class T>
T Argument(const List& arguments, std::size_t index) {
  static const auto& nothing = *new Value;
  const Value& value = index < arguments.size() ? arguments[index] : nothing;
  if constexpr (std::same_as<T, Value>) {
    return value;
  } else if constexpr (std::same_as<T, bool>) {
    return value.ToBool();
  } else if constexpr (std::floating_point<T>) {
    return static_cast<T>(value.ToDouble());
  } else if constexpr (std::integral<T> || std::is_enum_v<T>) {
    return static_cast<T>(value.ToInt());
  } else if constexpr (std::same_as<T, std::shared_ptr<Object>>) {
    return value.ToObject();
  } else {
    const T* held = value.If<T>();
    return held ? *held : T{};
  }
}

}  // namespace internal

/// An entry for a class's table from one of its methods:
///   {"setVolume:", platform::Bind(&LivePlayer::SetVolume)}
template <class C, class R, class... Args>
Operation Bind(R (C::*method)(Args...)) {
  return [method](Object& self, const List& arguments) -> Value {
    return [&]<std::size_t... index>(std::index_sequence<index...>)->Value {
      const auto call = [&] {
        return (static_cast<C&>(self).*
                method)(internal::Argument<std::remove_cvref_t<Args>>(arguments, index)...);
      };
      if constexpr (std::is_void_v<R>) {
        call();
        return {};
      } else {
        return call();
      }
    }
    (std::index_sequence_for<Args...>{});
  };
}

/// Entries that read and write a field, for records that pass between libraries:
///   {"userID", platform::Getter(&Config::userID)}, {"setUserID:", platform::Setter(&Config::userID)}
template <class C, class T>
Operation Getter(T C::*field) {
  return [field](Object& self, const List&) { return Value(static_cast<C&>(self).*field); };
}
template <class C, class T>
Operation Setter(T C::*field) {
  return [field](Object& self, const List& arguments) {
    static_cast<C&>(self).*field = internal::Argument<T>(arguments, 0);
    return Value();
  };
}

/// An object whose operations are functions that it is given: a class of a library, or a small delegate.
std::shared_ptr<Object> MakeObject(std::map<std::string, Function> operations);

/// A class stands for what can be asked without an instance, above all "create…". Registering a name again
/// replaces its class; an engine library leaves those in place that a host registered before.
void RegisterClass(const std::string& name, std::shared_ptr<Object> object);

/// The folder of this library, where engine libraries and their pictures lie too. Empty when it can't be
/// told.
const std::string& LibraryFolder();

/// The class registered under `name`. One that is missing, but belongs to one of the SDK's own engine
/// libraries, is looked for in that library, next to this one. Null when there is none.
std::shared_ptr<Object> FindClass(const std::string& name);

}  // namespace platform
#pragma GCC visibility pop
