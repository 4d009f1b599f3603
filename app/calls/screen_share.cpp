#include "app/calls/screen_share.h"

#include "app/calls/call_texts.h"
#include "app/locale/texts.h"
#include "app/model/report.h"
#include "app/model/window_thread.h"
#include "core/log.h"

#include <algorithm>

namespace velmo {
namespace {

ShareSource row_of(const ScreenSource& source) {
    ShareSource row;
    row.id = QString::fromStdString(source.id);
    row.window = source.kind == ScreenSource::Kind::Window;
    row.title = one_line(source.title);
    if (row.title.isEmpty())
        row.title = row.window ? "Window" : "Entire Screen";
    if (const auto& picture = source.picture;
        picture && picture->pixels.size() >= std::size_t{4} * picture->width * picture->height)
        row.picture = QImage(picture->pixels.data(), picture->width, picture->height,
                             qsizetype{4} * picture->width, QImage::Format_RGB32)
                          .copy();
    return row;
}

ScreenViewer::State state_of(const VideoStats& stats) {
    if (stats.limit == VideoStats::Limit::AtBudget)
        return ScreenViewer::AtLimit;
    return stats.limit == VideoStats::Limit::None && stats.limitation.empty() ? ScreenViewer::Fine
                                                                              : ScreenViewer::Limited;
}

} // namespace

ScreenShare::ScreenShare(AppModel& app, bool scripted) : m_app(&app), m_scripted(scripted) {
    m_stats_time.setInterval(std::chrono::seconds(1));
    connect(&m_stats_time, &QTimer::timeout, this, &ScreenShare::ask_for_stats);
    connect(this, &Errand::done, this, &ScreenShare::read_quality);
    read_quality();
}

int ScreenShare::window_count() const {
    return static_cast<int>(std::ranges::count(m_sources.rows(), true, &ShareSource::window));
}

int ScreenShare::screen_count() const { return static_cast<int>(m_sources.rows().size()) - window_count(); }

QString ScreenShare::quality() const {
    const QString rate = call_texts::rate(m_quality.rate);
    return m_quality.rate == 5 ? rate : call_texts::resolution(m_quality.size) + " · " + rate;
}

QString ScreenShare::sizeLine(int size) const {
    const int rate = m_quality.rate == 5 ? 30 : m_quality.rate;
    return call_texts::resolution(size) + " · " + call_texts::bit_rate({.size = size, .rate = rate});
}

QString ScreenShare::rateLine(int rate) const {
    return call_texts::rate(rate) + " · " + call_texts::bit_rate({.size = m_quality.size, .rate = rate});
}

void ScreenShare::show_call(const Call& call) {
    m_call = call;
    if (!call.shared_screen)
        m_closed_by.clear();
    const bool has_screen = call.shared_screen || std::ranges::any_of(call.members, [](const auto& member) {
                                return member.screen;
                            });
    if (has_screen && !call.server) {
        if (!m_stats_time.isActive())
            m_stats_time.start();
    } else {
        m_stats_time.stop();
        m_stats.clear();
    }
    show_viewers();
}

void ScreenShare::on(const events::Watching& watching) {
    if (watching.on)
        m_closed_by.erase(watching.peer);
    else
        m_closed_by.insert(watching.peer);
    show_viewers();
}

void ScreenShare::ask_for_stats() {
    when_done(views::call_stats(m_app->messenger()), this,
              [this](Result<std::map<std::string, PeerStats>> stats) {
                  if (!m_stats_time.isActive())
                      return;
                  m_stats = stats ? std::move(*stats) : std::map<std::string, PeerStats>();
                  show_viewers();
              });
}

/// Lists the people who receive the screen first, then those who have closed it.
void ScreenShare::show_viewers() {
    std::vector<ScreenViewer> viewers;
    if (m_call.shared_screen && !m_call.server) {
        for (const bool closed : {false, true}) {
            for (const CallMember& member : m_call.members) {
                const auto stats = m_stats.find(member.peer);
                const bool has_stats = stats != m_stats.end() && stats->second.outgoing;
                if (m_closed_by.contains(member.peer) != closed || (!closed && !has_stats))
                    continue;
                ScreenViewer viewer;
                viewer.peer = member.peer;
                viewer.name = one_line(member.name);
                viewer.state = closed ? ScreenViewer::Closed : state_of(*stats->second.outgoing);
                viewer.status = closed ? "closed it · nothing sent"
                                       : QString::fromStdString(describe(*stats->second.outgoing));
                viewers.push_back(std::move(viewer));
            }
        }
    }
    m_viewers.show(std::move(viewers));
}

void ScreenShare::look() {
    const int look = ++m_look;
    m_looking = true;
    Q_EMIT sourcesChanged();
    const auto take = [this, look](bool last, Result<std::vector<ScreenSource>> sources) {
        if (look != m_look)
            return;
        m_looking = false;
        take_sources(sources ? std::move(*sources) : std::vector<ScreenSource>());
        if (last && m_scripted)
            report({{"picker", json::Object{{"sources", static_cast<int>(m_sources.rows().size())},
                                            {"pictures", static_cast<int>(std::ranges::count_if(
                                                             m_sources.rows(), [](const ShareSource& source) {
                                                                 return !source.picture.isNull();
                                                             }))}}}});
    };
    when_done(views::screen_sources(m_app->messenger(), false), this,
              [this, take, look](Result<std::vector<ScreenSource>> sources) {
                  take(false, std::move(sources));
                  if (look != m_look)
                      return;
                  when_done(views::screen_sources(m_app->messenger(), true), this,
                            [take](Result<std::vector<ScreenSource>> pictures) {
                                if (pictures)
                                    take(true, std::move(pictures));
                            });
              });
}

void ScreenShare::take_sources(const std::vector<ScreenSource>& sources) {
    std::vector<ShareSource> rows;
    for (const ScreenSource& source : sources) {
        if (std::ranges::find(rows, QString::fromStdString(source.id), &ShareSource::id) == rows.end())
            rows.push_back(row_of(source));
    }
    m_sources.show(std::move(rows));
    Q_EMIT sourcesChanged();
}

void ScreenShare::forgetSources() {
    ++m_look;
    m_looking = false;
    take_sources({});
}

void ScreenShare::share(const QString& source) { share(source, {}); }

void ScreenShare::setQuality(int size, int rate) {
    if (m_call.shared_screen)
        share(QString::fromStdString(*m_call.shared_screen), ScreenQuality{.size = size, .rate = rate});
}

void ScreenShare::share(const QString& source, std::optional<ScreenQuality> quality) {
    run(operations::share_screen(m_app->messenger(), source.toStdString(), quality),
        [this](const MessengerError& error) {
            read_quality();
            // The call may end while the desktop still asks what to share. That isn't an error.
            if (error.kind() == MessengerError::NoCall)
                return QString();
            log::warn("velmo::call", "share: {}", error.message());
            const QString failure =
                "The screen couldn't be shared: " + QString::fromStdString(error.message());
            Q_EMIT told(failure);
            return failure;
        });
}

void ScreenShare::stop() { run(operations::stop_sharing_screen(m_app->messenger()), QString()); }

void ScreenShare::read_quality() {
    m_quality = views::screen_quality(m_app->messenger());
    Q_EMIT changed();
}

} // namespace velmo
