#pragma once
#include <QDBusVariant>
#include <QObject>

#include <chrono>

namespace velmo {

/// Whether the desktop is light or dark, and when the user changes it.
class ColorScheme : public QObject {
    Q_OBJECT

public:
    /// Asks the desktop, which answers later.
    ColorScheme();

    /// False if the desktop doesn't say.
    bool is_dark() const { return m_dark; }

    /// Waits for the desktop's first answer, so that the window doesn't first appear in the wrong colours. A
    /// slower answer is still used when it comes.
    void wait_for_first_answer(std::chrono::milliseconds at_most);

Q_SIGNALS:
    void changed(bool dark);
    void answered();

private Q_SLOTS:
    void on(const QString& group, const QString& key, const QDBusVariant& value);

private:
    void set(const QVariant& value);

    bool m_dark = false;
    bool m_answered = false;
};

} // namespace velmo
