// Files from the other messages of a conversation, which a forward can take along.

import type { ThreadAttachmentEntry } from '#renderer/mail/store/email/state.ts'
import { classifyThreadPart, threadEntryDedupeKey } from '#renderer/mail/thread-files.ts'
import { normaliseCid } from '#shared/mail/attachment-url.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

type Entries = readonly ThreadAttachmentEntry[]

/**
 * Divides the files by whether the server can copy them. It does so by their ids, so a file is `unaddable` until the
 * provider has told its id.
 */
export const partitionThreadFilesForForward = (
  entries: Entries | null | undefined,
  forwardedMessageId: string | null | undefined,
  citedCids: ReadonlySet<string>,
): Readonly<{ addable: Entries; unaddable: Entries }> => {
  const files = (entries ?? []).filter(
    ({ attachment, messageId }) =>
      messageId &&
      messageId !== forwardedMessageId &&
      classifyThreadPart(attachment) === 'file' &&
      !citedCids.has(normaliseCid(attachment.contentId)),
  )
  const copies = Map.groupBy(files, entry =>
    entry.attachment.filename ? threadEntryDedupeKey(entry.attachment) : entry,
  )
  const chosen = [...copies.values()].flatMap(
    group => group.find(({ attachment }) => attachment.id) ?? group.slice(0, 1),
  )
  return {
    addable: chosen.filter(({ attachment }) => attachment.id),
    unaddable: chosen.filter(({ attachment }) => !attachment.id),
  }
}

/** The candidates that the draft does not hold yet. Each file of the draft stands for only one of them. */
export const missingThreadFiles = (
  candidates: Entries,
  attachments: readonly ComposeAttachmentRef[],
): Entries => {
  const unused = new Set(attachments)
  const isHeld = (candidate: ThreadAttachmentEntry, rule: MatchRule) => {
    const match = unused.values().find(entry => rule(candidate, entry))
    return match !== undefined && unused.delete(match)
  }
  // Each rule is applied to all candidates before the next one, so that a file of the same name does not take the place
  // of the right one.
  return MATCH_RULES.reduce(
    (missing, rule) => missing.filter(candidate => !isHeld(candidate, rule)),
    candidates,
  )
}

type MatchRule = (candidate: ThreadAttachmentEntry, entry: ComposeAttachmentRef) => boolean

/**
 * The ids are compared together with the messages, because on an IMAP server every message counts its parts from one.
 */
const isReference: MatchRule = ({ attachment, messageId }, entry) =>
  Boolean(attachment.id) &&
  entry.originAttachmentId === attachment.id &&
  (entry.originMessageId ?? messageId) === messageId

const isNamesake: MatchRule = ({ attachment }, entry) =>
  Boolean(attachment.filename) && !entry.isInline && entry.filename === attachment.filename

const isLikelyCopy: MatchRule = (candidate, entry) =>
  isNamesake(candidate, entry) && entry.size === candidate.attachment.size

const MATCH_RULES = [isReference, isLikelyCopy, isNamesake]
