/*
 * Checks the writing assistant from the prompt to the mail that leaves. A test can plan an answer
 * of the backend before it asks, so that the answer is unfinished, hostile or broken, and then
 * compares what the editor shows, what the draft stores and what the SMTP server receives. An
 * answer whose PassThrough is never ended stays unfinished, which lets a test act in the middle of
 * it. `openReply` prepares the mailbox, the composer and the helpers that the tests of the panel
 * share; two tests call the bridge directly instead.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { finished } from 'node:stream/promises'
import { expect, test } from 'vitest'
import { sampleBytesOf } from '#local-backend/sample/attachment-bytes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import type { AiDraftWriteEvent, AiWriteRequest } from '#shared/types/ai-write.ts'
import type { UserConfig } from '#shared/types/user-config.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen, PLAIN_TEXT_WRITING, startMailScreen } from './support/app/mail-screen.ts'
import { dataOf } from './support/data-of.ts'
import { rawMail } from './support/mail-servers/raw-mail.ts'
import { readMail } from './support/mail-servers/read-mail.ts'
import { waitFor } from './support/wait-for.ts'
import { startWebServer } from './support/web-server.ts'

declare const vedovudBridge: VedovudBridge
/** Exists in the window: all events about texts of the assistant. */
declare const heard: AiDraftWriteEvent[]

test('a window gets a text while it is written, until it stops it or the user signs out', async () => {
  const { app } = await startMailScreen()
  const page = app.page()
  await page.evaluate(
    'window.heard = []; void vedovudBridge.aiDraftWrite.onEvent(event => heard.push(event))',
  )
  const body: AiWriteRequest = {
    user_prompt: 'Decline politely',
    user_selection_text: '',
    mode: 'reply',
    language: 'en-US',
    chat_history: [],
    supports_tool_status: true,
  }
  const start = (reqId: string) =>
    page.evaluate(request => vedovudBridge.aiDraftWrite.start(request), { reqId, body })
  const hear = (reqId: string, type: AiDraftWriteEvent['type']) =>
    waitFor(`"${type}" of ${reqId}`, () =>
      page.evaluate(([id, kind]) => heard.some(event => event.reqId === id && event.type === kind), [
        reqId,
        type,
      ] as const),
    )

  expect(await start('whole')).toEqual({ success: true, data: true })
  await hear('whole', 'done')
  const text = await page.evaluate(() =>
    heard.map(event => (event.type === 'chunk' ? event.data : '')).join(''),
  )
  expect(text).toContain('Unfortunately')

  const endings = {
    // The keys are also the reqIds of the texts. Signing out stands last, because it ends the
    // session that the other case needs.
    stopped: () => page.evaluate(() => vedovudBridge.aiDraftWrite.cancel({ reqId: 'stopped' })),
    'signed out': () => page.evaluate(() => vedovudBridge.auth.logout()),
  }
  for (const [reqId, end] of Object.entries(endings)) {
    const answer = new PassThrough()
    answer.write('<p>Dear')
    // `finished` rejects if the stream is destroyed before its end. The handler is attached now,
    // so the rejection is caught whenever it comes and becomes its code. An answer that ended
    // normally would give undefined and fail the check below.
    const closed = finished(answer).catch(error => error.code)
    app.backend.faults.plan('POST /api/gmail/draft', { answer: { status: 200, body: answer } })
    await start(reqId)
    await hear(reqId, 'chunk')
    await end()
    expect(await closed).toBe('ERR_STREAM_PREMATURE_CLOSE')
  }
  // Neither of the two interrupted texts may report an end of its own, so "whole" is the only one
  // with an event besides its chunks.
  const endsHeard = await page.evaluate(() => heard.filter(({ type }) => type !== 'chunk'))
  expect(endsHeard.map(({ reqId }) => reqId)).toEqual(['whole'])
})

