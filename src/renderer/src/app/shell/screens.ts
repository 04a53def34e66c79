import type { Component } from 'vue'
import { loadPart } from '#renderer/core/load-part.ts'
import type { ShellMode } from '#renderer/core/shell-host.ts'

type LoadScreen = () => Promise<Readonly<{ default: Component }>>

/** The component of each mode. The settings are a dialog over all modes. */
export type Screens = Readonly<Partial<Record<ShellMode, LoadScreen>> & { settings: LoadScreen }>

/** The screens of the signed-in window. A mode without a screen shows its name. */
export const SCREENS = {
  catch: () => import('../../agent/agent-root.vue'),
  mail: () => import('../../mail/workspace/mail-workspace.vue'),
  calendar: () => import('../../calendar/calendar-workspace.vue'),
  brain: () => import('../../brain/brain-page.vue'),
  onboarding: () => import('../../onboarding/connect-mailbox.vue'),
  referral: () => import('../../promotions/referral/referral-page.vue'),
  settings: () => import('../../settings/settings-dialog.vue'),
} satisfies Screens

const loadedScreens = new Map<LoadScreen, Component>()

export const loadScreen = async (load: LoadScreen): Promise<Component> => {
  const { default: screen } = await loadPart(load)
  loadedScreens.set(load, screen)
  return screen
}

/**
 * Returns a screen that has been loaded, without waiting. An import resolves only after the page has drawn a frame,
 * also when the script has long been there.
 */
export const findLoadedScreen = (load: LoadScreen): Component | undefined => loadedScreens.get(load)

type ScreenLife =
  /** Mounted with the window, and only hidden while another mode shows. */
  | 'always'
  /** Mounted at the first visit, and only hidden from then on. */
  | 'sinceFirstVisit'
  | 'whileShown'

export const SCREEN_LIVES: Readonly<Record<ShellMode, ScreenLife>> = {
  catch: 'sinceFirstVisit',
  mail: 'always',
  calendar: 'always',
  brain: 'whileShown',
  onboarding: 'whileShown',
  referral: 'whileShown',
}
