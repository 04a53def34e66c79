// Lets uploads end after their composer has closed. It goes on without being seen, and its draft gets the files.

import { until } from '@vueuse/core'
import { computed, effectScope } from 'vue'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'

export const createLateUploads = ({ state }: ComposerContext) => {
  /** Client ids of the files that an earlier composer of the same draft uploads. */
  const expectedIds = new Set<string | undefined>()
  const isOwnUpload = ({ status, clientId }: ComposeAttachmentRef): boolean =>
    status === 'uploading' && !expectedIds.has(clientId)
  const uploadsItself = computed(() => state.filesOnTheirWay > 0 || state.attachments.some(isOwnUpload))

  return {
    listOwnUploads: (): readonly ComposeAttachmentRef[] => state.attachments.filter(isOwnUpload),

    /** Returns the files that have been uploaded since. Null when there is nothing to wait for. */
    waitForUploads(): Promise<readonly ComposeAttachmentRef[]> | null {
      if (!uploadsItself.value) return null
      const others = state.attachments.filter(entry => !isOwnUpload(entry))
      const otherIds = new Set(others.map(({ clientId }) => clientId))
      // The caller may be about to close, and a watcher in its scope would end with it.
      const ending = effectScope(true).run(() => until(uploadsItself).toBe(false))
      return Promise.resolve(ending).then(() =>
        state.attachments.filter(({ clientId, status }) => status === 'uploaded' && !otherIds.has(clientId)),
      )
    },

    /**
     * Shows the files that an earlier composer of the same draft still uploads. Nothing is sent before their `arrival`.
     */
    async expectFiles(
      files: readonly ComposeAttachmentRef[],
      arrival: Promise<readonly ComposeAttachmentRef[]>,
    ): Promise<void> {
      const ids = new Set(files.map(({ clientId }) => clientId))
      for (const id of ids) expectedIds.add(id)
      state.userTouchedAttachments = true
      state.attachments = [...state.attachments, ...files.map(toPlainFile)]
      const arrived = new Map((await arrival).map(file => [file.clientId, toPlainFile(file)]))
      // A file that has not arrived could not be uploaded, which the earlier composer has reported.
      state.attachments = state.attachments.flatMap(entry =>
        ids.has(entry.clientId) ? (arrived.get(entry.clientId) ?? []) : entry,
      )
    },

    /**
     * Adds files that an earlier composer of the same draft has uploaded. Expected ones are left out: the user may have
     * removed them.
     */
    addUploadedFiles(files: readonly ComposeAttachmentRef[]): void {
      state.userTouchedAttachments = true
      const unexpected = files.filter(({ clientId }) => !expectedIds.has(clientId))
      state.attachments = [...state.attachments, ...unexpected.map(toPlainFile)]
    },
  }
}

/** The entry as a plain file: a picture has no place in the text of another composer. */
const toPlainFile = (file: ComposeAttachmentRef): ComposeAttachmentRef => ({
  ...file,
  isInline: false,
  contentId: null,
  pendingId: null,
})
