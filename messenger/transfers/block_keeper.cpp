#include "messenger/transfers/block_keeper.h"

#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/transfers.h"
#include "store/blocks.h"

namespace velmo {

BlockKeeper::BlockKeeper(std::shared_ptr<MessengerState> state, const SentFile& sent, std::int64_t stored)
    : m_state(state), m_file(sent.file.id), m_all(blocks::count_for(sent.file.size)), m_stored(stored),
      m_progress(std::move(state), sent.message.conv, sent.file.id, true) {
    m_progress.tell(static_cast<double>(m_stored) / static_cast<double>(m_all));
}

awaitable<bool> BlockKeeper::store(std::vector<rtc::Block> blocks) {
    m_stored += static_cast<std::int64_t>(blocks.size());
    const auto progress = static_cast<double>(m_stored) / static_cast<double>(m_all);
    const auto kept =
        co_await on(m_state->workers, [&] { return content::store(*m_state, m_file, blocks, progress); });
    if (!kept) {
        m_state->transfers.mark_not_kept(m_file, kept.error());
        co_return false;
    }
    m_progress.tell(progress);
    co_return *kept;
}

} // namespace velmo
