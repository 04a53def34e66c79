// Reads the screens of the machine, and the colours that its user prefers.

import type { ProtocolSession } from '../browser/protocol.ts'
import type { Rectangle } from '../window-types.ts'
import { type AskProgram, askProgram } from './ask-program.ts'
import type { MessageBus } from './message-bus.ts'

export type Displays = Readonly<{
  /** The screens without their bars and docks, in the units of window bounds. The main screen comes first. */
  readWorkAreas(): Promise<readonly Rectangle[]>
  /** Whether enough of a window would be visible to move it. */
  isOnScreen(window: Rectangle): Promise<boolean>
  prefersDark(): Promise<boolean>
  /** Calls the listener at each change until `until` is aborted. Only desktops with a portal report changes. */
  watchPrefersDark(listener: (prefersDark: boolean) => void, until: AbortSignal): Promise<void>
}>

export type DisplaySources = Readonly<{
  /** The browser may still be starting. The preference for dark colours does not wait for it. */
  browser: Promise<Pick<ProtocolSession, 'send'>>
  sessionBus: MessageBus
  platform?: NodeJS.Platform
  ask?: AskProgram
}>

const VISIBLE_PART = 80

export const openDisplays = (sources: DisplaySources): Displays => {
  const readWorkAreas = async () => {
    const { screenInfos } = await (await sources.browser).send('Emulation.getScreenInfos')
    const mainFirst = screenInfos.toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary))
    return mainFirst.map(({ availLeft, availTop, availWidth, availHeight }) => ({
      x: availLeft,
      y: availTop,
      width: availWidth,
      height: availHeight,
    }))
  }
  return {
    readWorkAreas,
    isOnScreen: async window => (await readWorkAreas()).some(area => overlaps(area, window)),
    prefersDark: () => readDarkPreference(sources),
    async watchPrefersDark(listener, until) {
      const change = { interface: PORTAL_SETTINGS.interface, member: 'SettingChanged' }
      const handleChange = (...[group, name, value]: readonly unknown[]) => {
        if (group === APPEARANCE && name === COLOR_SCHEME) listener(value === PORTAL_DARK)
      }
      await sources.sessionBus.onSignal(change, handleChange, until)
    },
  }
}

const overlaps = (area: Rectangle, window: Rectangle): boolean => {
  const width = Math.min(area.x + area.width, window.x + window.width) - Math.max(area.x, window.x)
  const height = Math.min(area.y + area.height, window.y + window.height) - Math.max(area.y, window.y)
  return width >= VISIBLE_PART && height >= VISIBLE_PART
}

const PERSONALIZE = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize'

const readDarkPreference = async (sources: DisplaySources): Promise<boolean> => {
  const { sessionBus, platform = process.platform, ask = askProgram } = sources
  if (platform === 'darwin')
    return (await ask('defaults', 'read', '-g', 'AppleInterfaceStyle')).includes('Dark')
  if (platform === 'win32')
    return /\b0x0\b/.test(await ask('reg', 'query', PERSONALIZE, '/v', 'AppsUseLightTheme'))
  const scheme = await askPortal(sessionBus)
  if (scheme !== undefined) return scheme === PORTAL_DARK
  return (await ask('gsettings', 'get', 'org.gnome.desktop.interface', 'color-scheme')).includes('dark')
}

const PORTAL_SETTINGS = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
}
const APPEARANCE = 'org.freedesktop.appearance'
const COLOR_SCHEME = 'color-scheme'
const PORTAL_DARK = 1

const askPortal = async (sessionBus: MessageBus): Promise<unknown> => {
  try {
    const body = [APPEARANCE, COLOR_SCHEME]
    return (await sessionBus.call({ ...PORTAL_SETTINGS, member: 'Read', signature: 'ss', body }))[0]
  } catch {
    return undefined
  }
}
