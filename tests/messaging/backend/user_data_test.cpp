// Folders of users, and databases in them that fail.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "messaging/engine/user_data_path.h"
#include "messaging/engine/wqx_db_exception_monitor.h"
#include "tests/messaging/backend/long_link_world.h"
#include "tests/support/no_new_files.h"

namespace tessmar::wqx {
namespace {

namespace fs = std::filesystem;

struct UserData : testing::Test {
  const TempFolder data;
  const WQXUserId user{"u", "d"};
  UserFolder folder{data.path, user};

  std::string Next() { return folder.Validate() ? folder.name() : "none"; }
};

TEST_F(UserData, AFolderWithABrokenDatabaseIsGivenUp) {
  EXPECT_EQ(Next(), "u@d");
  EXPECT_EQ(Next(), "u@d");
  for (int i = 1; i < 10; ++i) {
    EXPECT_TRUE(folder.Mark());
    EXPECT_EQ(Next(), nolm::base::Concat("u@d_", i));
  }
  fs::create_directories(data.path + "/u@d_5/database");
  folder.Mark();
  EXPECT_EQ(Next(), "u@d");  // all ten were broken: they went
  EXPECT_EQ(std::distance(fs::directory_iterator(data.path), {}), 1);
}

TEST_F(UserData, AMarkThatStandsBesideAFolderGoesWithIt) {
  std::ofstream(data.path + "/.u@d_readonly");
  EXPECT_EQ(Next(), "u@d");
  EXPECT_EQ(Next(), "u@d");
  std::ofstream(data.path + "/.u@d_readonly");
  EXPECT_EQ(Next(), "u@d_1");
  EXPECT_TRUE(XOJUserDataPathManager::ResetUserData(data.path, user));
  EXPECT_TRUE(fs::is_empty(data.path));
  EXPECT_FALSE(XOJUserDataPathManager::ResetUserData(data.path, user));
}

TEST_F(UserData, AFolderThatCannotBeOpenedJustNowIsNotGivenUp) {
  ASSERT_EQ(Next(), "u@d");
  folder.Mark();
  ASSERT_EQ(Next(), "u@d_1");
  {
    const NoNewFiles shortage;
    EXPECT_EQ(Next(), "u@d_1");
  }
  EXPECT_EQ(Next(), "u@d_1");
  EXPECT_EQ(std::distance(fs::directory_iterator(data.path), {}), 2);
}

// The names of some marks are too long then, and so are those of further folders.
TEST_F(UserData, AUserWithALongIdKeepsHisFolder) {
  for (const std::size_t size : {244, 245, 246, 253}) {
    UserFolder folder(data.path, {std::string(size, 'u'), "d"});
    ASSERT_TRUE(folder.Validate()) << size;
    const std::string first = folder.name();
    EXPECT_TRUE(folder.Validate());
    EXPECT_EQ(folder.name(), first);
    EXPECT_TRUE(folder.Mark());
    EXPECT_TRUE(folder.Validate());
    EXPECT_TRUE(fs::is_empty(folder.path()));
  }
}

TEST_F(UserData, NothingOutsideTheDataPathIsTouched) {
  const std::string outside = data.path + "/victim";
  fs::create_directories(outside);
  fs::create_directories(data.path + "/data");
  for (const WQXUserId& id : {WQXUserId{"../victim", ""}, WQXUserId{"..", "/../../victim"}}) {
    EXPECT_FALSE(UserFolder(data.path + "/data", id).Validate());
    EXPECT_FALSE(XOJUserDataPathManager::ResetUserData(data.path + "/data", id));
  }
  EXPECT_TRUE(fs::exists(outside));
  EXPECT_TRUE(fs::is_empty(data.path + "/data"));
}

struct Usage : WQXUtService {
  bool AddListener(const std::shared_ptr<WQXUtListener>&) override { return false; }
  bool RemoveListener(const std::shared_ptr<WQXUtListener>&) override { return false; }
  void RemoveAllListeners() override {}
  void CommitCount(const std::string&, const std::string& point, double,
                   const WQXUtDimensions& dimensions) override {
    journal.Add(point + (dimensions.empty() ? "" : " " + dimensions.at("code")));
  }
  void CommitStat(const std::string&, const std::string& point, const WQXUtDimensions&,
                  const WQXUtMeasures& measures) override {
    journal.Add(nolm::base::Concat(point, " ", measures.at("code")));
  }
  Journal journal;
};

TEST_F(UserData, ADatabaseThatFailsIsOpenedAnewThenInANewFolder) {
  const auto side = std::make_shared<Side>();
  const auto usage = std::make_shared<Usage>();
  const auto threads = std::make_shared<WQXThreadService>();
  const auto shared_folder = std::make_shared<UserFolder>(data.path, user);
  ASSERT_TRUE(shared_folder->Validate());
  WQXDBExceptionMonitor monitor(shared_folder, side, usage, threads);
  std::vector<std::string> tried;
  const auto open = [&](int code) {
    return [&tried, code](const std::string& folder) {
      tried.push_back(fs::path(folder).filename());
      return std::optional(DBError{.code = code, .message = "text"});
    };
  };
  EXPECT_EQ(monitor.OpenWithRetries(open(5))->code, 104);
  EXPECT_EQ(tried, (std::vector<std::string>{"u@d"}));
  const auto error = monitor.OpenWithRetries(open(11));
  EXPECT_EQ(error->code, 106);
  EXPECT_EQ(error->developerMessage, "text");
  EXPECT_EQ(tried, (std::vector<std::string>{"u@d", "u@d", "u@d", "u@d_1"}));
  EXPECT_EQ(usage->journal.Lines(), std::vector<std::string>{"quorva_RetryFailed 11"});

  monitor.OnDBRuntimeException({.code = 9, .message = "text"});
  monitor.OnDBRuntimeException({.code = 13, .message = "text"});
  monitor.OnDBRuntimeException({.code = 26, .message = "text"});
  EXPECT_EQ(side->journal.With("db", 2), (std::vector<std::string>{"db DB full", "db DB broken"}));
  EXPECT_EQ(usage->journal.With("Error"),
            (std::vector<std::string>{"quorva_DBNormalError 9", "quorva_DBBrokenError 105",
                                      "quorva_DBBrokenError 106"}));
  threads->ReleaseAllThreadsAndWait();
  EXPECT_TRUE(shared_folder->Validate());
  EXPECT_EQ(shared_folder->name(), "u@d_2");
}

}  // namespace
}  // namespace tessmar::wqx
