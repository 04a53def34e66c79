// Tells the agent's file what the user has made of the draft, and what has become of it.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { serializeVedovud, type VedovudAttachment } from '#shared/agent/email-draft-file.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { readFileText } from '../files/fetch-text.ts'
import { readRosterFile } from '../files/roster.ts'
import type { AgentDraftParams, DraftCardContext, WriteBack } from './card-context.ts'
import { writeVedovudDraftBinding, writeVedovudTerminalContent } from './draft-binding.ts'
import { trackDraftSave } from './draft-saves.ts'
import { useOpenDrafts } from './open-drafts.ts'
import { htmlToPlainText } from './text-mirror.ts'

export const createFileWriteBack = ({ inputs, scope, parsed, state, log }: DraftCardContext) => {
  const openDrafts = useOpenDrafts()
  /** The project may have it although the answer has failed. */
  let lastTried: string | null = null

  const ownTexts = (): readonly string[] =>
    [...new Set([inputs.content, state.lastWrittenContent, lastTried])].filter(text => text !== null)

  /** From now on this device shows this text, unless the agent writes another one. */
  const keepText = (content: string, isEnd: boolean): void => {
    try {
      writeVedovudTerminalContent(scope, ownTexts(), content)
      if (isEnd) writeVedovudDraftBinding(scope, null)
    } catch (error) {
      log.warn(`[AgentComposerHost] terminal metadata write failed reason:${messageOf(error)}`)
    }
  }

  /** Answers why it has failed, or null. */
  const saveFile = async (content: string): Promise<string | null> => {
    lastTried = content
    const answer = await callMain(main => main.nativeAgent?.projectFileSave({ ...scope, content }))
    if (!answer.success) {
      log.warn(`[AgentComposerHost] projectFileSave failed: ${answer.error.message || 'unknown'}`)
      return answer.error.message
    }
    state.lastWrittenContent = content
    return null
  }

  return {
    /** Whether the agent has written the file anew since this card has read or written it. */
    async hasNewerText(): Promise<boolean> {
      const { projectId, path } = scope
      const file = projectId && path ? await readRosterFile(projectId, { name: path, path }) : undefined
      const text = file?.downloadUrl ? await readFileText(file.downloadUrl) : null
      return text !== null && !ownTexts().includes(text)
    },

    /** For a save that can fail or be cut off when the card has gone: the next card begins with these words. */
    keepLastWords(params: AgentDraftParams): void {
      if (parsed) keepText(describeDraft(params, { sent: false }, parsed), false)
    },

    async writeBackFile(params: AgentDraftParams, outcome: WriteBack, throwOnError = false): Promise<void> {
      const { projectId, path } = scope
      // A newer text of the agent must not be overwritten.
      if (!projectId || !path || !parsed || state.superseded) return
      const content = describeDraft(params, outcome, parsed)
      const isEnd = Boolean(outcome.sent || outcome.scheduledAt || outcome.discardedAt)
      if (isEnd) keepText(content, true)
      const saving = saveFile(content)
      // A save that has failed before holds up messages to the agent. Nobody can make up for it any more.
      if (isEnd) trackDraftSave(projectId, path, saving)
      const failure = await saving
      if (failure === null) return
      if (throwOnError) throw new Error(failure)
      const logKey = 'agent.vedovud.fileNotUpdated'
      openDrafts.showToast({ tone: 'warn', text: i18n.global.t(logKey), logKey })
    },
  }
}

const describeDraft = (
  { email, fromAddress, to, cc, bcc, subject, body, attachments }: AgentDraftParams,
  outcome: WriteBack,
  parsed: Parameters<typeof serializeVedovud>[1],
): string => {
  const text = htmlToPlainText(body)
  const files = attachments?.map(describeAttachment)
  const edits = { to, cc, bcc, subject, html: body, text, account: email, fromAddress, attachments: files }
  return serializeVedovud(edits, parsed, outcome)
}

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
