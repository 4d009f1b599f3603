#pragma once
#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

#include <cstdint>
#include <string_view>

namespace velmo {

/// The size of a file: "512 bytes", "2 KB", "2.5 MB". One KB is 1,000 bytes.
QString format_size(std::int64_t bytes);

/// The length of a recording or a call: "1:05" for 65 seconds.
QString format_length(double seconds);

/// Puts a text on one line, with a single space for any white space.
QString one_line(std::string_view text);

/// Whether nothing of a text can be seen, so that it is no name.
bool is_blank(const QString& text);

/// Converts digits of any script to 0 to 9, since some keyboards produce their own.
QString in_ascii_digits(QString text);

/// Isolates a name, so that its text direction doesn't affect the sentence around it.
QString in_its_own_direction(const QString& name);

/// The same for QML: `Delete ${Texts.inSentence(name)}?`
class Texts : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    Q_INVOKABLE QString inSentence(const QString& name) const { return in_its_own_direction(name); }
    Q_INVOKABLE bool isBlank(const QString& text) const { return is_blank(text); }
};

} // namespace velmo
