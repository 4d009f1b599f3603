#include "platform/desktop/pictures.h"

#include <QBuffer>
#include <QColorSpace>
#include <QImageReader>
#include <QImageWriter>
#include <QtEndian>

#include <algorithm>
#include <array>
#include <mutex>
#include <string_view>
#include <utility>

namespace velmo::pictures {
namespace {

using namespace std::string_view_literals;

/// The limit for one picture. Qt's own limit doesn't apply to pictures that are scaled while being read.
constexpr std::int64_t most_memory = 512 << 20;

/// Moves on to the next segment of a JPEG that states its length. Returns nothing at the end of the picture.
std::optional<int> next_marker(ByteView jpeg, std::size_t& at) {
    for (; at + 16 < jpeg.size(); ++at) {
        const int marker = jpeg[at] == 0xFF ? jpeg[at + 1] : 0;
        if (marker == 0xD9)
            return {};
        if (marker >= 0xC0 && marker != 0xFF && (marker < 0xD0 || marker > 0xD9))
            return marker;
    }
    return {};
}
std::size_t end_of_part(ByteView jpeg, std::size_t at) {
    return at + 2 + std::max<std::size_t>(2, jpeg[at + 2] << 8 | jpeg[at + 3]);
}

/// How many bytes are needed to decode a JPEG. It may consist of several scans that each hold a part of every
/// pixel's value, and the decoder keeps all of them until the last one, however small the requested picture
/// is.
std::int64_t memory_for_scans(ByteView jpeg) {
    std::int64_t values = 0;
    int components = 0;
    bool progressive = false;
    for (std::size_t at = 2; const auto marker = next_marker(jpeg, at); at = end_of_part(jpeg, at)) {
        const auto content = jpeg.subspan(at + 2);
        if (marker == 0xDA)
            return progressive || content[2] < components ? values * 2 : 0;
        if (marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC) {
            progressive = *marker % 4 == 2;
            components = content[7];
            // Colour channels may have a lower resolution; ignoring that keeps the calculation simple.
            values = std::int64_t{content[3] << 8 | content[4]} * (content[5] << 8 | content[6]) * components;
        }
    }
    return 0;
}

/// Whether a JPEG has so many scans that decoding would never end. A scan takes only a few bytes but covers
/// the whole picture, so thousands of them in a small file could keep a processor busy for hours; ordinary
/// programs write about ten.
bool has_endless_scans(ByteView jpeg) {
    constexpr int most = 100;
    int scans = 0;
    for (std::size_t at = 2; const auto marker = next_marker(jpeg, at); at = end_of_part(jpeg, at))
        if (marker == 0xDA && ++scans > most)
            return true;
    return false;
}

/// The position of the first picture in an icon.
ByteView first_of_icon(ByteView icon) {
    const auto place = icon.size() < 22 ? icon.size() : qFromLittleEndian<quint32>(&icon[18]);
    return place + 24 > icon.size() ? ByteView() : icon.subspan(place);
}

/// The size that the actual picture data of a GIF or icon claims. Qt trusts the size in the file's header,
/// while the picture itself can be thousands of times larger.
QSize size_inside(ByteView bytes, Format format) {
    const auto size = [](quint32 width, quint32 height) {
        constexpr quint32 largest = 1 << 24;
        return QSize(static_cast<int>(std::min(width, largest)), static_cast<int>(std::min(height, largest)));
    };
    if (format == Format::Gif && bytes.size() >= 10)
        return size(qFromLittleEndian<quint16>(&bytes[6]), qFromLittleEndian<quint16>(&bytes[8]));
    const auto picture = format == Format::Ico ? first_of_icon(bytes) : ByteView();
    if (picture.empty())
        return {};
    // The mask is stored below the picture and doubles its height.
    return size(qFromLittleEndian<quint32>(&picture[4]), qFromLittleEndian<quint32>(&picture[8]) / 2);
}

/// The PNG without its text chunks, if it has any. Nobody reads them here, and each could expand to a
/// thousand times its size.
std::optional<Bytes> without_texts(ByteView png) {
    constexpr std::size_t signature = 8, around_content = 12;
    std::vector<ByteView> chunks{png.first(signature)};
    std::size_t size = signature;
    for (auto left = png.subspan(signature); left.size() >= around_content;) {
        const auto whole = around_content + qFromBigEndian<quint32>(left.data());
        const auto chunk = left.first(std::min(whole, left.size()));
        const auto type = text_of(chunk.subspan(4, 4));
        if (type != "tEXt" && type != "zTXt" && type != "iTXt") {
            chunks.push_back(chunk);
            size += chunk.size();
        }
        left = left.subspan(chunk.size());
    }
    if (size + around_content > png.size()) // take the rest, except for incomplete bytes at the end
        return std::nullopt;
    Bytes rest;
    rest.reserve(size);
    for (const auto chunk : chunks)
        rest.insert(rest.end(), chunk.begin(), chunk.end());
    return rest;
}

const char* name_of(Format format) {
    static constexpr std::array names = {"png", "jpeg", "gif", "webp", "tiff", "bmp", "ico"};
    return names[std::to_underlying(format)];
}

} // namespace

/// Reads a picture in a given format. If Qt had to guess the format, it would also open ones that refer to
/// other files.
class Reader {
public:
    Reader(ByteView bytes, Format format) : m_bytes(bytes), m_format(format) {
        if (const auto picture = first_of_icon(bytes);
            format == Format::Ico && format_of(picture) == Format::Png) {
            m_bytes = picture;
            m_format = Format::Png;
        }
        if (m_format == Format::Png)
            m_without_texts = without_texts(m_bytes);
        if (m_without_texts)
            m_bytes = *m_without_texts;
        m_data = QByteArray::fromRawData(reinterpret_cast<const char*>(m_bytes.data()), std::ssize(m_bytes));
        m_buffer.setBuffer(&m_data);
        m_buffer.open(QIODevice::ReadOnly);
        m_reader.setDevice(&m_buffer);
        m_reader.setFormat(name_of(m_format));
        m_reader.setAutoDetectImageFormat(false);
        m_reader.setAutoTransform(true);
    }

