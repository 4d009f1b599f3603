#pragma once
#include <QTextBlock>
#include <QTextCursor>
#include <QtQml/qqmlregistration.h>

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

protected:
    void updatePolish() override;
    QSGNode* updatePaintNode(QSGNode* old, UpdatePaintNodeData* data) override;

private:
    std::vector<QTextBlock> paragraphs_in_view() const;
};

} // namespace velmo
