#include "platform/tests/disk_faults.h"
#include "store/tests/vault_fixture.h"

#include <fmt/format.h>

#include <cerrno>
#include <csignal>
#include <functional>
#include <random>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

/// Interrupts changes of the lock at every step, by an error or a kill. Whatever happens, the accounts must
/// open afterwards.
namespace velmo {

namespace fs = std::filesystem;
using disk_faults::Fault;

namespace {

/// How both accounts open: "plain" or with which PIN, and whose name is in the secret one.
struct Ways {
    std::string main;
    std::string secret;
    bool operator==(const Ways&) const = default;
    friend void PrintTo(const Ways& ways, std::ostream* out) { *out << ways.main << ", " << ways.secret; }
};

struct Change {
    const char* name;
    Ways before; ///< the state of the folder before the change
    Ways after;
    std::function<PinResult<void>(Vault&)> make;
    friend void PrintTo(const Change& change, std::ostream* out) { *out << change.name; }
};

const auto changes = std::to_array<Change>({
    {"SetPin",
     {"plain", "none"},
     {"111111", "none"},
     [](Vault& vault) { return vault.set_pin({}, "111111"); }},
    {"ChangePin",
     {"111111", "333333 Eve"},
     {"222222", "333333 Eve"},
     [](Vault& vault) { return vault.set_pin("111111", "222222"); }},
    {"RemovePin",
     {"111111", "333333 Eve"},
     {"plain", "none"},
     [](Vault& vault) { return vault.remove_pin("111111"); }},
    {"TurnOnQuickUnlock",
     {"111111", "none"},
     {"111111", "none"},
     [](Vault& vault) { return vault.turn_on_quick_unlock("111111"); }},
    {"ReplaceSecretAccount",
     {"111111", "333333 Eve"},
     {"111111", "444444 (new)"},
     [](Vault& vault) { return vault.set_secret_pin("444444", "111111"); }},
});

class InterruptedVault : public VaultTest, public testing::WithParamInterface<Change> {
protected:
    InterruptedVault() {
        if (GetParam().before.main != "plain")
            EXPECT_TRUE(vault.set_pin({}, "111111"));
        if (GetParam().before.secret != "none") {
            EXPECT_TRUE(vault.set_secret_pin("333333", "111111"));
            auto key = vault.unlock_with_pin("333333").value().secret.value();
            EXPECT_TRUE(set_name(*Store::open(folder / "secret" / "velmo.db", key).value(), "Eve"));
        }
        fs::rename(folder, user.path() / "before");
    }

    void start_again() {
        fs::remove_all(folder);
        fs::copy(user.path() / "before", folder, fs::copy_options::recursive);
    }

