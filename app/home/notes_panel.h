#pragma once
#include "app/model/app_model.h"

namespace velmo {

class Home;

/// What is shown next to the open chat: nothing, the chat's shared note, or the user's to-dos.
class NotesPanel : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("the home has it")
    Q_PROPERTY(bool shown READ shown NOTIFY changed)
    Q_PROPERTY(bool onTodos READ on_todos NOTIFY changed)
    /// Whether the open chat has a note; secret chats and groups that the user left don't.
    Q_PROPERTY(bool hasNote READ has_note NOTIFY changed)
    /// The chat whose note is shown; empty if there is none.
    Q_PROPERTY(QString noteChat READ note_chat NOTIFY changed)

public:
    explicit NotesPanel(Home& home);

    bool shown() const { return m_shown; }
    bool on_todos() const { return m_todos || !m_has_note; }
    bool has_note() const { return m_has_note; }
    QString note_chat() const;

    /// Shows or hides the panel.
    Q_INVOKABLE void toggle();
    Q_INVOKABLE void showNote();
    Q_INVOKABLE void showTodos();

Q_SIGNALS:
    void changed();

private:
    void show(bool shown, bool todos);
    void look_for_note();

    Home* m_home;
    bool m_shown = false;
    bool m_todos = false;
    bool m_has_note = false;
};

} // namespace velmo
