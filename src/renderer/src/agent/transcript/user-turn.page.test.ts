/*
 * Tests the bubble of a user's message: its texts and attachments, the time of an attached event,
 * and the enlarged view of a picture. Most tests mount UserTurn with only the props they need and
 * look at the page. The time zone test calls attachedEventTime directly, because it changes the
 * zone of the browser between calls. A page bridge is opened before each test, and the last test
 * opens its own to send an event from it.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { defineComponent, h, ref } from 'vue'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import { fromAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { EMAIL_CONTEXT_OPENING } from '#shared/agent/prompt-metadata.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import UserTurn from './user-turn.vue'
import { attachedEventTime } from './user-turn-labels.ts'

/**
 * The ending .test is reserved and does not resolve on the public internet, so loading this
 * picture fails. The last test relies on that.
 */
const picture = 'https://files.test/plan.png'
const event = {
  title: 'Review',
  startTime: '2026-03-12',
  endTime: '',
  allDay: true,
  location: '',
  source: '',
}

beforeEach(() => openPageBridge({}))

test('a message shows its attachments, and the text as the user wrote it', async () => {
  // Text from this opening onwards is context for the agent, and must not appear in the bubble.
  const context = `${EMAIL_CONTEXT_OPENING}\nsubject: Lot 3`
  // Pairs of props and the expected text, with white space collapsed. The invalid time "soon"
  // leaves only the title. In the last pair the extension "markdown" is cut to "MARK", an empty
  // one becomes "FILE", 1536 bytes are 1.5 KB, and a size of 0 is not shown.
  const cases: readonly (readonly [Record<string, unknown>, string])[] = [
    [{ text: `Draft an  answer.\nShort!\n\n${context}` }, 'Draft an answer. Short!'],
    [{ text: context, skill: { slug: 'prep', displayName: 'Prepare a meeting' } }, 'Prepare a meeting'],
    [{ emailAttachment: { subject: '', from: '' } }, 'E-mail without a subject'],
    [{ emailAttachment: { subject: 'Lot 3', from: 'Tender office <t@firm.test>' } }, 'Lot 3·Tender office'],
    [{ emailAttachment: { subject: 'Lot 3', from: 't@firm.test' } }, 'Lot 3·t@firm.test'],
    [{ calendarAttachment: { ...event, title: '' } }, 'Event without a title·Mar 12, 2026'],
    [{ calendarAttachment: { ...event, allDay: false, startTime: 'soon' } }, 'Review'],
    [
      { dezarudMention: { agentId: 'a', displayName: 'Scout', pixel: [], channelName: 'ops' } },
      'Scout · #ops',
    ],
    [{ dezarudMention: { agentId: '', displayName: '', pixel: [], channelName: '#ops' } }, '#ops'],
    [{ images: [], files: [] }, ''],
    [
      {
        files: [
          { name: 'notes.markdown', ext: 'markdown', size: 1536 },
          { name: 'prices', ext: '', size: 0 },
        ],
      },
      'MARKnotes.markdown1.5 KBFILEprices',
    ],
  ]
  // All cases are on the page together, so the order of the bubbles must match the order of the
  // cases.
  for (const [props] of cases) showComponent(UserTurn, props)
  const shown = [...document.querySelectorAll('.turn-user')].map(({ textContent }) =>
    textContent.replace(/\s+/g, ' ').trim(),
  )
  expect(shown).toEqual(cases.map(([, text]) => text))
  // Read without collapsing white space, to prove that the double space and the line break
  // survive. The single result also shows that a message with nothing but context gets no
  // paragraph.
  const texts = [...document.querySelectorAll('.turn-user p')].map(({ textContent }) => textContent)
  expect(texts).toEqual(['Draft an  answer.\nShort!'])
  // Only the mention with an agent has an avatar, and the one with just a channel has none.
  expect(document.querySelectorAll('.turn-user .pixel-avatar')).toHaveLength(1)
})

