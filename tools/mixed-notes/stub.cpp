#include "messenger/engine/sending.h"
namespace velmo { namespace conversations { std::int64_t credible_time(std::int64_t t){return t;} }
sqlite::Result<void> queue_envelope(sqlite::Connection&, const std::vector<AccountId>&, const Envelope&, const std::optional<std::string>&){return {};} }
