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

/// One open account. What a window can do with it stands in the headers beside this one, one for each area:
/// chats.h, messages.h, contacts.h, own_account.h, search.h and so on. In each of them
///
/// - `operations::` is what the user does. It returns at once and runs on the messenger's own threads (see
///   messenger/operation.h).
/// - `views::` is what a window shows, read on the calling thread (see messenger/messages.h).
///
/// What changed, by whomever, comes as an event (see messenger/event.h).
///
/// Every function may be called from any thread.
class Messenger {
public:
    /// A second account can hide behind a PIN of its own. In calls it neither shows the user's name nor asks
    /// for the server's limits, and no file goes from it to the disk unless the user says where to.
    enum class Profile : std::uint8_t { Main, Secret };

    /// Opens the account in the store, and makes a new one in an empty store. Takes some milliseconds on the
    /// calling thread; longer while a messenger for the same data is still ending. The server is given by its
    /// full WebSocket address. Without a desktop, pictures have no previews.
    static Result<std::unique_ptr<Messenger>> open(std::unique_ptr<Store> store, std::string server,
                                                   Profile profile = Profile::Main,
                                                   std::shared_ptr<Desktop> desktop = {});
    /// Stops, lets the operations end that take turns, and closes the account's data. Others that haven't
    /// ended give Stopped. Waits some seconds for all this, unless the calling thread is one of the
    /// messenger's.
    ~Messenger();
    /// Destroys a messenger and waits until its data is really closed, however long that takes. Not before
    /// may somebody delete the files: a database that is closed later removes those of the one that took its
    /// place. Not on the window's thread.
    static void close(std::unique_ptr<Messenger> messenger);
    Messenger(const Messenger&) = delete;
    Messenger& operator=(const Messenger&) = delete;

    /// Connects to the server and begins to receive and send. Nothing happens when that runs already.
    void start();
    /// Disconnects, and forgets who is online. Operations and views go on working; start() connects again.
    void stop();

    /// Receives every event from now on.
    std::unique_ptr<Subscription> subscribe(std::function<void()> bell = {}) const;

    Profile profile() const;
    const AccountId& account() const;
    LinkState link_state() const;
    /// As the server last reported them; none while offline.
    std::optional<AccountLimits> limits() const;

    /// The inside, for the messenger's own parts.
    MessengerState& state() const { return *m_state; }

private:
    class Threads;
    Messenger(std::unique_ptr<Threads> threads, std::shared_ptr<MessengerState> state);

    std::unique_ptr<Threads> m_threads;
    std::shared_ptr<MessengerState> m_state;
};

} // namespace velmo