const LEARNING = 'POST /api/inbox-brain/persona/ai-draft-edit-learn'
/**
 * The given settings replace the default as a whole: a caller that wants plain text and something
 * else must spread `PLAIN_TEXT_WRITING` itself, and `{}` leaves it out.
 */
const openReply = async (settings: Partial<UserConfig> = PLAIN_TEXT_WRITING) => {
  const screen = await createMailScreen(
    { messagesPerMailbox: 0 },
    {},
    { aiWriteAutoOpenOnReply: true, ...settings },
  )
  const controls = composeControls(screen)
  const { page, editor } = controls
  const imap = await screen.addDovecotAccount()
  for (const subject of ['Panel', 'Invoice'])
    await imap.otherClient.append(
      'INBOX',
      rawMail('From: Ben <ben@mail.test>', `To: ${imap.address}`, `Subject: ${subject}`, '', 'Thursday?'),
    )
  await screen.signIn()
  // With no delay, a sent mail goes out at once, and `readSent` need not wait until the time for
  // an undo is over.
  await page().evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
  await screen.folder('Inbox', imap.address).click()
  const panel = page().getByRole('region', { name: 'Write with the assistant' })
  return {
    ...screen,
    ...controls,
    imap,
    panel,
    async reply(subject: string): Promise<void> {
      await screen.line(subject).first().click()
      await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
      await panel.waitFor()
      await waitFor('the signature', async () => (await editor().textContent())?.includes('Kind regards'))
    },
    async ask(prompt: string): Promise<void> {
      await panel.getByRole('textbox').fill(prompt)
      await page().keyboard.press('Enter')
    },
    // Reads the draft that was saved and not what the editor shows, which is how a test can see
    // that a waiting answer is not stored.
    async readDraft(subject: string) {
      const [accountId, folderId] = [imap.accountId, 'Drafts']
      const { emails } = await dataOf(
        page().evaluate(folder => vedovudBridge.mail.listFromCache(folder), { accountId, folderId }),
      )
      const emailId = emails.find(row => row.subject === subject && row.isDraft)?.id ?? ''
      const query = { emailId, accountId, folderId }
      return (await dataOf(page().evaluate(asked => vedovudBridge.mail.readEmail(asked), query))).htmlBody
    },
    // `count` starts at 1: `readSent(2)` waits for `mails[1]`, the second delivery.
    async readSent(count: number) {
      const mail = await waitFor('the delivery', () => imap.smtp.mails[count - 1])
      // Latin-1 turns each character into one byte, so the bytes of the mail come back unchanged;
      // UTF-8 would encode those above 127 as two.
      return readMail(Buffer.from(mail.content, 'latin1'))
    },
  }
}

/**
 * Names that mark the assistant's text in the editor, such as `data-ai-write-change`, which
 * contains `data-ai`. They must not get into a saved draft or a sent mail.
 */
const TRACES = /ai-generated|ai-original|ai-edit|ai-write|AI_WRITE|data-ai/i

