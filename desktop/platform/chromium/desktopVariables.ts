import type { Variables } from '../../../server/base/processes.ts'

const names =
  /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XMODIFIERS|DBUS_SESSION_BUS_ADDRESS|DESKTOP_SESSION|LANGUAGE|BROWSER|LC_\w+|(XDG|GTK|GDK|QT|GNOME|KDE)_\w+)$/

/** What a program with a window has to know of the desktop. Keys and tokens of the shell aren't among it. */
export function desktopVariables(variables: Variables): Variables {
  return Object.fromEntries(Object.entries(variables).filter(([name]) => names.test(name)))
}
