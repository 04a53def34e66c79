// What this device remembers about a file of the agent: the draft in the mailbox that belongs to it, and its text after that
// draft was sent, scheduled or discarded, or its event confirmed. These records survive a sign-out, because no two users
// share the id of a project.

import { getLogger } from '#renderer/core/logger.ts'
import { digestOf } from '#shared/digest.ts'
import { messageOf, parseJson, recordOf } from '#shared/outside-values.ts'
import { stringsIn, textOrNull, wireText } from '#shared/read-fields.ts'
import type { UnansweredSave, VedovudDraftParams } from '#shared/types/agent-mail.ts'

/** If either field is empty, nothing is stored. */
export type VedovudFileScope = Readonly<{ projectId: string; path: string }>

export type VedovudDraftBinding = Readonly<{
  accountId: string
  /** The provider of that account. */
  platform: string
  draftId: string | null
  messageId: string | null
  /** The message that the draft answers or forwards. */
  replyToMessageId: string | null
  forwardFromMessageId: string | null
  /** The digest of the file as it was written with this draft. If the file has another text, the agent has written it. */
  textDigest?: string
  /**
   * Digests of the texts that cards of this file have saved. If the mailbox has another text, the user has written it in
   * Drafts.
   */
  words?: readonly string[]
  /** The agent has rewritten the file without having seen the text of the draft. */
  isUnseen?: boolean
  /** An earlier draft of this file was sent or discarded elsewhere, and the user does not know yet. */
  hasLeft?: boolean
}>

const log = getLogger('AgentComposerHost')

const BINDING_PREFIX = 'vedovud.agentDraft:'
const END_PREFIX = 'vedovud.agentDraftEnd:'
const SEND_PREFIX = 'vedovud.agentDraftSend:'
const UNQUOTED_PREFIX = 'vedovud.agentDraftUnquoted:'
const CREATE_PREFIX = 'vedovud.agentEventCreate:'

/** Returns null when no valid record is stored. */
export const readVedovudDraftBinding = (scope: VedovudFileScope): VedovudDraftBinding | null => {
  const { accountId, platform, draftId, messageId, textDigest, words, isUnseen, hasLeft, ...quoted } =
    readRecord(BINDING_PREFIX, scope)
  if (typeof accountId !== 'string' || typeof platform !== 'string') return null
  if (!isTextOrNull(draftId) || !isTextOrNull(messageId)) return null
  return {
    accountId,
    platform,
    draftId,
    messageId,
    replyToMessageId: textOrNull(quoted.replyToMessageId),
    forwardFromMessageId: textOrNull(quoted.forwardFromMessageId),
    ...(typeof textDigest === 'string' && { textDigest }),
    ...(words !== undefined && { words: stringsIn(words) }),
    ...(isUnseen === true && { isUnseen }),
    ...(hasLeft === true && { hasLeft }),
  }
}

/** Pass null to delete the record. */
export const writeVedovudDraftBinding = (
  scope: VedovudFileScope,
  binding: VedovudDraftBinding | null,
): void => tryToBind(scope, binding)

/**
 * Called before the first save, when this device knows of no draft in the mailbox. Returns an earlier save whose answer never
 * arrived.
 */
export const beginFirstSave = (
  scope: VedovudFileScope,
  draft: VedovudDraftParams,
): UnansweredSave | undefined => {
  // The cast is safe: only this function writes the field.
  const unanswered = readRecord(BINDING_PREFIX, scope).unanswered as UnansweredSave | undefined
  if (unanswered?.draft.accountId === draft.accountId) return unanswered
  // The binding replaces this record.
  tryToBind(scope, { unanswered: { draft, since: Date.now() } })
  return undefined
}

/**
 * Never throws. Without the record the next card only creates a second draft, but a failed save would also hold up sending.
 */
const tryToBind = (scope: VedovudFileScope, record: object | null): void => {
  try {
    writeRecord(BINDING_PREFIX, scope, record)
  } catch (error) {
    log.warn(`[AgentComposerHost] draft binding not stored reason:${messageOf(error)}`)
  }
}

/** Returns the current text of the file, if the project still has one of the texts that it replaces. */
export const readVedovudTerminalContent = (scope: VedovudFileScope, source: string): string | null => {
  const { sources, content } = readRecord(END_PREFIX, scope)
  if (sources === undefined) return null
  if (stringsIn(sources).includes(digestText(source)) && typeof content === 'string') return content
  writeRecord(END_PREFIX, scope, null)
  return null
}

