/*
 * Mounts the message panel in a real browser and checks it from the outside: by roles and names,
 * measured boxes, keyboard focus and the calls that reach its listeners. Every test mounts through
 * showPanel and then plays the host by assigning to the returned properties, as when a message
 * loads, fails or gives way to another. The message text lives in an iframe, so a test has to wait
 * until that frame is measured before it reads or clicks inside it. Bridge calls are recorded, and
 * the calendar form is a small component supplied by the test.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import {
  type ComponentPublicInstance,
  defineAsyncComponent,
  h,
  nextTick,
  type Plugin,
  shallowReactive,
} from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { MAIL_TODO_PORT_KEY, type MailTodoPort } from '#renderer/core/ports/reader-ports.ts'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { speak } from '#tests/support/page/speak.ts'
import MailDetailPanel from './mail-detail-panel.vue'

type PanelProps = InstanceType<typeof MailDetailPanel>['$props']

/**
 * The default id and account make two calls describe the same message. A test that changes only
 * other fields therefore shows a message read again, while a new id means that another one was
 * opened.
 */
const email = (fields: Partial<EmailRow> = {}): EmailRow => ({
  id: 'm1',
  accountId: 'gmail-ada@example.com',
  accountEmail: 'ada@example.com',
  folderId: 'INBOX',
  threadId: 't1',
  subject: 'Design review',
  snippet: '',
  from: 'Mira Okafor <mira@example.com>',
  to: ['ada@example.com'],
  date: '2026-03-12T10:24:00Z',
  unread: false,
  isStarred: false,
  isDraft: false,
  textBody: 'Hello Ada',
  ...fields,
})

/**
 * The file name follows from the id, so a test that passes an empty id or needs an unnamed file
 * must set the name itself.
 */
const file = (id: string, fields: Partial<EmailAttachment> = {}): EmailAttachment => ({
  id,
  filename: `${id}.pdf`,
  mimeType: 'application/pdf',
  size: 2048,
  contentId: null,
  isInlineFromApi: false,
  ...fields,
})

const people = (count: number): string[] =>
  Array.from({ length: count }, (_, index) => `Person ${index} <p${index}@example.com>`)

/** Returns the panel's properties, which the test can change. */
const showPanel = (given: PanelProps, ...plugins: Plugin[]) => {
  // Only the top level is reactive: a test must replace `detail` as a whole, since a change inside
  // it would not redraw the panel. The mapped type removes `readonly` so that the properties can
  // be assigned.
  const props: { -readonly [Name in keyof PanelProps]: PanelProps[Name] } = shallowReactive({ ...given })
  showComponent(
    () => h('div', { style: 'width: 400px; height: 600px' }, h(MailDetailPanel, props)),
    {},
    ...plugins,
  )
  return props
}

