#include "platform/sound/module.h"

#include "core/log.h"

#include <dlfcn.h>

namespace velmo {

void* load_from_module(const std::string& module, const char* function) {
    // Never unloaded, because threads may still run in it when the program ends.
    void* library = ::dlopen((module + ".so").c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    void* found = library ? ::dlsym(library, function) : nullptr;
    if (!found)
        log::error("velmo::sound", "can't load {}: {}", module, ::dlerror());
    return found;
}

} // namespace velmo
