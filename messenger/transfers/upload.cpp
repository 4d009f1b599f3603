#include "messenger/transfers/upload.h"

#include "core/base64url.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/progress.h"
#include "messenger/transfers/server_copy.h"
#include "net/http_client.h"
#include "net/server_address.h"
#include "store/blocks.h"

namespace velmo {
namespace {

constexpr std::chrono::seconds answer_within{15};
constexpr std::int64_t sealed_at_once = 16;

std::unexpected<UploadFailure> failure(std::string reason, bool refused) {
    return std::unexpected(UploadFailure{std::move(reason), refused});
}

/// What the server assigned to this file.
struct Place {
    std::string blob;
    std::string path;
    std::string put;
    std::string get;
};

std::expected<Place, UploadFailure> read_place(const Reply& reply) {
    if (!reply)
        return failure(reply.error().message(), reply.error().kind == RequestError::Kind::Server);
    const auto blob = reply->text("blob");
    const auto put = reply->text("put");
    const auto get = reply->text("get");
    const auto path = server_copy::path_of(blob.value_or(""));
    if (!path || !put || !get)
        return failure("a reply that makes no sense", true);
    return Place{
        .blob = std::string(*blob), .path = *path, .put = std::string(*put), .get = std::string(*get)};
}

/// Seals the next blocks.
Result<Bytes> seal_some(MessengerState& state, const SentFile& sent, const Secret<32>& key,
                        std::int64_t first, std::int64_t end) {
    Bytes sealed;
    sealed.reserve(static_cast<std::size_t>(server_copy::sealed_size(sent.file.size, end) -
                                            server_copy::sealed_size(sent.file.size, first)));
    const auto source = content::Source::stored(sent.file);
    for (auto index = static_cast<std::uint32_t>(first); index < end; ++index)
        server_copy::seal(key, index, TRY(source.read(state, index)), sealed);
    return sealed;
}

/// Returns false if the message was deleted in the meantime.
bool store_progress(MessengerState& state, const std::string& file, double progress) {
    return content::store(state, file, {}, progress).value_or(true);
}

} // namespace

awaitable<std::expected<ServerCopy, UploadFailure>> upload(std::shared_ptr<MessengerState> state,
                                                           SentFile sent) {
    const auto size = sent.file.size;
    const json::Object request{{"t", "blob-new"}, {"size", server_copy::sealed_size(size)}};
    const auto place = read_place(co_await state->net.request(request, answer_within));
    if (!place)
        co_return std::unexpected(place.error());

    const auto key = Secret<32>::random();
    const auto blocks = blocks::count_for(size);
    Progress progress(state, sent.message.conv, sent.file.id, false);
    net::HttpClient server(net::http_base_url(state->server));
    for (std::int64_t first = 0; first < blocks;) {
        const auto end = std::min(first + sealed_at_once, blocks);
        auto sealed = co_await on(state->workers, [&] { return seal_some(*state, sent, key, first, end); });
        if (!sealed)
            co_return failure(sealed.error().message(), true);
        const auto reply = co_await server.ask(
            {.method = "PUT",
             .path = place->path,
             .headers = {{server_copy::token_header, place->put},
                         {"x-velmo-offset", std::to_string(server_copy::sealed_size(size, first))}},
             .body = std::move(*sealed)});
        if (!reply)
            co_return failure(reply.error().text, false);
        if (reply->status != 200)
            co_return failure(fmt::format("status {}", reply->status), true);
        first = end;
        const auto done = static_cast<double>(first) / static_cast<double>(blocks);
        if (!store_progress(*state, sent.file.id, done))
            co_return failure("the message was deleted", true);
        progress.tell(done);
    }
    co_return ServerCopy{.blob = place->blob, .get = place->get, .key = b64url(key.view())};
}

} // namespace velmo
