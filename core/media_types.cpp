#include "core/media_types.h"

#include "core/text.h"

#include <algorithm>
#include <array>

namespace velmo {
namespace {

struct Ending {
    std::string_view ending;
    std::string_view type;
};

constexpr std::array endings{
    Ending{"7z", "application/x-7z-compressed"},
    Ending{"aac", "audio/aac"},
    Ending{"apk", "application/vnd.android.package-archive"},
    Ending{"avi", "video/x-msvideo"},
    Ending{"avif", "image/avif"},
    Ending{"bin", "application/octet-stream"},
    Ending{"bmp", "image/bmp"},
    Ending{"bz2", "application/x-bzip2"},
    Ending{"c", "text/x-c"},
    Ending{"cpp", "text/x-c"},
    Ending{"css", "text/css"},
    Ending{"csv", "text/csv"},
    Ending{"deb", "application/vnd.debian.binary-package"},
    Ending{"doc", "application/msword"},
    Ending{"docx", "application/vnd.openxmlformats-officedocument.wordprocessingml.document"},
    Ending{"epub", "application/epub+zip"},
    Ending{"exe", "application/x-msdownload"},
    Ending{"flac", "audio/flac"},
    Ending{"gif", "image/gif"},
    Ending{"gz", "application/gzip"},
    Ending{"h", "text/x-c"},
    Ending{"heic", "image/heic"},
    Ending{"htm", "text/html"},
    Ending{"html", "text/html"},
    Ending{"ico", "image/x-icon"},
    Ending{"ics", "text/calendar"},
    Ending{"iso", "application/x-iso9660-image"},
    Ending{"jar", "application/java-archive"},
    Ending{"jfif", "image/jpeg"},
    Ending{"jpeg", "image/jpeg"},
    Ending{"jpg", "image/jpeg"},
    Ending{"js", "text/javascript"},
    Ending{"json", "application/json"},
    Ending{"log", "text/plain"},
    Ending{"m4a", "audio/mp4"},
    Ending{"m4v", "video/x-m4v"},
    Ending{"md", "text/markdown"},
    Ending{"mkv", "video/x-matroska"},
    Ending{"mov", "video/quicktime"},
    Ending{"mp3", "audio/mpeg"},
    Ending{"mp4", "video/mp4"},
    Ending{"mpeg", "video/mpeg"},
    Ending{"mpg", "video/mpeg"},
    Ending{"odp", "application/vnd.oasis.opendocument.presentation"},
    Ending{"ods", "application/vnd.oasis.opendocument.spreadsheet"},
    Ending{"odt", "application/vnd.oasis.opendocument.text"},
    Ending{"oga", "audio/ogg"},
    Ending{"ogg", "audio/ogg"},
    Ending{"ogv", "video/ogg"},
    Ending{"opus", "audio/ogg"},
    Ending{"otf", "font/otf"},
    Ending{"pdf", "application/pdf"},
    Ending{"png", "image/png"},
    Ending{"ppt", "application/vnd.ms-powerpoint"},
    Ending{"pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation"},
    Ending{"py", "text/x-python"},
    Ending{"rar", "application/vnd.rar"},
    Ending{"rtf", "application/rtf"},
    Ending{"sh", "application/x-sh"},
    Ending{"svg", "image/svg+xml"},
    Ending{"tar", "application/x-tar"},
    Ending{"tif", "image/tiff"},
    Ending{"tiff", "image/tiff"},
    Ending{"ttf", "font/ttf"},
    Ending{"txt", "text/plain"},
    Ending{"vcf", "text/vcard"},
    Ending{"wav", "audio/wav"},
    Ending{"weba", "audio/webm"},
    Ending{"webm", "video/webm"},
    Ending{"webp", "image/webp"},
    Ending{"wma", "audio/x-ms-wma"},
    Ending{"wmv", "video/x-ms-wmv"},
    Ending{"woff", "font/woff"},
    Ending{"woff2", "font/woff2"},
    Ending{"xls", "application/vnd.ms-excel"},
    Ending{"xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"},
    Ending{"xml", "text/xml"},
    Ending{"xz", "application/x-xz"},
    Ending{"yaml", "application/yaml"},
    Ending{"yml", "application/yaml"},
    Ending{"zip", "application/zip"},
    Ending{"zst", "application/zstd"},
};
static_assert(std::ranges::is_sorted(endings, {}, &Ending::ending));

} // namespace

std::string_view media_type_of(std::string_view file_name) {
    const auto dot = file_name.rfind('.');
    if (dot != file_name.npos && dot > 0) {
        const auto ending = text::lower(file_name.substr(dot + 1));
        const auto* found = std::ranges::lower_bound(endings, ending, {}, &Ending::ending);
        if (found != endings.end() && found->ending == ending)
            return found->type;
    }
    return "application/octet-stream";
}

} // namespace velmo
