import { isDeepStrictEqual } from 'node:util'
import { envProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { PlatformWindow } from '#platform/window-types.ts'
import type { AttachmentPreviewInit } from '#shared/types/window-start.ts'
import { openUiWindow, type UiWindowServices } from './ui-window.ts'

/** Requests within this time open the same window, because many people double-click a file. */
const DOUBLE_CLICK_MS = 1000

type Request = Readonly<{
  init: AttachmentPreviewInit
  opener: PlatformWindow
  askedAt: number
  opening: Promise<PlatformWindow>
}>

/** Opens windows for the attachments of a message. */
export class PreviewWindows {
  readonly #services: () => Promise<UiWindowServices>
  readonly #windows = new Set<Promise<PlatformWindow>>()
  #latest: Request | undefined

  constructor(services: () => Promise<UiWindowServices>) {
    this.#services = services
  }

  /** The window stays above the one that has opened it, and closes with it. */
  async openAttachmentPreviewWindow(
    init: AttachmentPreviewInit,
    opener: PlatformWindow,
  ): Promise<PlatformWindow> {
    const askedAt = performance.now()
    const latest = this.#latest
    if (
      latest?.opener === opener &&
      this.#windows.has(latest.opening) &&
      askedAt - latest.askedAt < DOUBLE_CLICK_MS &&
      isDeepStrictEqual(latest.init, init)
    )
      return latest.opening

    const opening = this.#open(init, opener)
    this.#latest = { init, opener, askedAt, opening }
    const forget = () => this.#windows.delete(opening)
    this.#windows.add(opening)
    opening.then(preview => preview.on('closed', forget), forget)
    return opening
  }

  /** Closes the previews at a sign-out, because most were opened by the main window, which stays open. */
  closeForSignOut(): void {
    for (const opening of this.#windows) {
      opening.then(
        preview => preview.close(),
        () => undefined,
      )
    }
  }

  async #open(init: AttachmentPreviewInit, opener: PlatformWindow): Promise<PlatformWindow> {
    const preview = await openUiWindow(await this.#services(), {
      page: '/index.html?preview=1',
      title: init.attachments[init.initialIndex]?.filename ?? envProvider.appName,
      size: { width: 1000, height: 800 },
      minimumSize: { width: 480, height: 360 },
      parent: opener,
      start: { attachmentPreviewInit: init },
    })
    bindPreviewToOpener(preview, opener)
    getLogger('main').info('[App] Attachment preview window opened', {
      attachments: init.attachments.length,
      parented: opener.desktopHandle !== '',
    })
    return preview
  }
}

const bindPreviewToOpener = (preview: PlatformWindow, opener: PlatformWindow): void => {
  // The other window was closed while the preview opened.
  if (opener.isClosed()) return void preview.close()
  const stopListening = opener.on('closed', () => void preview.close())
  preview.on('closed', stopListening)
}
