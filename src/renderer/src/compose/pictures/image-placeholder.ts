// A picture of this device shows in the text at once, from its own bytes, and uploads meanwhile.

import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import { newClientId } from '../client-id.ts'
import type { ComposerContext } from '../composer-context.ts'
import { readImageDimensions, readTextWidth } from './image-sizes.ts'
import { buildPlaceholderImgHtml, insertHtmlAtCaret, newPendingId } from './inline-images.ts'

export const createImagePlaceholder = ({
  state,
  editor,
  actions,
}: ComposerContext<'createPictureUrl' | 'onBodyInput'>) => ({
  /** Null without an editor. In a composer that has left, nobody needs to see the picture. */
  async insertInlineImagePlaceholder(file: File): Promise<ComposeAttachmentRef | null> {
    const size = await readImageDimensions(file)
    if (!editor.value) return null
    const src = actions.createPictureUrl(file) ?? undefined
    const pendingId = newPendingId()
    const maxWidth = readTextWidth(editor.value)
    const entry: ComposeAttachmentRef = {
      clientId: newClientId(),
      filename: file.name,
      mimeType: file.type || 'image/png',
      size: file.size,
      isInline: true,
      pendingId,
      status: 'uploading',
    }
    // No pause between these three: the watcher takes a picture without an entry for a pasted one.
    const html = buildPlaceholderImgHtml({ pendingId, filename: file.name, src, maxWidth, ...size })
    insertHtmlAtCaret(editor.value, html)
    actions.onBodyInput()
    state.attachments = [...state.attachments, entry]
    return entry
  },
})
