#include "platform/key_wrapper.h"

#include "platform/tests/desktop_session.h"
#include "platform/tests/disk_faults.h"
#include "platform/wrapping_keys.h"

#include <gtest/gtest.h>

#include <cerrno>

namespace velmo {

using Problem = KeyError::Problem;

namespace {

constexpr std::string_view label = "test";

class KeyWrapping : public testing::Test {
protected:
    void SetUp() override {
        ::setenv("XDG_DATA_HOME", m_user.path().c_str(), 1);
        m_wrapper = desktop_key_wrapper();
    }

    std::optional<Problem> problem_of_wrap() {
        auto wrapped = m_wrapper->wrap(m_key, label);
        return wrapped ? std::nullopt : std::optional(wrapped.error().problem);
    }
    std::optional<Problem> problem_of_unwrap(const Bytes& wrapped, std::string_view label = velmo::label) {
        auto key = m_wrapper->unwrap(wrapped, label);
        if (key)
            EXPECT_EQ(*key, m_key);
        return key ? std::nullopt : std::optional(key.error().problem);
    }

    TemporaryFolder m_user;
    TestKeyring m_keyring;
    std::unique_ptr<KeyWrapper> m_wrapper;
    Secret<32> m_key = Secret<32>::random();
};

} // namespace

TEST_F(KeyWrapping, NeverFallsBackWhileTheKeyringIsLocked) {
    m_keyring.start(TestKeyring::State::Unlocked);
    m_keyring.start(TestKeyring::State::Locked);
    EXPECT_EQ(problem_of_wrap(), Problem::KeyringLocked); // and never falls back to a weaker way

    m_keyring.start(TestKeyring::State::Unlocked);
    auto wrapped = m_wrapper->wrap(m_key, label).value();
    EXPECT_TRUE(std::filesystem::is_empty(m_user.path()));
    EXPECT_EQ(problem_of_unwrap(wrapped), std::nullopt);

    m_keyring.start(TestKeyring::State::Locked);
    EXPECT_EQ(problem_of_unwrap(wrapped), Problem::KeyringLocked);
    EXPECT_EQ(problem_of_wrap(), Problem::KeyringLocked);

    m_keyring.start(TestKeyring::State::Guarded);
    EXPECT_EQ(problem_of_unwrap(wrapped), std::nullopt);
    m_keyring.start(TestKeyring::State::Guarded);
    EXPECT_EQ(problem_of_wrap(), std::nullopt);

    m_keyring.stop();
    EXPECT_EQ(problem_of_unwrap(wrapped), Problem::NoKeyring);

    m_keyring.start(TestKeyring::State::Unlocked);
    EXPECT_EQ(problem_of_unwrap(wrapped), std::nullopt);

    m_keyring.forget_everything();
    m_keyring.start(TestKeyring::State::Unlocked);
    EXPECT_EQ(problem_of_unwrap(wrapped), Problem::NotInKeyring);
    EXPECT_EQ(problem_of_wrap(), std::nullopt);
    EXPECT_EQ(problem_of_unwrap(wrapped), Problem::NotInKeyring);
}

TEST_F(KeyWrapping, UsesTheUsersFolderWhereThereIsNoKeyring) {
    auto wrapped = m_wrapper->wrap(m_key, label).value();
    auto folder = m_user.path() / "velmo-keys";
    EXPECT_EQ(std::filesystem::status(folder).permissions(), std::filesystem::perms::owner_all);
    EXPECT_EQ(problem_of_unwrap(wrapped), std::nullopt);

    // A keyring that appears later receives new keys, and the old ones still open. A keyring without any
    // collection, whose request to create one goes unanswered, counts as none.
    m_keyring.start(TestKeyring::State::Locked);
    EXPECT_EQ(problem_of_wrap(), std::nullopt);
    m_keyring.start(TestKeyring::State::Unlocked);
    EXPECT_EQ(problem_of_unwrap(wrapped), std::nullopt);

    std::filesystem::remove_all(folder);
    EXPECT_EQ(problem_of_unwrap(wrapped), Problem::NotInKeyring);
    EXPECT_EQ(problem_of_wrap(), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(folder));
}

TEST_F(KeyWrapping, ReportsAFullDisk) {
    disk_faults::arrange(disk_faults::Fault::Error, 0, ENOSPC);
    auto wrapped = m_wrapper->wrap(m_key, label);
    disk_faults::clear();
    ASSERT_FALSE(wrapped);
    EXPECT_EQ(wrapped.error().problem, Problem::File);
    EXPECT_EQ(wrapped.error().file.number, ENOSPC);
}

TEST_F(KeyWrapping, NothingInAWrappedKeyCanBeChanged) {
    auto wrapped = m_wrapper->wrap(m_key, label).value();
    EXPECT_EQ(problem_of_unwrap(wrapped, "another label"), Problem::Damaged);
    for (auto& byte : wrapped) {
        byte ^= 1;
        EXPECT_NE(problem_of_unwrap(wrapped), std::nullopt);
        byte ^= 1;
    }
    wrapped.push_back(0);
    EXPECT_EQ(problem_of_unwrap(wrapped), Problem::Damaged);
    EXPECT_EQ(problem_of_unwrap({}), Problem::Damaged);
}

TEST(KeyWrapper, FailsIfTheKeyringForgetsItsKey) {
    struct Forgetful : WrappingKeys {
        KeyResult<std::optional<WrappingKey>> any() override { return std::nullopt; }
        KeyResult<std::optional<WrappingKey>> find(const WrappingKey::Id&) override { return std::nullopt; }
        KeyResult<void> add(const WrappingKey&) override { return {}; }
    };
    TemporaryFolder folder;
    auto wrapped = key_wrapper(std::make_unique<Forgetful>(), folder_keys(folder.path()))
                       ->wrap(Secret<32>::random(), label);
    ASSERT_FALSE(wrapped);
    EXPECT_EQ(wrapped.error().problem, Problem::KeyringFailed);
}

} // namespace velmo
