#include "codes/matrix/qr/decode.h"

#include <bit>

#include "codes/matrix/qr/block_correction.h"
#include "codes/matrix/qr/layout.h"
#include "ovra/code_sampling.h"
#include "platform/kernels/kernel.h"

namespace qr {
namespace {

constexpr int kMostWrongBits = 3;  // of the format or the version information
constexpr int kChecksAgainstDoubt = 3;
constexpr int kFormatLine = 8;
constexpr int kFirstVersionWithInformation = 7;

// The modules as they are, or transposed.
struct Matrix {
  const uint8_t* modules;
  int size, rowStep, columnStep;

  uint32_t operator()(int row, int column) const {
    return modules[row * rowStep + column * columnStep] & kModuleOn;
  }
  Matrix Transposed() const { return {modules, size, columnStep, rowStep}; }
};

// Each number below kCount, followed by its check bits.
template <size_t kCount>
constexpr std::array<uint32_t, kCount> BchCodewords(uint32_t generator) {
  const int checkBits = std::bit_width(generator) - 1;
  std::array<uint32_t, kCount> codewords;
  for (uint32_t data = 0; data < kCount; ++data) {
    uint32_t rest = data << checkBits;
    while (rest >> checkBits) rest ^= generator << (std::bit_width(rest) - 1 - checkBits);
    codewords[data] = data << checkBits | rest;
  }
  return codewords;
}
constexpr auto kFormatCodewords = BchCodewords<32>(0x537);
constexpr auto kVersionCodewords = BchCodewords<kLastVersion + 1>(0x1F25);

struct NearestCode {
  int index, distance;
};
// Only the low 16 bits are compared. A kernel, as not all processors can count bits.
KERNEL NearestCode FindNearestCode(uint32_t word, std::span<const uint32_t> codewords,
                                   int first = 0) {
  NearestCode nearest{first, 32};
  for (int i = first; i < std::ssize(codewords) && nearest.distance > kMostWrongBits; ++i) {
    const int distance = std::popcount(uint16_t(word ^ codewords[i]));
    if (distance < nearest.distance) nearest = {i, distance};
  }
  return nearest;
}

struct Format {
  QRModel_enum model;
  int version, level, mask;
  // A Micro QR format with wrong bits. Its few check codewords must then not all be spent on
  // corrections, or one of the many wrong places of a search passes now and then.
  bool doubtful = false;
};

// The nearest format counts, however far it is.
std::optional<Format> ReadMicroFormat(const Matrix& matrix) {
  constexpr int kVersions[] = {1, 2, 2, 3, 3, 4, 4, 4};
  constexpr int kLevels[] = {kLevelL, kLevelL, kLevelM, kLevelL,
                             kLevelM, kLevelL, kLevelM, kLevelQ};
  constexpr int kMasks[] = {1, 4, 6, 7};
  const int version = MicroVersionOfSize(matrix.size);
  if (version == 0) return {};
  uint32_t word = 0;
  for (int bit = 0; bit < 15; ++bit)
    word |= (bit < 8 ? matrix(bit + 1, kFormatLine) : matrix(kFormatLine, 15 - bit)) << bit;
  constexpr uint32_t kFormatMask = 0x4445;
  const auto [data, distance] = FindNearestCode(word ^ kFormatMask, kFormatCodewords);
  if (kVersions[data >> 2] != version) return {};
  return Format{OVRA_QR_MICRO, version, kLevels[data >> 2], kMasks[data & 3], distance > 0};
}

// Down a column and, from the right to the left, along a row. Both copies pass over the timing
// pattern, which is line 6, and over all that lies between the finder patterns:
//
//   bit      0  1  2  3  4  5  6  7  8    ...  14
//   row      0  1  2  3  4  5  7  8  size - 7  to the last
//   column   the last  to  size - 8  7  5  4  3  2  1  0
std::array<uint32_t, 2> ReadFormatCopies(const Matrix& matrix) {
  uint32_t inColumn = 0, inRow = 0;
  for (int bit = 0; bit < 15; ++bit) {
    int row = matrix.size - 15 + bit;
    if (bit < 8) row = bit < 6 ? bit : bit + 1;
    int column = matrix.size - 1 - bit;
    if (bit >= 8) column = bit == 8 ? 7 : 14 - bit;
    inColumn |= matrix(row, kFormatLine) << bit;
    inRow |= matrix(kFormatLine, column) << bit;
  }
  return {inColumn, inRow};
}

int ReadVersionInformation(const Matrix& matrix) {
  const auto read = [](const Matrix& copy) {
    uint32_t word = 0;
    for (int bit = 0; bit < 18; ++bit) word |= copy(bit / 3, copy.size - 11 + bit % 3) << bit;
    return FindNearestCode(word, kVersionCodewords, kFirstVersionWithInformation);
  };
  const NearestCode first = read(matrix), second = read(matrix.Transposed());
  return first.distance <= kMostWrongBits || first.distance < second.distance ? first.index
                                                                              : second.index;
}

std::optional<Format> SelectQRFormat(const Matrix& matrix, QRModel_enum wanted) {
  const int version = VersionOfSize(matrix.size);
  if (version == 0) return {};
  std::optional<Format> format;
  int least = kMostWrongBits + 1;
  const auto copies = ReadFormatCopies(matrix);
  for (const QRModel_enum model : {OVRA_QR_MODEL_1, OVRA_QR_MODEL_2}) {
    if (wanted != OVRA_QR_ANY_MODEL && wanted != model) continue;
    for (const uint32_t word : copies) {
      const uint32_t mask = model == OVRA_QR_MODEL_1 ? 0x2825 : 0x5412;
      const auto [data, distance] = FindNearestCode(word ^ mask, kFormatCodewords);
      if (distance < least) least = distance, format = {model, version, data >> 3, data & 7};
    }
  }
  if (!format) return {};
  const bool suitsSize =
      format->model == OVRA_QR_MODEL_1
          ? version <= kLastModel1Version
          : version < kFirstVersionWithInformation || ReadVersionInformation(matrix) == version;
  return suitsSize ? format : std::nullopt;
}

// Reads block by block, so that a symbol that was missed costs only its first block.
class QRMatrixToArray {
 public:
  QRMatrixToArray(const Matrix& matrix, const Format& format)
      : matrix_(matrix),
        format_(format),
        places_(DataModulesOf(format.model, format.version)),
        layout_(BlockLayoutOf(format.model, format.version, format.level)) {
    if (format.model == OVRA_QR_MODEL_1) halfCodeword_ = 0;
    if (format.model == OVRA_QR_MICRO && format.version % 2 == 1)
      halfCodeword_ = layout_.dataCodewords - 1;
  }

