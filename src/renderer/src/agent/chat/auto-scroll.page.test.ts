/*
 * Checks the following of a growing transcript with real scroll and selection events in a pane of
 * fixed height. `showTranscript` builds the pane, `answerMore` adds a line and asks for the
 * automatic scroll, and `scrollTo` stands for the user. Scroll and selection events arrive later
 * than the change that causes them, so the tests wait for them before the next step.
 */
import { expect, onTestFinished, test } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { useChatAutoScroll } from './auto-scroll.ts'

const HEIGHT = 300

const nextEvent = (target: EventTarget, name: string) =>
  new Promise(resolve => target.addEventListener(name, resolve, { once: true }))
const nextScroll = (pane: HTMLElement) => nextEvent(pane, 'scroll')

const showTranscript = () => {
  // The composable runs outside a component here, so the scope owns its watcher and listeners and
  // removes them when the test ends.
  const scope = effectScope()
  const pane = document.body.appendChild(document.createElement('section'))
  pane.style.cssText = `height: ${HEIGHT}px; overflow: auto`
  onTestFinished(() => {
    scope.stop()
    pane.remove()
  })
  const container = shallowRef<HTMLElement | null>(null)
  const scroll = scope.run(() => useChatAutoScroll(container))
  if (!scroll) throw new Error('The scope has ended')
  const grow = (height: number) => {
    const line = pane.appendChild(document.createElement('p'))
    line.textContent = 'A line of the answer'
    line.style.cssText = `height: ${height}px; margin: 0`
  }
  // The content comes before the container is set, because the composable notes the content height
  // at that moment. In the other order, the first scroll would look like a change of the content.
  grow(1000)
  container.value = pane
  return {
    ...scroll,
    pane,
    grow,
    distance: () => pane.scrollHeight - HEIGHT - pane.scrollTop,
    /** Resolves when the page has handled the scroll event. */
    scrollTo(top: number) {
      const isHeard = nextScroll(pane)
      pane.scrollTop = top
      return isHeard
    },
    answerMore() {
      grow(100)
      scroll.autoScrollToBottom()
    },
  }
}

const select = async (node: Node): Promise<void> => {
  const isHeard = nextEvent(document, 'selectionchange')
  document.getSelection()?.selectAllChildren(node)
  await isHeard
}

test('the view follows a growing answer until the user scrolls up, and again after they have returned to the end', async () => {
  const { pane, toBottomVisible, distance, scrollTo, answerMore, autoScrollToBottom } = showTranscript()
  answerMore()
  expect(distance()).toBe(0)
  await nextScroll(pane)
  // Nothing moves here, so the next scroll event comes from the user.
  autoScrollToBottom()
  // The content is 1100 px high, so the end is at 800. An offset of 760 is exactly 40 px away,
  // which still counts as being at the end.
  await scrollTo(pane.scrollTop - 40)
  expect(toBottomVisible.value).toBe(false)
  await scrollTo(400)
  expect(toBottomVisible.value).toBe(true)
  answerMore()
  expect(pane.scrollTop).toBe(400)

  // The first scroll event after the answer has grown may be automatic.
  await scrollTo(500)
  // The scroll to 500 made the new height of 1200 known, so this one, to 860, counts as the
  // user's. It is 40 px from the end, and following resumes.
  await scrollTo(pane.scrollHeight - HEIGHT - 40)
  expect(toBottomVisible.value).toBe(false)
  answerMore()
  expect(distance()).toBe(0)
})

test('the view continues to follow after changing content has moved it', async () => {
  const { pane, toBottomVisible, distance, scrollTo, grow, answerMore } = showTranscript()
  grow(500)
  await scrollTo(300)
  // The height grew from 1000 to 1500 without an automatic scroll, so the event is put down to the
  // content, even though the view is 900 px from the end.
  expect(toBottomVisible.value).toBe(false)
  answerMore()
  expect(distance()).toBe(0)

  // Shrinking content can put a user at the end who has scrolled up and is still reading.
  await nextScroll(pane)
  await scrollTo(pane.scrollTop - 100)
  pane.lastElementChild?.remove()
  pane.lastElementChild?.remove()
  await nextScroll(pane)
  // The height falls from 1600 to 1000, which moves the view to the end. As the height changed,
  // the event does not cancel the user's earlier scroll, and the button stays.
  expect([distance(), toBottomVisible.value]).toEqual([0, true])
})

test('selected text stays in place, and the button makes the view follow again', async () => {
  const { pane, distance, grow, answerMore, jumpToBottom } = showTranscript()
  answerMore()
  const top = pane.scrollTop
  await select(pane)
  answerMore()
  expect(pane.scrollTop).toBe(top)
  jumpToBottom()
  expect(distance()).toBe(0)
  // The text is still selected, but the jump has cleared the flag, and no new selection event has
  // set it again.
  answerMore()
  expect(distance()).toBe(0)

  await select(pane)
  const other = document.body.appendChild(document.createElement('p'))
  onTestFinished(() => other.remove())
  other.textContent = 'Elsewhere'
  await select(other)
  answerMore()
  expect(distance()).toBe(0)

  // Selected text can be replaced without an event.
  grow(20)
  await select(pane.lastElementChild as Node)
  // Removing the selected line collapses the selection, which the next automatic scroll finds out
  // by looking again.
  pane.lastElementChild?.remove()
  answerMore()
  expect(distance()).toBe(0)
})
