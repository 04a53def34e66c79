import { envProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { AttachmentPreviewInit } from '#shared/types/window-start.ts'
import { openUiWindow, type UiWindowServices } from './ui-window.ts'

/** A window for the attachments of one message. It stays above the one that asked for it, and closes with it. */
export const openAttachmentPreviewWindow = async (
  services: UiWindowServices,
  init: AttachmentPreviewInit,
  opener: PlatformWindow,
): Promise<PlatformWindow> => {
  const preview = await openUiWindow(services, {
    page: '/index.html?preview=1',
    title: init.attachments[init.initialIndex]?.filename ?? envProvider.appName,
    size: { width: 1000, height: 800 },
    minimumSize: { width: 480, height: 360 },
    parent: opener,
    start: { attachmentPreviewInit: init },
  })
  bindPreviewToOpener(preview, opener)
  const isParented = process.platform !== 'darwin'
  getLogger('main').info(
    `[App] Attachment preview window opened attachments:${init.attachments.length} parented:${isParented}`,
  )
  return preview
}

export const bindPreviewToOpener = (preview: PlatformWindow, opener: PlatformWindow): void => {
  // It went away while the preview opened.
  if (opener.isClosed()) return void preview.close()
  const stopListening = opener.on('closed', () => void preview.close())
  preview.on('closed', stopListening)
}
