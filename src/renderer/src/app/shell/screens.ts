import type { Component } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'

/** Each is loaded when it is first needed. The settings are a dialog over all modes. */
export type Screens = Readonly<
  Partial<Record<ShellMode | 'settings', () => Promise<Readonly<{ default: Component }>>>>
>

/** What the signed-in frame shows. A mode without a screen shows its name; settings without a dialog are not offered. */
export const SCREENS: Screens = {
  mail: () => import('../../mail/workspace/mail-workspace.vue'),
  settings: () => import('../../settings/settings-dialog.vue'),
}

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
