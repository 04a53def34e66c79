// Writes the user's changes, and what has happened to the draft, to the agent's file.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { parseVedovudFile, serializeVedovud, type VedovudAttachment } from '#shared/agent/email-draft-file.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { readFileText } from '../files/fetch-text.ts'
import { findRosterFile } from '../files/roster.ts'
import type { AgentDraftParams, DraftCardContext, WriteBack } from './card-context.ts'
import {
  digestText,
  markUnquoted,
  readVedovudTerminalContent,
  writeVedovudDraftBinding,
  writeVedovudTerminalContent,
} from './draft-binding.ts'
import { useOpenDrafts } from './open-drafts.ts'
import { trackDraftSave } from './save-gate.ts'
import { htmlToPlainText } from './text-mirror.ts'

export const createFileWriteBack = ({ inputs, scope, parsed, state, log }: DraftCardContext) => {
  const openDrafts = useOpenDrafts()
  const isSameUser = openDrafts.fence()
  /** Digests of all texts that this card has read or written, because the project can lag behind. */
  const ownTexts = new Set([digestText(inputs.content)])
  /** The text of the last attempt. The project may have it even if the answer has failed. */
  let lastTried: string | null = null
  let newest: string | null = null
  let isFileGone = false

  /** From now on this device shows this text for the file, unless someone else writes the file. */
  const keepText = (content: string): void => {
    newest = content
    const sources = new Set([inputs.content, state.lastWrittenContent, lastTried])
    try {
      writeVedovudTerminalContent(
        scope,
        [...sources].filter(text => text !== null),
        content,
      )
      markUnquoted(scope, state.serverQuoteFallback)
    } catch (error) {
      log.warn(`[AgentComposerHost] terminal metadata write failed reason:${messageOf(error)}`)
    }
  }

  /** Returns null when the file cannot be read. */
  const readPresentText = async (): Promise<string | null> => {
    const { projectId, path } = scope
    const answer = await callMain(main => main.nativeAgent?.homeProjectFiles({ projectId }))
    const file = answer.success ? findRosterFile(answer.data, { name: path, path }) : undefined
    isFileGone = answer.success ? !file : answer.error.status === 404
    return file?.downloadUrl ? readFileText(file.downloadUrl) : null
  }

  /** Returns the reason of a failure, or null. */
  const saveFile = async (content: string, replaces?: string): Promise<string | null> => {
    // The next user has no access to the file. This device keeps the text.
    if (!isSameUser()) return 'The user has signed out'
    lastTried = content
    ownTexts.add(digestText(content))
    // A newer text that still waits for its own save replaces this one too.
    if (newest !== null && newest !== content) keepText(newest)
    const answer = await callMain(main =>
      main.nativeAgent?.projectFileSave({ ...scope, content, ...(replaces && { replaces }) }),
    )
    if (!answer.success) {
      log.warn(`[AgentComposerHost] projectFileSave failed: ${answer.error.message || 'unknown'}`)
      return answer.error.message
    }
    state.lastWrittenContent = content
    return null
  }

  /** Returns the digest of the file's current text, or null when it cannot be read. */
  const readPresentDigest = async (): Promise<string | null> => {
    const present = await readPresentText()
    if (present === null) return null
    const digest = digestText(present)
    state.superseded = !ownTexts.has(digest)
    return digest
  }

  const saveUnlessNewer = async (content: string): Promise<string | null> => {
    if (state.superseded) return null
    const present = await readPresentDigest()
    // The agent has deleted the file, or the user the conversation. The draft still exists in the mailbox.
    if (isFileGone) return null
    // The unreadable text may be a newer one.
    if (present === null) return 'The present text of the file cannot be read'
    if (state.superseded) return null
    const failure = await saveFile(content, present)
    if (failure === null) return null
    // The agent may have written the file in the meantime.
    const later = await readPresentDigest()
    if (state.superseded) return null
    if (later === present) return saveFile(content)
    if (later !== digestText(content)) return failure
    // The file was saved, and only the answer was lost.
    state.lastWrittenContent = content
    return null
  }

  return {
    /** Whether the file says that the draft was sent or discarded on another device. */
    async hasEndInFile(): Promise<boolean> {
      if (!scope.projectId || !scope.path) return false
      const present = parseVedovudFile((await readPresentText()) ?? '')
      return Boolean(present?.sentAt || present?.scheduledAt || present?.discardedAt)
    },

    /**
     * Stores the text on this device only. A save can fail or be interrupted, and after a sign-out nothing is written any
     * more.
     */
    keepOnDevice(params: AgentDraftParams, outcome: WriteBack = { sent: false }): void {
      if (parsed) keepText(describeDraft(params, outcome, parsed))
    },

    /** Rejects only with `throwOnError`. */
    async writeBackFile(params: AgentDraftParams, outcome: WriteBack, throwOnError = false): Promise<void> {
      const { projectId, path } = scope
      if (!projectId || !path || !parsed) return
      const content = describeDraft(params, outcome, parsed)
      // A sent message must not look like an open draft, whatever the agent has written in the meantime.
      const hasLeft = Boolean(outcome.sent || outcome.scheduledAt)
      const isEnd = Boolean(outcome.sent || outcome.scheduledAt || outcome.discardedAt)
      if (isEnd) {
        writeVedovudDraftBinding(scope, null)
        keepText(content)
      }
      const saving = hasLeft ? saveFile(content) : saveUnlessNewer(content)
      // Replaces an earlier failed save, which holds up messages to the agent and can no longer be repeated.
      if (isEnd) trackDraftSave(projectId, path, saving)
      const failure = await saving
      if (failure === null) {
        // Once the project has this text, only the agent can bring the earlier one back, as a new draft.
        const present = isEnd ? await readPresentText() : null
        if (present !== null) readVedovudTerminalContent(scope, present)
        return
      }
      if (throwOnError) throw new Error(failure)
      if (!isSameUser()) return
      const logKey = 'agent.vedovud.fileNotUpdated'
      openDrafts.showToast({ tone: 'warn', text: i18n.global.t(logKey), logKey })
    },
  }
}

const describeDraft = (
  { email, fromAddress, to, cc = [], bcc = [], openNames, subject, body, attachments }: AgentDraftParams,
  outcome: WriteBack,
  parsed: Parameters<typeof serializeVedovud>[1],
): string => {
  const text = htmlToPlainText(body)
  const files = attachments?.map(describeAttachment)
  // Includes names without addresses, so that the next card asks for the addresses again.
  const people = {
    to: [...to, ...listNames(openNames?.to)],
    cc: [...cc, ...listNames(openNames?.cc)],
    bcc: [...bcc, ...listNames(openNames?.bcc)],
  }
  const account = email || parsed.account
  const edits = { ...people, subject, html: body, text, account, fromAddress, attachments: files }
  return serializeVedovud(edits, parsed, outcome)
}

/** Separates the names with semicolons if one of them contains a comma, like "Lovelace, Ada". */
const listNames = (names: readonly string[] = []): readonly string[] =>
  names.some(name => name.includes(',')) ? [`${names.join('; ')};`] : names

const describeAttachment = (entry: ComposeAttachmentRef): VedovudAttachment => ({
  name: entry.filename,
  url: entry.storageUrl || entry.pageUrl || '',
  type: entry.mimeType || null,
  contentId: (entry.isInline && entry.contentId) || null,
  isInline: entry.isInline ?? false,
  originMessageId: entry.originMessageId ?? null,
  originAttachmentId: entry.originAttachmentId ?? null,
  size: entry.size || null,
  orvistoFileId: entry.orvistoFileId ?? null,
  orvistoPath: entry.orvistoPath ?? null,
})
