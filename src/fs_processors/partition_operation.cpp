/*
 * Runs each operation on a partition from start to end with processors that live no longer than
 * the call. A source is opened by detection or fed with the figures of its record; a target is
 * only placed, and its layout is calculated before anything is written. Results go back to the
 * caller by copying the processor's own record. Formatting, copying and labelling commit the drive
 * before they do so, so a failed commit leaves the caller's figures as they were.
 * ConvertExceptions encloses the work of every public function.
 */
#include "fs_processors/partition_operation.h"

#include "fs_processors/errors.h"
#include "fs_processors/ext/ext_processor.h"
#include "fs_processors/processor_factory.h"

namespace resizer {

namespace {

using Processor = std::unique_ptr<FSProcessor>;

Processor OpenSource(const PartitionInfo& info, const Bitmap& kept_files) {
  if (!info.drive) ThrowInternalError(Here(), "Internal error: source drive not specified");
  Processor processor = DetectProcessor(info);
  // Exclusions are set right after loading, so that the analysis, traversal or fix-up that follows
  // already leaves those files out.
  if (!KeepsAll(kept_files)) processor->SetExcludedFiles(kept_files);
  return processor;
}

// Opens the partition as plain sectors, whatever kind its record names. Nothing is detected; the
// record's figures are handed over once the processor is loaded.
Processor OpenRawSource(const PartitionInfo& info, const Bitmap& kept_files) {
  if (!info.drive) ThrowInternalError(Here(), "Internal error: source drive not specified");
  Processor processor = OpenProcessor(info, FileSystemKind::kNone);
  processor->SetPartitionInfo(info);
  if (!KeepsAll(kept_files)) processor->SetExcludedFiles(kept_files);
  return processor;
}

// Of `parameters.kind` only kNone or not matters here: for a change from FAT16 to FAT32 the source
// is still opened as FAT16.
FileSystemKind KindToOpen(const PartitionInfo& info, const ResizeParameters& parameters) {
  return parameters.kind == FileSystemKind::kNone ? FileSystemKind::kNone : info.kind;
}

// The record itself when its figures are those of what the processor found.
const PartitionInfo* FiguresFor(const PartitionInfo& info, const FSProcessor& processor) {
  // Detection may settle on another kind than the record names, and the old figures would then
  // describe a different file system. The pointer leads to `info` itself, which must stay
  // unchanged while an analysis uses it.
  return info.valid && info.kind == processor.GetKind() ? &info : nullptr;
}

void Analyze(FSProcessor& processor, const PartitionInfo* previous) {
  processor.Analyze({.trust_copies = true, .previous = previous});
}

Processor PlaceTarget(const PartitionInfo& target, CancelFlag* cancel,
                      const ResizeParameters& parameters) {
  if (!target.drive) ThrowInternalError(Here(), "Internal error: destination drive not specified");
  // Works on a copy: the caller's record keeps its own cancel flag and boot record positions if
  // the operation fails.
  PartitionInfo place = target;
  place.cancel = cancel;
  place.boot_record_positions = {};  // of what lies there now
  Processor processor = CreateProcessor(parameters.kind);
  processor->SetPlacement(place, parameters.progress, parameters.progress_counter);
  return processor;
}

// A device with a cache tells only now what it could not store.
void Commit(const FSProcessor& target) {
  // Errors that surface this late are thrown as WriteError, so the operation fails although each
  // single write seemed to succeed.
  if (Common::Error status = CommitDisk(*target.info().drive)) {
    throw WriteError(Here(), std::move(status));
  }
}

// Runs `write`; tells `modified`, which may be null, when it fails after one of the processors
// wrote.
template <typename Action>
void WriteOrReport(std::initializer_list<const FSProcessor*> processors, bool* modified,
                   Action write) {
  // Both processors of a copy are added up, so a write by either of them counts.
  const auto count_written = [&] {
    uint64_t sectors = 0;
    for (const FSProcessor* each : processors) sectors += each->written_sectors();
    return sectors;
  };
  const uint64_t written = count_written();
  try {
    write();
  } catch (...) {
    // Compares with the count at entry: if it was 10 and still is, nothing was written and
    // `*modified` keeps its value. It is never reset to false here, so the caller has to
    // initialise it.
    if (modified && count_written() > written) *modified = true;
    throw;
  }
}

}  // namespace

bool IsSupported(const PartitionInfo& info) {
  return ConvertExceptions([&] {
    if (!HasProcessor(info.kind)) return false;
    try {
      OpenProcessor(info, info.kind);
      return true;
    } catch (const Common::Error& error) {
      // Other errors, a damaged superblock for example, concern the contents and not the format,
      // so the answer is still true.
      return !error.Is(resizer_errors::kUnsupportedFileSystemVersion);
    }
  });
}

void FixupPartition(const PartitionInfo& info, const ResizeParameters& parameters) {
  ConvertExceptions([&] {
    if (!info.drive) ThrowInternalError(Here(), "Internal error: source drive not specified");
    const Processor processor = CreateProcessor(KindToOpen(info, parameters));
    // Load is not called: the processor works from the place and the figures in the record, so
    // these have to be complete.
    processor->SetPlacement(info);
    processor->SetPartitionInfo(info);
    processor->FixupInPlace(parameters);
  });
}

void FixupPartitionWithExclusions(const PartitionInfo& info, const ResizeParameters& parameters,
                                  const Bitmap& kept_files) {
  ConvertExceptions([&] { OpenSource(info, kept_files)->FixupInPlace(parameters); });
}

void AnalyzePartition(PartitionInfo& info, const Bitmap& kept_files) {
  ConvertExceptions([&] {
    const Processor processor = OpenSource(info, kept_files);
    const PartitionInfo* previous = FiguresFor(info, *processor);
    // Without usable figures, those from loading are stored now and survive a failed analysis.
    // Usable ones must stay until the analysis is over, because `previous` points into this same
    // record.
    if (!previous) info = processor->GetInfo();
    Analyze(*processor, previous);
    info = processor->GetInfo();
    info.valid = true;
  });
}

Bitmap AnalyzeSnapshot(Fdisk::SnapshotVolume& volume, PartitionInfo& info) {
  return ConvertExceptions([&] {
    // Sets only drive, start and length. The kind and the probe mask that the caller left in
    // `info` still steer the detection.
    PartitionInfoFromSnapshotDrive(info, &volume);
    const Processor processor = OpenSource(info, kAllFiles);
    processor->AnalyzeWithSnapshot();
    info = processor->GetInfo();
    info.valid = true;
    return processor->GetUsedBlocksWithSnapshot();
  });
}

void FilterFiles(const PartitionInfo& info, FileFilter& filter, uint32_t option,
                 const Bitmap& kept_files) {
  ConvertExceptions([&] { OpenSource(info, kept_files)->TraverseFiles(filter, option, false); });
}

std::unique_ptr<BlockRemapDisk> GetJournalReplayDisk(const PartitionInfo& info) {
  return ConvertExceptions([&] { return OpenSource(info, kAllFiles)->GetJournalReplayDisk(); });
}

std::unique_ptr<BlockRemapDisk> GetExtReplayDisk(const PartitionPlace& place) {
  return ConvertExceptions([&] {
    // Made directly and not by detection, since a PartitionPlace carries neither a kind nor a
    // probe mask.
    Ext4fsProcessor processor;
    processor.SetPlacement(place);
    processor.LoadForReading();
    return processor.GetJournalReplayDisk();
  });
}

void SetVolumeLabel(PartitionInfo& info, const ResizeParameters& parameters, bool* modified) {
  ConvertExceptions([&] {
    const Processor processor = OpenSource(info, kAllFiles);
    WriteOrReport({processor.get()}, modified, [&] {
      processor->SetVolumeLabel(parameters);
      // The commit belongs inside, so that a failure to flush the cache also sets `modified` once
      // the label was written.
      Commit(*processor);
    });
    // Takes over the label alone: this processor was loaded but not analysed, and its other
    // figures could replace better ones in `info`.
    info.label = processor->GetInfo().label;
  });
}

void FormatPartition(PartitionInfo& target, const ResizeParameters& parameters) {
  ConvertExceptions([&] {
    const Processor processor = PlaceTarget(target, target.cancel, parameters);
    // A null source asks for an empty file system. WriteMetadata needs the layout that is
    // calculated here.
    processor->CalculateParameters(parameters, nullptr);
    processor->WriteMetadata();
    Commit(*processor);
    target = processor->GetInfo();
    target.valid = true;
  });
}

void CopyPartition(PartitionInfo& target, const PartitionInfo& source,
                   const ResizeParameters& parameters, const Bitmap& kept_files, bool* modified) {
  ConvertExceptions([&] {
    const bool raw = parameters.kind == FileSystemKind::kNone;
    const Processor from = raw ? OpenRawSource(source, kept_files) : OpenSource(source, kept_files);
    Analyze(*from, FiguresFor(source, *from));

    // The source's cancel flag governs both sides; one in the target's record is ignored.
    const Processor to = PlaceTarget(target, source.cancel, parameters);
    to->CalculateParameters(parameters, from.get());
    const bool overlap = to->Overlaps(*from);
    if (overlap) {  // half a move would leave neither the old partition nor the new one
      from->ResetCancelFlag();
      to->ResetCancelFlag();
    }
    // Without an overlap null is passed, and `*modified` stays as it was even if the target is
    // half written.
    WriteOrReport({to.get(), from.get()}, overlap ? modified : nullptr, [&] {
      to->CopyFrom(*from);
      Commit(*to);
    });
    target = to->GetInfo();
    target.valid = true;
  });
}

void CalculateTargetParameters(PartitionInfo& target, const PartitionInfo& source,
                               const ResizeParameters& parameters) {
  ConvertExceptions([&] {
    const FileSystemKind kind = KindToOpen(source, parameters);
    // A record that carries the error of an earlier analysis has no figures to build on. A raw
    // calculation does not need them and goes on.
    if (kind != FileSystemKind::kNone && source.error) throw ResizeImpossible(Here());
    const Processor from = CreateProcessor(kind);
    from->SetPartitionInfo(source);

    // Only the sector size and the length are taken from `target`. The drive stays null, so this
    // processor has nothing to read or write.
    PartitionInfo place;
    place.sector_size = target.sector_size;
    place.sector_count = target.sector_count;
    const Processor to = CreateProcessor(parameters.kind);
    to->SetPlacement(place);
    to->CalculateParameters(parameters, from.get());
    target = to->GetInfo();
    // The result is calculated from the source's figures and can be no more complete than they
    // are.
    target.valid = source.valid;
  });
}

void CollectBackupData(Fdisk::SnapshotVolume& volume, PartitionInfo& info, FileFilter* filter,
                       const BackupOptions& options, BackupData& data) {
  ConvertExceptions([&] {
    PartitionInfoFromSnapshotDrive(info, &volume);
    const Processor processor = OpenSource(info, data.kept_files);
    // Page files and chunk size are settled before the traversal and the hash that follow.
    processor->SetExcludePagefiles(options.exclude_page_files);
    processor->SetHashChunkSize(options.hash_chunk_size);
    if (filter) processor->TraverseFiles(*filter, options.entry_number, true);
    processor->GetIncrementalHash(data.hash);
    data.bitmaps = processor->TakeMetadataBitmaps();
    // With a filter, its choice replaces the set that the partition was opened with. Without one,
    // the caller's set stays.
    if (filter) data.kept_files = processor->TakeExclusions();
    info = processor->GetInfo();
    data.used_blocks = processor->GetUsedBlocks();
    data.region_boundaries = processor->GetRegionBoundaries();
  });
}

}  // namespace resizer
