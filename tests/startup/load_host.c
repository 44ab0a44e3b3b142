// A host that loads the library and unloads it again, many times, and looks whether anything stays
// behind: load_host <libzar_api.so>
//
// A library that has a function UseFiles is also put to use each time.
//
// It works in a folder with a settings file of its own, which the library must not take for its
// own: the registry here gives each settings file another answer, and that shows in PATH.
#include <dirent.h>
#include <dlfcn.h>
#include <malloc.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static int failures = 0;

static void Check(int holds, const char* what) {
  if (holds) return;
  fprintf(stderr, "failed: %s\n", what);
  ++failures;
}

static void Write(const char* name, const char* text) {
  FILE* file = fopen(name, "w");
  if (!file || fputs(text, file) < 0 || fclose(file) != 0) {
    perror(name);
    exit(1);
  }
}

static int CountEntries(const char* folder) {
  int count = 0;
  DIR* entries = opendir(folder);
  while (readdir(entries)) ++count;
  closedir(entries);
  return count;
}

// 0 under a sanitizer, which looks for leaks itself.
static size_t MemoryInUse(void) { return mallinfo2().uordblks; }

static int CountSignalHandlers(void) {
  int count = 0;
  for (int number = 1; number < NSIG; ++number) {
    struct sigaction action;
    if (sigaction(number, NULL, &action) == 0 && action.sa_handler != SIG_DFL) ++count;
  }
  return count;
}

static int IsMapped(const char* library) {
  char line[4096];
  int found = 0;
  FILE* maps = fopen("/proc/self/maps", "r");
  while (fgets(line, sizeof line, maps)) found |= strstr(line, library) != NULL;
  fclose(maps);
  return found;
}

static void LoadAndUnload(const char* library) {
  void* handle = dlopen(library, RTLD_NOW | RTLD_LOCAL);
  if (!handle) {
    fprintf(stderr, "%s\n", dlerror());
    exit(1);
  }
  Check(IsMapped(library), "the library is mapped while it is loaded");
  int (*use)(void) = (int (*)(void))dlsym(handle, "UseFiles");
  Check(!use || use(), "the library does its work");
  dlclose(handle);
  Check(!IsMapped(library), "the library is unmapped after dlclose");
}

int main(int argc, char** argv) {
  char folder[] = "/tmp/zar_load_host_XXXXXX";
  if (argc != 2 || !mkdtemp(folder) || chdir(folder) != 0) return 1;
  const char* const library = argv[1];

  Write("zar_api.xml", "<r><string name='reg_common_components'>Planted</string></r>");
  Write("registry",
        "[Planted]\n"
        "libtovrel.so = /planted/libtovrel.so\n"
        "[Software\\Vantrel\\CommonComponents]\n"
        "libtovrel.so = /installed/libtovrel.so\n");
  setenv("ZAR_REGISTRY", "registry", 1);
  setenv("PATH", "/bin", 1);

  const int threads = CountEntries("/proc/self/task");
  const int files = CountEntries("/proc/self/fd");
  const int handlers = CountSignalHandlers();
  for (int i = 0; i < 10; ++i) LoadAndUnload(library);  // the system's loader fills its caches
  const size_t memory = MemoryInUse();
  const int loads = memory > 0 ? 90 : 10;  // a sanitizer makes each load slow
  for (int i = 0; i < loads; ++i) LoadAndUnload(library);

  const size_t smallest_block = 16;
  Check(MemoryInUse() < memory + loads * smallest_block, "no load leaves memory behind");
  Check(CountEntries("/proc/self/task") == threads, "no thread stays behind");
  Check(CountEntries("/proc/self/fd") == files, "no open file stays behind");
  Check(CountSignalHandlers() == handlers, "no signal handler stays behind");
  Check(strcmp(getenv("PATH"), "/bin:/installed") == 0, "PATH names the installed sibling, once");

  unlink("zar_api.xml");
  unlink("registry");
  rmdir(folder);
  return failures != 0;
}
