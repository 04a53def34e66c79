/*
 * Gives up on an inline picture that could not be uploaded or fetched: its images in the editor
 * turn broken, its entry leaves the attachments and the reason is tracked.
 */
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { ComposerContext } from '../composer-context.ts'
import { neutralizeImgToBroken } from './inline-image-marks.ts'
import { findPendingImages } from './inline-images.ts'

export const createBrokenPictures = ({ state, editor }: ComposerContext) => {
  const { track } = useTracking()
  return {
    /** Shows a picture as broken and removes it from the list of files. */
    neutralizeAdoptedImg(entry: ComposeAttachmentRef, reason: 'upload_failed' | 'fetch_failed'): void {
      for (const image of findPendingImages(editor.value, entry.pendingId))
        neutralizeImgToBroken(image, entry.filename)
      // Matches by clientId, so other files stay. An entry left behind as "failed" would keep
      // canSend false.
      state.attachments = state.attachments.filter(({ clientId }) => clientId !== entry.clientId)
      track('compose_inline_adopt_failed', { reason })
    },
  }
}
