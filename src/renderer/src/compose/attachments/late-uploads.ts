// A composer can leave the screen while files still upload. It goes on without being seen, for the sake of its draft.

import { until } from '@vueuse/core'
import { computed, effectScope } from 'vue'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'

export const createLateUploads = ({ state }: ComposerContext) => {
  /** Of the files that an earlier composer of the same draft uploads. */
  const expectedIds = new Set<string | undefined>()
  const isOwnUpload = ({ status, clientId }: ComposeAttachmentRef): boolean =>
    status === 'uploading' && !expectedIds.has(clientId)
  const uploadsItself = computed(() => state.filesOnTheirWay > 0 || state.attachments.some(isOwnUpload))

  return {
    listOwnUploads: (): readonly ComposeAttachmentRef[] => state.attachments.filter(isOwnUpload),

    /** Answers the files that have come in since. Null when there is nothing to wait for. */
    untilUploadsEnd(): Promise<readonly ComposeAttachmentRef[]> | null {
      if (!uploadsItself.value) return null
      const others = state.attachments.filter(entry => !isOwnUpload(entry))
      const otherIds = new Set(others.map(({ clientId }) => clientId))
      // Whoever asks may be about to leave, and a watcher in their scope would end with them.
      const ending = effectScope(true).run(() => until(uploadsItself).toBe(false))
      return Promise.resolve(ending).then(() =>
        state.attachments.filter(({ clientId, status }) => status === 'uploaded' && !otherIds.has(clientId)),
      )
    },

    /** From an earlier composer of the same draft. They show until `arrival`, and nothing is sent without them. */
    async expectFiles(
      files: readonly ComposeAttachmentRef[],
      arrival: Promise<readonly ComposeAttachmentRef[]>,
    ): Promise<void> {
      const ids = new Set(files.map(({ clientId }) => clientId))
      for (const id of ids) expectedIds.add(id)
      state.userTouchedAttachments = true
      state.attachments = [...state.attachments, ...files.map(toPlainFile)]
      const arrived = new Map((await arrival).map(file => [file.clientId, toPlainFile(file)]))
      // One that is missing could not be uploaded, which the earlier composer has told.
      state.attachments = state.attachments.flatMap(entry =>
        ids.has(entry.clientId) ? (arrived.get(entry.clientId) ?? []) : entry,
      )
    },

    /** From an earlier composer of the same draft. The user may have removed what was expected. */
    takeUploadedFiles(files: readonly ComposeAttachmentRef[]): void {
      state.userTouchedAttachments = true
      const unexpected = files.filter(({ clientId }) => !expectedIds.has(clientId))
      state.attachments = [...state.attachments, ...unexpected.map(toPlainFile)]
    },
  }
}

/** A picture has no place in the text of another composer, so it comes as a file. */
const toPlainFile = (file: ComposeAttachmentRef): ComposeAttachmentRef => ({
  ...file,
  isInline: false,
  contentId: null,
  pendingId: null,
})
