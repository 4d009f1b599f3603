#include "app/ui/long_text_area.h"

#include <QTextLayout>

#include <algorithm>
#include <private/qquickflickable_p.h>
#include <private/qquicktextarea_p_p.h>
#include <private/qquicktextcontrol_p.h>
#include <private/qquicktextcontrol_p_p.h>
#include <private/qquicktextdocument_p.h>
#include <private/qquicktextedit_p_p.h>
#include <private/qquicktextnode_p.h>
#include <private/qtextengine_p.h>
#include <ranges>

namespace velmo {
namespace {

/// Everything that determines how a paragraph is drawn, except its position.
struct Look {
    struct Line {
        int start;
        QRectF place;
        bool operator==(const Line&) const = default;
    };

    QString text;
    QString composed; ///< text that an input method is still composing
    int composed_at = 0;
    QList<QTextLayout::FormatRange> formats;
    int selection_start = -1;
    int selection_end = -1; ///< the last selected character, as Qt expects it here
    int first_line = 0;
    std::vector<Line> lines = {}; ///< the visible ones

    bool operator==(const Look&) const = default;
};

Look look_of(const QTextBlock& paragraph, const QRectF& view, int selection_start, int selection_end) {
    const auto& layout = *paragraph.layout();
    Look look{.text = paragraph.text(),
              .composed = layout.preeditAreaText(),
              .composed_at = layout.preeditAreaPosition(),
              .formats = layout.formats()};
    for (int i = 0; i < layout.lineCount(); ++i) {
        const auto line = layout.lineAt(i);
        const auto top = layout.position().y() + line.y();
        if (top >= view.bottom())
            break;
        if (top + line.height() <= view.top())
            look.first_line = i + 1;
        else
            look.lines.push_back({line.textStart(), line.naturalTextRect()});
    }
    const int start = std::max(selection_start - paragraph.position(), 0);
    const int end = std::min(selection_end - paragraph.position(), paragraph.length());
    if (start < end) {
        look.selection_start = start;
        look.selection_end = end - 1;
    }
    return look;
}

struct Style {
    QFont font;
    QColor color;
    QColor selected_color;
    QColor selection_color;
    qreal pixel_ratio = 1; ///< of the display, since letters are drawn for its pixels
    bool operator==(const Style&) const = default;
};

/// The scene graph node that shows the visible part of a text.
class DrawnText : public QSGTransformNode {
public:
    /// The nodes of the paragraphs get their window from the owner.
    explicit DrawnText(QQuickItem& owner) : m_owner(&owner), m_caret(new QQuickTextNode(&owner)) {
        appendChildNode(m_caret);
    }

    /// Paragraphs from the previous frame that aren't drawn again before `end` are removed.
    void begin(const Style& style, QPointF place) {
        m_before = std::exchange(m_paragraphs, {});
        if (m_style != style)
            forget_others();
        m_style = style;
        move(*this, place);
    }
    void draw(const QTextBlock& block, Look look) {
        auto same = std::ranges::find(m_before, look, &Paragraph::look);
        if (same == m_before.end()) {
            auto* node = new QQuickTextNode(m_owner);
            node->setUseNativeRenderer(true);
            node->addTextLayout({}, block.layout(), m_style.color, QQuickText::Normal, {}, {},
                                m_style.selection_color, m_style.selected_color, look.selection_start,
                                look.selection_end, look.first_line, int(look.lines.size()));
            prependChildNode(node);
            m_paragraphs.push_back({std::move(look), node});
        } else {
            m_paragraphs.push_back(std::move(*same));
            m_before.erase(same);
        }
        move(*m_paragraphs.back().node, block.layout()->position());
    }
    void end(const QRectF& caret) {
        forget_others();
        m_caret->clearCursor();
        if (!caret.isEmpty())
            m_caret->setCursor(caret, m_style.color);
    }

private:
    struct Paragraph {
        Look look;
        QQuickTextNode* node;
    };

    static void move(QSGTransformNode& node, QPointF place) {
        QMatrix4x4 matrix;
        matrix.translate(float(place.x()), float(place.y()));
        if (node.matrix() != matrix)
            node.setMatrix(matrix);
    }
    void forget_others() {
        for (const auto& paragraph : m_before)
            delete paragraph.node;
        m_before.clear();
    }

