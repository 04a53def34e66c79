/*
 * Checks in a browser page how the detail panel lists, opens and links the files of the other
 * messages in a conversation. A shared helper mounts the panel with a bridge that records each
 * request for a preview window, and returns reactive props through which a test can change the
 * files later. Files with an id open directly, while those without one go through the hydration
 * callback, whose answers the test holds back.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import type { EmailAttachment } from '#shared/types/email.ts'
import { EXAMPLE_ACCOUNT_ID, exampleEmail } from '#tests/support/page/example-emails.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailDetailPanel from '../mail-detail-panel.vue'
import type { ThreadAttachmentEntry } from '../store/email/state.ts'
import type { HydrateThreadEntry } from './thread-files.ts'

/**
 * 200 lines make the body much taller than the panel of 600 pixels, so the frame can scroll to
 * 900.
 */
const PATH = 'The path along the river is closed.<br>'.repeat(200)

const fileOf = (messageId: string, filename: string, isKnown = true): ThreadAttachmentEntry => {
  // An empty id marks a file that must be asked for before it can open.
  const attachment: EmailAttachment = {
    id: isKnown ? `${messageId}/${filename}` : '',
    filename,
    mimeType: 'application/pdf',
    size: 2048,
    contentId: null,
    isInlineFromApi: false,
  }
  const from = `${messageId} <${messageId}@mail.test>`
  return { attachment, messageId, accountId: EXAMPLE_ACCOUNT_ID, from, date: '2025-03-12T10:24:00Z' }
}

const showMessage = (
  threadAttachments: readonly ThreadAttachmentEntry[],
  hydrateThreadEntry?: HydrateThreadEntry,
  htmlBody = '<p>Hello</p>',
) => {
  const previews = recordCalls()
  openPageBridge({ mail: { openAttachmentPreviewWindow: previews.answer } })
  const props = shallowReactive({
    detail: exampleEmail('open', 0, { htmlBody }),
    threadAttachments,
    hydrateThreadEntry,
  })
  showComponent(() => h('div', { style: 'width: 500px; height: 600px' }, h(MailDetailPanel, props)))
  return { props, previews: previews.calls }
}

/**
 * The name of a row may hold more than the file name, so a part of it is enough.
 */
const row = (name: string) => page.getByRole('dialog').getByRole('button', { name, exact: false })
const toggle = () => page.getByRole('button', { name: /more files? in this conversation/ })

test('the files of the other messages are listed below their senders, and open together with the others of their message', async () => {
  const own = fileOf('open', 'own.pdf')
  // The open message's own file is not counted, which leaves three. Ben's two files are apart in
  // the list but must end up in one group, placed where his first file stands.
  const files = [own, fileOf('Ben', 'plan.pdf'), fileOf('Eve', 'costs.pdf'), fileOf('Ben', 'photo.pdf')]
  const { previews } = showMessage(files)
  await expect.element(toggle()).toHaveTextContent('3 more files in this conversation')
  await toggle().click()
  const groups = [...document.querySelectorAll('.thread-att-group')].map(group => group.textContent)
  expect(groups).toEqual([
    expect.stringMatching(/^Ben.*2025.*plan.*photo/),
    expect.stringMatching(/^Eve.*costs/),
  ])
  await expect.element(row('plan.pdf')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()

  await toggle().click()
  await row('photo.pdf').click()
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  const attachments = [{ filename: 'plan.pdf' }, { filename: 'photo.pdf' }]
  // Only Ben's files are passed on, and the photo is the second of them, hence index 1.
  expect(previews).toMatchObject([[{ messageId: 'Ben', attachments, initialIndex: 1 }]])
})

test('a file without an id is requested once, and then opens or shows an error', async () => {
  const asked = new Map<string, PromiseWithResolvers<Awaited<ReturnType<HydrateThreadEntry>>>>()
  const [plan, lost] = [fileOf('Ben', 'plan.pdf', false), fileOf('Eve', 'lost.pdf', false)]
  const { previews } = showMessage([plan, lost], ({ messageId }) => {
    // Fails if a message is asked for twice. Each message has one file here, so its id is enough
    // as a key.
    expect(asked.has(messageId)).toBe(false)
    const answer = Promise.withResolvers<Awaited<ReturnType<HydrateThreadEntry>>>()
    asked.set(messageId, answer)
    return answer.promise
  })
  await toggle().click()
  // The second click on the plan comes while its request is pending and must be ignored: three
  // clicks, two requests.
  for (const name of ['plan.pdf', 'plan.pdf', 'lost.pdf']) await row(name).click()
  await expect.element(row('plan.pdf')).toHaveAttribute('aria-busy', 'true')

  // Answered out of order, to show that each row keeps its own state. The list stays open on a
  // failure.
  asked.get('Eve')?.resolve({ disposition: 'unavailable', reason: 'email-gone' })
  await expect.element(row('lost.pdf').getByText('This file could not be found')).toBeVisible()
  const entry = fileOf('Ben', 'plan.pdf')
  const committedAttachments = [entry.attachment]
  // The answer carries the entry with its id, and the preview must use that instead of the clicked
  // one.
  asked.get('Ben')?.resolve({ disposition: 'opened', reason: 'ok', entry, committedAttachments })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(previews).toMatchObject([[{ messageId: 'Ben', attachments: [{ id: 'Ben/plan.pdf' }] }]])
})

test('a file name in a quoted header becomes a link once its file is known, and the text does not scroll', async () => {
  // The quote names the file in its header. The long text before it gives the frame room to
  // scroll.
  const quote = `<blockquote>From: Ben<br>Attachments: plan.pdf<br><br>${PATH}</blockquote>`
  const { props, previews } = showMessage([fileOf('Ben', 'plan.pdf', false)], undefined, PATH + quote)
  const frame = () => document.querySelector<HTMLIFrameElement>('.body-frame')
  const link = () => frame()?.contentDocument?.querySelector<HTMLElement>('a')
  await expect.poll(() => document.querySelector('.frame-host.is-measured')).toBeTruthy()
  frame()?.contentWindow?.scrollTo(0, 900)
  expect(link()).toBeNull()

  // The same file, now with its id, is what turns the name into a link.
  props.threadAttachments = [fileOf('Ben', 'plan.pdf')]
  await expect.poll(() => link()?.textContent).toBe('plan.pdf')
  await expect.poll(() => frame()?.contentWindow?.scrollY).toBe(900)
  await expect
    .poll(() => {
      // Clicks again on each poll until a preview is recorded. The expected list allows exactly
      // one call.
      link()?.click()
      return previews
    })
    .toMatchObject([[{ messageId: 'Ben', initialIndex: 0 }]])
})

test('after midnight the files of yesterday show their day', async () => {
  // Only the date is faked, so timers keep running and the polls still work.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // Local time, so that the row reads 10:24 in any time zone. Month 2 is March.
  const received = new Date(2026, 2, 11, 10, 24)
  vi.setSystemTime(new Date(2026, 2, 11, 23, 50))
  showMessage([{ ...fileOf('Ben', 'plan.pdf'), date: received.toISOString() }])
  await toggle().click()
  const files = page.getByRole('dialog')
  await expect.element(files.getByText('10:24')).toBeVisible()
  vi.setSystemTime(new Date(2026, 2, 12, 7))
  // Moving the faked clock fires no event. After the focus event the row has to show the day
  // instead of the time.
  dispatchEvent(new Event('focus'))
  await expect.element(files.getByText('Mar 11')).toBeVisible()
})
