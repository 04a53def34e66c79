import type { UserConfigStore } from '#main/foundation/user-config/store.ts'
import type { Displays } from '#platform/system/displays.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import { accentColorsFor } from '#shared/config/accents.ts'

type ColorSources = Readonly<{
  config: Pick<UserConfigStore, 'getTheme' | 'getAccent'>
  displays: Pick<Displays, 'prefersDark'>
}>

/** What shows until the page has painted. */
export const windowBackground = async ({ config, displays }: ColorSources): Promise<string> => {
  const systemPrefersDark = await displays.prefersDark()
  // Read after the wait: the user may have chosen again.
  const theme = config.getTheme()
  const isDark = theme === 'dark' || (theme !== 'light' && systemPrefersDark)
  return isDark ? accentColorsFor(config.getAccent()).darkPage : '#ffffff'
}

/** After each change of theme, accent or the system's colours. */
export const syncWindowBackground = async (
  windows: readonly Pick<PlatformWindow, 'setBackgroundColor'>[],
  sources: ColorSources,
): Promise<void> => {
  const color = await windowBackground(sources)
  await Promise.all(windows.map(window => window.setBackgroundColor(color)))
}
