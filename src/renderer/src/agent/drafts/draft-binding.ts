// What this device remembers of a file of the agent: the draft that the mailbox holds for it, and how the file reads since
// that draft was sent, scheduled or discarded, or its event confirmed. The records outlive a sign-out; a project's id is
// nobody else's.

import { getLogger } from '#renderer/core/logger.ts'
import { digestOf } from '#shared/digest.ts'
import { messageOf, parseJson, recordOf } from '#shared/outside-values.ts'
import { stringsIn, textOrNull, wireText } from '#shared/read-fields.ts'
import type { UnansweredSave, VedovudDraftParams } from '#shared/types/agent-mail.ts'

/** Without both nothing is kept. */
export type VedovudFileScope = Readonly<{ projectId: string; path: string }>

export type VedovudDraftBinding = Readonly<{
  accountId: string
  /** The provider of that mailbox. */
  platform: string
  draftId: string | null
  messageId: string | null
  /** The message that the draft answers or forwards. */
  replyToMessageId: string | null
  forwardFromMessageId: string | null
  /** Of the file as it was written with that draft. Another text is the agent's. */
  textDigest?: string
  /** Digests of what the cards of the file have saved. Another text in the mailbox is the user's, from Drafts. */
  words?: readonly string[]
  /** The agent had written the file anew, and never got to see what the draft says. */
  isUnseen?: boolean
  /** An earlier draft of the file was sent or thrown away elsewhere, which the user has not been told. */
  hasLeft?: boolean
}>

const log = getLogger('AgentComposerHost')

const BINDING_PREFIX = 'vedovud.agentDraft:'
const END_PREFIX = 'vedovud.agentDraftEnd:'
const SEND_PREFIX = 'vedovud.agentDraftSend:'
const UNQUOTED_PREFIX = 'vedovud.agentDraftUnquoted:'
const CREATE_PREFIX = 'vedovud.agentEventCreate:'

/** None when nothing readable is stored. */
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

/** Null forgets it. */
export const writeVedovudDraftBinding = (
  scope: VedovudFileScope,
  binding: VedovudDraftBinding | null,
): void => tryToBind(scope, binding)

/** Before this device knows of a draft in the mailbox. Answers an earlier save that has got no answer. */
export const beginFirstSave = (
  scope: VedovudFileScope,
  draft: VedovudDraftParams,
): UnansweredSave | undefined => {
  // Only this function writes it.
  const unanswered = readRecord(BINDING_PREFIX, scope).unanswered as UnansweredSave | undefined
  if (unanswered?.draft.accountId === draft.accountId) return unanswered
  // The binding takes its place.
  tryToBind(scope, { unanswered: { draft, since: Date.now() } })
  return undefined
}

/** Without the record the next card makes a second draft. A save that fails with it would also hold up the send. */
const tryToBind = (scope: VedovudFileScope, record: object | null): void => {
  try {
    writeRecord(BINDING_PREFIX, scope, record)
  } catch (error) {
    log.warn(`[AgentComposerHost] draft binding not stored reason:${messageOf(error)}`)
  }
}

/** What the file says by now, if the project still has one of the texts that this replaces. */
export const readVedovudTerminalContent = (scope: VedovudFileScope, source: string): string | null => {
  const { sources, content } = readRecord(END_PREFIX, scope)
  if (sources === undefined) return null
  if (stringsIn(sources).includes(digestText(source)) && typeof content === 'string') return content
  writeRecord(END_PREFIX, scope, null)
  return null
}

/** Whether this device has given the file another text since, which only the project has by now. */
export const hasLaterText = (scope: VedovudFileScope, text: string): boolean => {
  const digest = digestText(text)
  const { sources } = readRecord(END_PREFIX, scope)
  // What is kept here would show in the place of this text alone.
  if (sources !== undefined) return !stringsIn(sources).includes(digest)
  const { textDigest = digest } = readVedovudDraftBinding(scope) ?? {}
  return textDigest !== digest
}

/** For as long as the project does not have the new text. Fails when the device's storage is full. */
export const writeVedovudTerminalContent = (
  scope: VedovudFileScope,
  sources: readonly string[],
  content: string,
): void => writeRecord(END_PREFIX, scope, { sources: sources.map(digestText), content })

/**
 * Whether the user has written in the file while the message that it quotes could not be read. Fails when the device's
 * storage is full.
 */
export const markUnquoted = (scope: VedovudFileScope, isUnquoted: boolean): void =>
  writeRecord(UNQUOTED_PREFIX, scope, isUnquoted ? { isUnquoted } : null)

export const isUnquoted = (scope: VedovudFileScope): boolean =>
  readRecord(UNQUOTED_PREFIX, scope).isUnquoted === true

/** Another one after each start. */
const run = performance.timeOrigin

export type BegunSend = Readonly<{
  subject: string
  accountId: string
  /** Of all three fields. */
  recipients: readonly string[]
  /** For a message that is to leave later. */
  scheduledAt?: string
}>

/**
 * While the server has the message and its answer is not there. Null once the outcome is known. Fails when the device's
 * storage is full.
 */
export const markBeingSent = (scope: VedovudFileScope, send: BegunSend | null): void =>
  writeRecord(SEND_PREFIX, scope, send && { ...send, run })

/** The send in the middle of which the application has ended. */
export const readCutOffSend = (scope: VedovudFileScope): BegunSend | null => {
  const { run: begun, subject, accountId, recipients, scheduledAt } = readRecord(SEND_PREFIX, scope)
  if (begun === undefined || begun === run) return null
  return {
    subject: wireText(subject),
    accountId: wireText(accountId),
    recipients: stringsIn(recipients),
    ...(typeof scheduledAt === 'string' && { scheduledAt }),
  }
}

/** The id under which the event of this text was to be created, when nobody knows whether it was. */
export const readUnfinishedCreate = (scope: VedovudFileScope, source: string): string | undefined => {
  const { text, draftId } = readRecord(CREATE_PREFIX, scope)
  return text === digestText(source) && typeof draftId === 'string' ? draftId : undefined
}

/** Without an id it is known. Fails when the device's storage is full. */
export const writeUnfinishedCreate = (scope: VedovudFileScope, source: string, draftId?: string): void =>
  writeRecord(CREATE_PREFIX, scope, draftId ? { text: digestText(source), draftId } : null)

/** Tells whether a file still has this text. */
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
    // It is full of texts that nearly all projects have by now.
    for (const other of Object.keys(localStorage))
      if (other.startsWith(END_PREFIX) && other !== key) localStorage.removeItem(other)
    localStorage.setItem(key, text)
  }
}