    Ways ways() {
        Ways ways{"none", "none"};
        if (auto store = vault.open_account())
            ways.main = name_in(**store) == "Ada" ? "plain" : "another account";
        for (auto pin : {"111111", "222222", "333333", "444444"}) {
            auto opened = vault.unlock_with_pin(pin);
            if (!opened)
                continue;
            EXPECT_EQ(name_in_main(opened->main), "Ada");
            if (opened->secret)
                ways.secret = fmt::format("{} {}", pin, name_in_secret(*opened->secret));
            else
                ways.main = pin;
        }
        // Nothing may be left behind, least of all an unlocked key.
        EXPECT_FALSE(exists("secret.new"));
        EXPECT_EQ(exists("secret"), ways.secret != "none");
        EXPECT_EQ(exists("velmo.key"), ways.main == "plain");
        for (const auto& entry : fs::directory_iterator(folder))
            EXPECT_FALSE(entry.path().filename().native().starts_with(".velmo.key")) << entry.path();
        return ways;
    }
};

/// Makes the change in a process that dies just before the given step. Returns false if the change had fewer
/// steps.
bool killed_at(int step, const std::function<bool()>& change) {
    auto child = ::fork();
    if (child == 0) {
        disk_faults::arrange(Fault::Death, step);
        ::_exit(change() ? 0 : 1);
    }
    int status = 0;
    EXPECT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_TRUE(WIFSIGNALED(status) || WEXITSTATUS(status) == 0);
    return WIFSIGNALED(status);
}

std::string name_of(const testing::TestParamInfo<Change>& info) { return info.param.name; }

} // namespace

TEST_P(InterruptedVault, AFailedStepChangesNothing) {
    bool reached = true;
    for (int step = 0; reached; ++step) {
        start_again();
        disk_faults::arrange(Fault::Once, step, EIO);
        auto made = GetParam().make(vault);
        reached = disk_faults::clear();
        EXPECT_EQ(ways(), made ? GetParam().after : GetParam().before)
            << "step " << step << ": " << (made ? "made" : made.error().text());
    }
}

TEST_P(InterruptedVault, ADeadDiskLosesNothing) {
    bool reached = true;
    for (int step = 0; reached; ++step) {
        start_again();
        disk_faults::arrange(Fault::Error, step, ENOSPC);
        auto made = GetParam().make(vault);
        reached = disk_faults::clear();
        auto found = ways();
        EXPECT_TRUE(found == GetParam().after || (!made && found == GetParam().before))
            << "step " << step << ": " << testing::PrintToString(found);
    }
}

TEST_P(InterruptedVault, AKillAtAnyStepLeavesTheOldOrTheNewState) {
    bool killed = true;
    for (int step = 0; killed; ++step) {
        start_again();
        killed = killed_at(step, [&] { return GetParam().make(vault).has_value(); });
        auto found = ways();
        EXPECT_TRUE(found == GetParam().after || (killed && found == GetParam().before))
            << "step " << step << ": " << testing::PrintToString(found);
    }
}

INSTANTIATE_TEST_SUITE_P(Changes, InterruptedVault, testing::ValuesIn(changes), name_of);

TEST_F(VaultTest, AKilledWipeLeavesAnAccountThatOpens) {
    ASSERT_TRUE(vault.set_pin({}, "111111"));
    ASSERT_TRUE(vault.set_secret_pin("333333", "111111"));
    ASSERT_TRUE(vault.turn_on_quick_unlock("111111"));
    fs::copy(folder, user.path() / "before", fs::copy_options::recursive);
    bool killed = true;
    for (int step = 0; killed; ++step) {
        killed = killed_at(step, [&] { return vault.wipe().has_value(); });
        const bool locked = vault.has_pin();
        EXPECT_TRUE(!locked || exists("velmo.db")) << "step " << step << ": a lock without an account";
        auto name = locked ? name_in_main(vault.unlock_with_pin("111111").value().main)
                           : name_in(*vault.open_account().value());
        EXPECT_TRUE(name == "(new)" || (killed && name == "Ada")) << "step " << step << ": " << name;
        fs::remove_all(folder);
        fs::copy(user.path() / "before", folder, fs::copy_options::recursive);
    }
}

TEST_F(VaultTest, HundredsOfRandomKillsLoseNothing) {
    constexpr std::array main_pins{"111111", "222222"};
    constexpr std::array secret_pins{"333333", "444444"};
    std::mt19937 random(20);
    auto change_for_ever = [&] {
        for (;;) {
            const auto* pin = main_pins[random() % 2];
            const auto* other = main_pins[random() % 2];
            const auto* secret = secret_pins[random() % 2];
            switch (random() % 7) {
            case 0:
                std::ignore = vault.set_pin({}, pin);
                break;
            case 1:
                std::ignore = vault.set_pin(pin, other);
                break;
            case 2:
                std::ignore = vault.remove_pin(pin);
                break;
            case 3:
                std::ignore = vault.turn_on_quick_unlock(pin);
                break;
            case 4:
                std::ignore = vault.turn_off_quick_unlock();
                break;
            case 5:
                std::ignore = vault.set_secret_pin(secret, pin);
                break;
            default:
                std::ignore = vault.unlock_with_pin(random() % 2 ? pin : secret);
            }
        }
    };
    auto opens_with = [&](auto pins) {
        return std::ranges::any_of(pins, [&](const char* pin) {
            auto opened = vault.unlock_with_pin(pin);
            return opened && name_in_main(opened->main) == "Ada" &&
                   (!opened->secret || name_in_secret(*opened->secret) == "(new)");
        });
    };

    for (int kill = 0; kill < 300; ++kill) {
        auto child = ::fork();
        if (child == 0) {
            ::prctl(PR_SET_PDEATHSIG, SIGKILL);
            change_for_ever();
        }
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 50'000));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);

        if (vault.has_pin())
            ASSERT_TRUE(opens_with(main_pins)) << "kill " << kill;
        else
            ASSERT_EQ(name_in(*vault.open_account().value()), "Ada") << "kill " << kill;
        ASSERT_TRUE(!exists("b.wrap") || opens_with(secret_pins)) << "kill " << kill;
    }
}

} // namespace velmo
