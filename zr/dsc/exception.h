// What the helpers of this folder throw. The codes are their own, and none of the library's.
#pragma once

#include <cstdint>
#include <exception>

namespace zr::dsc::exception {

class Exception : public std::exception {
 public:
  Exception(const char* file, uint32_t line) : line_(line), file_(file) {}

  const char* what() const noexcept override { return "unspecified exception"; }
  virtual uint32_t code() const noexcept { return 0xFFFFFFFF; }
  uint32_t line() const { return line_; }
  const char* file() const { return file_; }

 private:
  uint32_t line_;
  const char* file_;
};

class OutOfRange : public Exception {
 public:
  using Exception::Exception;

  const char* what() const noexcept override { return "Out of range"; }
  uint32_t code() const noexcept override { return 0x8ABC7007; }
};

}  // namespace zr::dsc::exception
