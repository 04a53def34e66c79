import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow, ThemeSource } from '#platform/window-types.ts'
import { accentColorsFor } from '#shared/config/accents.ts'

type ColorSources = Readonly<{
  config: Pick<UserConfigStore, 'getTheme' | 'getAccent'>
  displays: Pick<Displays, 'prefersDark'>
}>

/** Returns the colour that is shown until the page has loaded. */
export const windowBackground = async ({ config, displays }: ColorSources): Promise<string> => {
  const systemPrefersDark = config.getTheme() === 'system' && (await displays.prefersDark())
  // Read again after the wait, because the user may have changed it.
  const theme = config.getTheme()
  const isDark = theme === 'dark' || (theme !== 'light' && systemPrefersDark)
  return isDark ? accentColorsFor(config.getAccent()).darkPage : '#ffffff'
}

/** Returns "system" also for the light theme, because the page sets its own colours. */
export const themeSourceOf = (config: Pick<UserConfigStore, 'getTheme'>): ThemeSource =>
  config.getTheme() === 'dark' ? 'dark' : 'system'

/** Called after each change of the theme or the accent colour. */
export const syncWindowBackground = async (
  windows: readonly Pick<PlatformWindow, 'setBackgroundColor' | 'setThemeSource'>[],
  sources: ColorSources,
): Promise<void> => {
  await Promise.all(windows.map(window => window.setThemeSource(themeSourceOf(sources.config))))
  const color = await windowBackground(sources)
  await Promise.all(windows.map(window => window.setBackgroundColor(color)))
}
