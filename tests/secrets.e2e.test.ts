/*
 * Plants unusual words and real credentials in one user's session, provokes errors that handle
 * them, and then looks for them in every output it can collect. The session covers reading,
 * replying, drafting, searching, refused requests, two uncaught errors and a feedback report with
 * logs. After the sign-out another user signs in, and the application quits before its files are
 * read. The final checks differ by place: credentials may be nowhere, while mail text may stay in
 * the first user's own cache folder.
 */
import { unzipSync } from 'fflate'
import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import type { ReceivedRequest } from '#local-backend/http/request.ts'
import { findStoredFile, readFileBytes } from '#local-backend/mail/files.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { feedback } from '#local-backend/routes/feedback.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { userFolderName } from '#shared/config/user-files.ts'
import { composeControls } from './support/app/compose-controls.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startCrashServer } from './support/crash-server.ts'
import { dataOf } from './support/data-of.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { endpointOf, trustTestAuthority } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { waitFor } from './support/wait-for.ts'
import { findSecrets, readFiles, type WrittenText } from './support/written-texts.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/** Words that appear nowhere but in this mail. */
const MAIL = {
  subject: 'Quillbrook',
  body: 'Thistlemere',
  linkToken: 'xk7Larkspindle29',
  term: 'Wrenfallow',
  answer: 'Marrowgate',
  draft: 'Fenwhistle',
}

const NEXT_USER = 'Your own mail'

/** Returns all secrets with which the application has identified itself to the backend. */
const proofsIn = (requests: readonly ReceivedRequest[]): readonly string[] => {
  // A parameter that is missing becomes an empty text, which the filter at the end removes. It has
  // to, because an empty text is contained in every other one.
  const names = ['code', 'token', 'code_verifier', 'sig']
  const inQueries = requests.flatMap(({ query }) => names.map(name => query.get(name) ?? ''))
  // Takes only the value: from `a=1; session_id=abc; b=2` it gets `abc`.
  const sessions = requests.flatMap(({ headers }) => headers.cookie?.match(/(?<=session_id=)[^;]+/g) ?? [])
  return [...new Set([...inQueries, ...sessions])].filter(Boolean)
}

