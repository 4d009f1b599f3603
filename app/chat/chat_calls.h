#pragma once
#include "app/chat/chat_view.h"
#include "messenger/calls.h"

namespace velmo {

/// The calls in the open chat that the user could join: an ongoing call of the group, and its voice channel.
class ChatCalls : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(ChatView* view MEMBER m_view REQUIRED)
    /// Who started the group's call; empty if there is none or the user is in it.
    Q_PROPERTY(QString callLine READ call_line NOTIFY changed)
    /// Whether the chat has a voice channel.
    Q_PROPERTY(bool hasChannel READ has_channel NOTIFY changed)
    Q_PROPERTY(bool inChannel READ in_channel NOTIFY changed)
    Q_PROPERTY(bool channelFull READ channel_full NOTIFY changed)
    /// Who is in the voice channel; empty if nobody is, or the user is too.
    Q_PROPERTY(QString channelLine READ channel_line NOTIFY changed)

public:
    using QObject::QObject;

    const QString& call_line() const { return m_call_line; }
    bool has_channel() const { return m_has_channel; }
    bool in_channel() const { return m_channel.joined; }
    bool channel_full() const { return m_channel.full; }
    QString channel_line() const;

Q_SIGNALS:
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;
    void read();
    QString describe(const GroupCall& call) const;
    QString name_of(const AccountId& account) const;

    ChatView* m_view = nullptr;
    QString m_call_line;
    bool m_has_channel = false;
    VoiceChannel m_channel;
};

} // namespace velmo
