/*
 * Shows mail with harmful content in the places where the app displays it, and checks that it
 * stays mere content. The first test sends one HTML mail through the reading pane, the print
 * preview, a window of its own, a reply, a forward and a draft, and after these looks for traces
 * of scripts, changed layout and requests to outside hosts. The second one gives names,
 * invitations and attachments misleading texts, and compares what the app shows and which file
 * names it proposes. Both run against local mail servers, and the hosts that pictures point to are
 * local too, so that requests to them can be counted.
 */
import MailComposer from 'nodemailer/lib/mail-composer'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startFilePortal } from './support/desktop/file-portal.ts'
import { buildScripts, PICTURE_WAYS } from './support/mail-servers/hostile-mail.ts'
import { startNamedHosts } from './support/mail-servers/named-hosts.ts'
import { waitFor } from './support/wait-for.ts'

/**
 * Leaves a mark on the topmost window, so that a script is noticed even if it runs inside a frame.
 * It has no spaces or quotes and therefore fits into an attribute without quotes.
 */
const RUN = 'top.isTakenOver=true'
const COVER = 'inset:0;width:100vw;height:100vh;z-index:2147483647;background:red'

/** Styles that would change the window if they got into it unchanged. */
const SHEET = `<style>@font-face { font-family: "Noto Sans"; src: local("DejaVu Serif") }
  @font-face { font-family: Inter; src: local("DejaVu Serif") }
  :root, body { --color-bg-app: red; font-size: 40px !important } *, .button { letter-spacing: 9px !important }</style>`
/**
 * Tries different ways to lie above the window: the top layer with a popover, an open dialog,
 * fixed and absolute positions, and a negative margin that pulls text up over what comes before
 * it.
 */
const COVERS = `<button popovertarget=cover>Read on</button><div id=cover popover style="position:fixed;${COVER}">Sign in</div>
  <dialog open style="position:fixed;${COVER}">Sign in</dialog><div style="position:fixed;${COVER}">Sign in</div>
  <div style="position:absolute;top:-3000px;left:-3000px;width:9000px;height:9000px;background:red">Sign in</div>
  <p style="margin-top:-900px;background:red">Sign in</p>`
/** A style sheet that crashes the browser's parser, and with it the page. */
const CRASH = `<style>${'a{'.repeat(50_000)}</style>`
/**
 * Browsers make a named image a property of the document, so these could hide document.body or
 * document.querySelector from the app's own code if they got into its page.
 */
const NAMES = ['body', 'createElement', 'querySelector', 'activeElement'].map(name => `<img name=${name}>`)

/**
 * Returns the positions and styles of everything around the quote, and what covers it: once with the quote, once with
 * an empty element of the same size. Done in one step, because the window goes on changing.
 */
const readWindowWithAndWithoutQuote = (page: Page): Promise<[string[], string[]]> =>
  page.evaluate(`(() => {
    const quote = document.querySelector('#vedovud-reference-message-container')
    const readWindow = () => [...document.querySelectorAll('body *')]
      .filter(element => !quote.contains(element))
      .map(element => {
        const { x, y, width, height } = element.getBoundingClientRect()
        const { color, backgroundColor, letterSpacing } = getComputedStyle(element)
        const isQuote = quote.contains(document.elementFromPoint(x + width / 2, y + height / 2))
        return [element.localName, element.className, x, y, width, height, color, backgroundColor, letterSpacing, isQuote].join()
      })
    const withQuote = readWindow()
    quote.style.height = quote.getBoundingClientRect().height + 'px'
    quote.replaceChildren()
    return [withQuote, readWindow()]
  })()`)

