"""A desktop that asks what to share, as those on Wayland do. Nobody ever chooses anything."""
import dbus
import dbus.service
from dbus.mainloop.glib import DBusGMainLoop
from gi.repository import GLib

NAME, FOLDER = "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop"
GIVEN_UP, FAILED = 1, 2


class Request(dbus.service.Object):
    @dbus.service.signal("org.freedesktop.portal.Request", signature="ua{sv}")
    def Response(self, code, results):
        pass


class Desktop(dbus.service.Object):
    # Some desktops ask as soon as the kind of source is known.
    answers = [("Start", GIVEN_UP), ("SelectSources", GIVEN_UP), ("Start", FAILED)]

    def answer(self, asked, options, sender, results={}):
        path = f"{FOLDER}/request/{sender[1:].replace('.', '_')}/{options['handle_token']}"
        request = Request(self.connection, path)
        code = 0
        if asked == self.answers[0][0]:
            code = self.answers.pop(0)[1]
        GLib.idle_add(self.give_up_elsewhere)
        GLib.idle_add(lambda: request.Response(code, results) or request.remove_from_connection())
        return dbus.ObjectPath(path)

    def give_up_elsewhere(self):
        """Another program's dialog, perhaps for files. Everybody hears of it."""
        request = Request(self.connection, f"{FOLDER}/request/1_9999/files")
        request.Response(GIVEN_UP, {})
        request.remove_from_connection()

    @dbus.service.method("org.freedesktop.portal.ScreenCast", "a{sv}", "o", sender_keyword="sender")
    def CreateSession(self, options, sender):
        return self.answer("CreateSession", options, sender, {"session_handle": f"{FOLDER}/session/one"})

    @dbus.service.method("org.freedesktop.portal.ScreenCast", "oa{sv}", "o", sender_keyword="sender")
    def SelectSources(self, session, options, sender):
        return self.answer("SelectSources", options, sender)

    @dbus.service.method("org.freedesktop.portal.ScreenCast", "osa{sv}", "o", sender_keyword="sender")
    def Start(self, session, window, options, sender):
        return self.answer("Start", options, sender)


bus = dbus.SessionBus(mainloop=DBusGMainLoop())
desktop = Desktop(bus, FOLDER)
name = dbus.service.BusName(NAME, bus)
GLib.MainLoop().run()
