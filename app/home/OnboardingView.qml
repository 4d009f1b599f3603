import QtQuick
import velmo

Item { required property Onboarding onboarding }
