// What the user has set, as this window knows it: screens read it while they draw. The main process owns the values.
// The window reads them at its start, and changes its copy only when the main process has stored a new one.

import { shallowReactive } from 'vue'
import { operationOf, SWITCHES } from '#shared/config/switches.ts'
import { UNDO_SEND_DELAY_OPTIONS, type UserConfig } from '#shared/types/user-config.ts'
import { callMain, callMainPlain, listenToMain } from '../bridge.ts'
import { loadDogfoodPrefs } from './dogfood-preferences.ts'

/** The values until the main process has answered. What only some accounts have, and every model, is off until then. */
const SETTINGS = {
  ...SWITCHES,
  calendarDezarudGroupChatEnabled: false,
  showZaraClassification: false,
  showZaraSemanticSearch: false,
  showOneClickTidy: false,
  aiWriteSpaceTrigger: true,
  aiWriteSpaceOptoutRetired: false,
  aiWriteAgenticEnabled: false,
  undoSendDelaySeconds: 0,
  sidebarFolderOrder: {},
  calendarSidebarOrder: {},
  calendarGuestPermissionDefaults: {},
} as const satisfies Partial<UserConfig>

/** Features that are on only if the user's setting and what the server says of the account both allow them. */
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

/** Takes over values that the main process has confirmed. */
export const applyConfirmed = (confirmed: Partial<Preferences>): void => {
  Object.assign(appPreferences, confirmed)
}

const settingNames = Object.keys(SETTINGS) as SettingName[]
const gateNames = Object.keys(GATES) as GateName[]

/**
 * Reads all preferences, once at the start of the window. Each value arrives by itself: one that fails holds up no
 * other.
 */
export const initAppPreferences = async (): Promise<void> => {
  listenToMain(main => main.auth?.onLoggedOut(closeGates))
  listenToMain(main => main.userCenter?.onInfoArrived(readWhatWasMissed))
  listenToMain(main =>
    main.mail?.onAccountsChanged(() => {
      void readMailboxRecords()
      readMissedCategories()
    }),
  )
  await Promise.all([loadDogfoodPrefs(), ...settingNames.map(readSetting), readAccountPreferences()])
}

/** Reads the preferences of the signed-in user, again after each sign-in. */
export const readAccountPreferences = async (): Promise<void> => {
  await Promise.all([readGates(), readUnifiedCategories()])
}

/**
 * Reads again what is stored for each account. The main process forgets it with the account, which may be added again.
 */
const readMailboxRecords = (): Promise<unknown> =>
  Promise.all([
    refreshSidebarFolderOrder(),
    refreshCalendarSidebarOrder(),
    readSetting('calendarGuestPermissionDefaults'),
  ])
const refreshSidebarFolderOrder = (): Promise<void> => readSetting('sidebarFolderOrder')
const refreshCalendarSidebarOrder = (): Promise<void> => readSetting('calendarSidebarOrder')

export const readGate = async (name: GateName): Promise<void> => {
  const isLatest = startRequest(name)
  const isOpen = (await readConfig(name)) === true
  if (isLatest()) applyConfirmed({ [name]: isOpen })
}

const readGates = (): Promise<unknown> => Promise.all(gateNames.map(readGate))

let hasMissedCategories = false

/** Runs when the backend answers: at the start of the application it may have been out of reach. */
const readWhatWasMissed = (): void => {
  void readGates()
  readMissedCategories()
}

/**
 * Reads the category setting again if that has failed. It also needs a connection to the mail, which may have taken
 * several tries.
 */
const readMissedCategories = (): void => {
  if (hasMissedCategories) void readUnifiedCategories()
}

export const readUnifiedCategories = async (): Promise<void> => {
  const isLatest = startRequest('unifiedCategories')
  const session = await callMainPlain(main => main.auth?.getSession())
  const isNobodySignedIn = session.success && !session.data
  const answer = isNobodySignedIn ? null : await callMain(main => main.mail?.getUnifiedCategorySettings())
  if (isLatest()) hasMissedCategories = answer?.success === false
  if (answer?.success && isLatest()) applyConfirmed({ unifiedCategoriesEnabled: answer.data.enabled })
  applyConfirmed({ unifiedCategoriesLoaded: true })
}

const latestRequests = new Map<string, symbol>()

/**
 * Marks the start of a request, and returns a test whether its answer still counts: only the latest one does, and none
 * from before a sign-out.
 */
export const startRequest = (topic: string): (() => boolean) => {
  const request = Symbol(topic)
  latestRequests.set(topic, request)
  return () => latestRequests.get(topic) === request
}

const closeGates = (): void => {
  latestRequests.clear()
  applyConfirmed(GATES)
}

const readSetting = async (name: SettingName): Promise<void> => {
  const answer = await readConfig(name)
  if (isValid(name, answer)) applyConfirmed({ [name]: answer })
}

const isValid = (name: SettingName, answer: unknown): boolean =>
  name === 'undoSendDelaySeconds'
    ? UNDO_SEND_DELAY_OPTIONS.some(seconds => seconds === answer)
    : answer !== null && typeof answer === typeof SETTINGS[name]

/**
 * Reads one value. Each has an operation of its own: `getSnoozeEffective` for `snoozeEffective`. Undefined when it
 * fails.
 */
const readConfig = async (name: SettingName | GateName): Promise<unknown> => {
  const answer = await callMainPlain<unknown>(main => main.config?.[operationOf('get', name)]())
  return answer.success ? answer.data : undefined
}