    /// The size as stored; nothing if reading the picture would take too much memory.
    std::optional<QSize> size() const {
        const QSize told = m_reader.size();
        const QSize size = told.expandedTo(size_inside(m_bytes, m_format));
        if (told.isEmpty() || memory_for(size) > most_memory ||
            (m_format == Format::Jpeg && has_endless_scans(m_bytes)))
            return {};
        return size;
    }
    bool lies_on_its_side() const {
        return m_reader.transformation().testFlag(QImageIOHandler::TransformationRotate90);
    }
    int frames() const { return m_reader.imageCount(); }
    /// How long to show the frame that was read last.
    std::chrono::milliseconds time() const { return std::chrono::milliseconds(m_reader.nextImageDelay()); }

    /// Limits the size of everything that is read from now on.
    void limit(QSize stored, QSize most) {
        if (lies_on_its_side())
            most.transpose();
        if (stored.width() > most.width() || stored.height() > most.height())
            m_reader.setScaledSize(stored.scaled(most, Qt::KeepAspectRatio).expandedTo(QSize(1, 1)));
    }
    QImage read() { return m_reader.read(); }

private:
    std::int64_t memory_for(QSize size) const {
        const auto format = m_reader.imageFormat();
        const int bits = format == QImage::Format_Invalid ? 32 : QImage::toPixelFormat(format).bitsPerPixel();
        const auto picture = std::int64_t{size.width()} * size.height() * std::max(bits, 32) / 8;
        switch (m_format) {
        case Format::Jpeg:
            return std::max(picture, memory_for_scans(m_bytes));
        case Format::Gif:
        case Format::WebP:
            return 2 * picture; // the picture itself, and the moving parts on top of it
        default:
            return picture + std::ssize(m_bytes);
        }
    }