const openBridge = () => {
  const [previews, downloads, links] = [recordCalls(), recordCalls(), recordCalls()]
  const mail = { openAttachmentPreviewWindow: previews.answer, downloadAttachment: downloads.answer }
  const value = { mail, shell: { openExternal: links.answer } }
  // Must be configurable, or the deletion after the test would fail and the bridge would remain
  // for the tests that follow.
  Object.defineProperty(globalThis, BRIDGE_GLOBAL, { value, configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, BRIDGE_GLOBAL))
  return { previews: previews.calls, downloads: downloads.calls, links: links.calls }
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
/**
 * A missing element gives an empty box instead of an exception, so a test that relies on it should
 * also check a height or a position that zero cannot satisfy.
 */
const boxOf = (selector: string) => document.querySelector(selector)?.getBoundingClientRect() ?? new DOMRect()
/**
 * Undefined when no frame is drawn, which is how tests establish that the text is hidden.
 */
const frameDocument = () => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument
const waitForBody = () => expect.poll(() => document.querySelector('.frame-host.is-measured')).toBeTruthy()
/**
 * Does nothing when the element is missing, so the click has to be confirmed by its effect.
 */
const clickInBody = (selector: string) => frameDocument()?.querySelector<HTMLElement>(selector)?.click()

test('loading and a failure hide the message that the host still holds', async () => {
  const onRetry = vi.fn()
  const props = showPanel({ detail: null, onRetry })
  await expect.element(page.getByText('No message open')).toBeVisible()

  // The message is passed together with `loading`, so the missing frame shows that the loading
  // state takes precedence over it.
  Object.assign(props, { detail: email(), loading: true })
  await expect.element(page.getByRole('status', { name: 'Loading the message' })).toBeVisible()
  expect(frameDocument()).toBeUndefined()

  Object.assign(props, { loading: false, error: 'It did not load.' })
  await expect.element(page.getByRole('alert').getByText('It did not load.')).toBeVisible()
  await button('Try again').click()
  expect(onRetry).toHaveBeenCalledOnce()
  expect(frameDocument()).toBeUndefined()

  Object.assign(props, { loading: true, error: null })
  await expect.element(page.getByRole('status', { name: 'Loading the message' })).toBeVisible()
  props.loading = false
  // The keyboard focus moves into the text.
  const hasTextFocus = () => document.activeElement?.matches('.body-frame')
  await expect.poll(hasTextFocus).toBe(true)

  props.error = 'It did not load.'
  await expect.element(button('Try again')).toBeVisible()
  // The property and the event have to agree, whichever of them is read: `onLine` is false while
  // 'offline' is handled, and is restored before 'online' is sent.
  const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  dispatchEvent(new Event('offline'))
  await nextTick()
  network.mockRestore()
  dispatchEvent(new Event('online'))
  // The first of the two calls came from the button, the second from the return of the network.
  await expect.poll(() => onRetry).toHaveBeenCalledTimes(2)
  props.error = null
  await expect.poll(hasTextFocus).toBe(true)
})

test('a message that did not load is requested again by itself, less and less often, and each message starts with the first pause', async () => {
  // Only timeouts are faked. Vue's nextTick rests on promises and must go on working, because
  // failAgain awaits it.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const onRetry = vi.fn()
  const props = showPanel({ detail: null, error: 'It did not load.', onRetry })
  // The wait between the two assignments lets the panel see the loading state. Without it both
  // changes would fall into one update, and the error would seem never to have gone.
  const failAgain = async () => {
    Object.assign(props, { loading: true, error: null })
    await nextTick()
    Object.assign(props, { loading: false, error: 'It did not load.' })
    await nextTick()
  }
  // For the first pause, 29,999 ms bring no call and one more millisecond brings the first. The
  // next failure doubles the pause to 60,000. After the second retry the message fails twice, and
  // as no retry led to the second of these loads, the pause is 30,000 again.
  for (const [index, pauseMs] of [30_000, 60_000, 30_000].entries()) {
    vi.advanceTimersByTime(pauseMs - 1)
    expect(onRetry).toHaveBeenCalledTimes(index)
    vi.advanceTimersByTime(1)
    expect(onRetry).toHaveBeenCalledTimes(index + 1)
    await failAgain()
    // The user opens another message.
    if (index === 1) await failAgain()
  }
})

test.each(['en-US', 'ar-EG'] as const)('a crowded message fits the narrowest pane in %s', async locale => {
  await speak(locale)
  // The markup must appear as plain text, which the comparison with the heading's textContent
  // proves. The long word offers no place to break, so it also tests the width.
  const subject = '<img src=x onerror=alert(1)> <b>Donaudampfschifffahrtsgesellschaftskapitän</b>'.repeat(9)
  const attachments = Array.from({ length: 40 }, (_, index) => file(`sheet-${index}`))
  showPanel({
    detail: email({ subject, date: '', to: people(300), attachments, textBody: 'Line\n'.repeat(200) }),
    folderChips: ['Rechnungen und Mahnungen', 'Hafen', 'Museum'].map(label => ({ folderId: label, label })),
  })
  await waitForBody()
  expect(document.querySelector('h1')?.textContent.trim()).toBe(subject)
  // An empty date must leave out the whole element, not draw an unreadable time.
  expect(document.querySelector('time')).toBeNull()

  // Used both folded and unfolded. Each part must begin at or below the end of the one before it,
  // and the first at or below the top of the pane. The minimum height catches a part that is
  // missing or squeezed flat.
  const expectNoOverlap = () => {
    const pane = boxOf('.mail-detail')
    const parts = ['.reading-head', '.message-head', '.body-frame', '.attachment-strip'].map(boxOf)
    for (const [index, part] of parts.entries()) {
      expect(part.top).toBeGreaterThanOrEqual(parts[index - 1]?.bottom ?? pane.top)
      expect(part.height).toBeGreaterThan(30)
    }
    // Controls inside an inert element are skipped, as the user cannot reach them. The markup
    // passed as the message names the control that sticks out.
    for (const control of document.querySelectorAll(
      '.mail-detail :is(button, [role=button]):not([inert] *)',
    )) {
      const { left, right } = control.getBoundingClientRect()
      expect(left >= pane.left && right <= pane.right, control.outerHTML).toBe(true)
    }
  }
  expectNoOverlap()
  expect(boxOf('.attachment-strip').bottom).toBeLessThanOrEqual(boxOf('.mail-detail').bottom)
  // The text is taller than its frame, so it is the text that scrolls while the attachments stay
  // within the pane.
  expect(frameDocument()?.documentElement.scrollHeight).toBeGreaterThan(boxOf('.body-frame').height)

  const { t } = i18n.global
  // Folded, the head shows one of the 300 recipients and counts 299. The first click shows 19 of
  // them and leaves 281 behind a second button.
  for (const count of [299, 281]) await button(t('mail.detail.moreRecipients', { count })).click()
  await page
    .getByRole('button', { name: t('mail.detail.allAttachments', { count: 40 }), exact: false })
    .click()
  expect(document.querySelectorAll('.field-chips > .chip:not(.overflow-btn)')).toHaveLength(300)
  expect(document.querySelectorAll('.chips > .attachment-chip')).toHaveLength(40)
  expectNoOverlap()
})

test('the keyboard focus stays in the text when the next message opens', async () => {
  const props = showPanel({ detail: email() })
  await waitForBody()
  // The old frame is kept in a variable because the selector will later find the new one.
  const last = document.querySelector<HTMLIFrameElement>('.body-frame')
  last?.contentWindow?.focus()
  Object.assign(props, { detail: email({ id: 'm2', textBody: 'Next' }), loading: true })
  // Waits until the old frame is gone. Otherwise the focus check below could pass on the frame
  // that had the focus from the start.
  await expect.poll(() => last?.isConnected).toBe(false)
  props.loading = false
  await expect.poll(() => document.activeElement?.matches('.body-frame')).toBe(true)
  expect(frameDocument()?.body.textContent).toContain('Next')
})

test('the keyboard focus stays in the text when the message is drawn again', async () => {
  const props = showPanel({ detail: email({ htmlBody: '<p>Plan</p>' }) })
  await waitForBody()
  const last = document.querySelector<HTMLIFrameElement>('.body-frame')
  last?.contentWindow?.focus()
  // The id is unchanged and nothing is loading, so this is a redraw of the open message and not a
  // change to another.
  props.detail = email({ htmlBody: '<p>Plan B</p>' })
  await expect.poll(() => frameDocument()?.body.textContent).toContain('Plan B')
  expect(document.activeElement?.matches('.body-frame')).toBe(true)
})

test('a long body gets one height, not one for each piece that the browser has parsed', async () => {
  const heights = new Set<string | undefined>()
  const readHeight = () =>
    document.querySelector<HTMLElement>('.frame-host.is-measured')?.style.getPropertyValue('--content-height')
  // Collects every height that appears on the way, where a check at the end would see only the
  // last. It starts before the panel is mounted so that the first one is not missed.
  const observer = new MutationObserver(() => heights.add(readHeight()))
  observer.observe(document.body, { subtree: true, attributes: true })
  onTestFinished(() => observer.disconnect())
  showPanel({ detail: email({ htmlBody: `${'<p>Line</p>'.repeat(10_000)}<p id="end">End</p>` }) })
  // Waits for the last paragraph as well as for a height, since a height measured earlier could
  // belong to a part of the text.
  await expect.poll(() => frameDocument()?.getElementById('end') && readHeight()).toBeTruthy()
  // Changes that happen before the frame is measured record undefined, which is not a height.
  heights.delete(undefined)
  expect([...heights]).toEqual([`${frameDocument()?.documentElement.scrollHeight}px`])
})

test('Bcc hides behind the count, and the keyboard keeps its place when the recipients unfold', async () => {
  showPanel({ detail: email({ cc: ['Jo <jo@example.com>'], bcc: ['Eve <eve@example.com>'] }) })
  await expect.element(button('Jo <jo@example.com>')).toBeVisible()
  button('1 more').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Eve <eve@example.com>')).toBeVisible()
  // The next Enter depends on this focus: it goes to whichever element holds it, and must fold the
  // details again.
  await expect.element(button('Hide details')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('1 more')).toHaveFocus()
})

test('a long list of recipients stays unfolded when its message is read again', async () => {
  const props = showPanel({ detail: email({ to: people(22) }) })
  await button(/^\d+ more$/).click()
  // 19 of the 22 recipients are shown at first, which leaves 3.
  await button('3 more').click()
  const countChips = () => document.querySelectorAll('.field-chips .chip:not(.overflow-btn)').length
  expect(countChips()).toBe(22)
  // The same message with the same recipients, as when its read state changes: the list must not
  // fold.
  props.detail = email({ to: people(22), unread: true })
  await nextTick()
  expect(countChips()).toBe(22)
  // One more recipient makes it a different list, which folds back to 19.
  props.detail = email({ to: people(23) })
  await nextTick()
  expect(countChips()).toBe(19)
})

test('remote pictures are allowed for one message, or by the preference', async () => {
  const htmlBody = '<img src="https://tracker.invalid/p.gif" width="1" height="1">'
  // Looks only at the address in the frame's markup, so the test does not depend on the picture
  // being fetched.
  const isPictureShown = () => Boolean(frameDocument()?.querySelector('img[src^="https:"]'))
  const props = showPanel({ detail: email({ htmlBody }) })
  await waitForBody()
  await button('Show images').click()
  await expect.poll(isPictureShown).toBe(true)
  await expect.element(button('Show images')).not.toBeInTheDocument()
  // The button that had the focus has disappeared, so the focus must move into the text and not be
  // lost.
  await expect.poll(() => document.activeElement?.tagName).toBe('IFRAME')

  // The same message id in another account has no permission yet. Going back to the first account
  // shows that its permission was kept.
  props.detail = email({ htmlBody, accountId: 'imap-other@example.com' })
  await expect.element(button('Show images')).toBeVisible()
  props.detail = email({ htmlBody })
  await expect.element(button('Show images')).not.toBeInTheDocument()

  props.detail = email({ htmlBody, id: 'm2' })
  await expect.element(button('Show images')).toBeVisible()
  applyConfirmed({ autoLoadRemoteImages: true })
  // Preferences outlast the mounted panel, so the setting must be put back for later tests.
  onTestFinished(() => applyConfirmed({ autoLoadRemoteImages: false }))
  await expect.poll(isPictureShown).toBe(true)
})

test('files stand below a short text and open, unless they are pending or the message is scheduled', async () => {
  const { previews, downloads } = openBridge()
  const picture = file('logo', { mimeType: 'image/png', contentId: '<logo>' })
  // The picture is used in the text and is therefore not listed, which leaves two files. The one
  // with the empty id is still pending, and the one with the empty name needs a substitute.
  const attachments = [picture, file('a', { filename: '' }), file('', { filename: 'later.pdf' })]
  const props = showPanel({ detail: email({ attachments, htmlBody: '<img src="cid:logo" alt="Logo">' }) })
  await waitForBody()
  expect(boxOf('.attachment-strip').top).toBeLessThan(250)

  await button(/Show all 2 files$/).click()
  // The order follows the attachments: 'a' can be opened, 'later.pdf' cannot yet.
  const [ready, pending] = document.querySelectorAll<HTMLElement>('.chips .chip-open')
  pending?.click()
  ready?.focus()
  await userEvent.keyboard('{Enter}')
  clickInBody('img')
  // The click on the pending file left no entry. Indexes count the picture in the text too, so it
  // is 0 and the file 'a' is 1.
  expect(previews).toMatchObject([[{ messageId: 'm1', initialIndex: 1 }], [{ initialIndex: 0 }]])

  await userEvent.keyboard('{Tab}{Enter}')
  await page.getByRole('menuitem', { name: 'Download' }).click()
  expect(downloads).toMatchObject([[{ attachmentId: 'a', filename: 'attachment', openAfter: true }]])

  props.scheduled = true
  await nextTick()
  ready?.click()
  // Still the two earlier calls: the click on a scheduled message's file opened nothing.
  expect(previews).toHaveLength(2)
  expect(document.querySelector('.att-download-btn')).toBeNull()

  // The text shows the last of four pictures with the same Content-ID. One of the others is a copy of it.
  const others = ['first', 'second'].map(id => ({ ...picture, id, filename: `${id}.png` }))
  // Two of the four namesakes are listed, 'first' and 'second'. The shown picture and its copy are
  // not, so with 'a' and 'later.pdf' the list has 4 files.
  const namesakes = [{ ...picture, id: 'copy' }, ...others]
  props.detail = email({ attachments: [...namesakes, ...attachments], htmlBody: '<img src="cid:logo">' })
  await expect.poll(() => document.querySelectorAll('.chips .chip-open').length).toBe(4)

  // The strip stood above 250 with the short text, so a place below 350 shows that it moved when
  // the longer text arrived.
  props.detail = email({ attachments, textBody: 'The full body has arrived.\n'.repeat(12) })
  await expect.poll(() => boxOf('.attachment-strip').top).toBeGreaterThan(350)
})

test('all files of a message show where its text leaves room, and at a long text some lines of them', async () => {
  const attachments = Array.from({ length: 9 }, (_, index) => file(`sheet-${index}`))
  const props = showPanel({ detail: email({ attachments }) })
  await waitForBody()
  await button(/Show all 9 files$/).click()
  // The hidden height is what must be scrolled to, and 0 means that the list shows everything.
  const readList = () => {
    const { clientHeight = 0, scrollHeight = 0 } = document.querySelector('.chips') ?? {}
    return { clientHeight, hiddenHeight: scrollHeight - clientHeight }
  }
  // Measured at the short text, where all nine files fit. It is the full height against which the
  // reduced list is compared below.
  const { clientHeight, hiddenHeight } = readList()
  expect(hiddenHeight).toBe(0)
  props.detail = email({ attachments, textBody: 'Line\n'.repeat(200) })
  await expect.poll(() => readList().hiddenHeight).toBeGreaterThan(0)
  expect(readList().clientHeight).toBeGreaterThan(clientHeight / 3)
  expect(boxOf('.attachment-strip').bottom).toBeLessThanOrEqual(boxOf('.mail-detail').bottom)
})

test('the panel offers the actions that its host handles, and passes mailto links to it', async () => {
  const { links } = openBridge()
  const [onReplyAll, onSummarize, onComposeTo, onForwardToDezarud] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()]
  // The links cover an encoded plus beside a literal one, an upper-case scheme without a
  // recipient, and a line break inside an address.
  const htmlBody =
    '<a id="web" href="https://example.com/">Web</a> <a id="me" href="mailto:ada@example.com?Subject=a%2Bb+c&amp;body=%3Cb%3E">@Ada</a> <a id="share" href="MAILTO:?subject=Look">Share</a> <a id="broken" href="https://example.com/a&#10;b">Broken</a>'
  const props = showPanel({
    detail: email({ htmlBody }),
    onReplyAll,
    onSummarize,
    onComposeTo,
    onForwardToDezarud,
  })
  await waitForBody()
  const offered = [...document.querySelectorAll('.reading-head button')].map(({ ariaLabel }) => ariaLabel)
  // The listeners for summarizing and forwarding are already bound, but their actions are offered
  // only after the two flags are set below.
  expect(offered).toEqual(['Translate', 'Translate into', 'Reply to all'])
  await button('Reply to all').click()

  Object.assign(props, { nativeAgentEnabled: true, forwardToDezarudEnabled: true })
  await button('More').click()
  await page.getByRole('menuitem', { name: 'Summarize' }).click()
  await button('Forward').click()
  await page.getByTestId('mail-detail-forward-menu').getByRole('menuitem').click()
  for (const listener of [onReplyAll, onSummarize, onForwardToDezarud])
    expect(listener).toHaveBeenCalledOnce()

  clickInBody('#web')
  // The attribute is not in the given HTML. The selector finds the link only if the panel has
  // marked it as a mention of the user.
  clickInBody('#me[data-vdv-mention-me]')
  clickInBody('#share')
  clickInBody('#broken')
  // The middle button follows a link too; the other buttons do not.
  for (const pressed of [1, 2, 3])
    frameDocument()
      ?.querySelector('#web')
      ?.dispatchEvent(new MouseEvent('auxclick', { button: pressed, bubbles: true, cancelable: true }))
  // The second click of a double click.
  frameDocument()
    ?.querySelector('#web')
    ?.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true, cancelable: true }))
  // These three come from the plain click, the link whose line break was dropped, and the middle
  // button. The right button, the next one and the second click of a double click add nothing.
  expect(links).toEqual([['https://example.com/'], ['https://example.com/ab'], ['https://example.com/']])
  // A plus stays a plus in a mailto link and does not become a space, so 'a%2Bb+c' reads 'a+b+c'.
  // A link without a recipient passes an empty string.
  expect(onComposeTo.mock.calls).toEqual([
    ['ada@example.com', { subject: 'a+b+c', body: '<b>', accountId: 'gmail-ada@example.com' }],
    ['', { subject: 'Look', accountId: 'gmail-ada@example.com' }],
  ])
})

