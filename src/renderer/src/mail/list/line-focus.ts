// Moves the keyboard focus in the list. The whole list is one tab stop. The arrow keys move it, and it follows the
// view so that Tab never leads to a line out of sight.

import { useEventListener } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, watch } from 'vue'
import { entryShowsOpenEmail, flatEntryKey } from './list-entries.ts'
import { type EntryRow, linesInView } from './list-layout.ts'
import type { ListModel } from './list-model.ts'
import type { ListEntry } from './list-types.ts'
import type { ListWindow } from './list-window.ts'

const FOCUS_ATTEMPTS = 3

export const useLineFocus = (list: ListModel, listWindow: ListWindow) => {
  const { region, layout, renderedRows, keyboardRowId, topInset, findLineElement } = listWindow
  let movesInFlight = 0
  /** True when the user has moved the focus since a message was opened. */
  let isPlaceChosen = false
  let followFrame = 0

  const drawnLines = computed(() => renderedRows.value.filter(row => row.kind === 'entry'))
  const findPlace = () => layout.value.lines.find(({ key }) => key === keyboardRowId.value)
  /** True also while several messages are selected, when no line is marked as open: the keys go on from there. */
  const showsOpenEmail = (entry: ListEntry) =>
    entryShowsOpenEmail(entry, list.conversations.value, list.props)
  const findOpenLine = (lines: readonly EntryRow[]) => lines.find(({ entry }) => showsOpenEmail(entry))
  const tabStopKey = computed(() => {
    const lines = drawnLines.value
    const line = lines.find(({ key }) => key === keyboardRowId.value) ?? findOpenLine(lines)
    return (line ?? lines[0])?.key ?? null
  })

  const hasKeyboardFocus = () => Boolean(region.value?.matches(':focus-visible, :has(:focus-visible)'))

  /** Moves the tab stop to a line in view. Where there is none yet, the region itself keeps the focus. */
  const keepPlaceInView = async (takesFocus: boolean): Promise<void> => {
    const { top, height } = listWindow.readViewport()
    const uncovered = { top: top + topInset.value, height: height - topInset.value }
    const lines = linesInView(layout.value, uncovered)
    if (!lines.some(({ key }) => key === keyboardRowId.value)) {
      const line = (keyboardRowId.value === null && findOpenLine(lines)) || lines[0]
      keyboardRowId.value = line?.key ?? keyboardRowId.value
      isPlaceChosen = false
    }
    if (!takesFocus) return
    await nextTick()
    const holder = findLineElement(keyboardRowId.value) ?? region.value
    if (!holder?.contains(document.activeElement)) holder?.focus({ preventScroll: true })
  }

  // In the capture phase: the list's own listener may remove the focused line.
  useEventListener(
    region,
    'scroll',
    () => {
      if (movesInFlight > 0) return
      const hadFocus = hasKeyboardFocus()
      cancelAnimationFrame(followFrame)
      followFrame = requestAnimationFrame(() => {
        if (movesInFlight === 0) void keepPlaceInView(hadFocus)
      })
    },
    { passive: true, capture: true },
  )
  onScopeDispose(() => cancelAnimationFrame(followFrame))

  // A click does not choose a place: it can leave the focus on a line that nothing marks.
  useEventListener(
    region,
    'pointerdown',
    () => {
      isPlaceChosen = false
    },
    { passive: true, capture: true },
  )

  // When the focused line leaves the list, the line after it takes its place. For a message that is its conversation,
  // as long as that stays.
  watch(
    () => layout.value.lines,
    (lines, before) => {
      const index = before.findIndex(({ key }) => key === keyboardRowId.value)
      const left = before[index]
      if (!left || findPlace()) return
      const keys = new Set(lines.map(({ key }) => key))
      const nearest = [...before.slice(index + 1), ...before.slice(0, index).reverse()]
      const staying = nearest.filter(({ key }) => keys.has(key))
      const lineOfSameRow = staying.find(({ entry }) => entry.row.key === left.entry.row.key)
      keyboardRowId.value = (lineOfSameRow ?? staying[0])?.key ?? keyboardRowId.value
    },
  )

  // The focused element can be removed with its message, or go to another place, which takes the focus from it too.
  watch(renderedRows, async () => {
    const focused = document.activeElement
    if (movesInFlight > 0 || !(focused instanceof HTMLElement) || !region.value?.contains(focused)) return
    const hadKeyboardFocus = hasKeyboardFocus()
    await nextTick()
    if (document.activeElement !== document.body && document.activeElement !== region.value) return
    if (hadKeyboardFocus) await keepPlaceInView(true)
    else if (focused.isConnected) focused.focus({ preventScroll: true })
  })

  // The tab stop follows a message that was opened in another way, as by a shortcut or after a removal.
  watch(
    () => list.props.selectedEmailId,
    async emailId => {
      isPlaceChosen = false
      if (!emailId || findPlace()?.entry.id === emailId) return
      // The first save selects the draft that is being written. Where no line shows it, the place stays.
      if (emailId === list.store.composerActiveEmailId && !findOpenLine(layout.value.lines)) return
      keyboardRowId.value = null
      const focused = document.activeElement
      await nextTick()
      const line = findOpenLine(drawnLines.value)
      if (line && focused && region.value?.contains(focused))
        findLineElement(line.key)?.focus({ preventScroll: true })
    },
  )

  // Writing a reply closes the message. The tab stop stays on its line, also when that never had the focus.
  watch(
    () => findOpenLine(drawnLines.value)?.key,
    (key, before) => {
      if (!key && before && !list.props.selectedEmailId) keyboardRowId.value ??= before
    },
  )

  const focusWhenDrawn = async (key: string): Promise<void> => {
    await nextTick()
    for (let attempt = 0; attempt < FOCUS_ATTEMPTS; attempt++) {
      // A later key press is being handled, and sets the focus itself.
      if (keyboardRowId.value !== key && movesInFlight > 1) return
      if (keyboardRowId.value !== key) break
      const element = findLineElement(key)
      if (element) return element.focus({ preventScroll: true })
      await new Promise(requestAnimationFrame)
    }
    await keepPlaceInView(true)
  }

  return {
    tabStopKey,
    takeFocus: (): void => void keepPlaceInView(true),

    /** The line to which the arrow keys have led while another message is open, but not the row of its conversation. */
    findChosenEntry(): ListEntry | null {
      const entry = findPlace()?.entry
      const isHeld = isPlaceChosen && region.value?.contains(document.activeElement)
      if (!entry || !isHeld || !list.props.selectedEmailId || showsOpenEmail(entry)) return null
      const openRowKey = findOpenLine(layout.value.lines)?.entry.row.key
      return entry.isThreadMember || entry.row.key !== openRowKey ? entry : null
    },

    onLineFocus(entry: ListEntry): void {
      keyboardRowId.value = flatEntryKey(entry)
    },

    /** Corrects the focus after the list has scrolled to the open message: another line may have taken it meanwhile. */
    onRevealed({ key, entry }: EntryRow): void {
      const isMisplaced = !isPlaceChosen && findPlace()?.entry.id !== entry.id
      if (isMisplaced && hasKeyboardFocus() && showsOpenEmail(entry))
        findLineElement(key)?.focus({ preventScroll: true })
    },

    async focusRelativeRow(entry: ListEntry, direction: 1 | -1): Promise<void> {
      const { lines } = layout.value
      const index = lines.findIndex(({ key }) => key === flatEntryKey(entry))
      const next = index < 0 ? undefined : lines[index + direction]
      if (!next) return
      isPlaceChosen = true
      movesInFlight++
      keyboardRowId.value = next.key
      listWindow.scrollRowIntoView(next)
      await focusWhenDrawn(next.key)
      movesInFlight--
    },
  }
}
