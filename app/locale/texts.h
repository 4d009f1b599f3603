#pragma once
#include <QString>

#include <cstdint>
#include <string_view>

namespace velmo {

/// The size of a file: "512 bytes", "2 KB", "2.5 MB". A KB has 1,000 bytes.
QString format_size(std::int64_t bytes);

/// A text on one line, with single blanks for every kind of white space.
QString one_line(std::string_view text);

/// A name to stand in a sentence. One that runs from right to left doesn't turn the sentence around.
QString in_its_own_direction(const QString& name);

} // namespace velmo
