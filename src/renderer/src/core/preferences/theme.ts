// Light or dark, and the accent. The style tokens follow the attributes that are set here.

import { usePreferredDark } from '@vueuse/core'
import { type ComputedRef, computed, shallowReactive, watch } from 'vue'
import { type AccentId, DEFAULT_ACCENT, isAccentId } from '#shared/config/accents.ts'
import type { ThemeChoice } from '#shared/types/user-config.ts'
import { callMainPlain, listenToMain, readFromMain } from '../bridge.ts'
import { writePreference } from './write-preference.ts'

export const THEME_VALUES: readonly ThemeChoice[] = ['light', 'dark', 'system']

type ThemeState = { preference: ThemeChoice; accent: AccentId }

const state = shallowReactive<ThemeState>({ preference: 'system', accent: DEFAULT_ACCENT })

/** The user's choices, which only `setTheme` and `setAccent` change, here or in another window. */
export const themeState: Readonly<ThemeState> = state

const isTheme = (value: unknown): value is ThemeChoice => THEME_VALUES.some(theme => theme === value)

/** Shows the stored theme, and from then on every change. */
export const initTheme = async (): Promise<void> => {
  const started = readFromMain(({ theme, accent }) => ({ theme, accent }))
  applyStored(started.theme, started.accent)
  watch(state, showTheme, { immediate: true, flush: 'sync' })
  listenToMain(main => main.config?.onColorsChanged(colors => applyStored(colors.theme, colors.accent)))
  const [theme, accent] = await Promise.all([
    callMainPlain(main => main.config?.getTheme()),
    callMainPlain(main => main.config?.getAccent()),
  ])
  applyStored(theme.success && theme.data, accent.success && accent.data)
}

const applyStored = (theme: unknown, accent: unknown): void => {
  if (isTheme(theme)) state.preference = theme
  if (isAccentId(accent)) state.accent = accent
}

/** Stores and shows a theme. Returns whether that has worked. */
export const setTheme = async (theme: ThemeChoice): Promise<boolean> => {
  if (!isTheme(theme)) return false
  const isStored = await writePreference('theme', main => main.config?.setTheme(theme))
  if (isStored) state.preference = theme
  return isStored
}

export const setAccent = async (accent: AccentId): Promise<boolean> => {
  if (!isAccentId(accent)) return false
  const isStored = await writePreference('accent', main => main.config?.setAccent(accent))
  if (isStored) state.accent = accent
  return isStored
}

/** Whether the window is drawn dark at this moment, by choice or with the system. */
export const isAppThemeDark = (): boolean => {
  const { theme } = document.documentElement.dataset
  return theme ? theme === 'dark' : matchMedia('(prefers-color-scheme: dark)').matches
}

/** Does the same as `isAppThemeDark`, for what has to follow a change. */
export const useAppThemeDark = (): ComputedRef<boolean> => {
  const isSystemDark = usePreferredDark()
  return computed(() => (state.preference === 'system' ? isSystemDark.value : state.preference === 'dark'))
}

const showTheme = ({ preference, accent }: ThemeState): void => {
  setRootAttribute('theme', preference, 'system')
  setRootAttribute('accent', accent, DEFAULT_ACCENT)
}

/** Sets the attribute unless the value is the usual one, which the tokens take without it. */
const setRootAttribute = (name: string, value: string, usual: string): void => {
  const { dataset } = document.documentElement
  if (value === usual) delete dataset[name]
  else dataset[name] = value
}
