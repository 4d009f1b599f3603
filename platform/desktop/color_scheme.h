#pragma once
#include <QDBusVariant>
#include <QObject>

#include <chrono>

namespace velmo {

/// Whether the desktop is light or dark, now and whenever the user changes it.
class ColorScheme : public QObject {
    Q_OBJECT

public:
    /// Asks the desktop, which answers later.
    ColorScheme();

    /// False where the desktop says nothing.
    bool is_dark() const { return m_dark; }

    /// Lets the desktop answer, so that the first window doesn't flash in the wrong colours. A desktop that
    /// needs longer is heard all the same.
    void wait_for_first_answer(std::chrono::milliseconds at_most);

Q_SIGNALS:
    void changed(bool dark);
    void answered();

private Q_SLOTS:
    void take(const QString& group, const QString& key, const QDBusVariant& value);

private:
    void set(const QVariant& value);

    bool m_dark = false;
    bool m_answered = false;
};

} // namespace velmo
