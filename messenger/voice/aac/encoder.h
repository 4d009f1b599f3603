#pragma once
#include "messenger/voice/codec.h"

namespace velmo::aac {

std::expected<std::unique_ptr<AacEncoder>, std::string> make_encoder();

} // namespace velmo::aac
