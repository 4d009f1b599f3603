#include "app/calls/sound_share.h"

#include "app/calls/program_icon.h"
#include "app/locale/texts.h"
#include "core/log.h"

namespace velmo {

void SoundShare::look() {
    run(views::sound_apps(m_app->messenger()), {}, [this](const std::vector<SoundApp>& programs) {
        std::vector<SoundSourceRow> rows;
        for (const SoundApp& program : programs) {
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
    change(operations::share_sound_of(m_app->messenger(), static_cast<std::uint32_t>(process)));
}

void SoundShare::shareAll() { change(operations::share_sound(m_app->messenger())); }

void SoundShare::stop() { change(operations::stop_sharing_sound(m_app->messenger())); }

void SoundShare::change(Operation<> operation) {
    run(std::move(operation), [this](const MessengerError& error) {
        log::warn("velmo::call", "sound: {}", error.message());
        const QString failure = "The sound couldn't be shared: " + QString::fromStdString(error.message());
        Q_EMIT told(failure);
        return failure;
    });
}

} // namespace velmo
