#pragma once
#include "core/status.h"
#include "messenger/contacts.h"
#include "messenger/operation.h"
#include "messenger/subscription.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace velmo {

class MessengerState;
class Store;

/// A text on its way out.
struct Draft {
    std::string text;
    std::optional<std::string> reply{}; ///< the message that it answers
    std::vector<AccountId> mentions{};  ///< counts in groups only, as does everyone
    bool everyone = false;
};

/// One account: everything that a window can do with it.
///
/// - What the user does is an operation: it returns at once and runs on the messenger's own threads (see
///   messenger/operation.h).
/// - What a window shows is read by the functions in messenger/chats.h, messages.h, contacts.h and search.h.
/// - What changed, by whomever, comes as an event (see messenger/event.h).
///
/// Every function may be called from any thread.
class Messenger {
public:
    /// A second account can hide behind a PIN of its own. In calls it neither shows the user's name nor asks
    /// for the server's limits.
    enum class Profile : std::uint8_t { Main, Secret };

    /// Opens the account in the store, and makes a new one in an empty store. Takes some milliseconds on the
    /// calling thread; longer while a messenger for the same data is still ending. The server is given by its
    /// full WebSocket address.
    static Result<std::unique_ptr<Messenger>> open(std::unique_ptr<Store> store, std::string server,
                                                   Profile profile = Profile::Main);
    /// Stops, and closes the account's data. Operations that haven't ended give Stopped. Waits up to 5
    /// seconds for work that can't be interrupted, unless the calling thread is one of the messenger's.
    ~Messenger();
    Messenger(const Messenger&) = delete;
    Messenger& operator=(const Messenger&) = delete;

    /// Connects to the server and begins to receive and send. Nothing happens when that runs already.
    void start();
    /// Disconnects, and forgets who is online. Operations and views go on working; start() connects again.
    void stop();

    /// Receives every event from now on.
    std::unique_ptr<Subscription> subscribe(Subscription::Bell bell = {}) const;

    const AccountId& account() const;
    LinkState link_state() const;
    /// As the server last reported them; none while offline.
    std::optional<AccountLimits> limits() const;
    bool is_online(std::string_view account) const;
    /// What somebody last published as their status.
    std::optional<PeerStatus> status_of(std::string_view account) const;
    /// Who is typing in a chat, the earliest first.
    std::vector<AccountId> typing_in(std::string_view conversation) const;

    // The user's own account
    Operation<> set_name(std::string name);
    Operation<> set_status(MyStatus status);
    /// Tells whether the user is away from the computer.
    Operation<> set_idle(bool idle);
    /// Deletes the account on the server and stops. Whoever calls this removes the account's data afterwards;
    /// after an error nothing has changed.
    Operation<> delete_account();

    // People
    /// Asks the owner of a contact link to become a contact, or accepts their own request.
    Operation<Person> add_contact(std::string link);
    /// Replaces the user's contact link: the old one and all one-time links stop working.
    Operation<> new_contact_link();
    /// A link that makes one person a contact without a question, within ten minutes.
    Operation<std::string> new_one_time_link();
    Operation<> accept_request(AccountId account);
    Operation<> decline_request(AccountId account);
    /// Withdraws the user's own request.
    Operation<> cancel_request(AccountId account);
    Operation<> block(AccountId account);
    Operation<> unblock(AccountId account);
    /// Removes a contact together with the chats that the two share alone.
    Operation<> delete_contact(AccountId account);
    /// The user's own name for a contact; none or a blank one removes it.
    Operation<> set_alias(AccountId account, std::optional<std::string> alias);

    // Chats
    /// The chat with a contact, made when there is none yet.
    Operation<std::string> direct_chat(AccountId account);
    Operation<> mark_read(std::string conversation);
    Operation<> set_muted(std::string conversation, bool muted);
    /// Tells the others that the user is typing. Call it again every few seconds while that is so.
    Operation<> send_typing(std::string conversation);
    /// Removes a chat and its messages from this computer. Nobody is told.
    Operation<> delete_chat(std::string conversation);

    // Messages
    /// Gives the id of the new message. A long text becomes several; the id is that of the first.
    Operation<std::string> send_text(std::string conversation, Draft draft);
    /// Replaces the text of an own message, or the caption of an own file. The draft's reply doesn't count.
    Operation<> edit_message(std::string message, Draft draft);
    Operation<> react(std::string message, std::string emoji, bool on);
    /// Sends what the server has refused once more. Succeeds without doing anything when the message isn't
    /// failed.
    Operation<> retry_message(std::string message);
    /// Deletes messages on this computer.
    Operation<> delete_message(std::string message);
    /// Deletes own messages here and with everybody else. Those of others stay.
    Operation<> delete_for_everyone(std::vector<std::string> messages);

    /// The inside, for the messenger's own parts.
    MessengerState& state() const { return *m_state; }

private:
    class Threads;
    Messenger(std::unique_ptr<Threads> threads, std::shared_ptr<MessengerState> state);

    std::unique_ptr<Threads> m_threads;
    std::shared_ptr<MessengerState> m_state;
};

} // namespace velmo
