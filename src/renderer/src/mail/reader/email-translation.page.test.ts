/*
 * Runs the translation of an open message in a real browser page, with the whole detail panel
 * mounted and a fake bridge in place of the main process. A test starts a run through the buttons,
 * and the bridge records the request. The test then plays the server by pushing texts, an end or
 * an error under the id of that request. The results are read from the document in the message
 * frame, since the translation replaces text there. A run must have been recorded before it can be
 * answered, which `start` waits for.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { setTheme } from '#renderer/core/preferences/theme.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { MailTranslateEvent, MailTranslateRequest } from '#shared/types/mail-translate.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailDetailPanel from '../mail-detail-panel.vue'
import type { ThreadAttachmentEntry } from '../store/email/state.ts'

const EMAIL: EmailRow = {
  id: 'm1',
  accountId: 'gmail-ada@example.com',
  accountEmail: 'ada@example.com',
  folderId: 'INBOX',
  threadId: 't1',
  subject: 'Guten Tag',
  snippet: '',
  from: 'Mira Okafor <mira@example.com>',
  to: ['ada@example.com'],
  date: '2026-03-12T10:24:00Z',
  unread: false,
  isStarred: false,
  isDraft: false,
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Looks the frame up on each call, because a redraw brings a new document. Comparing two results
 * therefore tells whether the message was drawn again.
 */
const bodyOf = () => document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.body
const textOfBody = () => bodyOf()?.textContent.trim()
const listElements = () => [...(bodyOf()?.querySelectorAll('*') ?? [])]

/** Shows a message. `translate` lets the server answer the latest run; a text without a translation fails. */
const openMessage = async (htmlBody: string) => {
  const runs: MailTranslateRequest[] = []
  const cancelled: string[] = []
  const printed: string[] = []
  const { push } = openPageBridge({
    config: { setTheme: () => true },
    mail: {
      translateStart: request => {
        // Success only means that the run was accepted. The translated texts arrive later as
        // pushed events.
        runs.push(request)
        return { success: true, data: true }
      },
      translateCancel: ({ reqId }) => {
        cancelled.push(reqId)
        return { success: true, data: true }
      },
      prepareEmailPrint: ({ html }) => {
        // Keeps the finished sheet before the failure is reported, so a test can check the HTML
        // without a printer.
        printed.push(html)
        return { success: false, error: { message: 'no printer' } }
      },
    },
  })
  // Only the top level is reactive: a test has to assign a new `detail` or list, as a change
  // inside the old one would go unnoticed.
  const props = shallowReactive({
    detail: { ...EMAIL, htmlBody },
    threadAttachments: [] as readonly ThreadAttachmentEntry[],
    // Does nothing, but an action needs a handler to be offered in the menu.
    onPrint: () => {},
  })
  showComponent(() => h('div', { style: 'width: 500px; height: 600px' }, h(MailDetailPanel, props)))
  await expect.poll(() => document.querySelector('.frame-host.is-measured')).toBeTruthy()

  const tell = (event: MailTranslateEvent) => push('mail', 'onTranslateEvent', event)
  // The default is the latest run at the time of the call. Passing an older one imitates answers
  // that arrive too late.
  const translate = (toTranslation: (text: string) => string, run = runs.at(-1)) => {
    for (const { node_id: nodeId, text } of run?.nodes ?? []) {
      const translatedText = toTranslation(text)
      // An empty translation stands for a failed text, so `() => ''` would fail every node of the
      // run.
      const status = translatedText ? 'success' : 'error'
      tell({ reqId: run?.reqId ?? '', type: 'node', nodeId, status, translatedText })
    }
  }
  const end = (failedCount = 0) => tell({ reqId: runs.at(-1)?.reqId ?? '', type: 'done', failedCount })
  const start = async (press: () => Promise<void>) => {
    // Counted before the press, so the wait ends only with a new request. After it, `runs.at(-1)`
    // is the run that was just started.
    const count = runs.length
    await press()
    await expect.poll(() => runs).toHaveLength(count + 1)
  }
  const pickLanguage = async (name: string) => {
    await button('Translate into').click()
    await page.getByRole('menuitemradio', { name }).click()
  }
  return { props, runs, cancelled, printed, tell, translate, end, start, pickLanguage }
}

