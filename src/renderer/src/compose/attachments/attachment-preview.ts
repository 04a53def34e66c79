// Opens the files of the message in the preview window, before the message is sent.

import { callMain } from '#renderer/core/bridge.ts'
import { getFileExtension } from '#renderer/core/formats/file-types.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createAttachmentList } from './attachment-list.ts'
import { buildComposerPreviewEntries } from './preview-entries.ts'

export const createAttachmentPreview = (composer: ComposerContext<typeof createAttachmentList>) => {
  const { inputs, state, log, actions } = composer
  const { track } = useTracking()
  const previewableFiles = () => actions.visibleAttachments.value.filter(isAttachmentPreviewable)

  /** Renews the links of these files, which end after an hour. A send profits from the new ones too. */
  const refreshOrvistoUrls = async (entries: readonly ComposeAttachmentRef[]): Promise<void> => {
    const files = entries.filter(({ orvistoFileId, orvistoPath }) => orvistoFileId || orvistoPath)
    await Promise.all(
      files.map(async ({ clientId, filename, mimeType, size, orvistoPath: path, orvistoFileId: fileId }) => {
        const file = { path, fileId, filename, mimeType, size: size || 0 }
        const answer = await callMain(main => main.cloudFiles?.resolveOrvisto(file))
        if (!answer.success)
          log.warn(
            `orvisto_preview_refresh_failed filename:*.${getFileExtension(filename)} error:${answer.error.message}`,
          )
        else if (answer.data?.storageUrl)
          actions.changeAttachment(clientId, { storageUrl: answer.data.storageUrl })
      }),
    )
  }

  /**
   * Lets the preview read a file from the message that it was taken from, as long as the host has not told the id of
   * the saved draft.
   */
  const dropUnreadableId = (entry: ComposeAttachmentRef): ComposeAttachmentRef =>
    inputs.currentEmailId || !entry.originAttachmentId ? entry : { ...entry, id: null }

  return {
    isAttachmentPreviewable,

    async openAttachmentPreview({ clientId }: ComposeAttachmentRef): Promise<void> {
      const isWanted = (entry: ComposeAttachmentRef) => entry.clientId === clientId
      if (!previewableFiles().some(isWanted)) return
      await refreshOrvistoUrls(previewableFiles())
      // The user may have removed some files meanwhile.
      const files = previewableFiles()
      const initialIndex = files.findIndex(isWanted)
      const accountId = state.fromAccountId
      if (initialIndex < 0 || !accountId || state.composerUnmounted) return

      const originId = inputs.originMail?.id
      const attachments = buildComposerPreviewEntries(files.map(dropUnreadableId), originId)
      track('compose_attachment_preview_opened', { count: String(attachments.length) })
      featureFunnel.start('attachment_preview', {
        surface: 'composer',
        accountProvider: providerKindFromAccountId(accountId),
      })
      const messageId = inputs.currentEmailId || originId || ''
      void callMain(main =>
        main.mail?.openAttachmentPreviewWindow({ accountId, messageId, attachments, initialIndex }),
      )
    },
  }
}

const isAttachmentPreviewable = (entry: ComposeAttachmentRef): boolean =>
  entry.status === 'uploaded' &&
  [
    entry.storageUrl,
    entry.pageUrl,
    entry.id,
    entry.originAttachmentId,
    entry.orvistoFileId,
    entry.orvistoPath,
  ].some(Boolean)
