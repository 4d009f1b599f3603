#pragma once
#include "messenger/voice/codec.h"

namespace velmo::aac {

std::unique_ptr<SoundFile> open(Bytes file);

} // namespace velmo::aac
