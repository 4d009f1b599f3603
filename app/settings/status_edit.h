#pragma once
#include "app/model/app_model.h"
#include "app/model/errand.h"

#include <QDateTime>

namespace velmo {

/// Changes the emoji and the text that others see beside the user's name.
class StatusEdit : public Errand {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(AppModel* app MEMBER m_app REQUIRED)

public:
    /// When the status is cleared automatically.
    enum ClearAfter { DontClear, ThirtyMinutes, OneHour, FourHours, Today, ThisWeek };
    Q_ENUM(ClearAfter)

    using Errand::Errand;

    /// When the status ends, in milliseconds since 1970. Days end at local midnight. On a day when clocks
    /// skip midnight, the status has no end.
    static std::optional<std::int64_t> end_of(ClearAfter choice, const QDateTime& now);

    /// The current status.
    Q_INVOKABLE QString emoji() const;
    Q_INVOKABLE QString text() const;
    Q_INVOKABLE bool ends() const;

    /// Returns the last emoji of the input, with all its modifiers.
    Q_INVOKABLE static QString lastEmoji(const QString& written);
    /// Does nothing when both are blank.
    Q_INVOKABLE void save(const QString& emoji, const QString& text, ClearAfter choice);
    Q_INVOKABLE void clear();

private:
    void set(std::optional<std::string> emoji, std::optional<std::string> text,
             std::optional<std::int64_t> until);

    AppModel* m_app = nullptr;
};

} // namespace velmo