    QQuickItem* m_owner;
    QQuickTextNode* m_caret;
    Style m_style;
    std::vector<Paragraph> m_paragraphs;
    std::vector<Paragraph> m_before;
};

/// Clears the cached font engines. Each thread needs its own: the render thread mustn't use those of the
/// window's thread, nor leave its own behind.
void forget_fonts(const std::vector<QTextBlock>& paragraphs) {
    for (const auto& paragraph : paragraphs)
        paragraph.layout()->engine()->resetFontEngineCache();
}

QQuickTextControlPrivate& control_of(QQuickTextEdit& field) {
    return *static_cast<QQuickTextControlPrivate*>(
        QObjectPrivate::get(QQuickTextEditPrivate::get(&field)->control));
}

} // namespace

LongTextArea::LongTextArea(QQuickItem* parent) : QQuickTextArea(parent) { setFlag(ItemObservesViewport); }

QTextCursor& LongTextArea::caret() { return control_of(*this).cursor; }

void LongTextArea::keep_view(const std::function<void()>& change) {
    auto* view = static_cast<QQuickTextAreaPrivate*>(QQuickTextEditPrivate::get(this))->flickable;
    if (!view)
        return change();
    const auto in_view = [&](int position) { return positionToRectangle(position).top() - view->contentY(); };
    QTextCursor kept = caret(); // moves with its text
    kept.setKeepPositionOnInsert(true);
    if (const qreal top = in_view(kept.position()); top < 0 || top > view->height())
        kept.setPosition(positionAt(0, view->contentY()));
    const qreal before = in_view(kept.position());
    change();
    const qreal top = view->contentY() + in_view(kept.position()) - before;
    view->setContentY(std::clamp(top, 0.0, std::max(view->contentHeight() - view->height(), 0.0)));
}

bool LongTextArea::isReadLeftwards(int position) {
    return caret().document()->findBlock(position).textDirection() == Qt::RightToLeft;
}

/// Handles Page Up and Page Down, and leaves all other keys to Qt.
void LongTextArea::keyPressEvent(QKeyEvent* event) {
    const auto modifiers = event->modifiers() & ~Qt::KeypadModifier;
    const bool selects = modifiers == Qt::ShiftModifier;
    const int direction = event->key() == Qt::Key_PageDown ? 1 : event->key() == Qt::Key_PageUp ? -1 : 0;
    if (direction == 0 || (modifiers != Qt::NoModifier && !selects))
        return QQuickTextArea::keyPressEvent(event);
    turn_page(direction, selects);
}

void LongTextArea::turn_page(int direction, bool selects) {
    const auto from = cursorRectangle();
    const int place =
        positionAt(from.x(), from.center().y() + direction * (clipRect().height() - from.height()));
    if (selects)
        moveCursorSelection(place);
    else
        setCursorPosition(place);
}

std::vector<QTextBlock> LongTextArea::paragraphs_in_view() const {
    const auto& inside = *QQuickTextEditPrivate::get(const_cast<LongTextArea*>(this));
    const auto& document = *inside.document;
    const auto view = clipRect().translated(-inside.xoff, -inside.yoff);
    const auto top = [](const QTextBlock& paragraph) { return paragraph.layout()->position().y(); };
    // Find the last paragraph that begins at or above the top edge of the view. Qt would search from the
    // first paragraph on.
    const auto numbers = std::views::iota(1, document.blockCount());
    const auto below = std::ranges::partition_point(
        numbers, [&](int number) { return top(document.findBlockByNumber(number)) <= view.top(); });
    std::vector<QTextBlock> paragraphs;
    for (auto paragraph = document.findBlockByNumber(int(below - numbers.begin()));
         paragraph.isValid() && top(paragraph) < view.bottom(); paragraph = paragraph.next())
        paragraphs.push_back(paragraph);
    return paragraphs;
}

void LongTextArea::updatePolish() { forget_fonts(paragraphs_in_view()); }

QSGNode* LongTextArea::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    auto& inside = *QQuickTextEditPrivate::get(this);
    // The owner is the parent, because Qt would leave out lines that seem to be outside of this item: it
    // compares their positions within their paragraphs.
    auto* drawn = old ? static_cast<DrawnText*>(old) : new DrawnText(*parentItem());
    const auto view = clipRect().translated(-inside.xoff, -inside.yoff);
    const auto paragraphs = paragraphs_in_view();
    bool has_caret = false;
    drawn->begin(
        {font(), color(), selectedTextColor(), selectionColor(), window()->effectiveDevicePixelRatio()},
        {inside.xoff, inside.yoff});
    for (const auto& paragraph : paragraphs) {
        drawn->draw(paragraph, look_of(paragraph, view, selectionStart(), selectionEnd()));
        has_caret |= paragraph.contains(cursorPosition());
    }
    has_caret &= inside.cursorVisible && control_of(*this).cursorOn && !isReadOnly();
    drawn->end(has_caret ? cursorRectangle().translated(-inside.xoff, -inside.yoff) : QRectF());
    forget_fonts(paragraphs);
    inside.renderedRegion = clipRect();
    inside.updateType = QQuickTextEditPrivate::UpdateNone;
    return drawn;
}

} // namespace velmo
