#pragma once
#include "messenger/engine/async.h"
#include "messenger/records/file_rows.h"
#include "messenger/transfers/progress.h"
#include "rtc/transfer.h"

#include <memory>

namespace velmo {

/// Stores the blocks of a received file, whichever way they arrive.
class BlockKeeper final : public rtc::BlockSink {
public:
    /// `stored` is the number of blocks that are here already.
    BlockKeeper(std::shared_ptr<MessengerState> state, const SentFile& sent, std::int64_t stored);

    awaitable<bool> store(std::vector<rtc::Block> blocks) override;

private:
    const std::shared_ptr<MessengerState> m_state;
    const std::string m_file;
    const std::int64_t m_all;
    std::int64_t m_stored;
    Progress m_progress;
};

} // namespace velmo
