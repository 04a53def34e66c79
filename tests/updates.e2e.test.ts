/*
 * Installs version 1.0.0 for a user account, offers it a signed 2.0.0 and follows both ways to
 * update: by a click on the offer and by quitting. A local backend serves the releases and holds
 * the mailbox in which drafts and sent mails are counted. The installation's `current` link and
 * the version that the page reports tell which version is in use. The steps build on each other,
 * as the second update starts from an installation that was set back to 1.0.0.
 */
import { generateKeyPairSync } from 'node:crypto'
import { readFileSync, readlinkSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test, vi } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { startLocalBackend } from '#local-backend/server.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { createRelease } from '../dev/package/release.ts'
import { withMainWindow } from '../dev/sample/application.ts'
import { afterUse } from './support/after-use.ts'
import { createUserAccount, packVersion } from './support/app/installed-app.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

// What the page's own functions see.
declare const vedovudBridge: VedovudBridge

/** A build for users knows no other. */
const BACKEND_PORT = 4870
const LIMIT_MS = 60_000

/** The new version is the old one with another number. */
const releaseAs = async (version: string, folder: string, releases: string, signingKey: string) => {
  // The folder is moved, not copied, so the old version must have been installed from it before.
  const renamed = join(folder, `../vedovud-${version}`)
  renameSync(folder, renamed)
  const manifest = join(renamed, 'app/package.json')
  const content = { ...JSON.parse(readFileSync(manifest, 'utf8')), version }
  writeFileSync(manifest, JSON.stringify(content))
  await createRelease(renamed, releases, version, signingKey)
}

const startBackendOfUsers = async (releases: string) => {
  vi.stubEnv('VEDOVUD_UPDATE_FOLDER', releases)
  // The variable belongs to the whole process and would otherwise stay set for later tests.
  afterUse(() => vi.unstubAllEnvs())
  const open = () =>
    startLocalBackend({ port: BACKEND_PORT, sample: { messagesPerMailbox: 5 }, keepsLog: true })
  // The port is fixed and may still be in use, so the start is tried again until it succeeds or
  // the limit has passed.
  const backend = await waitFor('the port', open, LIMIT_MS)
  afterUse(backend.close)
  return backend
}

/**
 * Fills in a new mail but does not send it, so the composer stays open for the caller.
 */
const write = async (page: Page, subject: string): Promise<void> => {
  await page.getByRole('button', { name: 'New mail', exact: true }).click()
  await page.getByRole('combobox', { name: 'To', exact: true }).fill('ada@post.example')
  await page.getByRole('textbox', { name: 'Subject' }).fill(subject)
}

/**
 * Asks the running application, which can differ from what is installed on disk.
 */
const readVersion = (page: Page) => page.evaluate(() => vedovudBridge.app.getVersion())

test('an update by a click keeps session, open draft and held send; one at a quit needs no click', async () => {
  // The old version is packed with the public key and the release is signed with the private one,
  // so the two have to come from the same pair.
  const { privateKey, publicKey } = generateKeyPairSync('ed25519', {
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
    publicKeyEncoding: { type: 'spki', format: 'pem' },
  })
  const releases = temporaryFolder()
  const { store, trackedEvents } = await startBackendOfUsers(releases)
  const gmail = store.of(mailboxes).of('gmail')
  const count = (key: 'drafts' | 'sent', name: string) =>
    gmail.messages.filter(
      ({ folderIds, subject }) => subject === name && folderIds.includes(gmail.folderId(key)),
    ).length
  const { installation, browser, debugPort, run, openLink, start } = await createUserAccount()
  const packed = packVersion('1.0.0', publicKey)
  await run(join(packed, 'install'))
  await releaseAs('2.0.0', packed, releases, privateKey)

  const launcher = start()
  await withMainWindow(debugPort, async page => {
    await page.getByRole('button', { name: 'Sign in', exact: true }).click({ timeout: LIMIT_MS })
    openLink(await browser.followPage('Mara Ellison'))
    await page.locator('[data-line-key]').first().waitFor({ timeout: LIMIT_MS })
    await write(page, 'Held')
    // Must be set before the click on Send, so that the mail is still held when the update begins.
    await page.evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(30))
    await page.getByRole('button', { name: 'Send', exact: true }).click()
    await write(page, 'Still open')
    expect(await readVersion(page)).toBe('1.0.0')
    expect(count('sent', 'Held')).toBe(0)

    await page.evaluate(() => vedovudBridge.update.check())
    const offer = page.getByRole('dialog', { name: 'Vedovud 2.0.0 is ready' })
    await offer.waitFor({ timeout: LIMIT_MS })
    // Changed just before the restart, so the draft found later proves that the very last text was
    // kept.
    await page.getByRole('textbox', { name: 'Subject' }).fill('Last words')
    await offer.getByRole('button', { name: 'Restart' }).click()
    // The new version is looked for at the same debug port, so the old one has to be gone first.
    await launcher.ended
  })
  // The held mail has gone out by the time the old version has ended, and only once.
  expect(count('sent', 'Held')).toBe(1)
  // Nothing calls `start` here: the update itself has to open the application again.
  await withMainWindow(debugPort, async page => {
    // This button appears without another sign-in, so the session has survived.
    await page.getByRole('button', { name: 'New mail', exact: true }).waitFor({ timeout: LIMIT_MS })
    expect(await readVersion(page)).toBe('2.0.0')
    await waitFor('the draft', () => count('drafts', 'Last words') === 1)
    const outcomes = () =>
      trackedEvents.map(({ event_name }) => event_name).filter(name => /^update_install/.test(name))
    // The second event comes only after the new version runs, so it may take a while.
    await waitFor('the outcome', () => outcomes().length > 1, LIMIT_MS)
    expect(outcomes()).toEqual(['update_install_confirmed', 'update_install_succeeded'])
    await page.close()
  })

  // Running the installer of the old version that is still on disk points `current` back to it.
  await waitFor('the way back', () => run(join(installation, 'versions/1.0.0/install')).then(() => true))
  expect(readlinkSync(join(installation, 'current'))).toBe('versions/1.0.0')
  const again = start()
  await withMainWindow(debugPort, async page => {
    await page.evaluate(() => vedovudBridge.update.check())
    await waitFor(
      'the update',
      async () => (await page.evaluate(() => vedovudBridge.update.getStatus())).downloaded,
    )
    // The update is downloaded, but without a click the old version keeps running.
    expect(await readVersion(page)).toBe('1.0.0')
  })
  again.quit()
  await again.ended
  // Quitting alone has switched the link from 1.0.0 to 2.0.0.
  expect(readlinkSync(join(installation, 'current'))).toBe('versions/2.0.0')
})
