#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/block_keeper.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/routes.h"
#include "messenger/transfers/server_copy.h"
#include "net/http_client.h"
#include "net/server_address.h"
#include "store/blocks.h"

namespace velmo {
namespace {

/// Reads a file's copy on the server block by block.
class CopyReader {
public:
    /// Returns nothing if the message's description of the copy is incomplete or invalid.
    static std::optional<CopyReader> create(const std::string& server, const FileRow& file) {
        auto path = file.blob ? server_copy::path_of(*file.blob) : std::nullopt;
        const auto key = file.key ? Secret<32>::from(*file.key) : std::nullopt;
        if (!path || !file.get_token || !key)
            return std::nullopt;
        return CopyReader(server, std::move(*path), *key, file);
    }

    /// The next block, or the status with which the server refused it; 0 if there was no answer. The log says
    /// more.
    awaitable<std::expected<Bytes, unsigned>> read(std::uint32_t index) {
        const auto start = server_copy::sealed_size(m_size, index);
        const auto size = server_copy::sealed_size(m_size, std::int64_t{index} + 1) - start;
        const auto reply = co_await m_client.ask(
            {.method = "GET",
             .path = m_path,
             .headers = {{server_copy::token_header, m_token},
                         {"Range", fmt::format("bytes={}-{}", start, start + size - 1)}}},
            static_cast<std::size_t>(size));
        if (!reply)
            co_return failure(reply.error().text);
        if (reply->status != 200 && reply->status != 206)
            co_return failure(fmt::format("status {}", reply->status), reply->status);
        auto block = server_copy::open(m_key, index, reply->body);
        if (!block || std::cmp_not_equal(reply->body.size(), size))
            co_return failure(fmt::format("block {} isn't what it should be", index));
        co_return std::move(*block);
    }

private:
    CopyReader(const std::string& server, std::string path, const Secret<32>& key, const FileRow& file)
        : m_client(net::http_base_url(server)), m_path(std::move(path)), m_token(*file.get_token), m_key(key),
          m_size(file.size) {}

    static std::unexpected<unsigned> failure(std::string_view reason, unsigned status = 0) {
        log::warn("velmo_messenger", "can't read a file on the server: {}", reason);
        return std::unexpected(status);
    }

    net::HttpClient m_client;
    std::string m_path;
    std::string m_token;
    Secret<32> m_key;
    std::int64_t m_size;
};

} // namespace

awaitable<Delivery> download(std::shared_ptr<MessengerState> state, SentFile sent,
                             std::vector<std::uint32_t> missing) {
    auto copy = CopyReader::create(state->server, sent.file);
    if (!copy)
        co_return Delivery::NoCopy;
    BlockKeeper keeper(state, sent, blocks::count_for(sent.file.size) - std::ssize(missing));
    std::vector<rtc::Block> blocks;
    for (const auto index : missing) {
        auto block = co_await copy->read(index);
        const bool is_last = !block || index == missing.back();
        if (block)
            blocks.push_back({index, std::move(*block)});
        // What arrived before a failure is kept as well.
        if (blocks.size() == content::at_once || (is_last && !blocks.empty()))
            if (!co_await keeper.store(std::exchange(blocks, {})))
                co_return Delivery::NotWhole;
        if (!block)
            co_return block.error() == 404 ? Delivery::NoCopy : Delivery::NotWhole;
    }
    co_return Delivery::Whole;
}

} // namespace velmo
