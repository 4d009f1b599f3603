#pragma once
#include "app/home/home.h"
#include "app/model/row_list.h"
#include "app/notes/note_text.h"
#include "messenger/notes.h"

#include <QColor>
#include <QQmlParserStatus>

namespace velmo {

/// Somebody else who has the note open.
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
    bool present = false; ///< in the text; what they have selected there, or where their caret is, is:
    int from = 0;
    int to = 0;
    int moves = 0; ///< how often they went elsewhere, not only the text in front of them

    const QString& key() const { return id; }
    bool operator==(const NoteWriter&) const = default;
};

/// The shared note of a chat in a text field: for as long as this lives, the user has it open.
class SharedNote : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(Home* home MEMBER m_home REQUIRED)
    Q_PROPERTY(QString chat MEMBER m_chat REQUIRED)
    Q_PROPERTY(velmo::LongTextArea* field MEMBER m_field REQUIRED)
    /// Whether others see now what the user writes.
    Q_PROPERTY(bool connected READ connected NOTIFY peopleChanged)
    /// The others, of NoteWriter.
    Q_PROPERTY(QAbstractItemModel* writers READ writers CONSTANT)
    /// One short line; empty without one.
    Q_PROPERTY(QString notice READ notice NOTIFY peopleChanged)
    /// Ask when a menu opens: nothing tells of changes.
    Q_PROPERTY(bool canUndo READ can_undo)
    Q_PROPERTY(bool canRedo READ can_redo)

public:
    bool connected() const { return m_connected; }
    QAbstractItemModel* writers() { return &m_writers; }
    QString notice() const;
    bool can_undo() const { return m_note && m_text->can_undo(); }
    bool can_redo() const { return m_note && m_text->can_redo(); }

    /// Takes back what the user did last, and nothing of what others did.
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
    bool take(const TextOp& typed);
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
    bool m_refused = false;  ///< what the user typed last
    bool m_too_long = false; ///< for the server
};

} // namespace velmo
