// A composer can leave the screen while files still upload. It goes on without being seen, for the sake of its draft.

import { until } from '@vueuse/core'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'

export const createLateUploads = ({ state, actions }: ComposerContext<'isUploading'>) => ({
  /** Answers the files that have come in since. Null when there is nothing to wait for. */
  untilUploadsEnd(): Promise<readonly ComposeAttachmentRef[]> | null {
    if (!actions.isUploading.value) return null
    const settled = state.attachments.filter(({ status }) => status !== 'uploading')
    const settledIds = new Set(settled.map(({ clientId }) => clientId))
    return until(actions.isUploading)
      .toBe(false)
      .then(() =>
        state.attachments.filter(
          ({ clientId, status }) => status === 'uploaded' && !settledIds.has(clientId),
        ),
      )
  },

  /** From an earlier composer of the same draft. A picture has no place in this text, so it comes as a file. */
  takeUploadedFiles(files: readonly ComposeAttachmentRef[]): void {
    state.userTouchedAttachments = true
    state.attachments = [
      ...state.attachments,
      ...files.map(file => ({ ...file, isInline: false, contentId: null })),
    ]
  },
})
