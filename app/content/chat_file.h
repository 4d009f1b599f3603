#pragma once
#include "messenger/messages.h"

#include <QObject>
#include <QString>

#include <memory>

namespace velmo {

/// The file that came with a message: `item.file` in QML. How far it is on its way says a Transfer.
struct ChatFile {
    Q_GADGET
    Q_PROPERTY(QString id READ id)
    Q_PROPERTY(QString name READ name)
    Q_PROPERTY(QString mime READ mime)
    /// The words of core/kinds.h, such as "image" and "remote".
    Q_PROPERTY(QString kind READ kind)
    Q_PROPERTY(QString state READ state)
    /// In bytes.
    Q_PROPERTY(double size READ size)
    /// Of a voice note, in seconds; 0 when it isn't known.
    Q_PROPERTY(double duration READ duration)

public:
    std::shared_ptr<const MessageEntry> message; ///< one with a file

    const FileView& view() const { return *message->file; }
    QString id() const { return QString::fromStdString(view().id); }
    QString name() const { return QString::fromStdString(view().name); }
    QString mime() const { return QString::fromStdString(view().mime); }
    QString kind() const { return QString::fromUtf8(word_of(view().kind)); }
    QString state() const { return QString::fromUtf8(word_of(view().state)); }
    double size() const { return static_cast<double>(view().size); }
    double duration() const { return view().duration.value_or(0); }
};

} // namespace velmo