test('the rest of the conversation is shown around the open message, without drafts and messages of other conversations', async () => {
  const onOpenMessage = vi.fn()
  // The snippet repeats the id, so the text of a line tells which message it stands for.
  const member = (id: string, day: number, fields: Partial<EmailRow> = {}) =>
    email({ id, snippet: id, date: `2026-03-${day}T08:00:00Z`, ...fields })
  // Given out of order on purpose: the panel has to sort by date. 'third' falls on the day of the
  // open message but some hours before it, and the sender of 'answer' matches the account only
  // when case is ignored.
  const thread = [
    member('answer', 14, { from: 'Ada <ADA@example.com>', unread: true }),
    email(),
    member('third', 12),
    member('first', 10),
    member('second', 11),
    member('draft', 15, { isDraft: true }),
    member('stranger', 16, { threadId: 't2' }),
  ]
  showPanel({ detail: email(), thread, onOpenMessage })
  const linesOf = (side: string) =>
    [...document.querySelectorAll(`.is-${side} .spring`)].map(line => line.textContent)
  // Only the nearest earlier message is shown at first. The other two wait behind the button that
  // counts them.
  expect([linesOf('earlier'), linesOf('later')]).toEqual([['third'], ['answer']])
  await button('2 earlier messages').click()
  expect(linesOf('earlier')).toEqual(['first', 'second', 'third'])
  await button(/^Unread You answer/).dblClick()
  // A double click must open the message once, not twice.
  expect(onOpenMessage.mock.calls).toEqual([[thread[0]]])
})

