#include "sqlite-ext/codec_vfs.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

#include "sqlite-ext/halvern_sqlite.h"

namespace sqlite_ext {
namespace {

using Offset = sqlite3_int64;

constexpr int kFindFile = 0x48414c56;  // a file control of our own: which State a file has
constexpr int kBlock = PageCipher::kBlock;
constexpr int kSmallestPage = 512, kLargestPage = 65536;
constexpr int kWalHeader = 32, kFrameHeader = 24;

// The first block of every database. The header of a journal holds it too, enciphered, in bytes that SQLite
// leaves zero: there it tells which key the journal has.
constexpr unsigned char kMagic[kBlock + 1] = "SQLite format 3";
constexpr unsigned char kNoMark[kBlock] = {};
constexpr int kMarkAt = 28;
constexpr unsigned char kJournalMagic[] = {0xd9, 0xd5, 0x05, 0xf9, 0x20, 0xa1, 0x63, 0xd7};

sqlite3_vfs* g_below = nullptr;  // the VFS that does the work

thread_local std::shared_ptr<const PageCipher> t_next_key;

struct State {
  enum { kOther, kDatabase, kWal, kJournal } kind = kOther;
  sqlite3_file* below = nullptr;
  PageKeys keys;              // of a database
  State* database = nullptr;  // of a WAL or a journal, whose keys are those of its database
  sqlite3** connection = nullptr;
  int wal_page = 0;  // the size of the pages in a WAL, once it is known
  std::vector<unsigned char> buffer;

