#pragma once
#include "app/chat/chat_item.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

#include <memory>

Q_MOC_INCLUDE("app/stickers/set_card.h")

namespace velmo {

class ChatView;
class SetCard;

/// Stickers and GIFs in the open chat: the panel that offers them, sending them, and the sets of received
/// ones.
class ChatStickers : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the chat view has them")
    Q_PROPERTY(bool panelOpen READ is_panel_open NOTIFY changed)
    /// Null while it is closed.
    Q_PROPERTY(SetCard* card READ card NOTIFY changed)

public:
    explicit ChatStickers(ChatView& view);
    ~ChatStickers() override;

    bool is_panel_open() const { return m_panel_open; }
    SetCard* card() const { return m_card.get(); }

    Q_INVOKABLE void togglePanel();
    /// Sends a sticker, or a GIF if no set is given, and closes the panel it was chosen from.
    Q_INVOKABLE void send(const QString& set, const QString& sha);
    /// Shows the set that a sticker belongs to, if any.
    Q_INVOKABLE void openSet(const velmo::ChatItem& item);
    Q_INVOKABLE bool isSaved(const velmo::ChatFile& gif) const;
    /// Adds the GIF of a message to the user's saved ones, or removes it.
    Q_INVOKABLE void toggleSaved(const velmo::ChatFile& gif);
    /// Closes card and panel. Returns false if neither is open.
    Q_INVOKABLE bool close();

Q_SIGNALS:
    void changed();

private:
    ChatView* m_view;
    bool m_panel_open = false;
    std::unique_ptr<SetCard> m_card;
};

} // namespace velmo
