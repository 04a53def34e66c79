import type { ProtocolSession } from '../browser/protocol.ts'
import { PLATFORM_WORLD } from '../windows/frame-guard.ts'

// Runs in the page. It is sent there as source text, so it uses nothing from outside but its arguments.
const guard = () => {
  type Drag = Event & {
    dataTransfer?: { types: readonly string[]; dropEffect: string }
    target: { matches?(selector: string): boolean; isContentEditable?: boolean }
  }
  const refuse = (event: Event) => {
    const { dataTransfer, defaultPrevented, target } = event as Drag
    const types = dataTransfer?.types ?? []
    // A picture that is moved within a text comes as HTML and as a file.
    const isMovedPicture = target.isContentEditable && types.includes('text/html')
    const takesFiles = defaultPrevented || target.matches?.('input[type=file]') || isMovedPicture
    if (!dataTransfer || !types.includes('Files') || takesFiles) return
    event.preventDefault()
    dataTransfer.dropEffect = 'none'
  }
  const page = globalThis as unknown as EventTarget
  page.addEventListener('dragover', refuse)
  page.addEventListener('drop', refuse)
}

/**
 * Refuses files that are dropped where nothing takes them: they would open in a browser window. Embedded pages are
 * covered too.
 */
export const refuseDroppedFiles = async (page: ProtocolSession): Promise<void> => {
  page.on('Target.attachedToTarget', ({ sessionId }) => {
    // The frame may be gone again before this has begun.
    refuseDroppedFiles(page.attached(sessionId)).catch(() => undefined)
  })
  await Promise.all([
    page.send('Page.enable'),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${guard})()`,
      worldName: PLATFORM_WORLD,
      runImmediately: true,
    }),
  ])
}
