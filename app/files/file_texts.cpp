#include "app/files/file_texts.h"

#include "core/file_names.h"

namespace velmo {
namespace {

// File extensions, each between two spaces.
constexpr auto pictures = " png jpg jpeg gif webp bmp heic ";
/// Includes programs for other systems, since the user may pass the file on.
constexpr auto programs =
    " exe com scr pif cpl msi msp mst msix msixbundle appx appxbundle appinstaller application appref-ms bat "
    "cmd ps1 psm1 psd1 ps1xml psc1 vbs vbe js jse wsf wsh wsc hta lnk url website reg inf scf msc chm jar "
    "gadget settingcontent-ms library-ms search-ms xll dll sys ocx iso img vhd vhdx app command tool pkg "
    "mpkg terminal workflow scpt applescript desktop appimage run bin deb rpm flatpakref flatpakrepo snap sh "
    "bash zsh fish csh ksh py pl rb lua ";

/// Returns the extension in lower case. A name whose only dot is its first character has none.
QString extension_of(const QString& name) {
    const auto dot = name.lastIndexOf('.');
    return dot > 0 ? name.mid(dot + 1).toLower() : QString();
}

bool has_one_of(const char* extensions, const QString& name) {
    const QString extension = extension_of(name);
    return !extension.isEmpty() && QString(extensions).contains(' ' + extension + ' ');
}

} // namespace

QString shown_file_name(const QString& name) {
    return QString::fromStdString(shown_file_name(name.toStdString()));
}

QString icon_of_file(const QString& name, const QString& mime) {
    if (mime.startsWith("image/") || has_one_of(" jpeg webp heic tiff png jpg gif bmp ", name))
        return "image";
    if (mime.startsWith("video/") || has_one_of(" webm mov mp4 m4v avi mkv ", name))
        return "film";
    if (mime.startsWith("audio/") || has_one_of(" flac opus mp3 m4a wav aac ogg ", name))
        return "music";
    if (has_one_of(" 7z gz xz zip rar tar bz2 ", name))
        return "file-archive";
    if (mime == "application/pdf" || has_one_of(" md pdf txt doc rtf odt docx pages ", name))
        return "file-text";
    return has_one_of(" xls csv ods xlsx numbers ", name) ? "file-spreadsheet" : "file";
}

bool is_named_as_picture(const QString& name) { return has_one_of(pictures, name); }

bool is_program(const QString& name) { return has_one_of(programs, name); }

} // namespace velmo