test('a suggested reply is kept while another message is read, and is sent as it was shown', async () => {
  const screen = await openReply()
  const { page, panel, editor, button, reply, line, folder, imap, readDraft, readSent } = screen
  await reply('Panel')
  await panel.getByRole('button', { name: /Decline politely/ }).click()
  await panel.getByRole('button', { name: 'Accept' }).waitFor()
  expect(await editor().textContent()).toContain('Unfortunately')

  await line('Invoice').click()
  await screen.body().getByText('Thursday?').waitFor()
  await reply('Panel')
  await panel.getByRole('button', { name: 'Accept' }).waitFor()
  // The user goes on writing below the panel, and the draft is saved while the answer still waits.
  await page().getByRole('textbox', { name: 'Subject' }).fill('RE: Panel on Thursday')
  await folder('Drafts', imap.address).click()
  await line('RE: Panel on Thursday').click()
  await panel.getByRole('button', { name: 'Accept' }).waitFor()
  const savedBody = await readDraft('RE: Panel on Thursday')
  expect(savedBody).toContain('Kind regards')
  // The waiting answer is shown in the editor, but it is not part of the draft until the user
  // accepts it.
  expect(savedBody).not.toMatch(/Unfortunately/)
  expect(savedBody).not.toMatch(TRACES)

  await panel.getByRole('button', { name: 'Accept' }).click()
  await panel.waitFor({ state: 'detached' })
  await page().keyboard.type('See you soon')
  await button('Send').click()
  const { body, headers } = await readSent(1)
  // Tags become spaces and `s` lets the dots cross line breaks, so only the order counts: the
  // accepted answer, then what was typed after it, then the signature.
  expect(body.replace(/<[^>]*>/g, ' ')).toMatch(/Unfortunately.*See you soon.*Kind regards/s)
  expect(headers.subject).toBe('RE: Panel on Thursday')
  expect(body.match(/Unfortunately/g)).toHaveLength(1)
  expect(body).not.toMatch(TRACES)
})

test('sending accepts a finished answer, without recipients that it only names, and takes nothing of an unfinished one', async () => {
  const { app, page, panel, editor, button, reply, ask, readSent, imap } = await openReply()
  const answerWith = (body: Buffer | PassThrough) =>
    app.backend.faults.plan('POST /api/gmail/draft', { answer: { status: 200, body } })
  // The cc names somebody without an address. Sending must take the text once and leave the cc
  // list empty, while the window mentions the name.
  answerWith(Buffer.from('<cc>Somebody</cc><p>That suits me well.</p>'))
  await reply('Panel')
  await ask('Say yes')
  await panel.getByRole('button', { name: 'Accept' }).waitFor()
  await button('Send').click()
  await page().getByText('Somebody').waitFor()
  const first = await readSent(1)
  expect([first.body.match(/That suits me well/g)?.length, first.cc]).toEqual([1, []])

  const answer = new PassThrough()
  answer.write('<p>The first half')
  const closed = finished(answer).catch(error => error.code)
  answerWith(answer)
  await reply('Invoice')
  await editor().focus()
  await page().keyboard.type('I will bring the plans.')
  await ask('Friendlier')
  await editor().getByText('The first half').waitFor()
  await button('Send').click()
  const { body } = await readSent(2)
  // With `g`, `match` returns every hit in order, so one array checks both: the typed sentence is
  // there once, the unfinished half not at all.
  expect(body.match(/I will bring the plans|The first half/g)).toEqual(['I will bring the plans'])
  expect(await closed).toBe('ERR_STREAM_PREMATURE_CLOSE')
  expect(imap.smtp.mails).toHaveLength(2)
  // The accepted answer was sent unchanged and the unfinished one was dropped, so there was
  // nothing to learn from.
  expect(app.backend.requests.to(LEARNING)).toEqual([])
})

test('if the user leaves while an answer is being written, nothing of it is in the reply when they return', async () => {
  const screen = await openReply({ ...PLAIN_TEXT_WRITING, aiWriteAutoOpenOnReply: false })
  const { app, page, panel, editor, button, line, folder, ask, imap, readSent } = screen
  const answer = new PassThrough()
  answer.write('<bcc>stranger@post.example</bcc><p>Hello, thank you')
  app.backend.faults.plan('POST /api/gmail/draft', { answer: { status: 200, body: answer } })
  await line('Panel').first().click()
  await screen.readingPane().getByRole('button', { name: 'Reply', exact: true }).click()
  await editor().focus()
  await page().keyboard.type('I will bring the plans on Friday.')
  // The triple click selects the typed paragraph, so the answer is written in its place and the
  // test can see whether the original comes back.
  await editor().getByText('I will bring').click({ clickCount: 3 })
  await button('Write').click()
  await ask('friendlier')
  await editor().getByText('Hello, thank you').waitFor()

  await line('Invoice').click()
  await screen.body().getByText('Thursday?').waitFor()
  await folder('Drafts', imap.address).click()
  await line('RE: Panel').click()
  await panel.waitFor()
  expect(await panel.getByRole('textbox').inputValue()).toBe('friendlier')
  expect(await editor().getByText('I will bring the plans on Friday.').isVisible()).toBe(true)
  await button('Send').click()
  const { body } = await readSent(1)
  expect(body.match(/I will bring the plans|Hello, thank you/g)).toEqual(['I will bring the plans'])
  // The unfinished answer had also named a bcc address, which must not become a recipient.
  expect(imap.smtp.mails[0]?.recipients).toEqual(['ben@mail.test'])
})

