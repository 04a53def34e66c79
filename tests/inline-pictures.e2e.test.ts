/*
 * Checks that pictures inside a mail are displayed, and that they come from the cache on disk once
 * the backend is gone. The test delivers a mail with 30 pictures, displays them by their inline
 * addresses, waits for the cached files, and then restarts the app with the backend closed.
 * Attachments that were never loaded serve as the counterpart: they must fail in a way that the
 * page can notice.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { inlinePicture } from '#local-backend/sample/inline-pictures.ts'
import { userCacheDir } from '#main/foundation/user-cache-dir.ts'
import { toWebAddress } from '#shared/bridge/own-schemes.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { buildInlineAttachmentUrl, buildPreviewAttachmentUrl } from '#shared/mail/attachment-url.ts'
import { startApp, type TestApp } from './support/app/start-app.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

const PICTURES = 30
const WIDTH = 360

/** Shows pictures in a frame like that of a mail's body. Returns the width of each, or 0 if it failed. */
const showPictures = async (app: TestApp, addresses: readonly string[]) => {
  // The bridge can answer before the page has a body.
  await app.page().locator('body').waitFor({ state: 'attached' })
  // The frame may not run scripts, but it keeps the page's origin, so the page can read its
  // images. Its load event comes after the pictures have either loaded or failed, so a width of 0
  // then means failure and not a picture still on its way.
  return app.page().evaluate<number[]>(`new Promise(resolve => {
    const frame = document.createElement('iframe')
    frame.sandbox = 'allow-same-origin'
    frame.srcdoc = ${JSON.stringify(addresses.map(address => `<img src="${address}">`).join(''))}
    frame.onload = () => resolve([...frame.contentDocument.images].map(image => image.naturalWidth))
    document.body.append(frame)
  })`)
}

/**
 * The addresses of the pictures contain the account's id, so the test waits until the app knows
 * the account before it displays them.
 */
const waitForAccount = (app: TestApp, accountId: string) =>
  waitFor('the account', async () =>
    JSON.stringify(await app.page().evaluate(() => vedovudBridge.mail.listAccounts())).includes(accountId),
  )

test('the pictures of a mail show, and again after a restart without a network', async () => {
  const browser = createUserBrowser()
  const app = await startApp({ environment: browser.environment, sample: { messagesPerMailbox: 0 } })
  const { store } = app.backend
  const gmail = store.of(mailboxes).of('gmail')
  const attachments = Array.from({ length: PICTURES }, (_, n) => inlinePicture(`part${n}`, 'chart.png'))
  const mail = gmail.deliver({ attachments })
  const addresses = attachments.map(({ id }) => buildInlineAttachmentUrl(gmail.accountId, mail.id, id))
  const folder = join(userCacheDir(app.userDataFolder, store.user.id), 'attachments')

  await app.page().getByRole('button', { name: 'Sign in', exact: true }).click()
  await browser.signIn(app, 'Mara Ellison')
  await waitForAccount(app, gmail.accountId)
  expect(await showPictures(app, addresses)).toEqual(addresses.map(() => WIDTH))
  // A picture can be visible before its file is written. Quitting too early could leave some of
  // the 30 out of the cache.
  await waitFor(
    'the files',
    () => readdirSync(folder).filter(name => name.endsWith('.bin')).length === PICTURES,
  )

  await app.process().quit()
  // Closed before the restart, so that the second run has no server to load a picture from.
  await app.backend.close()
  await app.startAgain()
  await waitForAccount(app, gmail.accountId)
  // A picture that is not in the cache has to fail. This shows that the others really came from
  // the disk.
  const neverSeen = buildInlineAttachmentUrl(gmail.accountId, mail.id, 'other')
  expect(await showPictures(app, [...addresses, neverSeen])).toEqual([...addresses.map(() => WIDTH), 0])

  const preview = toWebAddress(buildPreviewAttachmentUrl(gmail.accountId, mail.id, 'other', 'Plan.pdf'))
  // Listens before the frame is added, so that its message cannot be missed. The preview reports
  // its failure to the page this way.
  const message = await app.page().evaluate(`new Promise(resolve => {
    addEventListener('message', ({ data }) => resolve(data))
    document.body.append(Object.assign(document.createElement('iframe'), { src: '${preview}' }))
  })`)
  expect(message).toEqual({ type: 'vedovud-attachment-preview-error' })
})
