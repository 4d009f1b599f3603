#include "core/tests/hex.h"
#include "store/tests/vault_fixture.h"

#include <fstream>
#include <numeric>

namespace velmo {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Problem = PinError::Problem;

namespace {

std::optional<Problem> problem(const auto& result) {
    return result ? std::nullopt : std::optional(result.error().problem);
}

std::optional<StoreError::Key::Problem> key_problem(const auto& result) {
    const auto* key = result ? nullptr : result.error().template as<StoreError::Key>();
    return key ? std::optional(key->problem) : std::nullopt;
}

} // namespace

TEST_F(VaultTest, OpensTheAccountOfThisUserOnly) {
    EXPECT_EQ(name_in(*vault.open_account().value()), "Ada");

    fs::rename(user.path() / "keys", user.path() / "elsewhere");
    EXPECT_EQ(key_problem(vault.open_account()), StoreError::Key::Problem::NotInKeyring);
    fs::rename(user.path() / "elsewhere", user.path() / "keys");

    std::ofstream(file("velmo.key")) << "no key";
    EXPECT_EQ(key_problem(vault.open_account()), StoreError::Key::Problem::Damaged);
}

TEST_F(VaultTest, NeverMakesAKeyForADatabaseThatHasOne) {
    fs::rename(file("velmo.key"), file("moved"));
    for (int attempt = 0; attempt < 2; ++attempt) {
        EXPECT_EQ(key_problem(vault.open_account()), StoreError::Key::Problem::Missing);
        EXPECT_EQ(problem(vault.set_pin({}, "111111")), Problem::Store);
        EXPECT_FALSE(exists("velmo.key"));
    }
    fs::rename(file("moved"), file("velmo.key"));
    EXPECT_EQ(name_in(*vault.open_account().value()), "Ada");
}

TEST_F(VaultTest, TheAccountOnlyOpensWithItsPin) {
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    EXPECT_TRUE(vault.has_pin());
    EXPECT_FALSE(exists("velmo.key"));
    EXPECT_EQ(fs::file_size(file("a.wrap")), 60U);
    EXPECT_EQ(fs::file_size(file("vault.salt")), 16U);
    EXPECT_TRUE(vault.open_account().error().is<StoreError::Locked>());

    auto opened = vault.unlock_with_pin("111111").value();
    EXPECT_EQ(name_in_main(opened.main), "Ada");
    EXPECT_FALSE(opened.secret);

    EXPECT_EQ(problem(vault.set_pin({}, "222222")), Problem::Wrong);
    EXPECT_EQ(problem(vault.set_pin("000000", "222222")), Problem::Wrong);
    ASSERT_TRUE(vault.set_pin("111111", "222222"));
    EXPECT_EQ(problem(vault.unlock("111111")), Problem::Wrong);
    EXPECT_EQ(vault.unlock("222222").value(), opened.main); // the database keeps its key

    EXPECT_EQ(problem(vault.remove_pin("111111")), Problem::Wrong);
    ASSERT_TRUE(vault.remove_pin("222222"));
    EXPECT_EQ(name_in(*vault.open_account().value()), "Ada");
    EXPECT_EQ(problem(vault.unlock_with_pin("222222")), Problem::NoPin);
}

TEST_F(VaultTest, APinIsSixDigits) {
    for (auto text : {"", "12345", "1234567", "12345 ", " 12345", "12a456", "-12345", "١٢٣"}) {
        EXPECT_EQ(problem(vault.set_pin({}, text)), Problem::BadFormat) << text;
        EXPECT_FALSE(vault.has_pin());
    }
}

TEST_F(VaultTest, TheSecretPinOpensBothAccounts) {
    EXPECT_EQ(problem(vault.set_secret_pin("333333", "111111")), Problem::NotSet);
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    EXPECT_EQ(problem(vault.set_secret_pin("33333", "111111")), Problem::BadFormat);
    EXPECT_EQ(problem(vault.set_secret_pin("333333", "000000")), Problem::Wrong);
    EXPECT_EQ(problem(vault.set_secret_pin("111111", "111111")), Problem::OtherAccount);
    ASSERT_TRUE(vault.set_secret_pin("333333", "111111"));
    EXPECT_EQ(problem(vault.set_pin("111111", "333333")), Problem::OtherAccount);

    auto opened = vault.unlock_with_pin("333333").value();
    EXPECT_EQ(name_in_main(opened.main), "Ada");
    EXPECT_EQ(name_in_secret(opened.secret.value()), "(new)");
    EXPECT_FALSE(vault.unlock_with_pin("111111").value().secret);

    // Without the database, the PIN finds nothing and creates nothing.
    fs::remove_all(file("secret"));
    EXPECT_EQ(problem(vault.unlock_with_pin("333333")), Problem::Damaged);
    EXPECT_FALSE(exists("secret"));

    ASSERT_TRUE(vault.remove_pin("111111"));
    EXPECT_FALSE(exists("b.wrap"));
}

TEST_F(VaultTest, WrongPinsCauseDelaysAndTheTenthErasesTheSecretAccount) {
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    ASSERT_TRUE(vault.set_secret_pin("333333", "111111"));
    auto waits = {0s, 0s, 1s, 2s, 4s, 8s, 16s, 30s, 30s, 30s};
    unsigned fails = 0;
    for (auto wait : waits) {
        EXPECT_TRUE(exists("secret"));
        Vault restarted(folder, *wrapper, 10);
        EXPECT_EQ(restarted.fails(), fails);
        auto error = restarted.unlock_with_pin(fails % 2 ? "000000" : "nonsense").error();
        EXPECT_EQ(error.problem, Problem::Wrong);
        EXPECT_EQ(error.fails, ++fails);
        EXPECT_EQ(error.wait, wait);
        EXPECT_EQ(Vault::wait_after(fails), wait);
    }
    EXPECT_EQ(vault.fails(), 0U);
    EXPECT_FALSE(exists("b.wrap"));
    EXPECT_FALSE(exists("secret"));
    EXPECT_EQ(vault.unlock_with_pin("333333").error().fails, 1U);
    EXPECT_TRUE(vault.unlock_with_pin("111111"));
    EXPECT_EQ(vault.fails(), 0U);
}

TEST_F(VaultTest, ReadsTheNumberOfWrongPinsFromAnyFile) {
    for (auto [content, fails] : std::initializer_list<std::pair<const char*, unsigned>>{
             {"7", 7}, {" 7\n", 7}, {"+7", 7}, {"", 0}, {"+", 0}, {"-7", 0}, {"7x", 0}, {"4294967296", 0}}) {
        std::ofstream(file("vault.fails")) << content;
        EXPECT_EQ(vault.fails(), fails) << content;
    }
}

/// If no PIN could open the lock, the PIN isn't to blame.
TEST_F(VaultTest, ADamagedLockDoesntCountAsAWrongPin) {
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    ASSERT_TRUE(vault.set_secret_pin("333333", "111111"));
    for (auto name : {"vault.salt", "vault.device"}) {
        fs::rename(file(name), file("moved"));
        EXPECT_EQ(problem(vault.unlock_with_pin("111111")), Problem::Damaged) << name;
        EXPECT_EQ(problem(vault.set_pin("111111", "222222")), Problem::Damaged) << name;
        EXPECT_FALSE(exists(name));
        fs::rename(file("moved"), file(name));
    }
    for (auto name : {"a.wrap", "vault.salt"}) {
        fs::copy(file(name), file("whole"));
        fs::resize_file(file(name), 15);
        EXPECT_EQ(problem(vault.unlock_with_pin("111111")), Problem::Damaged) << name;
        fs::rename(file("whole"), file(name));
    }
    fs::rename(user.path() / "keys", user.path() / "elsewhere");
    auto error = vault.unlock_with_pin("111111").error();
    EXPECT_EQ(error.store.value().as<StoreError::Key>()->problem, StoreError::Key::Problem::NotInKeyring);
    fs::rename(user.path() / "elsewhere", user.path() / "keys");

    EXPECT_EQ(vault.fails(), 0U);
    EXPECT_TRUE(vault.unlock_with_pin("111111"));
    EXPECT_TRUE(vault.unlock_with_pin("333333"));
}

TEST_F(VaultTest, QuickUnlockOpensTheMainAccount) {
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    EXPECT_EQ(problem(vault.unlock_with_quick_key()), Problem::NoPin);
    EXPECT_EQ(problem(vault.turn_on_quick_unlock("000000")), Problem::Wrong);
    ASSERT_TRUE(vault.turn_on_quick_unlock("111111"));
    EXPECT_TRUE(vault.has_quick_unlock());

    ASSERT_TRUE(vault.set_pin("111111", "222222"));
    std::ignore = vault.unlock_with_pin("000000");
    EXPECT_EQ(name_in_main(vault.unlock_with_quick_key().value().main), "Ada");
    EXPECT_EQ(vault.fails(), 0U);

    ASSERT_TRUE(vault.turn_off_quick_unlock());
    EXPECT_FALSE(vault.has_quick_unlock());
    ASSERT_TRUE(vault.turn_on_quick_unlock("222222"));
    ASSERT_TRUE(vault.remove_pin("222222"));
    EXPECT_FALSE(exists("quick.key"));
}

/// It may be the only key to a backup that somebody restored.
TEST_F(VaultTest, OnlyACopyOfTheLockedKeyIsRemoved) {
    auto wrapped = [&](const Secret<32>& key) { return wrapper->wrap(key, "velmo/dbkey/v1").value(); };
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    ASSERT_TRUE(files::replace(file("velmo.key"), wrapped(Secret<32>::random())));
    auto key = vault.unlock_with_pin("111111").value().main;
    EXPECT_TRUE(exists("velmo.key"));
    ASSERT_TRUE(vault.turn_on_quick_unlock("111111"));
    for (bool quick : {false, true}) {
        ASSERT_TRUE(files::replace(file("velmo.key"), wrapped(key)));
        EXPECT_TRUE(quick ? vault.unlock_with_quick_key() : vault.unlock_with_pin("111111"));
        EXPECT_FALSE(exists("velmo.key")) << quick;
    }
}

TEST_F(VaultTest, WipingMakesRoomForANewAccount) {
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    ASSERT_TRUE(vault.set_secret_pin("333333", "111111"));
    ASSERT_TRUE(vault.turn_on_quick_unlock("111111"));
    fs::remove(file("b.wrap")); // the secret account's files must go even if nothing can open them any more
    ASSERT_TRUE(vault.wipe());
    EXPECT_TRUE(fs::is_empty(folder));
    EXPECT_EQ(name_in(*vault.open_account().value()), "(new)");
}

TEST(StretchPin, IsPbkdf2) {
    PinSalt salt;
    std::iota(salt.begin(), salt.end(), 0);
    auto expected = hex("56e0f12982d8214698f473a77b69d38525948dfc7fefe58a8594e0447a4f8eea");
    EXPECT_TRUE(std::ranges::equal(stretch_pin("123456", salt).view(), expected));
}

} // namespace velmo