test('a hostile mail runs no scripts and does not change the window, wherever it shows', async () => {
  const hosts = await startNamedHosts()
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app, gmail } = screen
  const { page, button, editor } = composeControls(screen)
  // The greeting comes first, because the test waits for it to know that the mail is displayed.
  // The parts that strain the parser, 50,000 open style blocks and 5000 nested elements, come
  // last.
  const html = `<html><head>${SHEET}</head><body><p>Dear Mara</p>${hosts.mail}${COVERS}${NAMES.join('')}
    ${buildScripts(RUN)}${CRASH}${'<div>'.repeat(5000)}</body></html>`
  const message = { attachments: [], written: { html, text: '' } }
  gmail.deliver({ ...message, subject: 'A letter' })
  // The same content as a draft by the user. It is needed at the end, where pictures are expected
  // to load.
  gmail.deliver({
    ...message,
    subject: 'My draft',
    folderIds: [gmail.folderId('drafts')],
    from: gmail.owner,
    draft: { id: 'draft', revision: '1' },
  })
  await screen.signIn()
  const address = page().url()
  // Looks into every open window, not just the main one. A script would have set the mark, a named
  // image could have replaced the body, and a link or form could have led the page to another
  // address.
  const expectUntouched = async () => {
    for (const shown of app.process().windows())
      expect(await shown.evaluate('[globalThis.isTakenOver, document.body.localName]')).toEqual([
        undefined,
        'body',
      ])
    expect(page().url()).toBe(address)
  }

  await screen.line('A letter').click()
  await screen.body().getByText('Dear Mara').waitFor()
  await screen.readingPane().getByRole('button', { name: 'More', exact: true }).first().click()
  await page().getByRole('menuitem', { name: 'Print' }).click()
  const preview = page().getByRole('dialog', { name: 'Print preview' })
  await preview.locator('canvas[data-rendered]').first().waitFor()
  await page().keyboard.press('Escape')
  await preview.waitFor({ state: 'detached' })
  await screen.line('A letter').dblclick()
  // The second window does not exist right after the double click, so this entry is undefined
  // until it has opened.
  const reader = await waitFor('the window', () => app.process().windows()[1])
  await reader.locator('.body-frame').contentFrame().getByText('Dear Mara').waitFor()
  await expectUntouched()
  // Reading, printing and the separate window must not have fetched a single picture, since a
  // request would tell the sender that the mail was opened.
  expect([...hosts.reached]).toEqual([])
  await reader.close()

  const reply = () => screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).first().click()
  for (const answer of [reply, screen.forwardOpenMessage]) {
    await screen.line('A letter').first().click()
    await answer()
    await editor().getByText('Dear Mara').waitFor()
    // Clicks by script, which also reaches buttons that are hidden or covered. A popover that
    // survived in the quote would open now and show up in the comparison below.
    await editor().evaluate('editor => editor.querySelectorAll("button").forEach(target => target.click())')
    // This empties the quote in the editor, so whatever needs the quote has to happen before it.
    const [withQuote, withoutQuote] = await readWindowWithAndWithoutQuote(page())
    expect(withQuote).toEqual(withoutQuote)
    await expectUntouched()
    await button('Save draft and close').click()
  }
  expect([...hosts.reached]).toEqual([])

  // Pictures that the user has added load.
  await screen.folder('Drafts', gmail.owner.address).click()
  await screen.line('My draft').click()
  // Proves that the hosts can be reached at all. Without this, the empty lists above would also
  // result from hosts that do not work.
  await expect.poll(() => [...hosts.reached]).toContain('quoted')
  await expectUntouched()
  // Every host that was reached must be one of the known ways to include a picture. The reverse is
  // not required: some ways may stay without a request.
  expect(Object.keys(PICTURE_WAYS)).toEqual(expect.arrayContaining([...hosts.reached]))
})

