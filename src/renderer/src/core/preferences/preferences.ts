// What the user has set, as this window knows it: screens read it while they draw. The main process owns the values.
// The window reads them at its start, and changes its copy only when the main process has stored a new one.

import { shallowReactive } from 'vue'
import { UNDO_SEND_DELAY_OPTIONS, type UserConfig } from '#shared/types/user-config.ts'
import { bridge } from '../bridge.ts'
import { loadDogfoodPrefs } from './dogfood-preferences.ts'

/** Until the main process has answered. Nothing that only some accounts have, and no model, runs before that. */
const SETTINGS = {
  autoLoadRemoteImages: false,
  aiWriteAutoOpenOnReply: true,
  aiWriteSpaceTrigger: true,
  aiWriteSpaceOptoutRetired: false,
  aiWriteAgenticEnabled: false,
  aiWriteV2Enabled: true,
  calendarDezarudGroupChatEnabled: false,
  undoSendDelaySeconds: 0,
  sidebarGmailFoldersExpanded: false,
  sidebarOutlookFoldersExpanded: true,
  conversationViewEnabled: true,
  showZaraClassification: false,
  showZaraSemanticSearch: false,
  showOneClickTidy: false,
  showFolderChips: true,
  sidebarFolderOrder: {},
  calendarSidebarOrder: {},
  calendarGuestPermissionDefaults: {},
} as const satisfies Partial<UserConfig>

/** What a setting comes to, together with what the server says of the signed-in account. */
const GATES = {
  aiWriteV2Effective: false,
  calendarDezarudGroupChatEffective: false,
  showOneClickTidyEffective: false,
  showZaraSemanticSearchEffective: false,
  snoozeEffective: false,
}

type SettingName = keyof typeof SETTINGS
export type GateName = keyof typeof GATES

type Preferences = Pick<UserConfig, SettingName> &
  Readonly<Record<GateName, boolean>> &
  Readonly<{
    unifiedCategoriesEnabled: boolean
    /** Whether the server has been asked for the one above; the tabs wait for it. */
    unifiedCategoriesLoaded: boolean
  }>

export const appPreferences: Preferences = shallowReactive({
  ...SETTINGS,
  ...GATES,
  unifiedCategoriesEnabled: false,
  unifiedCategoriesLoaded: false,
})

/** For what the main process has confirmed. */
export const takeOver = (confirmed: Partial<Preferences>): void => {
  Object.assign(appPreferences, confirmed)
}

const settingNames = Object.keys(SETTINGS) as SettingName[]
const gateNames = Object.keys(GATES) as GateName[]

/** Called once, at the start of the window. Each value arrives by itself: one that fails holds up no other. */
export const initAppPreferences = async (): Promise<void> => {
  bridge().auth?.onLoggedOut(closeGates)
  await Promise.all([loadDogfoodPrefs(), ...settingNames.map(readSetting), readAccountPreferences()])
}

/** What belongs to the signed-in account. Read again after each sign-in. */
export const readAccountPreferences = async (): Promise<void> => {
  await Promise.all([...gateNames.map(readGate), readUnifiedCategories()])
}

export const refreshSidebarFolderOrder = (): Promise<void> => readSetting('sidebarFolderOrder')
export const refreshCalendarSidebarOrder = (): Promise<void> => readSetting('calendarSidebarOrder')

export const readGate = async (name: GateName): Promise<void> => {
  const isLatest = startQuestion(name)
  const isOpen = (await readConfig(name)) === true
  if (isLatest()) takeOver({ [name]: isOpen })
}

const readUnifiedCategories = async (): Promise<void> => {
  const isLatest = startQuestion('unifiedCategories')
  const answer = await attempt(() => bridge().mail?.getUnifiedCategorySettings())
  if (answer?.success && isLatest()) takeOver({ unifiedCategoriesEnabled: answer.data.enabled })
  takeOver({ unifiedCategoriesLoaded: true })
}

const latestQuestions = new Map<string, symbol>()

/** The account may change while it is asked about: only the latest answer counts, and none from before a sign-out. */
export const startQuestion = (topic: string): (() => boolean) => {
  const question = Symbol(topic)
  latestQuestions.set(topic, question)
  return () => latestQuestions.get(topic) === question
}

const closeGates = (): void => {
  latestQuestions.clear()
  takeOver(GATES)
}

const readSetting = async (name: SettingName): Promise<void> => {
  const answer = await readConfig(name)
  if (isValid(name, answer)) takeOver({ [name]: answer })
}

const isValid = (name: SettingName, answer: unknown): boolean =>
  name === 'undoSendDelaySeconds'
    ? UNDO_SEND_DELAY_OPTIONS.some(seconds => seconds === answer)
    : answer !== null && typeof answer === typeof SETTINGS[name]

/** Every value has an operation of its own: `getSnoozeEffective` for `snoozeEffective`. */
const readConfig = (name: SettingName | GateName): Promise<unknown> => {
  const getter = `get${name.charAt(0).toUpperCase()}${name.slice(1)}` as `get${Capitalize<typeof name>}`
  return attempt<unknown>(() => bridge().config?.[getter]())
}

/** Nothing when the main process cannot tell: the window goes on with what it knows. */
const attempt = async <Answer>(ask: () => Promise<Answer> | undefined): Promise<Answer | undefined> => {
  try {
    return await ask()
  } catch {
    return undefined
  }
}
