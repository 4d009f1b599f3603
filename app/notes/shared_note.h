#pragma once
#include "app/home/home.h"
#include "app/model/row_list.h"
#include "app/notes/note_text.h"
#include "messenger/notes.h"

#include <QColor>
#include <QQmlParserStatus>

namespace velmo {

/// Another person who has the note open.
struct NoteWriter {
    Q_GADGET
    Q_PROPERTY(QString name MEMBER name)
    Q_PROPERTY(QColor color MEMBER color)
    Q_PROPERTY(bool present MEMBER present)
    Q_PROPERTY(int from MEMBER from)
    Q_PROPERTY(int to MEMBER to)
    Q_PROPERTY(int moves MEMBER moves)

public:
    QString id;
    QString name; ///< never empty
    QColor color;
    bool present = false; ///< whether they have a selection or caret, at these positions in the text:
    int from = 0;
    int to = 0;
    int moves = 0; ///< how often they went elsewhere, not only the text in front of them

    const QString& key() const { return id; }
    bool operator==(const NoteWriter&) const = default;
};

/// Connects a text field to the shared note of a chat. The note is open for as long as this object exists.
class SharedNote : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(Home* home MEMBER m_home REQUIRED)
    Q_PROPERTY(QString chat MEMBER m_chat REQUIRED)
    Q_PROPERTY(velmo::LongTextArea* field MEMBER m_field REQUIRED)
    /// Whether others can currently see what the user writes.
    Q_PROPERTY(bool connected READ connected NOTIFY peopleChanged)
    /// Whether others see what the user writes whenever they pause, since the server can't do better.
    Q_PROPERTY(bool byCopies READ by_copies NOTIFY peopleChanged)
    /// The other people, as rows of NoteWriter.
    Q_PROPERTY(QAbstractItemModel* writers READ writers CONSTANT)
    /// A short message about a problem; empty if there is none.
    Q_PROPERTY(QString notice READ notice NOTIFY peopleChanged)
    /// Read this when opening a menu; changes aren't signalled.
    Q_PROPERTY(bool canUndo READ can_undo)
    Q_PROPERTY(bool canRedo READ can_redo)

public:
    bool connected() const { return m_connected; }
    bool by_copies() const { return m_by_copies; }
    QAbstractItemModel* writers() { return &m_writers; }
    QString notice() const;
    bool can_undo() const { return m_note && m_text->can_undo(); }
    bool can_redo() const { return m_note && m_text->can_redo(); }

    /// Undoes the user's last change, but nothing that others did.
    Q_INVOKABLE void undo();
    Q_INVOKABLE void redo();
    Q_INVOKABLE void select(int from, int to);
    /// The user is elsewhere: nobody sees a selection of theirs any more.
    Q_INVOKABLE void deselect();

Q_SIGNALS:
    void peopleChanged();

private:
    void classBegin() override {}
    void componentComplete() override;

    void leave();
    bool edit(const TextOp& typed);
    void take_in_edits();
    enum class Carets : std::uint8_t { Stay, Move };
    /// Stay: the user has only changed the text in front of them.
    void read_people(Carets carets = Carets::Move);

    Home* m_home = nullptr;
    QString m_chat;
    LongTextArea* m_field = nullptr;
    std::unique_ptr<OpenNote> m_note;
    std::unique_ptr<NoteText> m_text;
    RowList<NoteWriter> m_writers;
    bool m_connected = false;
    bool m_by_copies = false;
    bool m_refused = false;  ///< the note didn't accept what the user typed last
    bool m_too_long = false; ///< the text is too long for the server
};

} // namespace velmo
