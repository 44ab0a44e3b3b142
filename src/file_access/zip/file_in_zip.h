// One member of a zip archive, read once from its first byte to its last.
//
// Damage shows at the latest in the read that delivers the last byte. Members share the archive's
// stream, which outlives them; each read seeks it first, so they can be read in turns.
#pragma once

#include <memory>

#include "file_access/zip/zip_directory.h"

struct z_stream_s;

class file_in_zip : public si_file {
 public:
  file_in_zip(ri_file& input, const ZipEntry& entry);

  void read(void* buffer, uint64_t count, uint64_t& done) override;
  uint64_t rewind() override;  // not supported
  uint64_t size() override { return size_; }

 private:
  struct EndInflating {
    void operator()(z_stream_s* stream) const;
  };

  void OpenData(const ZipEntry& entry);
  void StartInflating();
  uint32_t ReadStored(uint8_t* buffer, uint32_t count);
  uint32_t Inflate(uint8_t* buffer, uint32_t count);
  bool FetchCompressed();
  // Reads the next compressed bytes; false, with the error recorded, unless all came.
  bool Fetch(std::span<uint8_t> bytes);

  ri_file& input_;
  const uint32_t size_;
  const uint32_t expected_crc_;
  uint32_t crc_ = 0;  // of what was delivered
  uint32_t left_;     // bytes not yet delivered
  uint32_t compressed_left_;
  uint64_t data_position_ = 0;  // of the next compressed byte

  // Of deflated members only.
  std::unique_ptr<z_stream_s, EndInflating> inflater_;
  std::vector<uint8_t> compressed_;
};
