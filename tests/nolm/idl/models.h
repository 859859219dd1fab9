// Models with a field of every kind, for the tests of the wire forms.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "nolm/idl/model.h"

namespace nolm::idl {

template <class T>
struct One {
  T value{};
};

struct Point {
  ModelValue<std::int64_t> pts;
  ModelValue<std::string> topic;
};

struct Everything {
  ModelValue<bool> flag;
  ModelValue<int> number;
  ModelValue<std::int64_t> wide;
  Unused four;
  ModelValue<float> real;
  ModelValue<std::string> bytes;
  ModelValue<StringList> list;
  ModelValue<StringMap> map;
  ModelValue<Point> point;
  ModelValue<std::vector<Point>> points;
  ModelValue<std::map<std::string, Point>> named;
};

}  // namespace nolm::idl