test('the text is replaced in place, as plain text, and the original returns unchanged', async () => {
  // The frame makes a link of the bare www address, which splits the text behind the first link
  // into ' & ', the address and a closing space.
  const paragraph = '<p>Siehe <a href="https://example.com/a">den <b>Plan</b></a> &amp; www.example.org </p>'
  const { runs, translate, end, start } = await openMessage(
    `<style>p { color: red }</style>${paragraph.repeat(400)}<p>&nbsp;</p>`,
  )
  const before = { markup: bodyOf()?.parentElement?.outerHTML, elements: listElements() }
  await start(() => button('Translate').click())
  expect(runs[0]).toMatchObject({ emailId: 'm1', accountId: EMAIL.accountId, targetLanguage: 'English' })
  expect(runs[0]?.nodes.slice(0, 5).map(({ text }) => text)).toEqual([
    'Siehe ',
    'den ',
    'Plan',
    ' & ',
    'www.example.org',
  ])
  // Five texts in each of 400 paragraphs make 2000. The closing spaces, the paragraph with only a
  // non-breaking space and the style rules are not sent.
  expect(runs[0]?.nodes).toHaveLength(2000)
  await expect.element(page.getByText('Translating into English')).toBeVisible()

  // The translation is written as the data of a text node, which is never parsed, so the tag has
  // to show up as plain letters.
  translate(text => text.replace('Plan', '<img src=x onerror=alert(1)>'))
  end()
  await expect.element(page.getByText('Translated into English')).toBeVisible()
  expect(textOfBody()).toContain('den <img src=x onerror=alert(1)> & www')
  expect(listElements()).toEqual(before.elements)
  expect(bodyOf()?.querySelector('img')).toBeNull()

  await button('Show original').last().click()
  // Compares the whole root element, so the attribute that a translation sets on it must be gone
  // as well.
  expect(bodyOf()?.parentElement?.outerHTML).toBe(before.markup)
  await expect.element(button('Translate')).toBeVisible()
  // The pressed button has disappeared.
  await expect.poll(() => document.activeElement).not.toBe(document.body)
})

test('another language is translated from the original, without late texts of the first one, and it is printed', async () => {
  const { runs, cancelled, printed, translate, end, start, pickLanguage } =
    await openMessage('<p>eins</p><p>zwei</p>')
  await start(() => pickLanguage('French'))
  // 'zwei' gets an empty text and so an error, which leaves the original in place: 'un' and 'zwei'
  // give 'unzwei'.
  translate(text => (text === 'eins' ? 'un' : ''))
  expect(textOfBody()).toBe('unzwei')
  await start(() => pickLanguage('Spanish'))
  // The first translation is reverted before the texts are collected again. Otherwise 'un' would
  // be translated into Spanish.
  expect(runs[1]?.nodes.map(({ text }) => text)).toEqual(['eins', 'zwei'])
  expect(cancelled[0]).toBe(runs[0]?.reqId)
  // Both runs call their nodes n-0 and n-1, so only the request id can keep these late texts out.
  translate(() => 'late', runs[0])
  translate(text => (text === 'eins' ? 'uno' : ''))
  end(1)
  expect(textOfBody()).toBe('unozwei')
  await expect.element(page.getByText('1 part could not be translated')).toBeVisible()

  await button('More').click()
  await page.getByRole('menuitem', { name: 'Print' }).click()
  await expect.poll(() => printed.join()).toContain('<p>uno</p><p>zwei</p>')
})

// The full stop shows the direction. In the first two rows it would land on the left if the old
// right-to-left direction still applied. The Hebrew sentence begins with a Latin name, so a
// direction guessed from its first letter would put the stop on the wrong side.
test.each([
  ['English', '<div dir="rtl">שלום.</div>', 'Hello.', 'right'],
  ['English', '<p><span dir="rtl">שלום.</span></p>', 'Hello.', 'right'],
  ['Hebrew', '<div dir="ltr">Zudar has sent it.</div>', 'Zudar שלחה.', 'left'],
])('a sentence in %s ends at its end, whatever it begins with', async (language, html, translation, end) => {
  const { translate, start, pickLanguage } = await openMessage(html)
  await start(() => pickLanguage(language))
  translate(() => translation)
  const text = bodyOf()?.querySelector('[dir]')?.firstChild as Text
  // Measures a single character through a range, as the order on the screen can differ from the
  // order in the string.
  const leftOf = (index: number): number => {
    const range = text.ownerDocument.createRange()
    range.setStart(text, index)
    range.setEnd(text, index + 1)
    return range.getBoundingClientRect().left
  }
  expect(leftOf(text.data.indexOf('.')) > leftOf(0) ? 'right' : 'left').toBe(end)
})

test('the header of a printed translation is read from its own side', async () => {
  const { printed, translate, end, start, pickLanguage } = await openMessage('<p>eins</p>')
  await start(() => pickLanguage('Hebrew'))
  translate(() => 'אחת')
  end()
  await button('More').click()
  await page.getByRole('menuitem', { name: 'Print' }).click()
  await expect.poll(() => printed).toHaveLength(1)
  const sheet = document.createElement('iframe')
  sheet.srcdoc = printed.join()
  onTestFinished(() => sheet.remove())
  // The styles are read after the load, because the frame does not hold the printed elements
  // before it.
  await new Promise(resolve => document.body.appendChild(sheet).addEventListener('load', resolve))
  const directions = ['h1', 'td', 'p'].map(name => {
    const element = sheet.contentDocument?.querySelector(name)
    return element && getComputedStyle(element).direction
  })
  // The heading and the table cell keep their left-to-right direction, while the paragraph follows
  // the Hebrew translation.
  expect(directions).toEqual(['ltr', 'ltr', 'rtl'])
})

