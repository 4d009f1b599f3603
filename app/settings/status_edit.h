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
    /// When the text goes away by itself.
    enum ClearAfter { DontClear, ThirtyMinutes, OneHour, FourHours, Today, ThisWeek };
    Q_ENUM(ClearAfter)

    using Errand::Errand;

    /// In milliseconds since 1970. Days end at midnight where the user is; without such a midnight, on the
    /// day that clocks jump over it, there is no end.
    static std::optional<std::int64_t> end_of(ClearAfter choice, const QDateTime& now);

    /// What is there now.
    Q_INVOKABLE QString emoji() const;
    Q_INVOKABLE QString text() const;
    Q_INVOKABLE bool ends() const;

    /// The last emoji of what somebody wrote, with all that belongs to it.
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
