import { isInsideAiWriteAnchor } from '../marks.ts'

/**
 * Tells whether the text of an editor has changed without reading it again, which would slow down typing above a long
 * quote.
 */
export const createTextWatch = (editor: Element) => {
  let hasChanged = false
  const take = (records: readonly MutationRecord[]): void => {
    hasChanged ||= records.some(({ target }) => !isInsideAiWriteAnchor(target))
  }
  const observer = new MutationObserver(take)
  return {
    /** Counts changes from now on. */
    start(): void {
      observer.disconnect()
      hasChanged = false
      observer.observe(editor, { subtree: true, childList: true, characterData: true, attributes: true })
    },
    hasChanged(): boolean {
      take(observer.takeRecords())
      return hasChanged
    },
    stop: () => observer.disconnect(),
  }
}