test("no password, token, signed address or mail text is in a log, a report or a usage event, or after the sign-out in files or the next user's window", async () => {
  trustTestAuthority()
  // Starts before the application, which is given the address at its launch.
  const crashes = await startCrashServer()
  const screen = await createMailScreen({ messagesPerMailbox: 5 }, { VEDOVUD_CRASH_ADDRESS: crashes.address })
  const { app, browser, line, readingPane } = screen
  const { backend } = app
  const { page, button, editor, attach } = composeControls(screen)
  // An ordinary user, because the reports of people who work on the product include the mail database.
  const store = backend.users.add({ name: 'Ada Park', email: 'ada@quiet.example' })
  const gmail = store
    .of(mailboxes)
    .add(backend.store.sample?.furtherMailbox('gmail', 'ada@quiet.example') as never)
  gmail.deliver({
    subject: MAIL.subject,
    paragraphs: [`${MAIL.body} https://shop.example/track?token=${MAIL.linkToken}`],
  })

  await button('Sign in').click()
  await browser.signIn(app, 'Ada Park')
  await button('Ada Park').waitFor()
  const imap = mailAccount()
  const { address, password } = imap
  const custom = {
    imap: endpointOf(imap, 'implicit'),
    smtp: endpointOf(await smtpServer(imap), 'implicit'),
  }
  const login = { profile: 'custom', email: address, username: address, custom } as const
  const connect = (tried: string) =>
    page().evaluate(asked => vedovudBridge.mail.connectImapSmtp(asked), { ...login, password: tried })
  // The wrong password is the right one with a character added, so a search for the right one also
  // finds a trace of this failed attempt.
  expect(await connect(`${password}!`)).toMatchObject({ success: false })
  await dataOf(connect(password))

  await line(MAIL.subject).click()
  await screen.body().getByText(MAIL.body).waitFor()
  // The window's title is the subject, which a browser would store in its history.
  await line(MAIL.subject).dblclick()
  // The double click opens a second window, which may not exist yet at the first look.
  const reader = await waitFor('the window', () => app.process().windows()[1])
  await expect.poll(() => reader.title()).toBe(MAIL.subject)
  await readingPane().getByRole('button', { name: 'Reply', exact: true }).first().click()
  await editor().focus()
  await page().keyboard.type(MAIL.answer)
  // The upload is refused, so that the handling of a failure also deals with the planted text.
  backend.faults.plan('PUT /blob/{id}', { answer: refusal(403, 'authentication_failed') })
  await attach({ name: 'notes.txt', buffer: Buffer.from(MAIL.body) })
  await button('Send').click()
  await editor().waitFor({ state: 'detached' })
  await button('New mail').click()
  await page().getByRole('textbox', { name: 'Subject' }).fill(MAIL.draft)
  await button('Search mail and people').click()
  // The quote and the parenthesis are syntax in many query languages, where an error message could
  // repeat the term.
  await page().keyboard.type(`${MAIL.term}" OR (`)
  await page().keyboard.press('Escape')

  // A broken answer, and a failure of code that handles the text of a mail.
  const broken = {
    status: 200,
    headers: { 'content-type': 'application/json' },
    body: `{"emails": ${MAIL.subject}`,
  }
  // Up to four requests of each method get this answer. It is not valid JSON, and the parser's
  // error message quotes the text, here the subject.
  const endFaults = (['GET', 'POST'] as const).map(method =>
    backend.faults.plan(`${method} /api/vu-zodar/{...path}`, { answer: broken }, 4),
  )
  gmail.deliver({ subject: MAIL.subject })
  await button('Check for new mail').click()
  // Raises one uncaught exception and one unhandled rejection, both with the subject in their
  // message. The timer is needed, because an error thrown directly would go back to the test
  // instead of to the page.
  await page().evaluate(words => {
    setTimeout(() => JSON.parse(words))
    void Promise.reject(new Error(`Failed: https://files.example/a?sig=${words}`))
  }, MAIL.subject)
  // Without both reports the later checks would have nothing to examine and would pass.
  await waitFor('the reports of both errors', () => crashes.reports.length >= 2)
  for (const end of endFaults) end()

  // An answer in which the server repeats what it refuses.
  const refused = {
    status: 1,
    message: `Refused: ${JSON.stringify({ name: MAIL.term, bodyHtml: MAIL.body })}`,
  }
  backend.faults.plan('POST /api/vu-zodar/settings/mail-templates', { answer: json(refused) })
  const template = { name: MAIL.term, subject: '', bodyHtml: MAIL.body }
  expect(
    await page().evaluate(asked => vedovudBridge.mail.createMailTemplate(asked), template),
  ).toMatchObject({
    success: false,
  })

  const report = { content: 'It is slow.', images: [], feedbackType: 'support', includeLogs: true } as const
  const sent = await page().evaluate(asked => vedovudBridge.feedback.submit(asked as never), report)
  // The logs must really be attached, since the contents of the archive are examined below.
  expect(sent).toMatchObject({ success: true, logs: 'attached' })
  const [item] = store.of(feedback).all()
  const archive = findStoredFile(store, item?.log_blob_path ?? '')
  // If no archive was stored, unpacking the empty array throws, so the test cannot pass without
  // one.
  const bundle = Object.entries(
    unzipSync((archive && (await readFileBytes(store, archive))) ?? new Uint8Array()),
  )

  await button('Ada Park').click()
  await button('Sign out').click()
  await button('Sign in').waitFor()
  await backend.requests.waitFor('POST /api/logout')
  // The logout request has arrived, so everything after this position belongs to the next user.
  const requestsBefore = backend.requests.all.length
  // Collected before the next sign-in, so it holds only what the first user's session used. The
  // password is added in base64 as well, the form in which an SMTP login sends it.
  const proofs = [...proofsIn(backend.requests.all), password, Buffer.from(password).toString('base64')]
  await button('Sign in').click()
  await browser.signIn(app, NEXT_USER)
  await page().getByRole('heading', { name: 'Welcome to Vedovud' }).waitFor()
  const shown = await page().content()
  // Quits before the files are read, so that nothing is still being written.
  await app.process().quit()

  const requestsAfter = backend.requests.all
    .slice(requestsBefore)
    .map(({ path, query, headers, body }) => `${path} ${query} ${JSON.stringify(headers)} ${body}`)
  const seenLater: readonly WrittenText[] = [
    { place: 'the window of the next user', text: shown },
    ...requestsAfter.map(text => ({ place: 'a request for the next user', text })),
  ]
  const reported: readonly WrittenText[] = [
    { place: 'the terminal', text: app.process().output() },
    { place: 'the usage events', text: JSON.stringify(backend.trackedEvents) },
    ...crashes.reports.map(text => ({ place: 'a crash report', text })),
    ...bundle.map(([name, bytes]) => ({
      place: `${name} of the feedback`,
      text: Buffer.from(bytes).toString(),
    })),
  ]
  const files = readFiles(app.userDataFolder)
  const own = `cache/${userFolderName(store.user.id)}/`
  // The user's own cache folder may keep mail text after the sign-out. It is left out for the
  // words of the mail, but not for the credentials.
  const others = files.filter(({ place }) => !place.startsWith(own))
  // A check of the search itself: the subject must be found somewhere in the files, or the empty
  // results below would prove nothing.
  expect(findSecrets(files, [MAIL.subject])).not.toEqual([])
  // Two entries are the forms of the password, so at least four must come from the requests.
  expect(proofs.length).toBeGreaterThan(5)
  expect(findSecrets([...reported, ...seenLater, ...files], proofs)).toEqual([])
  expect(findSecrets([...reported, ...seenLater, ...others], Object.values(MAIL))).toEqual([])
  // The next user must not see the name or address of the one before either, nor may later
  // requests contain them.
  expect(findSecrets(seenLater, [...Object.values(store.user), address])).toEqual([])
}, 240_000)