    ByteView m_bytes;
    Format m_format;
    std::optional<Bytes> m_without_texts;
    QByteArray m_data;
    QBuffer m_buffer;
    QImageReader m_reader;
};

std::optional<Format> format_of(ByteView bytes) {
    static constexpr std::pair<std::string_view, Format> signatures[] = {{"\x89PNG\r\n\x1a\n"sv, Format::Png},
                                                                         {"\xff\xd8\xff"sv, Format::Jpeg},
                                                                         {"GIF89a"sv, Format::Gif},
                                                                         {"GIF87a"sv, Format::Gif},
                                                                         {"MM\0*"sv, Format::Tiff},
                                                                         {"II*\0"sv, Format::Tiff},
                                                                         {"BM"sv, Format::Bmp},
                                                                         {"\0\0\1\0"sv, Format::Ico}};
    const auto text = text_of(bytes);
    for (const auto& [start, format] : signatures) {
        if (text.starts_with(start))
            return format;
    }
    if (text.starts_with("RIFF") && text.size() >= 12 && text.substr(8, 4) == "WEBP")
        return Format::WebP;
    return {};
}

const char* media_type(Format format) {
    static constexpr std::array types = {"image/png",  "image/jpeg", "image/gif",   "image/webp",
                                         "image/tiff", "image/bmp",  "image/x-icon"};
    return types[std::to_underlying(format)];
}

std::optional<QSize> size_of(ByteView bytes) {
    const auto format = format_of(bytes);
    if (!format)
        return {};
    const Reader reader(bytes, *format);
    const auto size = reader.size();
    return size && reader.lies_on_its_side() ? size->transposed() : size;
}

QImage read_small(ByteView bytes) {
    constexpr int most = 256;
    const auto format = format_of(bytes);
    if (!format)
        return {};
    Reader reader(bytes, *format);
    const auto size = reader.size();
    return size && size->width() <= most && size->height() <= most ? reader.read() : QImage();
}

QImage read(ByteView bytes, QSize most) {
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);
    QImageReader::setAllocationLimit(most_memory >> 20);
    const auto format = format_of(bytes);
    if (!format)
        return {};
    Reader reader(bytes, *format);
    const auto size = reader.size();
    if (!size)
        return {};
    reader.limit(*size, most);
    return reader.read();
}

Bytes small_jpeg(ByteView bytes, int side, int quality) {
    const QImage picture = read(bytes, {side, side});
    return picture.isNull() ? Bytes() : bare_jpeg(picture, quality);
}

Bytes bare_jpeg(QImage picture, int quality) {
    if (picture.colorSpace().isValid())
        picture.convertToColorSpace(QColorSpace::SRgb);
    picture = picture.convertToFormat(QImage::Format_RGB888);
    // Drops the comments and the colour profile of a photo.
    const QImage bare(picture.constBits(), picture.width(), picture.height(), picture.bytesPerLine(),
                      picture.format());
    QBuffer out;
    out.open(QIODevice::WriteOnly);
    QImageWriter writer(&out, "jpeg");
    writer.setQuality(quality);
    if (!writer.write(bare))
        return {};
    return {out.data().begin(), out.data().end()};
}

bool moves(ByteView bytes) {
    constexpr int most_pixels = 1920 * 1080;
    const auto format = format_of(bytes);
    if (format != Format::Gif && format != Format::WebP)
        return false;
    const Reader reader(bytes, *format);
    const auto size = reader.size();
    return size && size->width() * size->height() <= most_pixels && reader.frames() > 1;
}

bool each_frame(ByteView bytes, QSize most,
                const std::function<bool(const QImage&, std::chrono::milliseconds)>& take) {
    const auto format = format_of(bytes);
    if (!format)
        return false;
    Reader reader(bytes, *format);
    const auto size = reader.size();
    if (!size)
        return false;
    reader.limit(*size, most);
    for (QImage frame = reader.read(); !frame.isNull(); frame = reader.read())
        if (!take(frame, reader.time()))
            return false;
    return true;
}

Animation::Animation(std::shared_ptr<const Bytes> picture, QSize most)
    : m_picture(std::move(picture)), m_most(most) {}

Animation::~Animation() = default;

Animation::Frame Animation::next() {
    QImage frame = m_reader ? m_reader->read() : QImage();
    if (frame.isNull()) {
        m_reader = std::make_unique<Reader>(*m_picture, format_of(*m_picture).value_or(Format::Gif));
        m_reader->limit(m_reader->size().value_or(QSize()), m_most);
        frame = m_reader->read();
    }
    // Some pictures don't state a time; browsers use this one.
    constexpr std::chrono::milliseconds shortest(20), usual(100);
    const auto time = m_reader->time();
    return {std::move(frame), time < shortest ? usual : time};
}

} // namespace velmo::pictures
