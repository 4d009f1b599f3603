#pragma once
#include "app/settings/settings.h"
#include "app/shell/shell.h"
#include "app/tests/stage.h"
#include "platform/tests/temporary_folder.h"
#include "store/store.h"

#include <functional>
#include <future>

namespace velmo {

/// An account on disk, and the shell that opens it as the program does.
///
///     Account account;
///     account.add_chat({.name = "Bob", .preview = "See you"});
///     account.open();
///     Stage stage = account.show();
class Account {
public:
    /// An account without a name is new, so the window asks for one.
    explicit Account(const std::string& name = "Ada", std::string server = "ws://127.0.0.1:9/ws");
    ~Account();

    struct Chat {
        std::string name;
        std::string preview{};
        std::int64_t unread = 0;
        int days_ago = 0;
        bool muted = false;
        ChatKind kind = ChatKind::Direct;
    };
    /// Adds a contact with a chat to the database and returns the chat's id.
    std::string add_chat(const Chat& chat);
    /// Adds a person whose contact is in the given state.
    void add_person(const std::string& name, ContactState state);
    /// Changes the account's database. Works whether or not the account is open.
    void write(const std::function<sqlite::Result<void>(sqlite::Connection&)>& change);
    /// Makes all further changes of this kind fail, for example "UPDATE ON contact".
    void refuse(const std::string& change);

    /// Opens the account as the program does at its start. If it has a PIN, the lock screen appears.
    void open();
    /// Call this before the account is opened.
    void set_pin(const std::string& pin);
    void add_secret_account(const std::string& secret_pin, const std::string& pin);
    /// Enters a PIN on the lock screen and waits for the outcome.
    void unlock(const std::string& pin);
    void close();
    /// Shows the account in the main window.
    Stage show() { return Stage::of_window("MainWindow", {{"shell", QVariant::fromValue(m_shell.get())}}); }
    Shell& shell() { return *m_shell; }
    Home& home() const { return *m_shell->home(); }
    AppModel& app() const { return *home().app(); }
    velmo::Settings& settings() { return *m_settings; }
    const std::filesystem::path& folder() const { return m_folder.path(); }

    /// Leaves keys unprotected. What protects them on a desktop is covered by the desktop tests.
    static std::shared_ptr<KeyWrapper> keys();

private:
    static void wait_until(const std::function<bool()>& condition);

    TemporaryFolder m_folder;
    std::string m_server;
    std::shared_ptr<KeyWrapper> m_keys;
    std::unique_ptr<velmo::Settings> m_settings;
    std::unique_ptr<Shell> m_shell;
    int m_people = 0;
};

/// Behaves like a keyring that asks the user before it stores the key of a new account.
struct AskingKeys : KeyWrapper {
    KeyResult<Bytes> wrap(const Secret<32>& key, std::string_view label) override;
    KeyResult<Secret<32>> unwrap(ByteView wrapped, std::string_view label) override;

    std::promise<void> answered;
    std::shared_ptr<KeyWrapper> open = Account::keys();
};

} // namespace velmo
