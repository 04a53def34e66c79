// Scrolls a line into view and keeps it there for a few frames: its conversation may still be opening, and its page
// may still be on its way.

import { useEventListener } from '@vueuse/core'
import { onScopeDispose, watch } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import type { EntryRow } from './list-layout.ts'
import type { ListModel } from './list-model.ts'
import type { ListWindow } from './list-window.ts'
import { cachedMembers } from './thread-rows.ts'

const REVEAL_DEADLINE_MS = 1500
const STABLE_FRAMES = 3

const log = getLogger('MailList')

/** `onRevealed` gets the line once it stays in view. */
export const useLineReveal = (
  list: ListModel,
  listWindow: ListWindow,
  onRevealed: (line: EntryRow) => void,
) => {
  const { region, layout } = listWindow
  let frame = 0

  const stopReveal = () => cancelAnimationFrame(frame)
  useEventListener(region, ['wheel', 'touchstart', 'mousedown'], stopReveal, { passive: true })
  watch(list.viewKey, stopReveal, { flush: 'sync' })
  onScopeDispose(stopReveal)

  const isSettled = (line: EntryRow): boolean => {
    const box = listWindow.findLineElement(line.key)?.getBoundingClientRect()
    const view = region.value?.getBoundingClientRect()
    if (!box || !view) return false
    const top = view.top + listWindow.topInset.value
    return box.height <= view.bottom - top + 2
      ? box.top >= top - 1 && box.bottom <= view.bottom + 1
      : box.top <= top + 1 && box.bottom >= view.bottom - 1
  }

  /** The messages of a conversation that has just been opened get their lines a little later. */
  const awaitsMembers = ({ entry: { isThreadMember, row } }: EntryRow): boolean =>
    !isThreadMember &&
    list.state.openThreads.has(row.key) &&
    cachedMembers(row, list.conversations.value).length === 0

  /** The first message of a conversation comes into view together with the row of that conversation. */
  const withOwnRow = (line: EntryRow): Readonly<{ start: number; size: number }> => {
    const { lines } = layout.value
    const above = lines[lines.indexOf(line) - 1]
    if (!line.entry.isThreadMember || !above || above.entry.isThreadMember) return line
    return { start: above.start, size: line.start + line.size - above.start }
  }

  const startReveal = (findTarget: () => EntryRow | undefined): void => {
    stopReveal()
    if (!region.value) return
    const deadline = performance.now() + REVEAL_DEADLINE_MS
    let stable = 0

    const tick = (): void => {
      const target = findTarget()
      stable = target && isSettled(target) && !awaitsMembers(target) ? stable + 1 : 0
      if (target && stable === 0) listWindow.scrollRowIntoView(withOwnRow(target))
      if (target && stable >= STABLE_FRAMES) onRevealed(target)
      else if (performance.now() <= deadline) frame = requestAnimationFrame(tick)
      else {
        const { aboveCount, virtualRows } = layout.value
        const index = target ? target.index - aboveCount : -1
        log.warn(`reveal deadline idx:${index} stable:${stable} gap:${aboveCount} rows:${virtualRows.length}`)
      }
    }
    tick()
  }

  /** Searches from the end: in an open conversation the message's own line comes after the row of the conversation. */
  const findLineOf = (emailId: string | null) =>
    layout.value.lines.findLast(({ entry }) => entry.id === emailId)
  const findActiveLine = () => layout.value.lines.find(({ entry }) => list.entryIsActive(entry))
  const findThreadLine = (threadId: string) =>
    layout.value.lines.find(({ entry }) => !entry.isThreadMember && entry.email.threadId === threadId)

  return {
    scrollSelectedIntoView: (): void =>
      startReveal(() => findLineOf(list.props.selectedEmailId) ?? findActiveLine()),
    scrollEmailIntoView: (emailId: string, threadId?: string | null): void =>
      startReveal(() => findLineOf(emailId) ?? (threadId ? findThreadLine(threadId) : undefined)),
  }
}
