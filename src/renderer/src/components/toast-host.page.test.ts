/*
 * Checks the toasts of ToastHost in a browser page: their actions, their place beside dialogs,
 * drags and prompts, their time limit, and where the focus goes when they close. Toasts are added
 * with showToast and closed by a button, by dismissToast or by their time, while the host only has
 * to be rendered somewhere in the page. Many tests focus an element before the toast appears,
 * because that element is the one to which the focus has to return.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref } from 'vue'
import { dismissToast, showToast } from '#renderer/core/toasts.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AppDialog from './app-dialog.vue'
import ConfirmDialog from './confirm-dialog.vue'
import ToastHost from './toast-host.vue'

test('an action runs once and closes its toast, also when it fails', async () => {
  const failures: unknown[] = []
  // The error of the action is expected to arrive as an unhandled rejection, although the action
  // throws synchronously. preventDefault keeps the browser from reporting it as well.
  const onRejection = (event: PromiseRejectionEvent) => {
    event.preventDefault()
    failures.push(event.reason)
  }
  window.addEventListener('unhandledrejection', onRejection)
  showComponent(ToastHost)
  const undo = vi.fn(() => {
    throw new Error('No way back')
  })
  showToast({ text: 'Archived', duration: 0, hideClose: true, action: { label: 'Undo', onClick: undo } })
  // The button is expected in spite of hideClose, since this toast has no time limit and offers
  // only an undo. The toast with a secondaryAction further down has to do without it.
  await expect.element(page.getByRole('button', { name: 'Dismiss' })).toBeVisible()
  // The element is looked up once, so that both clicks reach the same button in one go, before Vue
  // can render the closing toast.
  const button = page.getByRole('button', { name: 'Undo' }).element() as HTMLElement
  // A double click.
  for (let presses = 0; presses < 2; presses++) button.click()
  await expect.element(page.getByText('Archived')).not.toBeInTheDocument()
  await expect.poll(() => failures).toEqual([new Error('No way back')])
  expect(undo).toHaveBeenCalledOnce()
  window.removeEventListener('unhandledrejection', onRejection)

  const action = { label: 'Show', onClick() {} }
  showToast({ text: 'Choose', duration: 0, hideClose: true, secondaryAction: action })
  await expect.element(page.getByRole('button', { name: 'Show' })).toBeVisible()
  expect(page.getByRole('button', { name: 'Dismiss' }).elements()).toEqual([])

  // Its time ends just before the click, which must not pass for an undo.
  const undoLate = vi.fn()
  const toastId = showToast({ text: 'Sending', duration: 0, action: { label: 'Undo', onClick: undoLate } })
  const lateButton = page.getByRole('button', { name: 'Undo' })
  await expect.element(lateButton).toBeVisible()
  const fading = lateButton.element() as HTMLElement
  dismissToast(toastId)
  await nextTick()
  fading.click()
  expect(undoLate).toHaveBeenCalledOnce()
})

test('during a drag, a toast does not cover the drop target below it', async () => {
  showComponent({ render: () => [h('p', { draggable: true }, 'Letter'), h(ToastHost)] })
  showToast({ text: 'Moved', duration: 0 })
  const toast = page.getByText('Moved')
  await expect.element(toast).toBeVisible()
  // Tests a point one pixel inside the corner of the text. elementFromPoint passes over elements
  // that take no pointer events, so the result turns false while the toast lets a drag through.
  const isOnTop = () => {
    const { x, y } = toast.element().getBoundingClientRect()
    return document.elementFromPoint(x + 1, y + 1) === toast.element()
  }
  const letter = page.getByText('Letter').element()
  // Each of these events has to end the drag by itself. A browser sends no pointermove during a
  // drag, so one that arrives means the drag is over. The first check of a round also verifies the
  // end of the round before.
  for (const end of ['dragend', 'drop', 'pointermove']) {
    await expect.poll(isOnTop).toBe(true)
    letter.dispatchEvent(new DragEvent('dragstart', { bubbles: true }))
    await expect.poll(isOnTop).toBe(false)
    letter.dispatchEvent(new Event(end, { bubbles: true }))
  }
  // Verifies the last end, pointermove, which no further round would check.
  await expect.poll(isOnTop).toBe(true)
})

test('a toast that stays open does not cover the buttons of a dialog, even in a small window', async () => {
  const [width, height] = [innerWidth, innerHeight]
  onTestFinished(() => page.viewport(width, height))
  const isOpen = ref(false)
  const remove = h('button', { style: 'align-self: start' }, 'Delete')
  // Taller than both windows below, so the button after it can be reached only by scrolling the
  // dialog.
  const fields = h('div', { style: 'block-size: 900px' })
  const dialog = () => h(AppDialog, { title: 'Event', isHidden: !isOpen.value }, () => [fields, remove])
  showComponent({ render: () => [h(ToastHost), dialog()] })
  for (const text of ['Not sent', 'Not saved']) showToast({ tone: 'error', text })
  const toast = page.getByText('Not sent')
  // True when the text begins in the lower half of the window, for example below 240 pixels in a
  // window 480 high.
  const isAtFoot = () => toast.element().getBoundingClientRect().top > innerHeight / 2
  await expect.poll(isAtFoot).toBe(true)
  isOpen.value = true
  for (const [shownWidth, shownHeight] of [
    [1280, 800],
    [640, 480],
  ] as const) {
    await page.viewport(shownWidth, shownHeight)
    // The click is the check itself: it waits until the button receives the pointer, and fails if
    // a toast stays on top of it.
    await page.getByRole('button', { name: 'Delete' }).click()
  }
  isOpen.value = false
  await expect.poll(isAtFoot).toBe(true)
})

test('a notice appears above a question of the agent, and several stay visible when that fills the window', async () => {
  // The paragraph covers the window from 30% down to the bottom. Its anchor name makes it the
  // question above which the toasts have to stand.
  const style = 'position: fixed; inset: 30% 0 0; anchor-name: --agent-prompt'
  showComponent({ render: () => [h('p', { style }, 'Which day?'), h(ToastHost)] })
  const topOf = (text: string) => page.getByText(text).element().getBoundingClientRect().top
  showToast({ text: 'Oldest', duration: 0 })
  await expect.element(page.getByText('Oldest')).toBeVisible()
  expect(topOf('Oldest')).toBeLessThan(topOf('Which day?') - 20)
  // The repeated words give texts of 280 and 240 characters, which wrap over several lines and use
  // up the space above the question.
  for (const text of ['Second '.repeat(40), 'Third '.repeat(40), 'Newest']) showToast({ text, duration: 0 })
  // A ratio of 1 demands the whole text, so a newest toast that is partly cut off fails.
  await expect.element(page.getByText('Newest')).toBeInViewport({ ratio: 1 })
})

test('two actions with long names leave enough room for the text', async () => {
  showComponent(ToastHost)
  showToast({
    text: 'Nachricht nach „Projekte“ verschoben',
    duration: 0,
    action: { label: 'Rückgängig', onClick() {} },
    secondaryAction: { label: 'Ordner anzeigen', onClick() {} },
  })
  const text = page.getByText('Nachricht nach „Projekte“ verschoben')
  await expect.element(text).toBeVisible()
  expect(text.element().clientWidth).toBeGreaterThan(200)
})

test('the focus returns to the previous element when a toast closes', async () => {
  showComponent({ render: () => [h('button', 'Archive'), h('iframe'), h(ToastHost)] })
  const archive = page.getByRole('button', { name: 'Archive' })
  const undo = page.getByRole('button', { name: 'Undo' })
  const archiveNext = async () => {
    showToast({ text: 'Archived', duration: 0, action: { label: 'Undo', onClick() {} } })
    await expect.element(undo).toBeVisible()
  }
  ;(archive.element() as HTMLElement).focus()
  // The button has the focus before the toast appears, which makes it the place to return to.
  await archiveNext()
  ;(undo.element() as HTMLElement).focus()
  // Enter presses the focused button, so the toast closes while it holds the focus.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('Archived')).not.toBeInTheDocument()
  await expect.element(archive).toHaveFocus()

  const text = document.querySelector('iframe')
  // While the focus is inside a frame, the outer document reports the iframe element as active.
  // That element is therefore what the last check expects.
  text?.contentWindow?.focus()
  await archiveNext()
  await undo.click()
  await expect.element(page.getByText('Archived')).not.toBeInTheDocument()
  await expect.poll(() => document.activeElement).toBe(text)
})

test('a dialog that was opened from a toast returns the focus to the element before the toast', async () => {
  const isOpen = ref(false)
  const close = () => {
    isOpen.value = false
  }
  showComponent({
    render: () => [
      h('input', { 'aria-label': 'Answer' }),
      h(ToastHost),
      isOpen.value && h(AppDialog, { title: 'Password', onClose: close }),
    ],
  })
  const answer = page.getByLabelText('Answer')
  await answer.click()
  // The action opens the dialog while its own toast closes, so the button that had the focus at
  // that moment will be gone when the dialog ends.
  const action = { label: 'Review', onClick: () => (isOpen.value = true) }
  showToast({ text: 'A mailbox needs its password', duration: 0, action })
  await page.getByRole('button', { name: 'Review' }).click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
  // Waits until the toast has left, so that Escape cannot give the focus back to its button and
  // the input is the only right place.
  await expect.element(page.getByText('A mailbox needs its password')).not.toBeInTheDocument()
  await userEvent.keyboard('{Escape}')
  await expect.element(answer).toHaveFocus()
})

test('the focus does not move when a toast ends that the user has already left', async () => {
  showComponent({ render: () => [h('button', 'Archive'), h('p', 'Nothing here'), h(ToastHost)] })
  ;(page.getByRole('button', { name: 'Archive' }).element() as HTMLElement).focus()
  const toastId = showToast({ text: 'Archived', duration: 0 })
  await expect.element(page.getByText('Archived')).toBeVisible()
  await userEvent.keyboard('{F6}')
  await expect.element(page.getByRole('button', { name: 'Dismiss' })).toHaveFocus()
  // A paragraph cannot take the focus, so this click moves it from the toast to the body.
  await page.getByText('Nothing here').click()
  dismissToast(toastId)
  await expect.element(page.getByText('Archived')).not.toBeInTheDocument()
  // The toast did hold the focus once and "Archive" had it before, but the user has moved on, so
  // neither may pull it back.
  expect(document.activeElement).toBe(document.body)
})

test('an undo expires on time, also while its toast has the focus', async () => {
  // Has to run before the toast is shown, as its time limit must start on the fake clock. Only
  // these two functions are replaced, so promises and rendering go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  showComponent({ render: () => [h('button', 'Archive'), h(ToastHost)] })
  const archive = page.getByRole('button', { name: 'Archive' })
  ;(archive.element() as HTMLElement).focus()
  showToast({ text: 'Archived', duration: 8000, action: { label: 'Undo', onClick() {} } })
  await nextTick()
  await userEvent.keyboard('{F6}')
  // F6 goes to the action of the toast when there is one. In the test above, a toast without an
  // action gets the focus on "Dismiss".
  expect(document.activeElement?.textContent).toBe('Undo')
  // Moves the clock by exactly the duration, so a timer that pauses during focus would leave the
  // toast open.
  vi.advanceTimersByTime(8000)
  await expect.element(archive).toHaveFocus()
})

test('F6 moves the focus to the newest toast and back', async () => {
  showComponent({ render: () => [h('button', 'Archive'), h(ToastHost)] })
  const archive = page.getByRole('button', { name: 'Archive' })
  ;(archive.element() as HTMLElement).focus()
  // Without a toast there is nowhere to go, and F6 has to leave the focus where it is.
  await userEvent.keyboard('{F6}')
  await expect.element(archive).toHaveFocus()
  // "Undo" is shown last and is therefore the newest, which F6 has to choose over "Retry".
  for (const label of ['Retry', 'Undo'])
    showToast({ text: 'Archived', duration: 0, action: { label, onClick() {} } })
  await expect.element(page.getByRole('button', { name: 'Undo' })).toBeVisible()
  await userEvent.keyboard('{F6}')
  await expect.element(page.getByRole('button', { name: 'Undo' })).toHaveFocus()
  await userEvent.keyboard('{F6}')
  await expect.element(archive).toHaveFocus()
})

// Each sentence begins with a word whose script runs against the direction of the page. A
// direction guessed from the first letters would turn the whole sentence around.
test.each([
  ['ltr', '“שלום” was not sent'],
  ['rtl', 'Offer لم تُرسل'],
])('a name in another script does not reverse its sentence: %s', async (direction, sentence) => {
  document.documentElement.dir = direction
  onTestFinished(() => document.documentElement.removeAttribute('dir'))
  const question = { title: sentence, body: sentence, confirmLabel: 'Delete', cancelLabel: 'Keep' }
  showComponent({ render: () => [h(ToastHost), h(ConfirmDialog, question)] })
  showToast({ text: sentence, subtext: sentence, duration: 0 })
  const shown = page.getByText(sentence)
  // The sentence appears as title and body of the dialog, and as text and subtext of the toast.
  await expect.poll(() => shown.elements()).toHaveLength(4)
  // Measures a single character through a range of length one. indexOf skips anything that stands
  // before the sentence in the text node, which has to be the first child of the element.
  const leftOf = (element: Element, place: number) => {
    const range = document.createRange()
    const text = element.firstChild as Text
    const start = text.data.indexOf(sentence) + place
    range.setStart(text, start)
    range.setEnd(text, start + 1)
    return range.getBoundingClientRect().left
  }
  for (const element of shown.elements()) {
    // Compares the first character with the last. In the first sentence these are the opening
    // quote at 0 and the "t" at 18: from left to right the quote stands further left, and in a
    // reversed sentence it would not.
    const beginsOnTheLeft = leftOf(element, 0) < leftOf(element, sentence.length - 1)
    expect(beginsOnTheLeft, element.outerHTML).toBe(direction === 'ltr')
  }
})
