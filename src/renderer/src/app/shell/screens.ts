import { promiseTimeout } from '@vueuse/core'
import type { Component } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'

type LoadScreen = () => Promise<Readonly<{ default: Component }>>

/** The settings are a dialog over all modes. */
export type Screens = Readonly<Partial<Record<ShellMode, LoadScreen>> & { settings: LoadScreen }>

/** What the signed-in frame shows. A mode without a screen shows its name. */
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

const RETRY_MS = 500

/** When the machine's network changes, the browser breaks off requests, also those for the application's own scripts. */
export const loadScreen = async (load: LoadScreen, triesLeft = 5): Promise<Component> => {
  try {
    const { default: screen } = await load()
    loadedScreens.set(load, screen)
    return screen
  } catch (error) {
    if (triesLeft === 1) throw error
  }
  await promiseTimeout(RETRY_MS)
  return loadScreen(load, triesLeft - 1)
}

/** An import is answered only after the page has drawn a frame, also when the script has long been there. */
export const findLoadedScreen = (load: LoadScreen): Component | undefined => loadedScreens.get(load)

type ScreenLife =
  /** Mounted with the frame, and only hidden while another mode shows. */
  | 'always'
  /** The same, from the first visit. */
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
