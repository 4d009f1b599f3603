#pragma once
#include <QTextBlock>
#include <QTextCursor>
#include <QtQml/qqmlregistration.h>

#include <functional>
#include <private/qquicktextarea_p.h>
#include <vector>

namespace velmo {

/// Qt's TextArea for texts of thousands of lines. Qt's own looks at all of them with each key; this one draws
/// the paragraphs in view, and only those that aren't drawn yet.
class LongTextArea : public QQuickTextArea {
    Q_OBJECT
    QML_ELEMENT

public:
    explicit LongTextArea(QQuickItem* parent = nullptr);

    /// Where the user writes. Moving it while the text is edited is a part of that edit.
    QTextCursor& caret();
    /// Lets others change the text: the reader goes on seeing what they see, and the caret if it is in view.
    void keep_view(const std::function<void()>& change);
    /// Whether the paragraph there is written from right to left.
    Q_INVOKABLE bool isReadLeftwards(int position);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void updatePolish() override;
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;

private:
    /// Takes the caret as many lines down as are in view, or up.
    void turn_page(int direction, bool selects);
    std::vector<QTextBlock> paragraphs_in_view() const;
};

} // namespace velmo
