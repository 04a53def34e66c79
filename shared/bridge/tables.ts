/*
 * Joins the tables of the namespaces into one object and derives the types of the whole bridge
 * from it. The key in that object is the namespace's name in these types, whatever the table is
 * called: `cardHomeTable` is reached as `vivazaviz`. From a key and an entry's name the types look
 * up what a window may call, which values come with a page and which payload an event takes.
 * `SendToAllWindows` accepts event names only, so an operation or a ready value cannot be sent by
 * mistake.
 */
import { agentLanguageTable } from './agent-language.ts'
import { aiTable } from './ai.ts'
import { aiDraftWriteTable } from './ai-draft-write.ts'
import { aiShortcutsTable } from './ai-shortcuts.ts'
import { appTable } from './app.ts'
import { authTable } from './auth.ts'
import { cacheTable } from './cache.ts'
import { calendarTable } from './calendar.ts'
import { cardHomeTable } from './card-home.ts'
import { cloudFilesTable } from './cloud-files.ts'
import { configTable } from './config.ts'
import { crashTable } from './crash.ts'
import { developerTable } from './developer.ts'
import { emailBrainTable } from './email-brain.ts'
import { feedbackTable } from './feedback.ts'
import { inboxTable } from './inbox.ts'
import { keymapTable } from './keymap.ts'
import { localeTable } from './locale.ts'
import { logTable } from './log.ts'
import { mailTable } from './mail.ts'
import { meetingNotesTable } from './meeting-notes.ts'
import { nativeAgentTable } from './native-agent.ts'
import { perfTable } from './perf.ts'
import { promotionTable } from './promotion.ts'
import { referralTable } from './referral.ts'
import { sendCheckTable } from './send-check.ts'
import { shellTable } from './shell.ts'
import type { EventName, NamespaceApi, PayloadOf, ReadyValueName, ValueOf } from './table.ts'
import { trackingTable } from './tracking.ts'
import { updateTable } from './update.ts'
import { userCenterTable } from './user-center.ts'
import { voiceTable } from './voice.ts'
import { windowTable } from './window.ts'

/** Every namespace of the bridge. A new one is a file beside this and a line here. */
export const bridgeTables = {
  agentLanguage: agentLanguageTable,
  ai: aiTable,
  aiDraftWrite: aiDraftWriteTable,
  aiShortcuts: aiShortcutsTable,
  app: appTable,
  auth: authTable,
  cache: cacheTable,
  calendar: calendarTable,
  cloudFiles: cloudFilesTable,
  config: configTable,
  crash: crashTable,
  developer: developerTable,
  emailBrain: emailBrainTable,
  feedback: feedbackTable,
  inbox: inboxTable,
  keymap: keymapTable,
  locale: localeTable,
  log: logTable,
  mail: mailTable,
  meetingNotes: meetingNotesTable,
  nativeAgent: nativeAgentTable,
  perf: perfTable,
  promotion: promotionTable,
  referral: referralTable,
  sendCheck: sendCheckTable,
  shell: shellTable,
  tracking: trackingTable,
  update: updateTable,
  userCenter: userCenterTable,
  vivazaviz: cardHomeTable,
  voice: voiceTable,
  window: windowTable,
} as const

export type BridgeTables = typeof bridgeTables

/**
 * Operations become functions that return a promise, events become subscriptions and ready values
 * become functions that return at once.
 */
export type BridgeNamespaces = { readonly [Name in keyof BridgeTables]: NamespaceApi<BridgeTables[Name]> }

/** All values that pages read without waiting, by namespace and name. */
export type ReadyValues = {
  /**
   * A key that maps to `never` disappears, so a namespace without ready values is left out
   * altogether. `shell`, for instance, has only an operation: its union of ready names is `never`,
   * and no empty `shell` object is asked for.
   */
  readonly [Namespace in keyof BridgeTables as [ReadyValueName<BridgeTables[Namespace]>] extends [never]
    ? never
    : Namespace]: {
    /**
     * Holds the value itself, whereas `NamespaceApi` offers the same name as a function that
     * returns it.
     */
    readonly [Name in ReadyValueName<BridgeTables[Namespace]>]: ValueOf<BridgeTables[Namespace][Name]>
  }
}

/** Sends an event to all windows. Every event that is meant for all of them goes this way. */
export type SendToAllWindows = <
  Namespace extends keyof BridgeTables,
  Name extends EventName<BridgeTables[Namespace]> & string,
>(
  namespace: Namespace,
  name: Name,
  payload: PayloadOf<BridgeTables[Namespace][Name]>,
) => void
