#include "app/calls/sound_share.h"

#include "app/calls/program_icon.h"
#include "app/locale/texts.h"
#include "app/model/window_thread.h"
#include "core/log.h"

namespace velmo {

void SoundShare::look() {
    m_busy = true;
    Q_EMIT changed();
    when_done(views::sound_apps(m_app->messenger()), this, [this](const Result<std::vector<SoundApp>>& apps) {
        std::vector<SoundSourceRow> rows;
        for (const SoundApp& program : apps.value_or(std::vector<SoundApp>())) {
            if (!program.playing ||
                std::ranges::find(rows, program.process, &SoundSourceRow::process) != rows.end())
                continue;
            SoundSourceRow row;
            row.process = program.process;
            row.name = one_line(program.name);
            row.icon = icon_of(program);
            rows.push_back(std::move(row));
        }
        m_programs.show(std::move(rows));
        m_busy = false;
        Q_EMIT changed();
        Q_EMIT found();
    });
}

QImage SoundShare::icon_of(const SoundApp& program) {
    const auto [found, is_new] = m_icons.try_emplace(program.icon + '\n' + program.path);
    if (is_new)
        found->second =
            program_icon(QString::fromStdString(program.icon), QString::fromStdString(program.path));
    return found->second;
}

void SoundShare::share(double process) {
    run(operations::share_sound_of(m_app->messenger(), static_cast<std::uint32_t>(process)));
}

void SoundShare::shareAll() { run(operations::share_sound(m_app->messenger())); }

void SoundShare::stop() { run(operations::stop_sharing_sound(m_app->messenger())); }

void SoundShare::run(Operation<> operation) {
    m_busy = true;
    Q_EMIT changed();
    when_done(std::move(operation), this, [this](const Result<>& done) {
        m_busy = false;
        if (!done) {
            log::warn("velmo::call", "sound: {}", done.error().message());
            Q_EMIT told("The sound couldn't be shared: " + QString::fromStdString(done.error().message()));
        }
        Q_EMIT changed();
    });
}

} // namespace velmo