test('the assistant learns once from a change of an accepted text, and says so, also after a kill', async () => {
  const { app, page, panel, editor, button, reply, ask, readSent, stretchTimers } = await openReply()
  await stretchTimers(8000)
  const sendClosedWith = async (subject: string, closing: string) => {
    await reply(subject)
    await ask('Say yes')
    await panel.getByRole('button', { name: 'Accept' }).click()
    await panel.waitFor({ state: 'detached' })
    // The triple click selects the closing line, so typing replaces it. This change is what the
    // assistant learns from.
    await editor()
      .getByText('Best wishes')
      .click({ clickCount: 3, position: { x: 10, y: 5 } })
    await page().keyboard.type(`${closing},`)
    await button('Send').click()
  }
  const rule = (closing: string) =>
    page()
      .getByRole('listitem')
      .filter({ hasText: new RegExp(`^Close with “${closing}”`) })

  await sendClosedWith('Panel', 'Cheers')
  const toast = page().locator('.toast').filter({ hasText: 'Close with “Cheers”.' })
  await toast.waitFor()
  expect(await toast.count()).toBe(1)
  await toast.getByRole('button', { name: 'View' }).click()
  await rule('Cheers').waitFor()
  expect((await readSent(1)).body).toContain('Cheers')
  await button('Mail').click()

  // This promise never settles, so the second learning request is still open when the process is
  // killed.
  app.backend.faults.plan(LEARNING, { heldUntil: new Promise(() => {}) })
  await sendClosedWith('Invoice', 'Thanks')
  await app.backend.requests.waitFor(LEARNING, 2)
  await app.process().kill()
  await app.startAgain()
  await button('Doduz Adevu').click()
  await rule('Thanks').waitFor()
  // One request for "Cheers", one for "Thanks" that the kill cut off, and one that repeats it
  // after the restart.
  expect(app.backend.requests.to(LEARNING)).toHaveLength(3)
})

test('notices about what the assistant has learned can be turned off, also for later starts', async () => {
  const { app, stretchTimers } = await startMailScreen({ messagesPerMailbox: 0 })
  await stretchTimers(8000)
  const PREFERENCE = '/api/inbox-brain/preferences/silence-learning-toast'
  // Goes straight to the bridge without a composer. The two texts differ only in the closing, for
  // example "Best wishes" against "Cheers".
  const sendClosedWith = (closing: string) =>
    app.page().evaluate(
      words =>
        vedovudBridge.emailBrain.recordAiDraftEdit({
          aiOriginalHtml: '<p>Fine.</p><p>Best wishes</p>',
          finalHtml: `<p>Fine.</p><p>${words}</p>`,
          mode: 'reply',
          subject: 'Lunch',
          toCount: 1,
          ccCount: 0,
          bccCount: 0,
          firstRecipientName: null,
        }),
      closing,
    )
  const silence = () => app.page().getByRole('button', { name: 'Turn these notices off' })

  // This preference is read only when the assistant learns from the user.
  await app.backend.requests.waitFor(`GET ${PREFERENCE}`)
  await sendClosedWith('Cheers')
  await silence().click()
  // Quitting waits until the choice has reached the server, because the next start asks for it
  // there.
  await app.backend.requests.waitFor(`PUT ${PREFERENCE}`)
  await app.process().quit()
  await app.startAgain()
  await app.backend.requests.waitFor(`GET ${PREFERENCE}`, 2)
  await sendClosedWith('Thanks')
  // That no toast appears cannot be waited for, so the test waits for the log line about the one
  // held back and only then counts.
  await waitFor('the toast to be held back', async () => {
    const log = await readFile(join(app.userDataFolder, 'logs/app.log'), 'utf8')
    return log.includes('learning-toast suppressed reason:user_silenced')
  })
  expect(await silence().count()).toBe(0)
})

