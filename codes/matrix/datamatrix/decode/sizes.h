// The sizes of Data Matrix symbols, and where their codewords lie.
#pragma once

#include <cstdint>
#include <span>

// One size of ECC 200.
struct DataMatrixSymbolGeometry {
  int rows, cols;              // of the whole symbol; rows <= cols
  int regionRows, regionCols;  // of one data region, without its frame of finder and clock
  int blockCount;              // interleaved Reed-Solomon blocks
  int totalDataCodewords;
  int checkPerBlock;

  constexpr int RegionsDown() const { return rows / (regionRows + 2); }
  constexpr int RegionsAcross() const { return cols / (regionCols + 2); }
  constexpr int TotalCheckCodewords() const { return checkPerBlock * blockCount; }
  constexpr int TotalCodewords() const { return totalDataCodewords + TotalCheckCodewords(); }
  // Check codewords that only guard against a wrong read and correct nothing.
  constexpr int ReservedCodewords() const { return checkPerBlock % 2; }
};

// The 24 squares from the smallest up, then the 6 rectangles.
inline constexpr DataMatrixSymbolGeometry kDataMatrixSizes[] = {
    {10, 10, 8, 8, 1, 3, 5},         {12, 12, 10, 10, 1, 5, 7},
    {14, 14, 12, 12, 1, 8, 10},      {16, 16, 14, 14, 1, 12, 12},
    {18, 18, 16, 16, 1, 18, 14},     {20, 20, 18, 18, 1, 22, 18},
    {22, 22, 20, 20, 1, 30, 20},     {24, 24, 22, 22, 1, 36, 24},
    {26, 26, 24, 24, 1, 44, 28},     {32, 32, 14, 14, 1, 62, 36},
    {36, 36, 16, 16, 1, 86, 42},     {40, 40, 18, 18, 1, 114, 48},
    {44, 44, 20, 20, 1, 144, 56},    {48, 48, 22, 22, 1, 174, 68},
    {52, 52, 24, 24, 2, 204, 42},    {64, 64, 14, 14, 2, 280, 56},
    {72, 72, 16, 16, 4, 368, 36},    {80, 80, 18, 18, 4, 456, 48},
    {88, 88, 20, 20, 4, 576, 56},    {96, 96, 22, 22, 4, 696, 68},
    {104, 104, 24, 24, 6, 816, 56},  {120, 120, 18, 18, 6, 1050, 68},
    {132, 132, 20, 20, 8, 1304, 62}, {144, 144, 22, 22, 10, 1558, 62},
    {8, 18, 6, 16, 1, 5, 7},         {8, 32, 6, 14, 1, 10, 11},
    {12, 26, 10, 24, 1, 16, 14},     {12, 36, 10, 16, 1, 22, 18},
    {16, 36, 14, 16, 1, 32, 24},     {16, 48, 14, 22, 1, 49, 28},
};
inline constexpr auto kDataMatrixSquares = std::span(kDataMatrixSizes).first<24>();
inline constexpr auto kDataMatrixRectangles = std::span(kDataMatrixSizes).last<6>();

// The entry of kDataMatrixSizes, or null. 8 x 18 is a size, 18 x 8 is none.
constexpr const DataMatrixSymbolGeometry* FindDataMatrixSize(int rows, int cols) {
  for (const DataMatrixSymbolGeometry& size : kDataMatrixSizes) {
    if (size.rows == rows && size.cols == cols) return &size;
  }
  return nullptr;
}

// Eight modules for each codeword, the highest bit first, each as row x cols + column of the whole
// upright symbol. Codeword i belongs to block i % blockCount. Built on first use and kept.
std::span<const uint16_t> CodewordModules(const DataMatrixSymbolGeometry& size);

constexpr bool IsECC000140Size(int rows, int cols) {
  return rows == cols && rows % 2 == 1 && rows >= 9 && rows <= 49;
}

// The same for a size of ECC 000-140: the module of each bit of the stream.
std::span<const uint16_t> ECC000140StreamModules(int side);