  // Returns the bits corrected in the last block.
  std::optional<uint32_t> ReadData(std::vector<uint8_t>& data) const {
    uint32_t errorBits = 0;
    for (int block = 0; block < layout_.blocks; ++block) {
      uint16_t buffer[255];
      const std::span word(buffer, ReadBlock(block, buffer));
      const auto corrections =
          CorrectQRBlock(format_.version, format_.level, word, layout_.checksPerBlock);
      if (!corrections) return {};
      const int unspent = layout_.checksPerBlock - 2 * corrections->errors;
      if (format_.doubtful && unspent < kChecksAgainstDoubt) return {};
      data.insert(data.end(), word.begin(), word.end() - layout_.checksPerBlock);
      errorBits = corrections->errorBits;
    }
    return errorBits;
  }

 private:
  uint16_t ReadCodeword(int index) const {
    const bool half = index == halfCodeword_;
    uint16_t value = 0;
    for (const DataModule& place :
         places_.subspan(8 * index - (index > halfCodeword_ ? 4 : 0), half ? 4 : 8)) {
      value = value << 1 | (matrix_(place.row, place.column) ^ (place.masks >> format_.mask & 1));
    }
    return half && format_.model == OVRA_QR_MICRO ? value << 4 : value;
  }

  // Model 2 interleaves its blocks; in Model 1 they follow one another. Returns the length.
  int ReadBlock(int block, uint16_t* word) const {
    const auto [blocks, dataCodewords, checks] = layout_;
    const int shortLength = dataCodewords / blocks, shortBlocks = blocks - dataCodewords % blocks;
    int length = 0;
    const auto readPart = [&](int first, int count) {
      for (int i = 0; i < count; ++i) {
        const int index = format_.model == OVRA_QR_MODEL_2 ? i * blocks + block : block * count + i;
        word[length++] = ReadCodeword(first + index);
      }
    };
    readPart(0, shortLength);
    if (block >= shortBlocks) word[length++] = ReadCodeword(dataCodewords - blocks + block);
    readPart(dataCodewords, checks);
    return length;
  }

  const Matrix& matrix_;
  Format format_;
  std::span<const DataModule> places_;
  BlockLayout layout_;
  int halfCodeword_ = INT32_MAX;  // the one that has only four modules
};

std::optional<Decoded> DecodeModuleMatrix(const Matrix& matrix, QRModel_enum model, bool mirrored) {
  const auto format =
      model == OVRA_QR_MICRO ? ReadMicroFormat(matrix) : SelectQRFormat(matrix, model);
  if (!format) return {};
  std::vector<uint8_t> data;
  const auto errorBits = QRMatrixToArray(matrix, *format).ReadData(data);
  if (!errorBits) return {};
  Decoded decoded{format->model, format->version, mirrored, *errorBits, {}};
  const Status status = DecodeBitStream(data, format->model, format->version, decoded.message);
  ThrowUnless(status != kOutOfMemory, kOutOfMemory);
  if (status != kSuccess) return {};
  return decoded;
}

}  // namespace

std::optional<Decoded> DecodeCellImage(const ModuleGrid& modules, QRModel_enum model,
                                       int32_t mirror) {
  const Matrix matrix{modules.values.data(), modules.rows, modules.columns, 1};
  std::optional<Decoded> decoded;
  if (mirror != 1) decoded = DecodeModuleMatrix(matrix, model, /*mirrored=*/false);
  if (mirror != 0 && !decoded)
    decoded = DecodeModuleMatrix(matrix.Transposed(), model, /*mirrored=*/true);
  return decoded;
}

}  // namespace qr
