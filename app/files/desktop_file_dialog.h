#pragma once
#include "platform/desktop/file_chooser.h"

#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The desktop's own dialog, for FilePicker.qml.
class DesktopFileDialog : public FileChooser {
    Q_OBJECT
    QML_ELEMENT
};

} // namespace velmo
