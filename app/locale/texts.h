#pragma once
#include <QObject>
#include <QString>
#include <QtQml/qqmlregistration.h>

#include <cstdint>
#include <string_view>

namespace velmo {

/// The size of a file: "512 bytes", "2 KB", "2.5 MB". A KB has 1,000 bytes.
QString format_size(std::int64_t bytes);

/// How long a recording or a call is: "1:05" for 65 seconds.
QString format_length(double seconds);

/// A text on one line, with single blanks for every kind of white space.
QString one_line(std::string_view text);

/// The text with digits of any script as 0 to 9: some keyboards write their own.
QString in_ascii_digits(QString text);

/// A name to stand in a sentence, which it never turns around.
QString in_its_own_direction(const QString& name);

/// The same for sentences that QML puts together: `Delete ${Texts.inSentence(name)}?`
class Texts : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    Q_INVOKABLE QString inSentence(const QString& name) const { return in_its_own_direction(name); }
};

} // namespace velmo
