/*
 * Checks the error value: what it reports of its code, text and fields, how causes are chained and
 * shared between copies, and how a status within the chain becomes the number given to the host.
 * Copies behave as separate values even while they share links, also across threads.
 */
#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "kernel/errors/last_error.h"
#include "kernel/errors/message_table.h"
#include "kernel/errors/status.h"
#include "platform/last_error.h"

using Common::Error;
using Kernel::General::Error::StatusSearch;

namespace {

TEST(Error, SaysWhatItWasMadeWith) {
  const Error error(Here(), file_errors::kOpenFailed,
                    {{"path", u"C:\\a"}, {"function", "CreateFileW"}, {"VolumeId", uint64_t{7}}});
  EXPECT_EQ(error.Code(), 0x40007u);
  EXPECT_EQ(error.WideField("path"), u"C:\\a");
  EXPECT_EQ(error.NarrowField("function"), "CreateFileW");
  EXPECT_EQ(error.IntegerField("VolumeId"), 7u);
  // A field of another type counts as 0, and an unknown name as empty text; names must match in
  // full, so "pat" does not find "path".
  EXPECT_EQ(error.IntegerField("path"), 0u);
  EXPECT_EQ(error.WideField("pat"), u"");
  EXPECT_EQ(error.FieldNames(), "path,function,VolumeId,$module");
  EXPECT_FALSE(error.NarrowField("$module").empty());
  // A lone 0xfc is not valid UTF-8, yet it must come out as a character instead of being lost.
  EXPECT_EQ(Error(Here(), 1, "tex\xfc").Describe(), u"texü");

  EXPECT_FALSE(Error(Here(), 0, u"success has no text"));
  EXPECT_EQ(Error().Code(), 0u);
}

TEST(Error, TakesItsTextFromTheMessageFile) {
  const auto text = [] { return Error(Here(), CodedMessage{5, 1}).Describe(); };
  EXPECT_EQ(text(), u"");
  // The numbers are where each message starts; it runs to the next zero. Message 1 starts at 2,
  // which gives "bc". The table is shared by the whole process, so it is cleared again afterwards.
  MessageTable::Fill({u'a', 0, u'b', u'c', 0}, {0, 2});
  EXPECT_EQ(text(), u"bc");
  MessageTable::Clear();
}

TEST(Error, SettingACauseLeavesOtherHoldersAlone) {
  Error error(Here(), 1, u"head");
  error.SetSuberror(Error(Here(), 2));
  const Error before = error;
  error.SetSuberror(Error(Here(), 3));
  EXPECT_EQ(before.Suberror().Code(), 2u);
  EXPECT_EQ(error.Suberror().Code(), 3u);
  EXPECT_EQ(error.Describe(), u"head");

  // Linking the error to itself would close a loop. Its former value becomes the cause instead, so
  // the chain is now 1, 1, 3.
  error.SetSuberror(error);  // wraps what it was
  EXPECT_EQ(error.Suberror().Suberror().Code(), 3u);
  error.SetSuberror({});
  EXPECT_FALSE(error.Suberror());

  Error empty;
  // An error without a code has nothing to wrap with, so it turns into the cause itself.
  empty.SetSuberror(before);
  EXPECT_EQ(empty.Code(), 1u);
}

// There is nothing to compare: the test passes if the chain is released at all. Releasing each
// link from within the one before would nest a million calls and exhaust the stack.
TEST(Error, ReleasesAChainOfAMillionLinks) {
  Error chain;
  for (int i = 0; i < 1'000'000; ++i) {
    Error outer(Here(), 1);
    outer.SetSuberror(std::move(chain));
    chain = std::move(outer);
  }
}

TEST(Error, ThreadsShareAChain) {
  Error chain(Here(), 1, u"shared");
  chain.AddWin32Status(5);
  // Each thread gets its own copy of the captured error, but the links behind it are shared.
  // Changing the cause of a copy must not reach them, or a later round would no longer find status
  // 5.
  const auto use = [chain] {
    for (int i = 0; i < 20'000; ++i) {
      Error copy = chain;
      EXPECT_EQ(HostResult(copy), 5u);
      copy.SetSuberror(Error(Here(), 2));
      EXPECT_EQ(copy.Suberror().Code(), 2u);
    }
  };
  std::thread first(use), second(use);
  chain = {};  // the threads hold the last references
  first.join();
  second.join();
}

TEST(Status, BecomesTheHostsResult) {
  const auto win32 = [](int32_t status) {
    return [=](Error& error) { error.AddWin32Status(status); };
  };
  const auto hresult = [](uint32_t status) {
    return [=](Error& error) { error.AddHresultStatus(status); };
  };
  const auto nt = [](uint32_t status) { return [=](Error& error) { error.AddNtStatus(status); }; };
  // `stored` is the status found in the chain, `result` what the host gets. A Win32 status keeps
  // its low 16 bits under 0x8007, so 0x10002 becomes 0x80070002 and then 2. Statuses without such
  // a form, like 0x80004005, give the general failure 31, and an NT status is marked with
  // 0x10000000.
  const struct {
    std::function<void(Error&)> add;
    uint32_t stored, result;
  } cases[] = {
      {win32(5), 0x80070005, 5},
      {win32(0x10002), 0x80070002, 2},
      {win32(static_cast<int32_t>(0x80070020)), 0x80070020, 32},
      {hresult(0x80070070), 0x80070070, 112},
      {hresult(0x80004005), 0x80004005, 31},
      {nt(0xc0000034), 0xd0000034, 31},
      {[](Error&) {}, 0x8000ffff, 31},
      // A caught error is never success, whatever its status says.
      {win32(0), 0, 31},
      {win32(0x10000), 0x80070000, 31},
      {hresult(1), 1, 31},
  };
  for (const auto& [add, stored, result] : cases) {
    // The status sits in the cause, under an error that has none, so the search has to go down the
    // chain.
    Error cause(Here(), 7);
    add(cause);
    Error error(Here(), 8);
    error.SetSuberror(cause);
    EXPECT_EQ(StatusSearch::Run(error), stored);
    EXPECT_EQ(HostResult(error), result) << std::hex << stored;
  }
  // No error at all has status 0, but the host result is a failure even then.
  EXPECT_EQ(StatusSearch::Run({}), 0u);
  EXPECT_EQ(HostResult({}), 31u);
}

TEST(Status, ComesFromTheLastErrorAndHasTheSystemsText) {
  platform::SetLastError(platform::ERROR_ACCESS_DENIED);
  const Error error = MakeLastError(Here(), 9);
  EXPECT_EQ(error.Code(), 9u);
  EXPECT_EQ(HostResult(error), 5u);
  EXPECT_EQ(error.Suberror().Describe(), u"Permission denied");
  // A single line loses its closing full stop and line break; with several lines the full stops
  // stay and the breaks become plain newlines.
  EXPECT_EQ(TrimSystemText(u"Denied.\r\n"), u"Denied");
  EXPECT_EQ(TrimSystemText(u"One.\r\nTwo.\r\n"), u"One.\nTwo.");
}

}  // namespace
