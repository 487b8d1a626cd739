/*
 * Lets a function take any callable without being a template: the address is kept beside a
 * function that knows the callable's type.
 */
#pragma once

#include <type_traits>
#include <utility>

// A borrowed callable, which must outlive it: two pointers, no allocation.
template <class Signature>
class FunctionRef;

template <class Result, class... Arguments>
class FunctionRef<Result(Arguments...)> {
 public:
  // A lambda written as an argument lasts until the call's full expression ends; a FunctionRef
  // variable made from one would dangle.
  template <class Callable>
  FunctionRef(const Callable& callable)
      : callable_(&callable), call_([](const void* self, Arguments... arguments) -> Result {
          return (*static_cast<const Callable*>(self))(std::forward<Arguments>(arguments)...);
        }) {}

  Result operator()(Arguments... arguments) const {
    return call_(callable_, std::forward<Arguments>(arguments)...);
  }

 private:
  const void* callable_;
  Result (*call_)(const void*, Arguments...);
};
