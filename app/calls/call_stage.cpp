/*
 * Decides which tile or shared screen a call shows large and whether the call is expanded. The
 * call's state, media events and the user's clicks change the members, and update() then derives
 * the shown screen from them and emits changed(). A screen that the user has enlarged comes first,
 * otherwise the newest one that is shared and not closed.
 */
#include "app/calls/call_stage.h"

#include "app/locale/texts.h"
#include "messenger/call_media.h"

#include <algorithm>
#include <ranges>

namespace velmo {

void CallStage::show_call(const Call& call) {
    // The call has to be stored first, because shares() reads it for the clean-up below.
    m_call = call;
    // Forgets screens that are no longer shared, so that they appear again when they are shared again.
    const auto is_over = [this](const std::string& peer) { return !shares(peer); };
    std::erase_if(m_closed, is_over);
    std::erase_if(m_sharers, is_over);
    update();
}

/// A screen keeps its place when its video only pauses while it is still shared.
void CallStage::on(const events::MediaChanged& media) {
    if (media.kind != VideoKind::Screen || !media.on || std::ranges::count(m_sharers, media.peer) > 0)
        return;
    m_sharers.push_back(media.peer);
    update();
}

void CallStage::set_expanded(bool expanded) {
    // Emits only if the value differs, so setting the same value again has no effect.
    if (std::exchange(m_expanded, expanded) != expanded)
        Q_EMIT changed();
}

QString CallStage::sharer() const {
    const auto member = std::ranges::find(m_call.members, m_screen, &CallMember::peer);
    const QString name = member == m_call.members.end() ? QString() : one_line(member->name);
    return name.isEmpty() ? "Guest" : in_its_own_direction(name);
}

QStringList CallStage::closed() const {
    QStringList peers;
    for (const std::string& peer : m_closed)
        peers += QString::fromStdString(peer);
    return peers;
}

void CallStage::enlarge(const QString& peer, bool screen) {
    // If something is large already, its remembered value is carried over, because m_expanded is
    // true by then. After enlarging one tile and then another in a small call, restore() makes the
    // call small again.
    const bool before = m_large ? m_large->expanded_before : m_expanded;
    const Large large{.peer = peer.toStdString(), .screen = screen, .expanded_before = before};
    if (!can_be_large(large))
        return;
    m_large = large;
    m_expanded = true;
    update();
}

bool CallStage::restore() {
    if (!m_large)
        return false;
    m_expanded = m_large->expanded_before;
    m_large.reset();
    update();
    return true;
}

void CallStage::watch(const QString& peer, bool on) {
    const std::string id = peer.toStdString();
    operations::watch_screen(*m_messenger, id, on);
    if (on) {
        m_closed.erase(id);
        // Moving the peer to the end makes a reopened screen the newest, so it is shown at once
        // unless another screen is large.
        std::erase(m_sharers, id);
        m_sharers.push_back(id);
    } else {
        m_closed.insert(id);
    }
    update();
}

bool CallStage::zoomScreen(ScreenZoom::Step step) {
    // While a tile is large, m_screen may still name a screen, but zooming doesn't apply to it.
    if (m_screen.empty() || (m_large && !m_large->screen))
        return false;
    m_zoom.step(step);
    return true;
}

bool CallStage::shares(const std::string& peer) const {
    return std::ranges::any_of(
        m_call.members, [&](const CallMember& member) { return member.peer == peer && member.screen; });
}

bool CallStage::can_be_large(const Large& large) const {
    if (large.screen)
        return shares(large.peer) && !m_closed.contains(large.peer);
    // The user's own tile is accepted even if the members don't include it.
    return large.peer == m_call.own_peer ||
           std::ranges::find(m_call.members, large.peer, &CallMember::peer) != m_call.members.end();
}

std::string CallStage::newest_screen() const {
    const auto is_shown = [this](const std::string& peer) {
        return shares(peer) && !m_closed.contains(peer);
    };
    // With A and then B sharing, B is found first. If B is closed, A is.
    const auto newest_first = m_sharers | std::views::reverse;
    if (const auto found = std::ranges::find_if(newest_first, is_shown); found != newest_first.end())
        return *found;
    // Falls back to screens that were already shared when the user joined.
    const auto last_first = m_call.members | std::views::reverse;
    const auto member = std::ranges::find_if(last_first, is_shown, &CallMember::peer);
    return member == last_first.end() ? std::string() : member->peer;
}

void CallStage::update() {
    // What is large may have gone since the last update: the person left, or the screen was closed
    // or is no longer shared. This comes before the choice below, which would otherwise keep that
    // screen.
    if (m_large && !can_be_large(*m_large)) {
        m_expanded = m_large->expanded_before;
        m_large.reset();
    }
    const std::string screen = is_large_screen() ? m_large->peer : newest_screen();
    // The zoom survives updates that leave the same person's screen in place, and starts afresh
    // for another one.
    if (std::exchange(m_screen, screen) != screen)
        m_zoom.reset();
    Q_EMIT changed();
}

} // namespace velmo
