#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/stickers.h"
#include "messenger/stickers/fitting.h"
#include "messenger/stickers/sets.h"
#include "messenger/transfers/transfers.h"
#include "net/http_client.h"
#include "net/server_address.h"

#include <boost/asio/deferred.hpp>
#include <boost/asio/experimental/parallel_group.hpp>
#include <fmt/format.h>

#include <algorithm>

/// Imports public sticker sets from Telegram. velmo never connects to Telegram; the account server does.
namespace velmo {
namespace {

constexpr std::chrono::seconds patience{30};
constexpr std::size_t largest_download = 16 << 20;
constexpr std::size_t connections = 6;

using operations::ImportedSet;

bool is_set_name(std::string_view name) {
    const auto names = views::sticker_set_names(name);
    return names.size() == 1 && names.front() == name;
}

std::unexpected<MessengerError> failure(const RequestError& error) {
    if (error.kind == RequestError::Kind::Server) {
        if (error.code == "not_found" || error.code == "bad_request")
            return std::unexpected(MessengerError(TelegramError::NotFound));
        if (error.code == "rate" || error.code == "limit")
            return std::unexpected(MessengerError(TelegramError::TooMany));
    }
    return std::unexpected(MessengerError(TelegramError::Unavailable));
}

/// The server's description of one sticker.
struct Offer {
    std::string file;
    std::string token;
    std::optional<std::string> emoji;
};

/// Encodes everything except letters and digits, because the server's text becomes part of an address.
std::string in_address(std::string_view text) {
    std::string encoded;
    for (const char letter : text) {
        const bool plain = (letter >= 'a' && letter <= 'z') || (letter >= 'A' && letter <= 'Z') ||
                           (letter >= '0' && letter <= '9') || letter == '-' || letter == '_';
        encoded +=
            plain ? std::string(1, letter) : fmt::format("%{:02X}", static_cast<unsigned char>(letter));
    }
    return encoded;
}

/// Whether the text is safe as a token in a request header.
bool is_token(std::string_view text) {
    return !text.empty() &&
           std::ranges::all_of(text, [](char letter) { return letter > ' ' && letter < 0x7f; });
}

struct Offers {
    std::vector<Offer> taken;
    std::size_t skipped = 0;
};
Offers read_offers(const json::Object& reply) {
    Offers offers;
    const auto* stickers = reply.array("stickers");
    if (!stickers)
        return offers;
    for (std::size_t place = 0; place < std::min(stickers->size(), stickers::most_stickers); ++place) {
        const auto* sticker = (*stickers)[place].as_object();
        const auto file = sticker ? sticker->text("file") : std::nullopt;
        const auto token = sticker ? sticker->text("get") : std::nullopt;
        if (!file || !token || !is_token(*token) || sticker->text("format") != "static") {
            ++offers.skipped;
            continue;
        }
        offers.taken.push_back(
            {.file = std::string(*file),
             .token = std::string(*token),
             .emoji = sticker->text("emoji").transform([](auto text) { return std::string(text); })});
    }
    return offers;
}

struct Fetching {
    std::vector<Offer> offers;
    std::vector<std::optional<Bytes>> pictures;
    std::atomic<std::size_t> next = 0;
};

/// Fetches stickers one after the other over a connection of its own.
awaitable<void> fetch_some(std::shared_ptr<MessengerState> state, std::shared_ptr<Fetching> fetching) {
    net::HttpClient client(net::http_base_url(state->server), {}, patience);
    for (std::size_t place = 0; (place = fetching->next++) < fetching->offers.size();) {
        const auto& offer = fetching->offers[place];
        auto reply = co_await client.ask({.method = "GET",
                                          .path = "/tg/file/" + in_address(offer.file),
                                          .headers = {{"x-velmo-token", offer.token}}},
                                         largest_download);
        if (reply && reply->status == 200)
            fetching->pictures[place] =
                co_await on(state->workers,
                            [desktop = state->transfers.desktop, picture = std::move(reply->body)]() mutable {
                                return stickers::fit(desktop.get(), std::move(picture));
                            });
    }
}

awaitable<Result<ImportedSet>> import_set(std::shared_ptr<MessengerState> state, std::string name) {
    if (!is_set_name(name))
        co_return std::unexpected(MessengerError(TelegramError::NotFound));
    const auto reply = co_await state->net.request({{"t", "tg-set"}, {"name", name}}, patience);
    if (!reply)
        co_return failure(reply.error());
    auto offers = read_offers(*reply);
    if (offers.taken.empty())
        co_return std::unexpected(MessengerError(TelegramError::NotFound));

    const auto fetching = std::make_shared<Fetching>();
    fetching->offers = std::move(offers.taken);
    fetching->pictures.resize(fetching->offers.size());
    const auto begin = [&] {
        return asio::co_spawn(asio::make_strand(state->executor), fetch_some(state, fetching),
                              asio::deferred);
    };
    std::vector<decltype(begin())> work;
    for (std::size_t i = 0; i < std::min(connections, fetching->offers.size()); ++i)
        work.push_back(begin());
    co_await asio::experimental::make_parallel_group(std::move(work))
        .async_wait(asio::experimental::wait_for_all(), use_awaitable);

    std::vector<stickers::NewSticker> arrived;
    for (std::size_t place = 0; place < fetching->pictures.size(); ++place)
        if (const auto& picture = fetching->pictures[place])
            arrived.push_back({.picture = *picture, .emoji = fetching->offers[place].emoji});
    const auto failed = fetching->pictures.size() - arrived.size();
    if (arrived.empty())
        co_return std::unexpected(MessengerError(TelegramError::Failed));

    auto title = text::clean_title(reply->text("title").value_or(name));
    auto id = "tg:" + text::lower(reply->text("name").value_or(name));
    auto set = co_await on(state->workers, [&] {
        return stickers::store(*state, id, title.empty() ? name : title, arrived, stickers::Origin::User);
    });
    if (!set)
        co_return std::unexpected(set.error());
    co_return ImportedSet{.set = std::move(*set), .skipped = offers.skipped, .failed = failed};
}

} // namespace

Operation<ImportedSet> operations::import_sticker_set(Messenger& messenger, std::string name) {
    return in_own_time(messenger.state(), import_set, std::move(name));
}

} // namespace velmo