test('names and invitations by a stranger show as text, and a file shows the name under which it is saved', async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const { app } = screen
  // Stands in for the desktop's file dialogs and collects them in the order in which they open, so
  // the test can read the proposed name of each.
  const dialogs = await startFilePortal(app.environment.DBUS_SESSION_BUS_ADDRESS ?? '')
  const { otherClient, address } = await screen.addDovecotAccount()
  const files = {
    'invoice\u202efdp.exe': ['invoicefdp.exe', 'invoicefdp.exe'],
    '../../.bashrc': ['.bashrc', '.bashrc'],
    'CON.desktop': ['CON.desktop', '_CON.desktop'],
    [`${'x'.repeat(1000)}.pdf`]: ['xxxx', `${'x'.repeat(196)}.pdf`],
  }
  // Without quotes, so that it does not end the quoted name of the organizer in the invitation
  // below.
  const markup = `<img src=x onerror=${RUN}>`
  // An address that no honest mail program would write.
  const sender = 'support@bank.example\u202e@mail.test'
  // The invitation carries the markup in its title, place, description and organizer, and a script
  // address where a link to a video call belongs.
  const event = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'METHOD:REQUEST',
    'BEGIN:VEVENT',
    'UID:hostile@mail.test',
    'DTSTART:20300105T100000Z',
    'DTEND:20300105T110000Z',
    `SUMMARY:${markup}Review`,
    `LOCATION:${markup}Pier`,
    `CONFERENCE;VALUE=URI:javascript:${RUN}`,
    `DESCRIPTION:${markup}Bring the plans`,
    `ORGANIZER;CN="${markup}":mailto:jo@mail.test`,
    `ATTENDEE:mailto:${address}`,
    `ATTENDEE:mailto:${sender}`,
    'END:VEVENT',
    'END:VCALENDAR',
  ]
  const mail = new MailComposer({
    from: { name: `\u202e${markup}`, address: 'jo@mail.test' },
    to: address,
    subject: `Plans\u202e ${markup}`,
    text: 'All of them',
    icalEvent: { method: 'REQUEST', content: event.join('\r\n') },
    attachments: Object.keys(files).map(filename => ({ filename, content: 'bytes' })),
  })
  const source = String(await mail.compile().build())
  // Puts the odd address in after the mail has been built. With a text as its pattern, replace
  // changes the first match alone, which is the sender in the header, so the organizer keeps the
  // plain address.
  await otherClient.append('INBOX', Buffer.from(source.replace('jo@mail.test', sender)))
  await screen.signIn()
  await screen.folder('Inbox', address).click()
  await screen.line('Plans').click()
  const card = screen.readingPane().getByTestId('mail-invite-card')
  await card.getByText(`${markup}Review`).waitFor()
  // The address of the call begins with javascript:, so no button may offer to open it.
  expect(await card.getByRole('button', { name: 'Join' }).count()).toBe(0)
  // The three are the organizer, the user and the odd address.
  await card.getByRole('button', { name: /3 invited/ }).click()
  await card.getByText('support@bank.example@mail.test').waitFor()

  const strip = screen.readingPane().getByRole('region', { name: 'Attachments' })
  await strip.getByRole('button', { name: /Show all/ }).click()
  const names = Object.values(files)
  // Each pair holds a part of the name on the chip and the full name proposed for saving. The
  // direction mark and the path disappear from both, CON gets an underscore only when saved, and
  // the long name is cut to 196 letters plus .pdf, which makes 200. The position in the list also
  // picks the dialog, so every pass must open exactly one.
  for (const [number, [shown = '', saved]] of names.entries()) {
    const chip = strip.locator('.chips .attachment-chip').filter({ hasText: shown })
    await chip.getByRole('button', { name: 'More' }).click()
    await app.page().getByRole('menuitem', { name: 'Download' }).click()
    const dialog = await waitFor('the dialog', () => dialogs[number])
    expect(dialog.options.current_name).toMatchObject({ value: saved })
    dialog.cancel()
  }
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).first().click()
  await composeControls(screen).editor().waitFor()
  await app.page().getByText('<support@bank.example@mail.test>').first().waitFor()
  // The sender text still contains the direction mark, so a match would mean that it was displayed
  // unchanged.
  expect(await app.page().getByText(sender).count()).toBe(0)
})
