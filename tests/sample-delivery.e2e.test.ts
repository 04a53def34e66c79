/*
 * Sends mail between the three sample accounts through the bridge of the running application and
 * checks what arrives. The one test starts the sample servers and the application, signs in, and
 * then exchanges a message with its reply, a scheduled message and one to outside addresses. The
 * helpers from `mailOf` make each request inside the page, where `vedovudBridge` exists, and poll
 * an inbox until a subject appears. Files are compared by digest, read from the attachment cache
 * in the application's profile folder.
 */
import { createHash, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import type { Page } from 'playwright'
import { expect, test } from 'vitest'
import { headlessVariables, launchApplication, withMainWindow } from '#dev/sample/application.ts'
import { startSampleServers } from '#dev/sample/servers.ts'
import { prepareSignIn } from '#dev/sample/sign-in.ts'
import { allAccounts } from '#local-backend/mail/accounts.ts'
import type { MailAccount } from '#local-backend/mail/mail-account.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { PRIYA } from '#local-backend/sample/recent/people.ts'
import type { UserStore } from '#local-backend/store/user-store.ts'
import { AttachmentDiskCache } from '#main/mail/sync/cache/attachment-cache.ts'
import type { VedovudBridge } from '#shared/bridge/vedovud-bridge.ts'
import { buildInlineAttachmentUrl } from '#shared/mail/attachment-url.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { composeData } from './support/compose-data.ts'
import { dataOf } from './support/data-of.ts'
import { freePort } from './support/free-port.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

// Declares what the functions that run in the page can use.
declare const vedovudBridge: VedovudBridge

/**
 * A failed comparison of digests prints 64 characters a file instead of hundreds of thousands of
 * bytes.
 */
const digestOf = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex')

const mailOf = (page: Page, store: UserStore, profile: string) => {
  // Looks into the cache that the application itself fills, so `profile` must be the folder with
  // which the application was launched.
  const downloads = new AttachmentDiskCache({ baseDir: profile })
  downloads.openForUser(store.user.id)
  // Gives all matches, so that the test can also notice a message delivered twice. The subject
  // must be equal, so "Plans" does not find "Re: Plans".
  const findInInbox = async ({ accountId, provider }: MailAccount, subject: string) => {
    const inbox = { accountId, folderId: store.of(mailboxes).find(accountId)?.folderId('inbox') ?? 'INBOX' }
    // Asks the server now, because the application does so only every 30 s.
    if (provider === 'imap')
      await dataOf(page.evaluate(folder => vedovudBridge.mail.updateFolder(folder), inbox))
    // Nothing was requested for accounts other than IMAP, so their new mail is listed only once
    // the application has fetched it by itself.
    const { emails } = await dataOf(page.evaluate(asked => vedovudBridge.mail.listFromCache(asked), inbox))
    return emails.filter(email => email.subject === subject)
  }
  return {
    findInInbox,
    // With no match, index 0 gives undefined, and the wait goes on.
    waitInInbox: (account: MailAccount, subject: string) =>
      waitFor(`"${subject}" at ${account.address}`, async () => (await findInInbox(account, subject))[0]),

    send: ({ accountId }: MailAccount, given: Partial<ComposeEmailData>) =>
      dataOf(page.evaluate(sent => vedovudBridge.mail.send(sent), composeData({ accountId, ...given }))),

    async upload(filename: string, bytes: Buffer) {
      const file = { filename, mimeType: 'application/octet-stream' }
      // The bytes cross into the page as base64 text and become a `Uint8Array` again there:
      // 300,000 bytes travel as 400,000 characters.
      const { storageUrl } = await dataOf(
        page.evaluate(
          ({ base64, ...named }) =>
            vedovudBridge.mail.uploadAttachment({ ...named, fileBytes: Uint8Array.fromBase64(base64) }),
          { ...file, base64: bytes.toString('base64') },
        ),
      )
      // Can be put into the `attachments` of a message as it is. The size counts the raw bytes,
      // not the longer base64 text.
      return { ...file, size: bytes.length, storageUrl, status: 'uploaded' } as const
    },

    listConversation: ({ accountId, threadId }: EmailRow) =>
      dataOf(
        page.evaluate(asked => vedovudBridge.mail.listThreadMessages(asked), {
          accountId,
          threadId: `${threadId}`,
        }),
      ),

    /** Returns the digest of a message's first file. The application downloads it when a page loads it as a picture. */
    async digestFile({ accountId, id: emailId }: EmailRow): Promise<string> {
      const read = page.evaluate(asked => vedovudBridge.mail.readEmail(asked), { accountId, emailId })
      const [file] = (await dataOf(read)).attachments ?? []
      const address = buildInlineAttachmentUrl(accountId, emailId, `${file?.id}`)
      // The page does not wait for the picture, and `void` leaves nothing to hand back.
      // `JSON.stringify` makes the address a quoted literal inside the script.
      await page.evaluate(`void (new Image().src = ${JSON.stringify(address)})`)
      return digestOf(await waitFor('the download', () => downloads.get(accountId, emailId, `${file?.id}`)))
    },
  }
}

test('in the sample, mail is delivered between the three mailboxes on time, gets replies, and bounces from other addresses', async () => {
  const folder = temporaryFolder()
  const profile = join(folder, 'profile')
  // Port 0 lets the system choose a free port. `await using` disposes in reverse order, so the
  // application, declared later, ends before the servers it talks to.
  await using servers = await startSampleServers({ port: 0, answerDelayMs: 0 })
  const { store } = servers.backend
  // Comes before the launch, because its variables are part of the environment in which the
  // application starts.
  const automatic = prepareSignIn(folder, profile)
  const debugPort = await freePort()
  const variables = {
    ...servers.variables,
    ...automatic.variables,
    ...headlessVariables(folder),
    VEDOVUD_DEBUG_PORT: String(debugPort),
  }
  await using _application = launchApplication({ profile, variables })
  // Relies on the order in which the store lists its accounts. The cast does not check it.
  const [gmail, outlook, imap] = allAccounts(store) as [MailAccount, MailAccount, MailAccount]

  await withMainWindow(debugPort, async page => {
    await automatic.signIn(page, store.user.name)
    // Without this, each message would wait for the undo period before it leaves.
    await page.evaluate(() => vedovudBridge.config.setUndoSendDelaySeconds(0))
    const mail = mailOf(page, store, profile)
    // Random bytes of two sizes, so that neither file can be taken for the other.
    const [plan, notes] = [randomBytes(300_000), randomBytes(40_000)]

    const attachments = [await mail.upload('Plan für Süd.bin', plan)]
    await mail.send(gmail, { to: [imap.address], cc: [outlook.address], subject: 'Plans', attachments })
    const received = await mail.waitInInbox(imap, 'Plans')
    // The reply names the original in two ways: by the `id` and `threadId` of its row in the
    // application, and by its `messageId`, which becomes both `inReplyTo` and the only entry of
    // `references`.
    await mail.send(imap, {
      to: [gmail.address],
      cc: [outlook.address],
      subject: 'Re: Plans',
      replyToMessageId: received.id,
      threadId: received.threadId,
      inReplyTo: received.messageId,
      references: [`${received.messageId}`],
      isReplyAll: true,
      attachments: [await mail.upload('notes.bin', notes)],
    })
    // Two accounts contribute the reply and the IMAP account the original. Whichever message is
    // the start, the conversation must hold both.
    const members = [
      await mail.waitInInbox(gmail, 'Re: Plans'),
      await mail.waitInInbox(outlook, 'Re: Plans'),
      received,
    ]
    for (const member of members) {
      // Sorted by subject, because IMAP dates have whole seconds, and the reply can be sent in the same one.
      const listBySubject = async () =>
        (await mail.listConversation(member)).toSorted((one, other) =>
          one.subject.localeCompare(other.subject),
        )
      const subjects = async () => (await listBySubject()).map(({ subject }) => subject)
      await expect.poll(subjects).toEqual(['Plans', 'Re: Plans'])
      // The sorting puts "Plans" first, so the digests come in the order plan, notes. `digestFile`
      // uses no `this` and can therefore be handed to `map` directly.
      const digests = await Promise.all((await listBySubject()).map(mail.digestFile))
      expect(digests).toEqual([plan, notes].map(digestOf))
    }

    const later = composeData({ accountId: outlook.accountId, to: [gmail.address], subject: 'Later' })
    // On a busy machine the time can have passed when the request arrives, which is then refused.
    const dueAt = await waitFor('a time that is still to come', async () => {
      // Each attempt takes a new time 5 s ahead, so the time returned is the one that was
      // accepted.
      const time = Date.now() + 5000
      const scheduled = { ...later, scheduledTime: new Date(time).toISOString() }
      await dataOf(page.evaluate(message => vedovudBridge.mail.scheduleSend(message), scheduled))
      return time
    })
    // One message to two outside addresses must bring back both a bounce and a reply.
    await mail.send(imap, { to: ['ada@example.com', PRIYA.address], subject: 'Far away' })
    const bounce = await mail.waitInInbox(imap, 'Undeliverable: Far away')
    await mail.waitInInbox(imap, 'Re: Far away')
    const query = { accountId: imap.accountId, emailId: bounce.id }
    const report = await dataOf(page.evaluate(asked => vedovudBridge.mail.readEmail(asked), query))
    expect(report.textBody).toContain('Sample mail never leaves this computer')

    // The message must not be dated before the time for which it was scheduled, and the next check
    // shows that it came once.
    expect(Date.parse((await mail.waitInInbox(gmail, 'Later')).date)).toBeGreaterThanOrEqual(dueAt)
    expect(await mail.findInInbox(gmail, 'Later')).toHaveLength(1)
  })
})