test('a translation that fails restores the original and shows an error until the next one', async () => {
  const { runs, tell, translate, start } = await openMessage('<p>eins</p>')
  await start(() => button('Translate').click())
  translate(() => 'one')
  tell({ reqId: runs[0]?.reqId ?? '', type: 'error', message: 'HTTP 502' })
  await expect.element(page.getByRole('alert')).toHaveTextContent('This message could not be translated.')
  expect(textOfBody()).toBe('eins')
  // A new run resets the failure at its start, so the alert goes away before any text has arrived.
  await start(() => button('Translate').click())
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})

test.each([
  ['its pictures are allowed', () => button('Show images').click()],
  ['the theme changes', () => setTheme('dark')],
  ['another message opens', props => Object.assign(props, { detail: { ...props.detail, id: 'm2' } })],
] satisfies [string, (props: { detail: EmailRow }) => unknown][])(
  'the message is drawn again with its original text, and the translation ends, when %s',
  async (_, redraw) => {
    const { props, runs, cancelled, translate, start } = await openMessage(
      '<p>eins</p><img src="https://example.com/a.png">',
    )
    // The theme outlives the mounted panel, so it is set back for the tests that follow.
    onTestFinished(async () => void (await setTheme('system')))
    await start(() => button('Translate').click())
    translate(() => 'one')
    const translated = bodyOf()
    expect(translated?.textContent).toContain('one')
    await redraw(props)
    // Gives false while the old body is still there, so the poll cannot pass on a text that was
    // merely reverted in the same document.
    await expect.poll(() => bodyOf() !== translated && textOfBody()).toContain('eins')
    await expect.element(button('Translate')).toBeVisible()
    await expect.poll(() => cancelled).toEqual([runs[0]?.reqId])
    // The run is cancelled and its nodes are forgotten, so an answer under its id must not reach
    // the new document.
    translate(() => 'late')
    expect(textOfBody()).toContain('eins')
  },
)

test('a quoted file that is found meanwhile gets its link after the translation, also after a second one', async () => {
  const { props, runs, tell, translate, start, pickLanguage } = await openMessage(
    '<p>Anhang: plan.pdf</p><img src="https://example.com/a.png"><img src="https://example.com/b.png" alt="Karte">',
  )
  await start(() => pickLanguage('French'))
  // The picture without a description shows the frame's own placeholder, which is not sent. The
  // description 'Karte' belongs to the message and is.
  expect(runs[0]?.nodes.map(({ text }) => text)).toEqual(['Anhang: plan.pdf', 'Karte'])
  const shown = bodyOf()
  const file = { id: 'a1', filename: 'plan.pdf', mimeType: 'application/pdf', size: 1, contentId: null }
  const { accountId, from, date } = EMAIL
  // The file arrives during the French run. Linking its name needs a new document, which would
  // throw the translation away, so the change has to wait.
  props.threadAttachments = [
    { attachment: { ...file, isInlineFromApi: false }, messageId: 'm0', accountId, from, date },
  ]
  // Changing the language reverts the French run first, but this must not let the waiting change
  // through.
  await start(() => pickLanguage('Spanish'))
  translate(() => 'Hola')
  // Leaves time for a redraw, so that the same body afterwards means that none took place.
  await new Promise(resolve => requestAnimationFrame(resolve))
  expect(bodyOf()).toBe(shown)
  expect(textOfBody()).toContain('Hola')

  tell({ reqId: runs[1]?.reqId ?? '', type: 'error', message: 'HTTP 502' })
  await expect.poll(() => bodyOf()?.querySelector('a')?.textContent).toBe('plan.pdf')
  // The failure itself released the waiting document, and a new document normally resets the
  // translation state. The alert has to survive that.
  await new Promise(resolve => requestAnimationFrame(resolve))
  await expect.element(page.getByRole('alert')).toBeVisible()
})

test('a picture of the text that is found meanwhile is a file until the original is back', async () => {
  const { props, translate, start } = await openMessage('<p>eins</p><img src="cid:logo" alt="">')
  await start(() => button('Translate').click())
  const shown = bodyOf()
  const logo = { id: 'a1', filename: 'logo.png', mimeType: 'image/png', size: 1, contentId: 'logo' }
  // The id stays the same, so this is still the open message, now with the picture that its text
  // refers to as cid:logo.
  props.detail = { ...props.detail, attachments: [{ ...logo, isInlineFromApi: true }] }
  translate(() => 'one')
  await new Promise(resolve => requestAnimationFrame(resolve))
  expect(bodyOf()).toBe(shown)
  expect(textOfBody()).toBe('one')
  const file = page.getByTitle('logo.png').first()
  await expect.element(file).toBeVisible()
  // With the original back, the waiting change is applied: the picture moves into the text and is
  // no longer listed as a file.
  await button('Show original').last().click()
  await expect.poll(() => bodyOf()?.querySelector('img')).toBeTruthy()
  await expect.element(file).not.toBeInTheDocument()
})