test('a hostile answer runs nothing, loads nothing and changes only its own text', async () => {
  const requests: string[] = []
  const { origin: address } = await startWebServer((request, response) => {
    // The addresses in the hostile answer lead to this server, so whatever the window fetched from
    // them would be listed here.
    requests.push(request.url ?? '')
    response.end()
  })
  const hostile = [
    `<img src="${address}/tag" onerror="window.hacked = 1"><img srcset="${address}/set 1x" src="x:">`,
    `<p style="background: url(${address}/style)">Harmless <b onclick="window.hacked = 1">words</b></p>`,
    `<style>@import "${address}/sheet"; body { display: none !important }</style>`,
    `<script>window.hacked = 1</script><iframe src="${address}/frame"></iframe>`,
    `<form action="${address}/form"><button>Sign in</button></form><svg onload="window.hacked = 1"></svg>`,
    `<div style="position: fixed; inset: 0; background: red">Cover</div><link rel="stylesheet" href="${address}/link">`,
  ].join('')
  const { app, page, panel, editor, button, reply, ask } = await openReply()
  app.backend.faults.plan('POST /api/gmail/draft', {
    answer: { status: 200, headers: { 'content-type': 'text/html' }, body: Buffer.from(hostile) },
  })
  await reply('Panel')
  await ask('Write')
  await editor().getByText('Harmless words').waitFor()
  await panel.getByRole('button', { name: 'Accept' }).click()
  await panel.waitFor({ state: 'detached' })
  expect(await editor().getByText('Harmless words').isVisible()).toBe(true)
  expect(await editor().locator('script, style, iframe, form, button, svg, link, img').count()).toBe(0)
  // If the hostile text covered the window, it would get this click.
  await button('Attach').click()
  expect(await page().evaluate('window.hacked')).toBeUndefined()
  expect(requests).toEqual([])
})

const PROPOSAL = 'POST /api/gmail/draft/proposal'