  const PageKeys& Keys() const { return database ? database->keys : keys; }
  bool IsPlain() const { return !Keys().read && !Keys().write; }
};

// Stands before the file of the VFS below, in memory that SQLite provides.
struct File : sqlite3_file {
  State* state;
};
State& StateOf(sqlite3_file* file) { return *static_cast<File*>(file)->state; }

// A method that only passes its call on.
template <auto kMethod>
struct PassOn;
template <class R, class... Args, R (*sqlite3_io_methods::*kMethod)(sqlite3_file*, Args...)>
struct PassOn<kMethod> {
  static R Call(sqlite3_file* file, Args... args) {
    sqlite3_file* const below = StateOf(file).below;
    return (below->pMethods->*kMethod)(below, args...);
  }
};
template <class R, class... Args, R (*sqlite3_vfs::*kMethod)(sqlite3_vfs*, Args...)>
struct PassOn<kMethod> {
  static R Call(sqlite3_vfs*, Args... args) { return (g_below->*kMethod)(g_below, args...); }
};

int ReadBelow(State& state, void* bytes, int size, Offset offset) {
  return state.below->pMethods->xRead(state.below, bytes, size, offset);
}

// Which of `size` bytes at `offset` are page data. False when they aren't whole blocks from one page, which
// SQLite never asks for. It does ask for the beginning of a page, while it doesn't know how large pages are.
struct Range {
  int begin = 0, size = 0;
};
bool FindPageData(State& state, int size, Offset offset, Range* range) {
  switch (state.kind) {
    case State::kOther:
      return true;
    case State::kDatabase:
      *range = {0, size};
      return offset % kBlock == 0 && size % kBlock == 0;
    case State::kJournal:
      // A record is a number of four bytes, the page, and a checksum of four.
      if (offset % 8 == 4 && size >= kSmallestPage && std::has_single_bit(unsigned(size))) *range = {0, size};
      return true;
    case State::kWal:
      break;
  }
  if (offset < kWalHeader) return size <= kWalHeader;
  if (state.wal_page == 0) {
    unsigned char header[kWalHeader];
    if (ReadBelow(state, header, kWalHeader, 0) != SQLITE_OK) return false;
    const int page = header[8] << 24 | header[9] << 16 | header[10] << 8 | header[11];
    if (page < kSmallestPage || page > kLargestPage) return false;
    state.wal_page = page;
  }
  const int page = state.wal_page, in_frame = static_cast<int>((offset - kWalHeader) % (kFrameHeader + page));
  if (in_frame + size <= kFrameHeader) return true;
  *range = {kFrameHeader - in_frame, size - (kFrameHeader - in_frame)};
  return range->begin >= 0 && range->size <= page && range->size % kBlock == 0;
}

bool KeyFits(State& state);

int Read(sqlite3_file* file, void* out, int size, Offset offset) {
  State& state = StateOf(file);
  if (state.kind == State::kOther || state.IsPlain()) return ReadBelow(state, out, size, offset);
  // The header of a WAL is read when its frames are to be counted. The key may have changed since it was
  // opened.
  if (state.kind == State::kWal && offset == 0 && !KeyFits(state)) return SQLITE_NOTADB;

  // SQLite looks at a few fields of the first page: whole blocks are read for it.
  const bool database = state.kind == State::kDatabase;
  const int before = database ? static_cast<int>(offset % kBlock) : 0;
  const int whole = database ? (before + size + kBlock - 1) / kBlock * kBlock : size;
  offset -= before;
  auto* bytes = static_cast<unsigned char*>(out);
  if (whole != size) {
    state.buffer.resize(whole);
    bytes = state.buffer.data();
  }
  const int code = ReadBelow(state, bytes, whole, offset);
  int there = whole;
  if (code == SQLITE_IOERR_SHORT_READ && database) {  // SQLite uses what there is, and the zeros behind it
    Offset end = 0;
    if (state.below->pMethods->xFileSize(state.below, &end) != SQLITE_OK) return SQLITE_IOERR_READ;
    there = static_cast<int>(std::clamp<Offset>(end - offset, 0, whole)) / kBlock * kBlock;
  } else if (code != SQLITE_OK) {
    return code;
  }

  Range range;
  if (!FindPageData(state, there, offset, &range)) return SQLITE_IOERR_READ;
  const auto& key = state.Keys().read;
  if (key && range.size && !key->Decipher(bytes + range.begin, range.size)) return SQLITE_IOERR_READ;
  if (bytes != out) std::memcpy(out, bytes + before, size);
  return code;
}

int Write(sqlite3_file* file, const void* in, int size, Offset offset) {
  State& state = StateOf(file);
  const auto write = [&](const void* bytes) {
    return state.below->pMethods->xWrite(state.below, bytes, size, offset);
  };
  if (state.kind == State::kWal) {
    // While the key changes, there is a WAL only where it couldn't be removed. It has no place for two keys.
    if (state.Keys().read != state.Keys().write) return SQLITE_READONLY_DIRECTORY;
    if (offset == 0) state.wal_page = 0;  // a new header may name another size
  }
  if (state.kind == State::kOther || state.IsPlain()) return write(in);

  const auto& key = state.kind == State::kDatabase ? state.keys.write : state.Keys().read;
  Range range;
  if (!FindPageData(state, size, offset, &range)) return SQLITE_IOERR_WRITE;
  const bool journal_header = state.kind == State::kJournal && offset % 8 == 0 && size >= kSmallestPage;
  if (!key || (range.size == 0 && !journal_header)) return write(in);

  const auto* bytes = static_cast<const unsigned char*>(in);
  state.buffer.assign(bytes, bytes + size);
  if (journal_header) {
    std::memcpy(&state.buffer[kMarkAt], kMagic, kBlock);
    range = {kMarkAt, kBlock};
  }
  if (!key->Encipher(&state.buffer[range.begin], range.size)) return SQLITE_IOERR_WRITE;
  return write(state.buffer.data());
}

int Close(sqlite3_file* file) {
  const std::unique_ptr<State> state(&StateOf(file));
  return state->below->pMethods->xClose(state->below);
}

// The flag keeps SQLite from filling up sectors, and with it from writing pages of the WAL in parts.
int DeviceCharacteristics(sqlite3_file* file) {
  const int below = PassOn<&sqlite3_io_methods::xDeviceCharacteristics>::Call(file);
  return StateOf(file).IsPlain() ? below : below | SQLITE_IOCAP_POWERSAFE_OVERWRITE;
}

std::string Unhex(const char* text) {
  std::string bytes;
  unsigned char byte = 0;
  for (const char* end = text + std::strlen(text);
       end - text >= 2 && std::from_chars(text, text + 2, byte, 16).ptr == text + 2; text += 2)
    bytes += static_cast<char>(byte);
  return bytes;
}

// The pragmas that set or change a key. Others are SQLite's.
int Pragma(State& state, const char* name, const char* value, char** answer) {
  struct Entry {
    const char* name;
    bool hex;
    int (*apply)(sqlite3*, const void*, int);
  };
  static constexpr Entry kPragmas[] = {{"key", false, sqlite3_key},
                                       {"hexkey", true, sqlite3_key},
                                       {"rekey", false, sqlite3_rekey},
                                       {"hexrekey", true, sqlite3_rekey}};
  const auto* pragma = std::find_if(std::begin(kPragmas), std::end(kPragmas), [&](const Entry& entry) {
    return sqlite3_stricmp(name, entry.name) == 0;
  });
  if (pragma == std::end(kPragmas) || !state.connection) return SQLITE_NOTFOUND;
  sqlite3* const db = *state.connection;
  int code = SQLITE_ERROR;
  if (KeysOf(db) != &state.keys) {
    *answer = sqlite3_mprintf("only the main database takes a key in a pragma");
  } else {
    const std::string key = !value ? "" : pragma->hex ? Unhex(value) : value;
    code = pragma->apply(db, key.data(), static_cast<int>(key.size()));
    *answer = sqlite3_mprintf("%s", code == SQLITE_OK ? "ok" : sqlite3_errstr(code));
  }
  return code;
}

int FileControl(sqlite3_file* file, int operation, void* argument) {
  State& state = StateOf(file);
  if (operation == kFindFile) {
    *static_cast<State**>(argument) = &state;
    return SQLITE_OK;
  }
  if (operation == SQLITE_FCNTL_PDB) state.connection = static_cast<sqlite3**>(argument);
  if (operation == SQLITE_FCNTL_PRAGMA && state.kind == State::kDatabase) {
    auto** const texts = static_cast<char**>(argument);
    const int code = Pragma(state, texts[1], texts[2], &texts[0]);
    if (code != SQLITE_NOTFOUND) return code;
  }
  return PassOn<&sqlite3_io_methods::xFileControl>::Call(file, operation, argument);
}

template <auto kMethod>
constexpr auto kPassOn = PassOn<kMethod>::Call;
using Io = sqlite3_io_methods;
constexpr Io kMethods = {
    2,  // without mapping, which would show the pages as they are on the disk
    Close,
    Read,
    Write,
    kPassOn<&Io::xTruncate>,
    kPassOn<&Io::xSync>,
    kPassOn<&Io::xFileSize>,
    kPassOn<&Io::xLock>,
    kPassOn<&Io::xUnlock>,
    kPassOn<&Io::xCheckReservedLock>,
    FileControl,
    kPassOn<&Io::xSectorSize>,
    DeviceCharacteristics,
    kPassOn<&Io::xShmMap>,
    kPassOn<&Io::xShmLock>,
    kPassOn<&Io::xShmBarrier>,
    kPassOn<&Io::xShmUnmap>,
    nullptr,
    nullptr,
};
// For files that share no memory between processes. SQLite makes no WAL for them.
constexpr Io kOldMethods = [] {
  Io methods = kMethods;
  methods.iVersion = 1;
  return methods;
}();

// SQLite's checksums cover plain bytes. With a wrong key a WAL or a journal would look empty, and be deleted
// with all that was committed, or is to be rolled back: so neither opens unless the key fits. For a WAL the
// database tells. A journal tells itself, since a change of keys that was broken off has rewritten the
// database already.
bool KeyFits(State& state) {
  const auto& key = state.database->keys.read;
  unsigned char block[kBlock];
  if (state.kind == State::kWal) {
    if (ReadBelow(*state.database, block, kBlock, 0) != SQLITE_OK) return true;  // empty: nothing to lose
  } else {
    unsigned char magic[sizeof kJournalMagic];
    if (ReadBelow(state, magic, sizeof magic, 0) != SQLITE_OK ||
        std::memcmp(magic, kJournalMagic, sizeof magic) != 0 ||
        ReadBelow(state, block, kBlock, kMarkAt) != SQLITE_OK)
      return true;  // not in use
    if (!key) return std::memcmp(block, kNoMark, kBlock) == 0;
  }
  return (!key || key->Decipher(block, kBlock)) && std::memcmp(block, kMagic, kBlock) == 0;
}

int Open(sqlite3_vfs*, const char* name, sqlite3_file* out, int flags, int* out_flags) {
  File& file = *static_cast<File*>(out);
  file.pMethods = nullptr;
  auto state = std::make_unique<State>();
  state->below = static_cast<sqlite3_file*>(&file + 1);
  if (flags & (SQLITE_OPEN_MAIN_DB | SQLITE_OPEN_TEMP_DB)) {
    state->kind = State::kDatabase;
    const char* const hex = flags & SQLITE_OPEN_MAIN_DB ? sqlite3_uri_parameter(name, "hexkey") : nullptr;
    if (t_next_key)
      state->keys.read = std::move(t_next_key);
    else if (const std::string key = hex ? Unhex(hex) : ""; !key.empty())
      state->keys.read = std::make_shared<PageCipher>(key);
    state->keys.write = state->keys.read;
  } else if (flags & (SQLITE_OPEN_WAL | SQLITE_OPEN_MAIN_JOURNAL)) {
    // Asked for this way, it is also found below a VFS that somebody has put over this one.
    sqlite3_file* const database = sqlite3_database_file_object(name);
    database->pMethods->xFileControl(database, kFindFile, &state->database);
    if (state->database) state->kind = flags & SQLITE_OPEN_WAL ? State::kWal : State::kJournal;
  }

  int code = g_below->xOpen(g_below, name, state->below, flags, out_flags);
  if (code == SQLITE_OK && state->database && !KeyFits(*state)) code = SQLITE_NOTADB;
  if (code != SQLITE_OK) {
    if (state->below->pMethods) state->below->pMethods->xClose(state->below);
    return code;
  }
  const Io& below = *state->below->pMethods;
  file.pMethods = below.iVersion >= 2 && below.xShmMap ? &kMethods : &kOldMethods;
  file.state = state.release();
  return SQLITE_OK;
}

template <auto... kPassedOn>
void TakeOver(sqlite3_vfs& vfs) {
  ((vfs.*kPassedOn = vfs.*kPassedOn ? kPassOn<kPassedOn> : nullptr), ...);
}

sqlite3_vfs* MakeVfs() {
  static sqlite3_vfs vfs;
  g_below = sqlite3_vfs_find(nullptr);
  if (!g_below) return nullptr;
  vfs = *g_below;
  vfs.pNext = nullptr;
  vfs.zName = kVfsName;
  vfs.szOsFile += sizeof(File);
  vfs.xOpen = Open;
  using Vfs = sqlite3_vfs;
  TakeOver<&Vfs::xDelete, &Vfs::xAccess, &Vfs::xFullPathname, &Vfs::xDlOpen, &Vfs::xDlError, &Vfs::xDlSym,
           &Vfs::xDlClose, &Vfs::xRandomness, &Vfs::xSleep, &Vfs::xCurrentTime, &Vfs::xGetLastError>(vfs);
  if (vfs.iVersion >= 2) TakeOver<&Vfs::xCurrentTimeInt64>(vfs);
  if (vfs.iVersion >= 3) TakeOver<&Vfs::xSetSystemCall, &Vfs::xGetSystemCall, &Vfs::xNextSystemCall>(vfs);
  return &vfs;
}

}  // namespace

int RegisterCodecVfs(bool as_default) {
  if (const int code = sqlite3_initialize(); code != SQLITE_OK) return code;
  static std::mutex mutex;
  static sqlite3_vfs* vfs = nullptr;
  const std::lock_guard lock(mutex);
  const bool known = vfs != nullptr;
  if (!known) vfs = MakeVfs();
  if (!vfs) return SQLITE_ERROR;
  return known && !as_default ? SQLITE_OK : sqlite3_vfs_register(vfs, as_default);
}

PageKeys* KeysOf(sqlite3* db) {
  State* state = nullptr;
  sqlite3_file_control(db, "main", kFindFile, &state);
  return state ? &state->keys : nullptr;
}

KeyForNextDatabase::KeyForNextDatabase(std::string_view key) {
  if (!key.empty()) t_next_key = std::make_shared<PageCipher>(key);
}
KeyForNextDatabase::~KeyForNextDatabase() { t_next_key = nullptr; }

}  // namespace sqlite_ext