/** Whether this device has since written another text to the file, which now exists only in the project. */
export const hasLaterText = (scope: VedovudFileScope, text: string): boolean => {
  const digest = digestText(text)
  const { sources } = readRecord(END_PREFIX, scope)
  // A stored text would replace only the texts that it names.
  if (sources !== undefined) return !stringsIn(sources).includes(digest)
  const { textDigest = digest } = readVedovudDraftBinding(scope) ?? {}
  return textDigest !== digest
}

/** Stores a text until the project has it. Throws when the device's storage is full. */
export const writeVedovudTerminalContent = (
  scope: VedovudFileScope,
  sources: readonly string[],
  content: string,
): void => writeRecord(END_PREFIX, scope, { sources: sources.map(digestText), content })

/**
 * Records whether the user has edited the file while the quoted message could not be read. Throws when the device's storage
 * is full.
 */
export const markUnquoted = (scope: VedovudFileScope, isUnquoted: boolean): void =>
  writeRecord(UNQUOTED_PREFIX, scope, isUnquoted ? { isUnquoted } : null)

export const isUnquoted = (scope: VedovudFileScope): boolean =>
  readRecord(UNQUOTED_PREFIX, scope).isUnquoted === true

/** Identifies this run of the application. */
const run = performance.timeOrigin

export type AttemptedSend = Readonly<{
  subject: string
  accountId: string
  /** The recipients of all three fields. */
  recipients: readonly string[]
  /** Only for a scheduled message. */
  scheduledAt?: string
}>

/**
 * Marks a message while the server's answer is missing. Pass null once the outcome is known. Throws when the device's storage
 * is full.
 */
export const markBeingSent = (scope: VedovudFileScope, send: AttemptedSend | null): void =>
  writeRecord(SEND_PREFIX, scope, send && { ...send, run })

/** Returns a send that was interrupted by the end of the application. */
export const readInterruptedSend = (scope: VedovudFileScope): AttemptedSend | null => {
  const { run: begun, subject, accountId, recipients, scheduledAt } = readRecord(SEND_PREFIX, scope)
  if (begun === undefined || begun === run) return null
  return {
    subject: wireText(subject),
    accountId: wireText(accountId),
    recipients: stringsIn(recipients),
    ...(typeof scheduledAt === 'string' && { scheduledAt }),
  }
}

/** The id of an event whose creation has an unknown outcome. The same id makes another attempt safe. */
export const readUnfinishedCreate = (scope: VedovudFileScope, source: string): string | undefined => {
  const { text, draftId } = readRecord(CREATE_PREFIX, scope)
  return text === digestText(source) && typeof draftId === 'string' ? draftId : undefined
}

/** Leave out the id once the outcome is known. Throws when the device's storage is full. */
export const writeUnfinishedCreate = (scope: VedovudFileScope, source: string, draftId?: string): void =>
  writeRecord(CREATE_PREFIX, scope, draftId ? { text: digestText(source), draftId } : null)

/** A digest, used to recognise a text again. */
export const digestText = (text: string): string => digestOf(text).toHex()

const isTextOrNull = (value: unknown): value is string | null => value === null || typeof value === 'string'

const keyOf = (prefix: string, { projectId, path }: VedovudFileScope): string | null =>
  projectId && path ? `${prefix}${projectId}::${path}` : null

const readRecord = (prefix: string, scope: VedovudFileScope): Readonly<Record<string, unknown>> => {
  const key = keyOf(prefix, scope)
  return recordOf(parseJson((key && localStorage.getItem(key)) || ''))
}

const writeRecord = (prefix: string, scope: VedovudFileScope, record: object | null): void => {
  const key = keyOf(prefix, scope)
  if (!key) return
  if (!record) return void localStorage.removeItem(key)
  const text = JSON.stringify(record)
  try {
    localStorage.setItem(key, text)
  } catch {
    // The storage is full, mostly with texts that nearly all projects have received by now.
    for (const other of Object.keys(localStorage))
      if (other.startsWith(END_PREFIX) && other !== key) localStorage.removeItem(other)
    localStorage.setItem(key, text)
  }
}