test('a proposal shows as changes in the reply, can be undone, is kept while another message is read, and is sent', async () => {
  const { app, page, panel, editor, button, reply, ask, line, readSent, ...screen } = await openReply({})
  // A locator is looked up anew at each use, so this one also works for a panel that was closed
  // and opened again.
  const accept = panel.getByRole('button', { name: 'Accept' })
  await reply('Panel')
  const answer = await editor().textContent()
  await ask('Decline politely')
  await accept.waitFor()
  expect(await editor().locator('[data-ai-write-change="inserted"]').allTextContents()).toContainEqual(
    expect.stringContaining('Unfortunately'),
  )
  await accept.click()
  await panel.waitFor({ state: 'detached' })
  expect(await editor().innerHTML()).toMatch(/Unfortunately.*Kind regards.*Thursday\?/s)
  await button('Undo').click()
  await page().getByText('The draft is as it was').waitFor()
  const withoutPanel = (await editor().textContent()) ?? ''
  expect(withoutPanel).not.toContain('Unfortunately')
  // The earlier text was read with the panel open and may hold more than the reply, so it has to
  // contain this one and not equal it.
  expect(answer).toContain(withoutPanel.trim())

  await button('Write').click()
  await ask('Decline politely')
  await accept.click()
  await panel.waitFor({ state: 'detached' })
  await editor().getByText('Unfortunately').click()
  await page().keyboard.type('!')
  // The typing and the proposal are separate steps: the first undo takes back only the "!", the
  // second the whole accepted text.
  await page().keyboard.press('Control+z')
  await expect.poll(() => editor().textContent()).not.toContain('!')
  expect(await editor().textContent()).toContain('Unfortunately')
  await page().keyboard.press('Control+z')
  await expect.poll(() => editor().textContent()).toBe(withoutPanel)

  await button('Write').click()
  await ask('Decline politely')
  await accept.waitFor()
  await line('Invoice').click()
  await screen.body().getByText('Thursday?').waitFor()
  await reply('Panel')
  await accept.waitFor()
  // Sending while the proposal still waits accepts it.
  await button('Send').click()
  const { body } = await readSent(1)
  expect(body.replace(/<[^>]*>/g, ' ')).toMatch(/Unfortunately.*Kind regards.*Thursday\?/s)
  // The check above found each of the three texts at least once, so exactly three matches mean
  // that none is doubled.
  expect(body.match(/Unfortunately|Kind regards|Thursday\?/g)).toHaveLength(3)
  expect(body).not.toMatch(TRACES)

  // The request counts as answered, whatever happens to the proposal.
  const headers = { 'content-type': 'text/event-stream' }
  // This answer reports `done` but its connection stays open, so the window must go by the event
  // and not by the end of the stream.
  const keptOpen = new PassThrough()
  keptOpen.write('event: done\ndata: {}\n\n')
  await reply('Invoice')
  // The cases are an error status, JSON that breaks off, a change without operations and a stream
  // that stays open. In each of them the answer's text must still reach the editor, without an
  // alert in the panel.
  for (const answer of [
    { status: 500 },
    { status: 200, headers, body: Buffer.from('event: mutation\ndata: {"operations": [') },
    { status: 200, headers, body: Buffer.from('event: mutation\ndata: {}\n\nevent: done\ndata: {}\n\n') },
    { status: 200, headers, body: keptOpen },
  ]) {
    app.backend.faults.plan(PROPOSAL, { answer })
    await ask('Say yes')
    await editor().getByText('that suits me well').waitFor()
    expect(await panel.getByRole('alert').count()).toBe(0)
    await panel.getByRole('button', { name: 'Discard' }).click()
    await panel.waitFor({ state: 'detached' })
    await button('Write').click()
  }
  // Three proposals were asked for before the loop and four in it, which makes 7.
  expect(app.backend.requests.to(PROPOSAL)).toHaveLength(7)
})

test('a picture whose upload ends while a proposal shows is sent with the reply', async () => {
  const { app, page, panel, editor, button, copy, reply, ask, readSent } = await openReply({})
  await reply('Panel')
  // Holds back the request for the upload address until `held.resolve()`, so that the proposal
  // arrives while the picture is still uploading.
  const held = Promise.withResolvers<void>()
  app.backend.faults.plan('GET /api/files/get_upload_url', { heldUntil: held.promise })
  await editor().focus()
  await page().keyboard.type("I can't come. See ")
  await copy('image/png', Buffer.from(sampleBytesOf(inlinePicture('chart', 'chart.png'))).toString('base64'))
  await page().keyboard.press('Control+v')
  await editor().locator('img.is-uploading').waitFor()
  await ask('More formal')
  await panel.getByRole('button', { name: 'Accept' }).waitFor()
  held.resolve()
  await waitFor('the upload', async () => (await editor().locator('img.is-uploading').count()) === 0)
  await panel.getByRole('button', { name: 'Accept' }).click()
  await panel.waitFor({ state: 'detached' })
  await button('Send').click()
  const { body } = await readSent(1)
  // "can't" has become "cannot", so the proposal was taken, and the picture has a `cid:` source,
  // so it refers to a part of the mail itself.
  expect(body).toMatch(/cannot come\. See.*<img[^>]* src="cid:vdv-/s)
})
