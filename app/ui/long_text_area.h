#pragma once
#include <QTextBlock>
#include <QTextCursor>
#include <QtQml/qqmlregistration.h>

#include <functional>
#include <private/qquicktextarea_p.h>
#include <vector>

namespace velmo {

/// A TextArea for texts of thousands of lines. Qt's own goes through all of them at each key press; this one
/// only draws the paragraphs in view, and only if they aren't drawn yet.
class LongTextArea : public QQuickTextArea {
    Q_OBJECT
    QML_ELEMENT

public:
    explicit LongTextArea(QQuickItem* parent = nullptr);

    /// The cursor where the user writes. If it is moved during an edit, that becomes part of the edit.
    QTextCursor& caret();
    /// Runs a change that somebody else makes to the text, without moving what the user sees: the caret stays
    /// in place if it is in view, or else the top line.
    void keep_view(const std::function<void()>& change);
    /// Whether the paragraph at this position is written from right to left.
    Q_INVOKABLE bool isReadLeftwards(int position);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void updatePolish() override;
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;

private:
    /// Moves the caret up or down by as many lines as are in view.
    void turn_page(int direction, bool selects);
    std::vector<QTextBlock> paragraphs_in_view() const;
};

} // namespace velmo
