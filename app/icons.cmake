# The icons that the window draws, out of the Lucide set. Each is at ":/icons/NAME.svg", their licence beside them.
velmo_npm_package(lucide "lucide-static@1.43.0"
  c3bbdd545aa1e2fbfb471587378b127b2940d2cdc61d5e6fa721aa648d2adb630834a27284c35648c77dd11c9351858144d62a759559ceb3268a35715370a5f4
  PATTERNS "package/icons/*.svg" "package/LICENSE")

set(icons
  app-window arrow-up at-sign audio-lines audio-waveform badge-check ban bell bell-off camera captions chart-bar check
  check-check chevron-down chevron-right chevron-up circle circle-alert circle-arrow-down circle-check circle-minus circle-pause
  circle-play circle-plus circle-x clock copy delete download ellipsis external-link eye-off face-slightly-smiling
  face-slightly-smiling-plus file file-archive file-spreadsheet file-text file-up film fingerprint folder folder-open forward
  headphones image images inbox info key-round layout-dashboard link list-checks
  list-todo loader lock lock-open maximize-2 message-circle message-square-text messages-square mic mic-off minimize-2
  monitor moon music notebook-pen paperclip pencil phone phone-call phone-incoming phone-missed phone-off plus qr-code radio refresh-cw
  reply screen-share screen-share-off search server settings settings-2 shield-check square square-check
  square-pen square-plus square-x sticker timer trash undo-2 user-plus user-round-search user-round-x users video video-off
  volume-2 wifi-off x)

function(velmo_icons target)
  list(TRANSFORM icons PREPEND "${lucide}/icons/" OUTPUT_VARIABLE files)
  list(TRANSFORM files APPEND ".svg")
  qt_add_resources(${target} icons PREFIX /icons BASE "${lucide}/icons" FILES ${files})
  qt_add_resources(${target} icons-licence PREFIX /licences/lucide BASE "${lucide}" FILES "${lucide}/LICENSE")
endfunction()
