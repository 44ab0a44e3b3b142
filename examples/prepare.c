/* Prepares partitions of a backup archive for mounting:
 *
 *   prepare [options] MOUNT_FOLDER ITEM[,ITEM...] ARCHIVE_FILE...
 *
 *   -v VOLUME     the archive lies in this block device or image file, which is not mounted
 *   -k KEY_FILE   the archive is encrypted; the file holds the scheme's byte and the key
 *   -b            new volumes go beside the archive's own, not to the mount folder
 *
 * It prints the index under which each prepared partition is found.
 *
 *   cc prepare.c -Iinclude -Llib -lzar_api -Wl,-rpath,lib -o prepare
 */
#include <locale.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

#include "zar_api.h"

/* The library takes UTF-16. The caller frees the text. */
static char16_t* ToUtf16(const char* text) {
  const char* end = text + strlen(text) + 1;
  char16_t* result = calloc((size_t)(end - text), sizeof(char16_t));
  char16_t* next = result;
  mbstate_t state = {0};
  while (result && text < end) {
    const size_t length = mbrtoc16(next++, text, (size_t)(end - text), &state);
    if (length == 0) return result;     /* the NUL at the end */
    if (length == (size_t)-3) continue; /* the second half of a character */
    if (length > (size_t)(end - text)) break;
    text += length;
  }
  fprintf(stderr, "A name cannot be converted.\n");
  exit(2);
}

/* Reads the key's file and gives its length; 0 when it cannot be read. */
static uint32_t ReadKey(const char* path, uint8_t* key, size_t size) {
  FILE* file = fopen(path, "rb");
  if (!file) return 0;
  const size_t length = fread(key, 1, size, file);
  fclose(file);
  return (uint32_t)length;
}

int main(int argc, char** argv) {
  PrepareForMountingParams params = {0};
  char16_t* volume = NULL;
  uint8_t key[64];
  uint8_t to_mount_folder = 1;
  int usable = setlocale(LC_CTYPE, "C.UTF-8") != NULL;
  for (int option; (option = getopt(argc, argv, "v:k:b")) != -1;) {
    if (option == 'v') {
      free(volume);
      params.volume = volume = ToUtf16(optarg);
    } else if (option == 'k') {
      params.key = key;
      params.key_length = ReadKey(optarg, key, sizeof(key));
      usable = usable && params.key_length > 0;
    } else if (option == 'b') {
      to_mount_folder = 0;
    } else {
      usable = 0;
    }
  }
  argc -= optind;
  argv += optind;
  if (!usable || argc < 3) {
    fprintf(stderr,
            "Usage: prepare [-v VOLUME] [-k KEY_FILE] [-b] MOUNT_FOLDER ITEM[,ITEM...] "
            "ARCHIVE_FILE...\n");
    return 2;
  }

  MountItem items[64] = {{0}};
  uint32_t item_count = 0;
  for (char* number = strtok(argv[1], ","); number && item_count < 64; number = strtok(NULL, ",")) {
    items[item_count].value = (uint32_t)strtoul(number, NULL, 10);
    items[item_count++].flag = to_mount_folder;
  }

  const int name_count = argc - 2;
  const char16_t** names = calloc((size_t)name_count, sizeof(*names));
  if (!names) return 2;
  for (int i = 0; i < name_count; ++i) names[i] = ToUtf16(argv[i + 2]);
  char16_t* mount_folder = ToUtf16(argv[0]);

  params.mount_folder = mount_folder;
  params.archive_names = names;
  params.archive_name_count = (uint32_t)name_count;
  params.mounter_option = 12;
  const uint32_t result = ZarPrepareForMounting(&params, item_count, items);

  if (result == 0) {
    for (uint32_t i = 0; i < item_count; ++i) printf("%u\n", (unsigned)items[i].value);
  } else {
    fprintf(stderr, "The archive could not be prepared: error %u\n", (unsigned)result);
  }
  for (int i = 0; i < name_count; ++i) free((void*)names[i]);
  free(names);
  free(mount_folder);
  free(volume);
  return result == 0 ? 0 : 1;
}
