#include "rtc/transfer.h"

#include "rtc/transfer_link.h"
#include "rtc/transfer_messages.h"

#include <algorithm>
#include <deque>

namespace velmo::rtc {

namespace asio = boost::asio;

namespace {

/// How many blocks are requested at once, and how many may wait to be stored.
constexpr std::size_t at_once = 4;
/// A side that follows the rules never has more open requests.
constexpr std::size_t most_questions = 64;

/// The fetching side: from the request for a block to the sink.
class Fetch {
public:
    Fetch(TransferLink& link, FileRequest request) : m_link(link), m_request(std::move(request)) {}

    void ask_for_more() {
        while (m_incoming.count() < at_once && m_arrived.size() < at_once &&
               m_asked < m_request.missing.size()) {
            const auto index = m_request.missing[m_asked++];
            m_incoming.expect(index, size_of(index));
            m_link.send_text(ask_for_block(m_request.file, index));
        }
    }

    /// Returns false if the other side doesn't have this file.
    bool on(const peer_event::Message& message) {
        if (!message.binary)
            return !std::holds_alternative<BlockMissing>(read_transfer_text(text_of(message.content)));
        auto block = m_incoming.add(message.content);
        if (block && *block)
            m_arrived.push_back(std::move(**block));
        return block.has_value();
    }

    bool has_batch() const {
        return m_arrived.size() == at_once || (!m_arrived.empty() && !m_link.has_next());
    }
    std::vector<Block> take_batch() { return std::exchange(m_arrived, {}); }
    bool is_done() const {
        return m_asked == m_request.missing.size() && m_incoming.count() == 0 && m_arrived.empty();
    }

private:
    std::size_t size_of(std::uint32_t index) const {
        const auto start = std::int64_t{index} * std::int64_t{block_size};
        return static_cast<std::size_t>(std::clamp<std::int64_t>(m_request.size - start, 0, block_size));
    }

    TransferLink& m_link;
    const FileRequest m_request;
    std::size_t m_asked = 0;
    IncomingBlocks m_incoming;
    std::vector<Block> m_arrived;
};

/// A request from the other side, which is always answered.
struct Question {
    std::int64_t index;
    bool has_answer; ///< otherwise it isn't about this file, or not about a valid block
};

} // namespace

asio::awaitable<bool> fetch_blocks(Meeting meeting, FileRequest request, std::shared_ptr<BlockSink> sink,
                                   std::chrono::milliseconds patience) {
    if (request.missing.empty())
        co_return true;
    TransferLink link(co_await asio::this_coro::executor, std::move(meeting), patience);
    Fetch fetch(link, std::move(request));
    while (const auto event = co_await link.next()) {
        if (const auto* message = std::get_if<peer_event::Message>(&*event); message && !fetch.on(*message))
            co_return false;
        fetch.ask_for_more();
        if (!fetch.has_batch())
            continue;
        if (!co_await sink->store(fetch.take_batch()))
            co_return false;
        if (fetch.is_done())
            co_return true;
        fetch.ask_for_more();
    }
    co_return false;
}

asio::awaitable<void> serve_blocks(Meeting meeting, std::string file, std::shared_ptr<BlockSource> source,
                                   std::chrono::milliseconds patience) {
    TransferLink link(co_await asio::this_coro::executor, std::move(meeting), patience);
    std::deque<Question> questions;
    while (const auto event = co_await link.next()) {
        if (const auto* message = std::get_if<peer_event::Message>(&*event); message && !message->binary) {
            const auto text = read_transfer_text(text_of(message->content));
            if (const auto* wanted = std::get_if<BlockWanted>(&text))
                questions.push_back(
                    {wanted->index, wanted->file == file && wanted->index >= 0 && wanted->index < index_end});
            if (std::holds_alternative<BlockMissing>(text) || questions.size() > most_questions)
                co_return;
        }
        // Doesn't read ahead of what the other side has accepted.
        for (; !questions.empty() && link.waiting() < at_once * block_size; questions.pop_front()) {
            const auto [index, has_answer] = questions.front();
            std::optional<Bytes> content;
            if (has_answer)
                content = co_await source->read(static_cast<std::uint32_t>(index));
            if (content)
                link.send(block_pieces(static_cast<std::uint32_t>(index), *content));
            else
                link.send_text(refuse_block(index));
        }
    }
}

} // namespace velmo::rtc
