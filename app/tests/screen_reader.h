#pragma once
#include <QStringList>

namespace velmo {

/// Listens to the window like a screen reader, as long as it exists. There can only be one.
class ScreenReader {
public:
    ScreenReader();
    ~ScreenReader();
    ScreenReader(const ScreenReader&) = delete;
    ScreenReader& operator=(const ScreenReader&) = delete;

    /// What had the focus, and what was said wherever it was, in order.
    const QStringList& heard() const;
    /// Returns the latest of that; empty if there was nothing yet.
    QString latest() const { return heard().isEmpty() ? QString() : heard().last(); }
};

} // namespace velmo
