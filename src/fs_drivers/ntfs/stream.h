// The value of one attribute of a file, as bytes: resident in the file's record or in clusters,
// compressed or not. A value moves between these by itself.
//
// A file owns its streams; each lives as long as the file's object. After its attribute was removed
// every operation throws "file corrupted". Who changes the volume's own structures does so within
// NTFSDriver::Change().
//
// Reading and writing are in stream.cpp, all that changes the size or the place in stream_size.cpp.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "file_access/control_requests.h"
#include "fs_drivers/driver_objects.h"
#include "fs_formats/ntfs/attribute.h"

namespace ntfs {

class BaseFileRecord;
class FileCipher;
class NTFSDriver;

class Stream {
 public:
  Stream(NTFSDriver& driver, BaseFileRecord& file, AttributeType type, std::u16string name);
  ~Stream();
  Stream(const Stream&) = delete;
  Stream& operator=(const Stream&) = delete;

  const std::u16string& name() const { return name_; }

  uint64_t GetSize();
  uint64_t GetAllocatedSize();
  // Of the volume; 0 when the value has none.
  uint64_t GetFirstSector();
  FileSystemDriver::FileObject::Extent GetExtent(uint64_t offset);
  std::vector<AllocatedRange> GetAllocatedRanges(uint64_t offset, uint64_t length);
  // In bytes; 0 for a value that is not stored in such units.
  uint64_t CompressionUnit();

  // How many bytes there were. Short values are kept in memory as they are read; kDirect is for
  // large ones, which would only drive others out.
  enum class Path { kCached, kDirect };
  uint64_t Read(void* buffer, uint64_t offset, uint64_t size, Path path = Path::kCached);
  // An encrypted value as it is stored, whole sectors to the end.
  uint64_t ReadRaw(void* buffer, uint64_t offset, uint64_t size);
  std::vector<uint8_t> ReadAll(uint64_t largest);

  // Makes the value longer where needed and answers how much of `bytes` found room.
  uint64_t Write(const void* bytes, uint64_t offset, uint64_t size, Path path = Path::kCached);
  // Throws "disk full" unless all of it found room.
  void WriteAll(const void* bytes, uint64_t offset, uint64_t size);
  void SetSize(uint64_t size);
  // Makes `value` the whole of it.
  void SetValue(std::span<const uint8_t> value);
  // Of an index or the MFT. Other systems have logs, and may have laid a record into clusters that
  // do not follow each other, where a killed host would leave half of it new: before one that is in
  // use is written, it moves to others. False when there are none.
  bool KeepRecordsWhole(uint64_t offset, uint64_t size);

  // The attribute came, went or was given another form by somebody else.
  void Forget() {
    runs_known_ = false;
    pieces_.clear();
  }

 private:
  enum class WhenFull { kThrow, kTakeWhatIsThere };

  Attribute First();
  // All of them, for changes.
  const RunList& Runs();
  void LoadRuns();
  // Those around a cluster, for reading: damage elsewhere does not matter.
  const RunList& RunsAt(uint64_t vcn);
  Run RunAt(uint64_t vcn);
  RunList ReadPiece(uint64_t first_vcn);
  void ForgetIfUndone();

  void ReadClusters(uint8_t* buffer, uint64_t offset, uint64_t size, Path path);
  void ReadStored(uint8_t* buffer, uint64_t offset, uint64_t size, Path path);
  void ReadEncrypted(uint8_t* buffer, uint64_t offset, uint64_t size);
  void ReadCompressed(uint8_t* buffer, uint64_t offset, uint64_t size);
  uint64_t AllocatedInUnit(uint64_t first_vcn, uint64_t clusters);

  void WriteWithin(const uint8_t* bytes, uint64_t offset, uint64_t size, Path path);
  void WriteClusters(const uint8_t* bytes, uint64_t offset, uint64_t size, uint64_t initialized,
                     Path path);
  bool IsAllocationMap() const;
  void RequireWritable();
  void RaiseInitializedSize(uint64_t size);

  uint64_t Resize(uint64_t size, WhenFull when_full);
  uint64_t ResizeClusters(uint64_t size, WhenFull when_full);
  bool IsMftData() const;
  uint64_t RecordClusters() const;
  void StoreRuns(std::vector<uint8_t> first, uint64_t changed_from);
  void StoreMftPieces(Attribute first, uint64_t new_from);
  bool AddPieces(Attribute first, uint64_t new_from);
  bool MayGetMoreRuns(uint64_t vcn);
  bool MoveRecord(uint64_t vcn, uint64_t clusters);
  bool MoveRecords(uint64_t from, uint64_t to, uint64_t record_clusters);
  void StorePieces(Attribute first, uint64_t changed_from);

  NTFSDriver& driver_;
  BaseFileRecord& file_;
  const AttributeType type_;
  const std::u16string name_;
  RunList runs_;
  bool runs_known_ = false;
  std::map<uint64_t, RunList> pieces_;  // by their first clusters, as long as not all are known
  uint64_t undone_ = 0;                 // when the runs were read
  std::unique_ptr<FileCipher> cipher_;
};

}  // namespace ntfs
