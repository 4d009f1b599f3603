#pragma once
#include "server/delivery.h"
#include "server/services.h"

#include <boost/asio/steady_timer.hpp>

#include <memory>

namespace velmo::server {

/// A connected account: what it sends, whom it watches, and what it asks of the server.
class AccountSession final : public Role, public std::enable_shared_from_this<AccountSession> {
public:
    /// `nonce` is the one that the account has signed.
    AccountSession(Services& services, Connection& connection, AccountId account, std::string nonce);
    ~AccountSession() override;

    /// Greets the account with its limits and starts to process its frames.
    void start();
    void receive(const json::Object& frame) override;
    void caught_up() override { m_delivery->caught_up(); }

    /// Tells the client its limits and usage after they changed.
    void report_limits();
    void report_usage(std::int64_t offline_today);
    /// A new day has begun.
    void count_anew();

    Delivery& delivery() { return *m_delivery; }
    Connection& connection() { return m_connection; }

private:
    json::Object limits_frame(std::string_view type) const;
    void enter(std::int64_t offline_today);
    void settle();

    void status(const json::Object& frame);
    void watch(const json::Object& frame);
    void acknowledge(const json::Object& frame);
    void send(const json::Object& frame);
    void delete_account(const json::Object& frame);
    void create_blob(const json::Object& frame);
    void find_stickers(const json::Object& frame);
    void open_call(const json::Object& frame);

    /// Whether the account may know that somebody is there.
    bool seems_online(const AccountId& account) const;
    /// Forwards to somebody's live session only. Returns false if there is none, or if it is too far behind.
    bool pass_on(const AccountId& to, std::string_view kind, std::string_view body);
    void send_stored(StoredMessage message, std::size_t size, std::string_view rid);
    void answer_deposit(const sqlite::Result<Deposit>& deposit, std::string_view rid);

    /// Continues with a result that arrives later, unless the session has ended by then.
    template <class Then> auto later(Then then) {
        return [weak = weak_from_this(), then = std::move(then)]<class Result>(Result&& result) {
            if (auto self = weak.lock())
                then(*self, std::forward<Result>(result));
        };
    }
    /// Answers a request; frames without a "rid" get no answer.
    void answer(std::string_view rid, json::Object frame);
    void confirm(std::string_view rid);
    void refuse(std::string_view rid, std::string_view code);

    Services& m_services;
    Connection& m_connection;
    AccountId m_account;
    std::string m_nonce;
    std::shared_ptr<Delivery> m_delivery;
    std::int64_t m_offline_today = 0;

    bool m_ready = false;
    bool m_invisible = false;
    bool m_settled = false; ///< it has said that it is invisible, or has had time to do so
    boost::asio::steady_timer m_settling;
};

} // namespace velmo::server
