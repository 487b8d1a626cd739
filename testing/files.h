// Files for tests.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

// Converts to what the functions take:  ovraWriteFile(image, folder / "a.png", nullptr)
struct TestFile {
  operator const char*() const { return path.c_str(); }

  std::string Content() const {
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
  void Write(std::string_view content) const { std::ofstream(path, std::ios::binary) << content; }

  std::filesystem::path path;
};

// A new, empty folder that goes with all that is in it.
class TestFolder {
 public:
  TestFolder() {
    std::string name = std::filesystem::temp_directory_path() / "ovra-test-XXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("cannot create " + name);
    path_ = name;
  }
  ~TestFolder() { std::filesystem::remove_all(path_); }
  TestFolder(const TestFolder&) = delete;

  TestFile operator/(std::string_view name) const { return {path_ / name}; }
  int EntryCount() const { return std::distance(std::filesystem::directory_iterator(path_), {}); }

 private:
  std::filesystem::path path_;
};
