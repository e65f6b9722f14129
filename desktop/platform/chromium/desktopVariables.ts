import type { Variables } from '../../../server/base/processes/processes.ts'

const names =
  /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|XMODIFIERS|DBUS_SESSION_BUS_ADDRESS|DESKTOP_SESSION|LANGUAGE|BROWSER|LC_\w+|(XDG|GTK|GDK|QT|GNOME|KDE)_\w+)$/
/** Some networks have no other way out, and programs spell these in both cases. */
const proxies = /^(https?|all|no)_proxy$/i

/** What a program with a window has to know of the desktop. Keys and tokens of the shell aren't among it. */
export function desktopVariables(variables: Variables): Variables {
  return Object.fromEntries(
    Object.entries(variables).filter(([name]) => names.test(name) || proxies.test(name)),
  )
}
