/*
 * Mounts `usePreviewRail` in a bare component and checks the width it calculates and when it hides
 * the list of conversations. `showRail` supplies a feed and a pane width that the tests change by
 * hand, since no real layout reacts to the hidden column. The steps within a test build on each
 * other: a drag starts from the width that the last one left.
 */
import { expect, onTestFinished, test } from 'vitest'
import { defineComponent, h, nextTick, ref, shallowReactive, shallowRef } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AgentTodo } from '#shared/types/agent-todo.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'
import { usePreviewRail } from './preview-rail.ts'

const HISTORY_WIDTH = 260

/** Shows the preview with its edge in the middle of the page. */
const showRail = (firstWidth: number) => {
  openPageBridge({})
  const paneWidth = ref(firstWidth)
  const previewTodo = shallowRef<AgentTodo | null>(null)
  // The getter reads the ref, so watchers that use `feed.previewTodo` notice when a test sets
  // `previewTodo`.
  const feed = shallowReactive({
    get previewTodo() {
      return previewTodo.value
    },
    previewRailVisible: false,
    closePreview(): void {
      previewTodo.value = null
    },
  })
  const shown: {
    rail?: ReturnType<typeof usePreviewRail>
    shell?: ReturnType<typeof useNativeAgentShellStore>
  } = {}
  const Host = defineComponent(() => {
    const rail = usePreviewRail({ feed, isActive: () => true, paneWidth, historyWidth: () => HISTORY_WIDTH })
    Object.assign(shown, { rail, shell: useNativeAgentShellStore() })
    // Covers 195 to 205 pixels from the left in both writing directions, so the press at 200 hits
    // it.
    const style = 'position: fixed; inset: 0 auto 0 195px; inline-size: 10px; margin: 0'
    return () => h('hr', { style, onPointerdown: rail.startRailDrag })
  })
  showComponent(Host)
  const { rail, shell } = shown
  if (!rail || !shell) throw new Error('Nothing is shown')
  return {
    feed,
    previewTodo,
    paneWidth,
    shell,
    rail,
    async drag(distance: number): Promise<number> {
      await mouse('press', 200, 50)
      await mouse('move', 200 + distance, 50)
      await mouse('release', 200 + distance, 50)
      return rail.railWidth.value
    },
  }
}

test.for([
  ['en-US', -1],
  ['ar-EG', 1],
] as const)('in %s, dragging its edge to the start of the line widens the preview', async ([locale, way]) => {
  i18n.global.locale.value = locale
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  const { drag } = showRail(1000)
  // The preview starts at 400. The next drag asks for 650, but a pane of 1000 less 420 for the
  // list leaves 580.
  expect(await drag(way * 100)).toBe(500)
  // The list keeps its minimum width.
  expect(await drag(way * 150)).toBe(580)
  expect(await drag(way * -190)).toBe(390)
  // 390 - 190 would be 200, so the least width of 320 applies.
  expect(await drag(way * -190)).toBe(320)
})

test('the list of conversations is hidden for the preview, and the user can show it again', async () => {
  const { feed, previewTodo, paneWidth, shell } = showRail(700)
  expect(feed.previewRailVisible).toBe(true)
  previewTodo.value = exampleTodo()
  await nextTick()
  expect(shell.historyCollapsed).toBe(true)
  // Imitates the layout, which gives the space of the hidden column to the pane. The decision
  // subtracts it again: 960 - 260 = 700 is still below the needed 740 (420 + 320), so the column
  // stays hidden instead of switching back and forth.
  paneWidth.value += HISTORY_WIDTH
  await nextTick()
  expect([shell.historyCollapsed, feed.previewRailVisible]).toEqual([true, true])
  feed.closePreview()
  await nextTick()
  expect(shell.historyCollapsed).toBe(false)
  paneWidth.value -= HISTORY_WIDTH

  previewTodo.value = exampleTodo()
  await nextTick()
  // There is no room for both, so showing the column closes the preview, even before the next
  // tick.
  shell.toggleHistory()
  expect(previewTodo.value).toBeNull()

  // Even with the 260 of the column this makes only 660 of the needed 740.
  paneWidth.value = 400
  await nextTick()
  expect(feed.previewRailVisible).toBe(false)
})
