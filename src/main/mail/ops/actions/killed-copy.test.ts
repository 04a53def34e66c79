/*
 * Checks that an archive, of one message or of a conversation, survives a kill between its copy
 * and its deletion. A separate process works on the queue until the line holds its UID STORE, and
 * is then killed. The application starts again on the same database and has to finish the move
 * without a second copy.
 */
import { expect, inject, test } from 'vitest'
import { openLineWithoutMove } from '#tests/support/mail-servers/line-without-move.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapOpsMail } from '#tests/support/queue/open-ops-mail.ts'
import { runOpsProcess } from '#tests/support/queue/ops-process.ts'

test.each(['archive', 'thread-archive'] as const)(
  'without MOVE, the next start goes on with an %s that a kill has stopped after its copy',
  async opType => {
    const mail = await openImapOpsMail()
    const { api, accountId, account, auth, backend, database, storage } = mail
    const line = await openLineWithoutMove(account.tlsPort)
    mail.rotateLogin(account.password, { ...account, tlsPort: line.tlsPort })
    await api.discardNativeLogin(accountId)
    const other = await mail.connectOtherClient()
    const countBoth = async () => {
      const count = async (folder: string) => {
        const status = await other.status(folder, { messages: true })
        return status ? status.messages : undefined
      }
      return { inbox: await count('INBOX'), archive: await count('Archive') }
    }
    // The user keeps an older copy there.
    for (const folder of ['Archive', 'INBOX']) await other.append(folder, plainMessage('Plans'))
    await mail.pull(accountId, 'INBOX')
    // The row is read after the pull, which brings the message into the storage, because the
    // queued change needs its ids.
    const [row] = (await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 1 })).emails
    const threadId = row?.threadId ?? ''
    const ofAccount = { accountId, sourceFolder: 'INBOX' }

    await mail.ops.stop()
    // Listening starts before the process does, so that the held command cannot be missed.
    const copied = line.untilHeldAt(/UID STORE/)
    const queue = runOpsProcess(
      {
        baseDir: database.folder,
        user: 'user',
        origin: backend.origins.default,
        sessionId: auth.getSessionId(),
        changes: [
          opType === 'archive'
            ? { ...ofAccount, opType, emailId: row?.id ?? '', apply: {} }
            : { ...ofAccount, opType, emailId: null, threadId, apply: { threadId } },
        ],
      },
      { NODE_EXTRA_CA_CERTS: inject('certificates').authority },
    )
    await copied.finally(queue.kill)
    // This proves that the kill came at the right moment: the original is still in the inbox, and
    // the archive holds the older message and the new copy.
    expect(await countBoth()).toEqual({ inbox: 1, archive: 2 })

    await mail.start()
    mail.wakeAll()
    await mail.untilSettled()
    // Only the inbox changes, from 1 to 0. An archive of 3 would mean that the move had begun
    // anew.
    expect(await countBoth()).toEqual({ inbox: 0, archive: 2 })
  },
)