test('an all-day event shows the same date in every time zone', async () => {
  const timed = { startTime: '2026-03-12T23:30:00Z', allDay: false }
  const shown: string[][] = []
  try {
    for (const timezoneId of ['Pacific/Honolulu', 'Pacific/Auckland']) {
      await cdp().send('Emulation.setTimezoneOverride', { timezoneId })
      // Formatted inside the loop, because the result depends on the zone that is set at this
      // moment.
      shown.push([event, timed].map(attached => attachedEventTime(attached, 'en-GB')))
    }
  } finally {
    // In a finally block, so that a failure does not leave later tests in another time zone.
    await cdp().send('Emulation.setTimezoneOverride', { timezoneId: '' })
  }
  // 23:30 UTC is 13:30 on the same day in Honolulu (UTC-10), and 12:30 on the next day in
  // Auckland, which is at UTC+13 in March.
  expect(shown).toEqual([
    ['12 Mar 2026', '12 Mar, 13:30'],
    ['12 Mar 2026', '13 Mar, 12:30'],
  ])
})

test('a picture can be enlarged with the keyboard, and closed wherever the focus is', async () => {
  showComponent(UserTurn, { images: [picture, 'data:text/html,no-picture'] })
  const thumbnails = page.getByRole('button', { name: 'Show the picture larger' })
  const dialog = page.getByRole('dialog', { name: 'Preview' })
  const close = dialog.getByRole('button', { name: 'Close' })
  // Stands for the prompt outside the message. It is added to the body directly, so the test has
  // to remove it itself.
  const prompt = document.body.appendChild(document.createElement('input'))

  for (const key of ['{Enter}', ' ']) {
    thumbnails.first().element().focus()
    await userEvent.keyboard(key)
    await expect.element(close).toHaveFocus()
    // Tab must not leave the dialog, so the focus stays on its only stop.
    await userEvent.tab()
    await expect.element(close).toHaveFocus()
    await userEvent.keyboard('{Escape}')
    await expect.element(dialog).not.toBeInTheDocument()
    await expect.element(thumbnails.first()).toHaveFocus()
  }

  // Opens the picture again without a new focus call, because the loop ended with the focus on the
  // thumbnail.
  await userEvent.keyboard('{Enter}')
  await expect.element(close).toHaveFocus()
  // The agent has finished, and the prompt takes the focus.
  prompt.focus()
  // The focus is now outside the dialog, so the key must work without reaching the dialog first.
  await userEvent.keyboard('{Escape}')
  await expect.element(dialog).not.toBeInTheDocument()
  // Closing gives the focus back to the thumbnail only if nothing else has taken it in the
  // meantime.
  await expect.element(page.elementLocator(prompt)).toHaveFocus()
  prompt.remove()

  // The second click of a double click hits the area beside the enlarged picture.
  await thumbnails.first().dblClick()
  const enlarged = dialog.element().querySelector('img')
  // The picture is loaded through a proxy address, which is turned back into the original one for
  // the comparison.
  expect(fromAgentFileProxyUrl(enlarged?.src ?? '')).toBe(picture)
  // A click on the picture itself keeps the dialog open. Only the click near the corner, beside
  // the picture, closes it.
  enlarged?.click()
  await expect.element(dialog).toBeVisible()
  await dialog.click({ position: { x: 5, y: 5 } })
  await expect.element(dialog).not.toBeInTheDocument()

  // This picture has no address that a window may load.
  await thumbnails.nth(1).click()
  await expect.element(dialog).not.toBeInTheDocument()
})

test('an enlarged picture does not cover another screen', async () => {
  const isScreenShown = ref(true)
  showComponent(
    defineComponent(() => {
      // Must be called in the setup of a component around UserTurn, so that UserTurn can receive
      // the value.
      provideScreenShown(() => isScreenShown.value)
      return () => h(UserTurn, { images: [picture] })
    }),
  )
  await page.getByRole('button', { name: 'Show the picture larger' }).click()
  const dialog = page.getByRole('dialog', { name: 'Preview' })
  await expect.element(dialog).toBeVisible()
  isScreenShown.value = false
  await expect.element(dialog).not.toBeInTheDocument()
})

test('a picture that could not be loaded offline is requested again once the servers answer', async () => {
  const { push } = openPageBridge({})
  const requests: string[] = []
  // The error event of an image does not bubble, so the document hears it only in the capture
  // phase. Each failed load adds one entry.
  const listen = ({ target }: Event) => target instanceof HTMLImageElement && requests.push(target.src)
  document.addEventListener('error', listen, { capture: true })
  // The capture option must match the one used for adding, or the listener would stay.
  onTestFinished(() => document.removeEventListener('error', listen, { capture: true }))
  showComponent(UserTurn, { images: [picture] })
  // Waits for the first failure before the network state changes, so that the second entry can
  // only come from a new request.
  await expect.poll(() => requests).toHaveLength(1)
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(() => requests).toHaveLength(2)
})
