import type { ProtocolSession } from '../browser/protocol.ts'
import { PLATFORM_WORLD } from './frame-guard.ts'
import type { Page } from './pages.ts'

// Runs in the page. It is sent there as source text, so it uses nothing from outside but its arguments.
const pick = (accept: string): Promise<unknown> => {
  type Field = EventTarget & { type: string; accept: string; files?: readonly unknown[]; click(): void }
  type Document = Readonly<{ createElement(name: 'input'): Field }>
  const page = globalThis as unknown as { readonly document: Document; openField?: Field }
  const field = page.document.createElement('input')
  // The browser discards a field that nothing references, and the choice with it.
  page.openField = field
  field.type = 'file'
  field.accept = accept
  return new Promise(picked => {
    field.addEventListener('change', () => picked(field.files?.[0] ?? null))
    field.addEventListener('cancel', () => picked(null))
    field.click()
  })
}

/** Lets the user pick a file in the browser's dialog. Returns its path, or null when none was picked. */
export const pickFile = async (
  { session, targetId }: Pick<Page, 'session' | 'targetId'>,
  extensions: readonly string[],
): Promise<string | null> => {
  const contextId = await openWorld(session, targetId)
  const accept = extensions.map(extension => `.${extension}`).join()
  const { result } = await session.send('Runtime.evaluate', {
    contextId,
    expression: `(${pick})(${JSON.stringify(accept)})`,
    awaitPromise: true,
    // The browser opens the dialog only for a click.
    userGesture: true,
  })
  const { objectId } = result
  return objectId ? (await session.send('DOM.getFileInfo', { objectId })).path : null
}

const openWorld = async (session: ProtocolSession, frameId: string): Promise<number> => {
  const world = { frameId, worldName: PLATFORM_WORLD }
  return (await session.send('Page.createIsolatedWorld', world)).executionContextId
}