test('the form for a meeting stays open when the message changes, and marks only its own meeting as added', async () => {
  // Set when the form is drawn, so that the test can send the form's events itself.
  let modal: ComponentPublicInstance | undefined
  const port: MailTodoPort = {
    findScheduleSuggestion: ({ messageId }) => ({ todo: { id: `todo-${messageId}` }, scheduleCalendar: {} }),
    ensureTodosLoaded() {},
    quickActionModal: {
      render(instance: ComponentPublicInstance) {
        modal = instance
        return h('p', 'The form')
      },
    },
  }
  const props = showPanel({ detail: email() }, app => app.provide(MAIL_TODO_PORT_KEY, port))
  await button('Add to calendar').click()
  // A busy form must outlive the change of message, since work is under way in it.
  modal?.$emit('busy', true)
  props.loading = true
  await nextTick()
  Object.assign(props, { loading: false, detail: email({ id: 'm2' }) })
  await nextTick()
  await expect.element(page.getByText('The form')).toBeInTheDocument()
  modal?.$emit('success')
  await expect.element(page.getByText('The form')).not.toBeInTheDocument()

  // The success above belonged to the meeting of 'm1', so the button for 'm2' must still offer to
  // add.
  await button('Add to calendar').click()
  modal?.$emit('success')
  await expect.element(button('Added to calendar')).toBeDisabled()

  props.detail = email()
  await button('Add to calendar').click()
  // This form has not reported that it is busy, so it closes together with its message.
  props.detail = email({ id: 'm3' })
  await expect.element(page.getByText('The form')).not.toBeInTheDocument()
})

test('text in the form for a meeting stays when another message opens', async () => {
  const port: MailTodoPort = {
    findScheduleSuggestion: ({ messageId }) => ({ todo: { id: `todo-${messageId}` }, scheduleCalendar: {} }),
    ensureTodosLoaded() {},
    quickActionModal: defineAsyncComponent(async () => ({
      methods: { hasWritten: () => true },
      render: () => h('p', 'The form'),
    })),
  }
  const props = showPanel({ detail: email() }, app => app.provide(MAIL_TODO_PORT_KEY, port))
  await button('Add to calendar').click()
  // The form is loaded asynchronously, so its method can be asked only once it has been drawn.
  await expect.element(page.getByText('The form')).toBeInTheDocument()
  props.detail = email({ id: 'm2', subject: 'Tides' })
  // Confirms that the panel has moved on to the other message. Without this wait the last check
  // could pass before anything had changed.
  await expect.element(page.getByRole('heading', { name: 'Tides' })).toBeVisible()
  await expect.element(page.getByText('The form')).toBeInTheDocument()
})
