/*
 * Packs the application, installs it into a user account made for the test, and drives the started
 * program: mostly through a Playwright page, in one test by xdotool and looks at the screen. The
 * application's port is fixed, so the file first waits for its turn. The update tests share one
 * package, which is released as 2.0.0 and then renumbered to 1.0.0, so that the installed version
 * finds a newer one. A test starts the launcher, works in the window, waits for the launcher to
 * end, and then looks at what is left: files, the link named current, running versions, drafts or
 * sent mail.
 */
import { generateKeyPairSync } from 'node:crypto'
import {
  existsSync,
  globSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { beforeAll, describe, expect, inject, test, vi } from 'vitest'
import { scriptedAgent } from '#local-backend/agent/scripted-agent.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { attachedFile, readSampleFile } from '#local-backend/sample/sample-files.ts'
import { startLocalBackend } from '#local-backend/server.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createRelease } from '../dev/package/release.ts'
import { withMainWindow } from '../dev/sample/application.ts'
import { afterUse } from './support/after-use.ts'
import { writeBeepingBrowser } from './support/app/beeping-browser.ts'
import { keepEvidence } from './support/app/failure-evidence.ts'
import { createUserAccount, packVersion } from './support/app/installed-app.ts'
import { dataOf } from './support/data-of.ts'
import { type Area, startScreen } from './support/desktop/screen.ts'
import { mailAccount } from './support/mail-servers/mail-account.ts'
import { endpointOf } from './support/mail-servers/mail-credentials.ts'
import { smtpServer } from './support/mail-servers/smtp-server.ts'
import { LONGEST_TURN_MS, waitForPlace } from './support/shared-machine.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

// The installed application always uses this port, so only one test at a time can run it. All these tests are in this
// file, and another run of them waits.
const BACKEND_PORT = 4870
// The second argument is the time limit of the hook. Another run may hold the port for a whole
// turn, and with Vitest's default limit the waiting run would fail instead of taking its turn.
beforeAll(() => waitForPlace([`port-${BACKEND_PORT}`]), LONGEST_TURN_MS)

// Long enough for a busy machine, because an update unpacks thousands of files.
const LIMIT_MS = 120_000
/**
 * Serves twice: to follow the browser's page at sign-in, and to find the button by which the
 * window shows that the user is signed in.
 */
const OWN = 'Your own mail'

/**
 * Counts every HTTP answer as a sign of life, even an error status, because fetch rejects only
 * when no response arrives. False therefore means that nothing answers on the port.
 */
const isBackendThere = () =>
  fetch(`http://127.0.0.1:${BACKEND_PORT}/robots.txt`).then(
    () => true,
    () => false,
  )

// Goes through the whole life of an installation in one order: refused with sudo, installed, used,
// refused while open, started by a link, removed. Later steps need the session and the files that
// the earlier ones left.
test('can be installed into a path with a space, starts with its backend, also by a link, and is removed without a trace', async () => {
  const folder = await packVersion('1.2.3')
  const packed = globSync('**/*', { cwd: folder })
  // Compares the unwanted entries themselves with an empty list, so that a failure names the test
  // files or symbolic links that got into the package.
  expect(
    packed.filter(file => /\.test\.ts$/.test(file) || lstatSync(join(folder, file)).isSymbolicLink()),
  ).toEqual([])

  const { home, installation, browser, debugPort, run, openLink, start } = await createUserAccount()
  const install = join(folder, 'install')
  // The refusal can be tried only as root, and getuid doesn't exist on Windows, hence the optional
  // call. SUDO_UID, set for this one command, imitates sudo. The home folder must still be empty
  // afterwards, so the installer has to refuse before it writes anything.
  if (process.getuid?.() === 0) {
    await expect(run('env', ['SUDO_UID=1000', install])).rejects.toThrow('without sudo')
    expect(globSync('**/*', { cwd: home })).toEqual([])
  }
  await run(install)
  const launcher = start()
  await withMainWindow(debugPort, async page => {
    await page.getByRole('button', { name: 'Sign in', exact: true }).click({ timeout: LIMIT_MS })
    openLink(await browser.followPage(OWN))
    await page.getByRole('button', { name: OWN }).first().waitFor({ timeout: LIMIT_MS })
  })
  // While the window's program runs, neither a second installation nor the removal may touch its
  // files. Both are tried before the launcher quits.
  await expect(run(install)).rejects.toThrow('Vedovud is open')
  // With the unpacked folder gone, everything after this line, the removal included, has to work
  // from the installed copy alone.
  rmSync(folder, { recursive: true })
  const removal = () => run(join(installation, 'current/install'), ['--remove'])
  await expect(removal()).rejects.toThrow('Vedovud is open')
  launcher.quit()
  // The pair is exit code and signal: the launcher ended by itself with 0, and nothing killed it.
  // Its backend must be gone at the same moment, so the next line asks once and doesn't wait.
  expect(await launcher.ended).toEqual([0, null])
  expect(await isBackendThere()).toBe(false)

  // Nothing runs now, so the link itself has to start the application and its backend. The button
  // appears without another sign-in, which shows that the session outlived the quit.
  openLink('vedovud://notif')
  await withMainWindow(debugPort, async page => {
    try {
      await page.getByRole('button', { name: OWN }).first().waitFor({ timeout: LIMIT_MS })
      expect(await isBackendThere()).toBe(true)
    } finally {
      // The test has no launcher to quit for a program started by a link. Closing the page in the
      // finally block ends it even after a failed expectation; otherwise it would keep the port
      // from the tests that follow.
      await page.close()
    }
  })
  await waitFor('both programs to end', async () => !(await isBackendThere()), LIMIT_MS)

  const listData = () => globSync('{.config/Vedovud,.local/share/vedovud-backend}/**/*', { cwd: home }).sort()
  // Listed after both programs have ended and before the removal, so that a difference can come
  // only from the removal.
  const data = listData()
  await waitFor('the removal', () => removal().then(() => true))
  expect(listData()).toEqual(data)
  // Two empty lists would be equal too. This file proves that there was user data to keep.
  expect(existsSync(join(home, '.config/Vedovud/user-config.json'))).toBe(true)
  // Looks for entries with the application's name outside .config. The backend's data folder is
  // the one that may stay; a leftover launcher entry, icon or cache folder of that name would make
  // the list longer.
  expect(globSync('{.cache,.local}/**/*[Vv]edovud*', { cwd: home })).toEqual(['.local/share/vedovud-backend'])
})

/** Areas of a window that fills the screen. Each is empty until the step to which it belongs. */
const PLACES = {
  signIn: { x: 650, y: 540, width: 300, height: 30 },
  firstLine: { x: 310, y: 230, width: 300, height: 30 },
  messageTools: { x: 1390, y: 130, width: 170, height: 30 },
  printButton: { x: 1085, y: 925, width: 50, height: 30 },
  printedPage: { x: 500, y: 240, width: 590, height: 500 },
  agent: { x: 20, y: 136, width: 12, height: 12 },
  agentTools: { x: 1290, y: 97, width: 110, height: 22 },
  prompt: { x: 650, y: 890, width: 300, height: 30 },
  answerTools: { x: 598, y: 444, width: 78, height: 24 },
  drawings: { x: 665, y: 330, width: 60, height: 20 },
  openDrawings: { x: 1330, y: 180, width: 230, height: 300 },
  code: { x: 665, y: 392, width: 40, height: 20 },
  openCode: { x: 1080, y: 140, width: 480, height: 190 },
  mail: { x: 20, y: 180, width: 12, height: 12 },
  newMailButton: { x: 95, y: 88, width: 100, height: 18 },
  textTools: { x: 675, y: 912, width: 130, height: 20 },
  dictatedWords: { x: 960, y: 397, width: 70, height: 20 },
} satisfies Readonly<Record<string, Area>>
/**
 * Because satisfies keeps the literal keys, this is the union of the names above, and a misspelt
 * place doesn't compile.
 */
type Place = keyof typeof PLACES

/** The number of pixels from which an area has a text or a row of buttons. */
const LEAST_INK = 20

// Uses no test client, because connecting to a window also resumes whatever the application has left waiting there.
test('without a test client at the window, a user can print, open files, dictate and send', async ({
  task,
}) => {
  const folder = await packVersion('1.2.3')
  // Runs in the test's own process on the port that the application uses, so the application talks
  // to this backend and the test can fill and read its store directly.
  const backend = await startLocalBackend({ port: BACKEND_PORT, sample: { messagesPerMailbox: 1 } })
  afterUse(backend.close)
  const gmail = backend.store.of(mailboxes).of('gmail')
  gmail.deliver({ subject: 'The railing' })
  backend.store.of(scriptedAgent).scenes.push({
    name: 'drawings',
    // The test later types the scene's name as its prompt. The two delivered files are what the
    // clicks on the places drawings and code open.
    async play(agent) {
      await agent.deliver([
        { path: 'Drawings.pdf', description: '', content: attachedFile('Drawings as built.pdf') },
        { path: 'tide.py', description: '', content: readSampleFile('tide.py').toString() },
      ])
      await agent.say('Here they are.')
    },
  })

  const screen = await startScreen()
  const microphone = { VEDOVUD_BROWSER: writeBeepingBrowser() }
  const { home, browser, run, start } = await createUserAccount(microphone, screen.display)
  const userDataFolder = join(home, '.config/Vedovud')
  // Registered before the installation, so that a failure in any later step leaves evidence. There
  // is no test client to ask for windows, so a small object gives the whole screen as the single
  // window and no output.
  afterUse(async () => {
    const application = { output: () => '', windows: () => [screen] }
    if (task.result?.state === 'fail')
      await keepEvidence(task.name, { process: () => application, userDataFolder })
  })
  // The settings must exist before the first start. They make the window open maximized, and the
  // coordinates in PLACES fit only a window that fills the screen.
  mkdirSync(userDataFolder, { recursive: true })
  const windowBounds = { width: 1440, height: 900, maximized: true }
  writeFileSync(join(userDataFolder, 'user-config.json'), JSON.stringify({ windowBounds }))
  await run(join(folder, 'install'))

  /** Waits until there is dark or coloured text in an area. */
  const see = (place: Place, ink: 'dark' | 'coloured' = 'dark') =>
    waitFor(`${place} to show`, async () => {
      const found = await screen.look(PLACES[place])
      // The smaller of the two counts decides, so an area needs ink and a light background. A
      // sign-in area that is dark throughout has 9000 dark and 0 light pixels, which gives 0; with
      // 300 dark and 8700 light ones it gives 300 and counts as text.
      return Math.min(found[ink], found.light) > LEAST_INK
    })
  const click = (place: Place) => {
    const { x, y, width, height } = PLACES[place]
    // The signIn area, for example, gives 650 + 150 = 800 and 540 + 15 = 555. The numbers become
    // strings because they are arguments of a command.
    const middle = [x + width / 2, y + height / 2].map(String)
    return screen.run('xdotool', 'mousemove', ...middle, 'click', '1')
  }
  const press = (...keys: readonly string[]) => screen.run('xdotool', 'key', ...keys)
  // The letters go to whatever has the focus, so a click or a key that moves the focus has to come
  // first.
  const type = (text: string) => screen.run('xdotool', 'type', text)

  const launcher = start()
  await see('signIn', 'coloured')
  // Asked for once, so that all tries race the same promise. A try whose click finishes first
  // gives undefined and is repeated. As soon as the browser has the link, this promise wins,
  // because it stands first in the race.
  const link = browser.followPage('Mara Ellison')
  // Clicks until the browser opens, because the window can still change its size, and the click would miss the button.
  const signIn = () => Promise.race([link, click('signIn').then(() => undefined)])
  // Starts the program a second time with the link as its argument, which is how the link from the
  // browser reaches the window that is already open.
  start([await waitFor('the sign-in to open the browser', signIn)])
  await see('firstLine')
  await press('j')
  await see('messageTools')
  await press('ctrl+p')
  await see('printButton', 'coloured')
  await see('printedPage')
  // Leaves the print view. The tools of the message must be visible again before the next click,
  // or it could land on the closing view.
  await press('Escape')
  await see('messageTools')

  await click('agent')
  await see('agentTools')
  await click('prompt')
  await type('drawings')
  await press('Return')
  await see('answerTools')
  await click('drawings')
  await see('openDrawings')
  await click('code')
  await see('openCode', 'coloured')

  await click('mail')
  await see('newMailButton', 'coloured')
  await press('ctrl+n')
  await see('textTools')
  await type('ada@post.example')
  // Return completes the address and Tab moves on to the subject, so the word typed next becomes
  // the subject.
  await press('Return', 'Tab')
  await type('Lamps')
  await press('Tab')
  await type('Hello Ada')
  await press('ctrl+shift+m')
  // Nothing was typed here since the shortcut, so ink in this area has to come from the dictation.
  await see('dictatedWords')
  await press('Escape', 'ctrl+Return')
  // The subject alone would also match the draft of the same message, before it is sent. The
  // folder tells the two apart.
  const isSent = ({ subject, folderIds }: (typeof gmail.messages)[number]) =>
    subject === 'Lamps' && folderIds.includes(gmail.folderId('sent'))
  const sent = await waitFor('the message to be sent', () => gmail.messages.find(isSent))
  expect(sent.snippet).toContain('Hello Ada')
  launcher.quit()
  await launcher.ended
})

describe('updates', { timeout: 400_000 }, () => {
  // Changes when renumber moves the folder, so the tests read it at the moment they install and
  // keep no copy of the path.
  let packed: string
  let releases: string

  /** Sets the version number, in which alone the versions differ. */
  const renumber = (version: string) => {
    // The new folder is a sibling of the old one: /t/vedovud-2.0.0 becomes /t/vedovud-1.0.0.
    const folder = join(packed, `../vedovud-${version}`)
    renameSync(packed, folder)
    packed = folder
    const manifest = join(folder, 'app/package.json')
    // The version stands last in the object and so replaces the one from the manifest, while the
    // other fields stay as they were.
    writeFileSync(manifest, JSON.stringify({ ...JSON.parse(readFileSync(manifest, 'utf8')), version }))
  }

  beforeAll(async () => {
    // The public key goes into the package and the private key to the release. Both versions come
    // from the same package, so the installed 1.0.0 holds the key that belongs to the release of
    // 2.0.0.
    const { privateKey, publicKey } = generateKeyPairSync('ed25519', {
      privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
      publicKeyEncoding: { type: 'spki', format: 'pem' },
    })
    releases = temporaryFolder()
    packed = await packVersion('2.0.0', publicKey)
    // Has to finish before the renumbering, which moves the folder from which the release is made.
    await createRelease(packed, releases, '2.0.0', privateKey)
    renumber('1.0.0')
  }, 180_000)

  /**
   * Installs the first version, with a backend that outlives the launcher, because the sample user's session ends with
   * it.
   */
  const installFirstVersion = async () => {
    // Set before the backend starts in this same process, and taken back afterwards, so that it
    // doesn't reach later tests.
    vi.stubEnv('VEDOVUD_UPDATE_FOLDER', releases)
    afterUse(() => vi.unstubAllEnvs())
    const sample = { messagesPerMailbox: 5 }
    const backend = await startLocalBackend({ port: BACKEND_PORT, sample, keepsLog: true })
    afterUse(backend.close)
    const account = await createUserAccount()
    await account.run(join(packed, 'install'))
    // readCurrent is a function because the target of the link changes during a test. The target
    // is relative, such as versions/1.0.0.
    return { ...account, backend, readCurrent: () => readlinkSync(join(account.installation, 'current')) }
  }

  // Leaves the composer open with the focus in the text, and neither sends nor waits for a save.
  // The callers decide what happens to the message.
  const write = async (page: Page, subject: string): Promise<void> => {
    await page.getByRole('button', { name: 'New mail', exact: true }).click()
    await page.getByRole('combobox', { name: 'To', exact: true }).fill('ada@post.example')
    await page.getByRole('textbox', { name: 'Subject' }).fill(subject)
    await page.getByRole('textbox', { name: 'Message', exact: true }).focus()
    await page.keyboard.type('Hello')
  }

  test('a click restarts into the new version with session and open draft, and a message that could still be taken back is sent', async () => {
    const { backend, browser, debugPort, openLink, start } = await installFirstVersion()
    const gmail = backend.store.of(mailboxes).of('gmail')
    // Counts instead of finding one, so that a message sent twice or a doubled draft is noticed
    // too.
    const count = (key: 'drafts' | 'sent', name: string) =>
      gmail.messages.filter(
        ({ folderIds, subject }) => subject === name && folderIds.includes(gmail.folderId(key)),
      ).length
    // The new version must get this option too, or the user would seem to be signed out.
    const launcher = start(['--login-endpoint=enterprise'])
    await withMainWindow(debugPort, async page => {
      await page
        .getByRole('textbox', { name: 'Company email' })
        .fill('mara@mailmoor.example', { timeout: LIMIT_MS })
      await page.getByRole('button', { name: 'Continue' }).click()
      openLink(await browser.followPage('Mara Ellison'))
      await page.locator('[data-line-key]').first().waitFor({ timeout: LIMIT_MS })
      // Holds the message back long enough for the next one to be written, so that the count of 0
      // below is true while it can still be taken back.
      await page.evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(30))
      await write(page, 'Held')
      await page.getByRole('button', { name: 'Send', exact: true }).click()
      // Until the first composer is gone, its fields have the same names as those of the next one,
      // and write could fill the wrong one or find two.
      await page.getByRole('textbox', { name: 'Subject' }).waitFor({ state: 'detached' })
      await write(page, 'First words')
      expect(count('sent', 'Held')).toBe(0)

      await page.evaluate(() => vedovudBridge.update.check())
      const offer = page.getByRole('dialog', { name: 'Vedovud 2.0.0 is ready' })
      await offer.waitFor({ timeout: LIMIT_MS })
      // The subject changes immediately before the restart, with no wait for a save. The draft
      // found later must have this last subject and not First words.
      await page.getByRole('textbox', { name: 'Subject' }).fill('Last words')
      await offer.getByRole('button', { name: 'Restart' }).click()
      // Awaited inside the callback, because both versions use the same debugging port: the next
      // withMainWindow must not connect to the window that is closing.
      await launcher.ended
    })
    expect(count('sent', 'Held')).toBe(1)

    // No start comes before this, as the restart has to open the new version by itself. The list
    // of messages appears without a sign-in.
    await withMainWindow(debugPort, async page => {
      await page.locator('[data-line-key]').first().waitFor({ timeout: LIMIT_MS })
      expect(await page.evaluate(() => vedovudBridge.app.getVersion())).toBe('2.0.0')
      await waitFor('the draft', () => count('drafts', 'Last words') === 1)
      // flatMap filters and maps at once: a name is kept, and an empty array adds nothing. Waiting
      // for two entries and then comparing the whole list also notices a third one or another
      // order.
      const outcomes = () =>
        backend.trackedEvents.flatMap(({ event_name: name }) =>
          name.startsWith('update_install') ? name : [],
        )
      await waitFor('the outcome', () => outcomes().length > 1, LIMIT_MS)
      expect(outcomes()).toEqual(['update_install_confirmed', 'update_install_succeeded'])
    })
  })

  test('with "Your own mail", application and backend restart with session and open draft', async () => {
    const mailbox = mailAccount()
    const { address, password } = mailbox
    const custom = {
      imap: endpointOf(mailbox, 'implicit'),
      smtp: endpointOf(await smtpServer(mailbox), 'implicit'),
    }
    // No backend is started here, unlike in installFirstVersion, so the application brings its own
    // and the update has to replace both. The release folder is therefore given to the account.
    const { browser, debugPort, openLink, run, runningVersions, start } = await createUserAccount({
      VEDOVUD_UPDATE_FOLDER: releases,
      // Only the system trusts the mail server's certificate, as with the server of a company.
      SSL_CERT_FILE: inject('certificates').authority,
      SSL_CERT_DIR: '/nowhere',
    })
    await run(join(packed, 'install'))
    const launcher = start()
    await withMainWindow(debugPort, async page => {
      await page.getByRole('button', { name: 'Sign in', exact: true }).click({ timeout: LIMIT_MS })
      openLink(await browser.followPage(OWN))
      await page.getByRole('button', { name: OWN }).first().waitFor({ timeout: LIMIT_MS })
      const login = { profile: 'custom', email: address, username: address, password, custom } as const
      // The function runs in the page and can't see the test's variables, so the login is passed
      // as an argument.
      await dataOf(page.evaluate(asked => vedovudBridge.mail.connectImapSmtp(asked), login))
      await write(page, 'First words')
      await page.evaluate(() => vedovudBridge.update.check())
      const offer = page.getByRole('dialog', { name: 'Vedovud 2.0.0 is ready' })
      await offer.waitFor({ timeout: LIMIT_MS })
      await page.getByRole('textbox', { name: 'Subject' }).fill('Last words')
      // Several processes may run, and the set folds equal versions into one. After the restart, a
      // single process left from 1.0.0 would add a second member and fail the comparison.
      expect(new Set(runningVersions())).toEqual(new Set(['1.0.0']))
      await offer.getByRole('button', { name: 'Restart' }).click()
      await launcher.ended
    })

    await withMainWindow(debugPort, async page => {
      await page.getByRole('button', { name: OWN }).first().waitFor({ timeout: LIMIT_MS })
      expect(new Set(runningVersions())).toEqual(new Set(['2.0.0']))
      // There is no store in this process to ask, so the draft is looked up in the window, with
      // its last subject and its text.
      await page.getByRole('navigation', { name: 'Folders' }).getByTitle('Drafts').first().click()
      await page.locator('[data-line-key]').filter({ hasText: 'Last words' }).click({ timeout: LIMIT_MS })
      await page.getByRole('textbox', { name: 'Message', exact: true }).getByText('Hello').waitFor()
    })
  })

  test('a plain quit installs the new version for the next start', async () => {
    const { debugPort, start, readCurrent } = await installFirstVersion()
    const launcher = start()
    await withMainWindow(debugPort, async page => {
      await page.getByRole('button', { name: 'Sign in', exact: true }).waitFor({ timeout: LIMIT_MS })
      await page.evaluate(() => vedovudBridge.update.check())
      // Nobody clicks the offer in this test, so it asks for the status until the download is
      // complete.
      const isReady = async () => (await page.evaluate(() => vedovudBridge.update.getStatus())).downloaded
      await waitFor('the update', isReady, LIMIT_MS)
    })
    // A finished download alone must not switch the version. The link may move only during the
    // quit, and must have moved by the time the launcher has ended.
    expect(readCurrent()).toBe('versions/1.0.0')
    launcher.quit()
    expect(await launcher.ended).toEqual([0, null])
    expect(readCurrent()).toBe('versions/2.0.0')
  })
})
