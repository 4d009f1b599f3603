#pragma once
#include "core/identity.h"
#include "messenger/error.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>

namespace velmo {

class Desktop;
class MessengerState;
class Store;
class Subscription;
struct AccountLimits;
enum class LinkState : std::uint8_t;

/// An open account. The headers in this folder, one for each area, declare what a window can do with it:
/// chats.h, messages.h, contacts.h, own_account.h, search.h and so on. In each of them
///
/// - `operations::` is what the user does. These functions return immediately and run on the messenger's own
///   threads (see messenger/operation.h).
/// - `views::` is what a window shows, read on the calling thread (see messenger/messages.h).
///
/// All changes, whoever makes them, are reported as events (see messenger/event.h).
///
/// All functions can be called from any thread.
class Messenger {
public:
    /// A second account can be hidden behind its own PIN. In calls, it neither shows the user's name nor asks
    /// for the server's limits, and it only saves files on disk where the user says so.
    enum class Profile : std::uint8_t { Main, Secret };

    /// Opens the account in the store; in an empty store, creates a new one. Takes a few milliseconds on the
    /// calling thread, or longer while another messenger for the same data is still shutting down. The server
    /// is given by its full WebSocket address. Without a desktop, pictures have no previews.
    static Result<std::unique_ptr<Messenger>> open(std::unique_ptr<Store> store, std::string server,
                                                   Profile profile = Profile::Main,
                                                   std::shared_ptr<Desktop> desktop = {});
    /// Stops the messenger, lets operations that run in turn finish, and closes the account's data. Other
    /// unfinished operations fail with Stopped. Waits several seconds for all this, unless called on one of
    /// the messenger's own threads.
    ~Messenger();
    /// Destroys a messenger and waits until its data is really closed, however long that takes. The files
    /// must not be deleted before that: a database that is closed later would delete files of its successor.
    /// Don't call this on the window's thread.
    static void close(std::unique_ptr<Messenger> messenger);
    Messenger(const Messenger&) = delete;
    Messenger& operator=(const Messenger&) = delete;

    /// Connects to the server and starts receiving and sending. Does nothing if that is already the case.
    void start();
    /// Disconnects and forgets who is online. Operations and views continue to work; start() reconnects.
    void stop();

    /// Receives all events from now on.
    std::unique_ptr<Subscription> subscribe(std::function<void()> bell = {}) const;

    Profile profile() const;
    const AccountId& account() const;
    LinkState link_state() const;
    /// As last reported by the server; nothing while offline.
    std::optional<AccountLimits> limits() const;

    /// Internal access for the messenger's own parts.
    MessengerState& state() const { return *m_state; }

private:
    class Threads;
    Messenger(std::unique_ptr<Threads> threads, std::shared_ptr<MessengerState> state);

    std::unique_ptr<Threads> m_threads;
    std::shared_ptr<MessengerState> m_state;
};

} // namespace velmo
