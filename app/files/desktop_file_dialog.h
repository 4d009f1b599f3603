#pragma once
#include "platform/desktop/file_chooser.h"

#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Lets FilePicker.qml use the desktop's own file dialog.
class DesktopFileDialog : public FileChooser {
    Q_OBJECT
    QML_ELEMENT
};

} // namespace velmo
