// What the user has set, as this window knows it: screens read it while they draw. The main process owns the values.
// The window reads them at its start, and changes its copy only when the main process has stored a new one.

import { shallowReactive } from 'vue'
import { operationOf, SWITCHES } from '#shared/config/switches.ts'
import { UNDO_SEND_DELAY_OPTIONS, type UserConfig } from '#shared/types/user-config.ts'
import { callMain, callMainPlain, listenToMain } from '../bridge.ts'
import { loadDogfoodPrefs } from './dogfood-preferences.ts'

/** Until the main process has answered. Nothing that only some accounts have, and no model, runs before that. */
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
export const applyConfirmed = (confirmed: Partial<Preferences>): void => {
  Object.assign(appPreferences, confirmed)
}

const settingNames = Object.keys(SETTINGS) as SettingName[]
const gateNames = Object.keys(GATES) as GateName[]

/** Called once, at the start of the window. Each value arrives by itself: one that fails holds up no other. */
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

/** What belongs to the signed-in account. Read again after each sign-in. */
export const readAccountPreferences = async (): Promise<void> => {
  await Promise.all([readGates(), readUnifiedCategories()])
}

/** The main process forgets them with their mailbox, which may be added again. */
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

/** The backend answers. At the start of the application it may have been out of reach. */
const readWhatWasMissed = (): void => {
  void readGates()
  readMissedCategories()
}

/** They also need an open mailbox, which may have taken several tries. */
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

/** The account may change while it is asked about: only the latest answer counts, and none from before a sign-out. */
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

/** Every value has an operation of its own: `getSnoozeEffective` for `snoozeEffective`. Undefined when it fails. */
const readConfig = async (name: SettingName | GateName): Promise<unknown> => {
  const answer = await callMainPlain<unknown>(main => main.config?.[operationOf('get', name)]())
  return answer.success ? answer.data : undefined
}
