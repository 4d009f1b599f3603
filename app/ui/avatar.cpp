#include "app/ui/avatar.h"

#include "app/ui/theme.h"
#include "core/text.h"

#include <QLinearGradient>
#include <QPainter>
#include <QPainterPath>
#include <QPointer>

#include <cstdint>

namespace velmo {

namespace {

QLinearGradient background_of(const QString& identity, qreal size) {
    const float hue = static_cast<float>(hue_of(identity)) / 360;
    QLinearGradient gradient(0, 0, size, size);
    gradient.setColorAt(0, QColor::fromHslF(hue, 0.41573F, 0.555F));
    gradient.setColorAt(1, QColor::fromHslF(hue, 0.47059F, 0.3264F));
    return gradient;
}

/// Draws the middle of a photo, scaled to the size of the circle.
void draw_photo(QPainter& painter, const QImage& photo, QRectF circle) {
    const qreal side = std::min(photo.width(), photo.height());
    const QRectF middle((photo.width() - side) / 2, (photo.height() - side) / 2, side, side);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(circle, photo, middle);
}

} // namespace

QString initials(const QString& name) {
    QString kept;
    int count = 0;
    for (const char32_t character : name.toUcs4()) {
        if (!text::is_letter_or_digit(character))
            continue;
        kept += QString::fromUcs4(&character, 1);
        if (++count == 2)
            break;
    }
    return kept.isEmpty() ? "?" : kept.toUpper();
}

int hue_of(const QString& identity) {
    if (identity.isEmpty())
        return 341;
    std::uint64_t hash = 5381;
    for (const char byte : identity.toUtf8())
        hash = hash * 33 + static_cast<unsigned char>(byte);
    return static_cast<int>(hash % 360);
}

QColor colour_of(const QString& identity) {
    return QColor::fromHslF(static_cast<float>(hue_of(identity)) / 360, 0.5236F, 0.5382F);
}

namespace {

QPointer<PhotoSource>& current_source() {
    static QPointer<PhotoSource> source;
    return source;
}

} // namespace

PhotoSource* PhotoSource::current() { return current_source(); }

void PhotoSource::make_current() { current_source() = this; }

void Avatar::componentComplete() {
    Drawing::componentComplete();
    find_photo();
    connect(this, &Drawing::changed, this, [this] {
        if (m_identity != m_photo_owner)
            find_photo();
    });
    if (auto* source = PhotoSource::current())
        connect(source, &PhotoSource::photoChanged, this, [this](const QString& identity) {
            if (identity.isEmpty() || identity == m_identity)
                find_photo();
        });
}

void Avatar::find_photo() {
    m_photo_owner = m_identity;
    auto* source = PhotoSource::current();
    const QImage photo = source ? source->photo_of(m_identity) : QImage();
    if (photo.cacheKey() == m_photo.cacheKey())
        return;
    m_photo = photo;
    Q_EMIT changed();
}

QImage Avatar::picture(QSize pixels, qreal pixel_ratio) const {
    QImage picture = transparent_picture(pixels, pixel_ratio);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF circle({}, QSizeF(pixels) / pixel_ratio);
    painter.setPen(Qt::NoPen);
    painter.setBrush(m_photo.isNull() ? QBrush(background_of(m_identity, circle.width()))
                                      : QBrush(Qt::black));
    painter.drawEllipse(circle);
    if (!m_photo.isNull()) {
        painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
        draw_photo(painter, m_photo, circle);
        return picture;
    }
    QFont font = theme().font(std::max(1, qRound(0.38 * circle.width())));
    font.setWeight(QFont::DemiBold);
    painter.setFont(font);
    painter.setPen(Qt::white);
    painter.drawText(circle, Qt::AlignCenter, initials(m_name));
    return picture;
}

} // namespace velmo
