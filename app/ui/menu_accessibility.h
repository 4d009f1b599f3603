#pragma once

namespace velmo {

/// Lets screen readers press the entries of menus. Qt 6.4 only lets them focus these.
void make_menus_accessible();

} // namespace velmo
