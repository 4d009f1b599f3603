#include "app/tests/test_account.h"

#include "messenger/engine/state.h"
#include "store/rows.h"
#include "store/vault.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QDeadlineTimer>
#include <gtest/gtest.h>

namespace velmo {
namespace {

struct OpenKeys : KeyWrapper {
    KeyResult<Bytes> wrap(const Secret<32>& key, std::string_view) override {
        return Bytes(key.view().begin(), key.view().end());
    }
    KeyResult<Secret<32>> unwrap(ByteView wrapped, std::string_view) override {
        return Secret<32>::from(wrapped).value();
    }
};

} // namespace

KeyResult<Bytes> AskingKeys::wrap(const Secret<32>& key, std::string_view label) {
    answered.get_future().wait();
    return open->wrap(key, label);
}

KeyResult<Secret<32>> AskingKeys::unwrap(ByteView wrapped, std::string_view label) {
    return open->unwrap(wrapped, label);
}

Account::Account(const std::string& name, std::string server) : m_server(std::move(server)), m_keys(keys()) {
    if (!name.empty())
        write([&](sqlite::Connection& db) { return Store::set_meta(db, "name", bytes_of(name)); });
}

std::shared_ptr<KeyWrapper> Account::keys() { return std::make_shared<OpenKeys>(); }

Account::~Account() { close(); }

std::string Account::add_chat(const Chat& chat) {
    const auto number = std::to_string(++m_people);
    static const auto now = QDateTime::currentMSecsSinceEpoch();
    auto row = ConversationRow::make("chat-" + number, chat.kind, "person-" + number, now);
    // Chats added first are the most recent.
    row.last_ts = now - std::int64_t{m_people} * 1000 - std::int64_t{chat.days_ago} * 86'400'000;
    row.preview = chat.preview;
    row.unread = chat.unread;
    row.muted = chat.muted;
    write([&](sqlite::Connection& db) { return row.insert(db); });
    --m_people;
    add_person(chat.name, ContactState::Active);
    return row.id;
}

void Account::add_person(const std::string& name, ContactState state) {
    ContactRow row;
    row.account = "person-" + std::to_string(++m_people);
    row.ik = Bytes(32);
    row.name = name;
    row.state = state;
    write([&](sqlite::Connection& db) { return row.insert(db); });
}

void Account::write(const std::function<sqlite::Result<void>(sqlite::Connection&)>& change) {
    if (m_shell) {
        ASSERT_TRUE(app().messenger().state().store->write(change));
        return;
    }
    auto store = Vault(m_folder.path(), *m_keys).open_account();
    ASSERT_TRUE(store) << store.error().text();
    ASSERT_TRUE((*store)->write(change));
}

void Account::refuse(const std::string& change) {
    write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        const auto made =
            db.run("CREATE TRIGGER refuse BEFORE " + change + " BEGIN SELECT RAISE(ABORT, 'refused'); END");
        return made ? sqlite::Result<void>() : std::unexpected(made.error());
    });
}

void Account::open() {
    m_settings = std::make_unique<velmo::Settings>(m_folder.path());
    m_shell = std::make_unique<Shell>(
        Shell::Place{{m_folder.path(), m_server, m_folder.path() / "Downloads"}}, *m_settings, m_keys);
    m_shell->open();
    wait_until([&] { return m_shell->home() || m_shell->lock_screen(); });
}

void Account::set_pin(const std::string& pin) {
    ASSERT_TRUE(Vault(m_folder.path(), *m_keys).set_pin({}, pin));
}

void Account::add_secret_account(const std::string& secret_pin, const std::string& pin) {
    ASSERT_TRUE(Vault(m_folder.path(), *m_keys).set_secret_pin(secret_pin, pin));
}

void Account::unlock(const std::string& pin) {
    auto* lock_screen = m_shell->lock_screen();
    ASSERT_TRUE(lock_screen);
    lock_screen->type(QString::fromStdString(pin));
    wait_until([&] {
        if (m_shell->home())
            return true;
        const auto status = lock_screen->status();
        return !status.isEmpty() && !status.startsWith("Opening") && !status.startsWith("Touch");
    });
}

void Account::wait_until(const std::function<bool()>& condition) {
    const QDeadlineTimer deadline(60'000);
    while (!condition() && !deadline.hasExpired()) {
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
        // `processEvents()` leaves these events out, unlike the program's own event loop.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    ASSERT_TRUE(condition());
}

void Account::close() {
    m_shell.reset();
    m_settings.reset();
}

} // namespace velmo
