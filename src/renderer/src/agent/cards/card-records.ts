// What a window remembers about the agent's questions, by the ids of their calls. These records survive a reload of the page,
// and end with the window or at sign-out.

import { isRecord, parseJson, textOf } from '#shared/outside-values.ts'
import { wordOf } from '#shared/read-fields.ts'

const OUTCOMES = ['connected', 'skipped', 'failed'] as const

export type ImapCardState = Readonly<{
  outcome: (typeof OUTCOMES)[number]
  /** How the attempt failed, in words for the agent. */
  facts?: string
}>

const IMAP_CARD = 'vedovud.imapCard:'
const ANSWERED = 'vedovud.questionAnswered:'
const RECONNECT_TOLD = 'vedovud.imapReconnectTold:'

/** Answers that the user has begun. Unlike the records above, they also survive the end of the application. */
export const QUESTION_DRAFTS = 'vedovud.questionDrafts'

const persist = (kind: string, callId: string, value: string): void => {
  if (callId) sessionStorage.setItem(kind + callId, value)
}
const load = (kind: string, callId: string): string => (callId && sessionStorage.getItem(kind + callId)) || ''

/** Returns null when no one has answered the card, or when its record cannot be read. */
export const loadImapCardState = (callId: string): ImapCardState | null => {
  const state = parseJson(load(IMAP_CARD, callId))
  const outcome = isRecord(state) && wordOf(OUTCOMES, state.outcome)
  return outcome ? imapCardState(outcome, textOf(state.facts)) : null
}

export const persistImapCardState = (callId: string, state: ImapCardState): void =>
  persist(IMAP_CARD, callId, JSON.stringify(state))

export const imapCardState = (outcome: ImapCardState['outcome'], facts?: string): ImapCardState => ({
  outcome,
  ...(facts && { facts }),
})

/** Remembers that the user has answered this question in this window. */
export const persistQuestionAnswered = (callId: string): void => persist(ANSWERED, callId, '1')
export const loadQuestionAnswered = (callId: string): boolean => load(ANSWERED, callId) !== ''

/** Called when the agent has refused the answer. */
export const forgetQuestionAnswered = (callId: string): void => sessionStorage.removeItem(ANSWERED + callId)

/** Remembers that the agent was told that the account of this question was connected after all. */
export const persistConnectAgainTold = (callId: string): void => persist(RECONNECT_TOLD, callId, '1')
export const loadConnectAgainTold = (callId: string): boolean => load(RECONNECT_TOLD, callId) !== ''

export const forgetCards = (): void => {
  localStorage.removeItem(QUESTION_DRAFTS)
  for (const key of Object.keys(sessionStorage))
    if ([IMAP_CARD, ANSWERED, RECONNECT_TOLD].some(kind => key.startsWith(kind)))
      sessionStorage.removeItem(key)
}
