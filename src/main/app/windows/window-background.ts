import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow, ThemeSource } from '#platform/window-types.ts'
import { accentColorsFor } from '#shared/config/accents.ts'

type ColorSources = Readonly<{
  config: Pick<UserConfigStore, 'getTheme' | 'getAccent'>
  displays: Pick<Displays, 'prefersDark'>
}>

/** What shows until the page has painted. */
export const windowBackground = async ({ config, displays }: ColorSources): Promise<string> => {
  const systemPrefersDark = config.getTheme() === 'system' && (await displays.prefersDark())
  // Read again after the wait: the user may have chosen.
  const theme = config.getTheme()
  const isDark = theme === 'dark' || (theme !== 'light' && systemPrefersDark)
  return isDark ? accentColorsFor(config.getAccent()).darkPage : '#ffffff'
}

/** "light" follows the system too: the page sets its own colours. */
export const themeSourceOf = (config: Pick<UserConfigStore, 'getTheme'>): ThemeSource =>
  config.getTheme() === 'dark' ? 'dark' : 'system'

/** After each change of theme or accent. */
export const syncWindowBackground = async (
  windows: readonly Pick<PlatformWindow, 'setBackgroundColor' | 'setThemeSource'>[],
  sources: ColorSources,
): Promise<void> => {
  await Promise.all(windows.map(window => window.setThemeSource(themeSourceOf(sources.config))))
  const color = await windowBackground(sources)
  await Promise.all(windows.map(window => window.setBackgroundColor(color)))
}
