/* zar_api: gets the partitions of a disk-image backup archive ready for mounting, without changing
 * the archive.
 *
 * A host loads libzar_api.so and calls ZarPrepareForMounting. The library's data files (zar_api.msg
 * and zar_api.xml) lie beside it; without them it works, but its error texts, which only its own
 * diagnostics show, are empty.
 *
 * Texts are UTF-16, ended by a NUL. Paths may be absolute ("/backup/disk.zar") or from the current
 * folder on; the current folder is the one in which the process was when the library first needed
 * it. A backslash parts folders as a slash does, so a name that holds one cannot be given.
 *
 * Archives come in two kinds. A container is one file that holds everything. Other archives consist
 * of numbered volumes ("disk.zar", "disk2.zar", ...), of which there may be only one; they grow by
 * further ones. A file is a container when it begins with the bytes ce 24 b9 a2 and the lowest bit
 * of its seventh byte is set.
 *
 * When the environment variable ZAR_TRACE is set to anything while the library is being loaded,
 * every failed call writes to standard error what went wrong, with all causes. Programs that run
 * with more rights than their caller ignore it.
 */
#ifndef ZAR_API_H_
#define ZAR_API_H_

#include <stdint.h>
#include <uchar.h>

#ifdef __cplusplus
extern "C" {
#endif

/* What is to be prepared. The caller owns everything that it points to, and keeps it until the call
 * returns; the library changes none of it. */
typedef struct PrepareForMountingParams {
  /* Null: the archive lies in ordinary folders. Otherwise the volume that holds it, which no system
   * has mounted: the absolute path of a block device ("/dev/sdb1") or of an image file. The library
   * reads its file system itself, and changes the volume only when a flag below is 0. With such a
   * flag the call ends with 31 for a volume that the library can only read:
   * - ReFS of version 1, which Windows 8.1 and Server 2012 make;
   * - NTFS that Windows 8 or newer has left in use: pulled out, or shut down with fast start-up;
   * - ext4 with the feature metadata_csum, as mke2fs makes it today, quota, project or verity.
   * It always does for newer versions of ReFS, and for ext4 with bigalloc, casefold, ea_inode,
   * encrypt, inline_data, large_dir or mmp.
   *
   * The archive's names then lead from the volume's root: "backups/disk.zar". On FAT, NTFS and
   * ReFS, "\" and a leading "C:" mean what they mean on Windows, and letter case does not matter.
   * The mount folder stays an ordinary folder. libtovrel.so must lie beside the library. */
  const char16_t* volume;

  /* A folder that exists. Everything that the call writes goes there, see below. For an archive of
   * volumes it serves one state of the archive: once the archive has been backed up to again, give
   * it a new folder. */
  const char16_t* mount_folder;

  /* The archive's files. The last one tells what kind of archive it is and how its other
   * files are called; the first one's name becomes that of the side files. Volumes are looked for
   * in the last name's folder and in the mount folder only, so a volume that an earlier call wrote
   * to the mount folder must not come last. */
  const char16_t* const* archive_names;
  uint32_t archive_name_count;

  /* How new data is compressed in an archive of volumes: 1 to 11 zlib, 12 fast (the usual choice).
   * Partitions that were stored uncompressed stay so, whatever it says; for the others 0 means 1.
   * With anything else such an archive ends the call with 31. */
  uint32_t mounter_option;

  uint64_t reserved; /* not looked at */

  /* Of a protected archive: one byte that names the scheme, then the key. Null or a length of 0
   * when there is none. The library's copy is wiped before the call returns.
   * - 1, AES: the archive's key of 16, 24 or 32 bytes;
   * - 3, GOST 28147-89: the archive's key of 32 bytes;
   * - 0, not encrypted, but with a password: the password in UTF-8;
   * - 2, the same in older archives: the password in UTF-16, little-endian.
   *
   * The archive's key lies in the archive, locked with passwords or certificates;
   * docs/formats/encryption.md tells how to get it. */
  const uint8_t* key;
  uint32_t key_length;
} PrepareForMountingParams;

/* One partition that is wanted. */
typedef struct MountItem {
  /* In: the partition's index in the archive's list, which also counts points in time and disks and
   * starts at 0; docs/formats/image_list.md tells how to read it. Read the list anew before each
   * call: the same index may mean another partition once the archive has changed, and also while
   * its newest volume is there only in part, since the archive then opens as it was before.
   *
   * Out, after success: the index under which the prepared partition is found. Containers leave it
   * as it is; archives of volumes get a new entry for the partition. When two items name the same
   * partition, the last one gets the new index. */
  uint32_t value;

  /* Set it to 1. An archive of volumes also takes 0 in any item: what is written then goes beside
   * the archive's own volumes instead of into the mount folder. A container refuses that. */
  uint8_t flag;
} MountItem;

/* Prepares the partitions named by `items`, on the calling thread: repairs each, so that it can be
 * mounted whatever state the backup met it in. One whose file system, or a feature of it, the
 * library does not know is prepared as it was stored; when the backup left out some of its files,
 * the call ends with 31.
 *
 * The archive's files stay as they are, byte for byte. What a mount needs besides them is written
 * to the mount folder:
 * - for a container, a file NAME.INDEX.mount for each item, which whoever mounts the partition lays
 *   over it (docs/formats/mount_file.md). NAME is the file name of the first archive name, INDEX
 *   the item's value. One of that name that is there already is replaced;
 * - for an archive of volumes, further volumes. A file there that belongs to something else,
 *   or to a later or earlier state of the archive, is never replaced, since it may hold what a user
 *   wrote: the call fails with 80.
 *
 * 0 is success. Anything else is a Windows error code, among others: 2 a file or the mount folder
 * is missing, 3 a folder above one of them is missing, 4 too few file handles, 5 access denied, 8
 * not enough memory, 19 write-protected, 20 there is no such volume, 32 the archive is in use, 33
 * it is being written to, 80 see above, 126 libtovrel.so is missing, 267 the mount folder is a
 * file, 31 any failure without a code of its own, a full disk often included. After a failure
 * `items` is unchanged; side files of items that were done before it may stay.
 *
 * Several threads may call at once, for different archives. Two calls for one archive at the same
 * time: one of them may fail with 32, seldom both. A process that was forked during a call of
 * another thread must not call itself: it could wait forever. */
uint32_t ZarPrepareForMounting(const PrepareForMountingParams* params, uint32_t item_count,
                               MountItem* items);

#ifdef __cplusplus
}
#endif

#endif /* ZAR_API_H_ */
