// Moves on a server without MOVE, where the client copies a message and then deletes it.

import { expect, inject, test } from 'vitest'
import { openLineWithoutMove } from '#tests/support/mail-servers/line-without-move.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { openImapOpsMail } from '#tests/support/queue/open-ops-mail.ts'
import { runOpsProcess } from '#tests/support/queue/ops-process.ts'

/** Puts one message into the inbox, of which the user keeps an older copy in the archive. */
const openWithoutMove = async () => {
  const mail = await openImapOpsMail()
  const { api, accountId, account, storage } = mail
  const line = await openLineWithoutMove(account.tlsPort)
  // The login must name the line's port before the native login is discarded, so that the next one
  // goes through the line, where commands can be held or broken.
  mail.rotateLogin(account.password, { ...account, tlsPort: line.tlsPort })
  await api.discardNativeLogin(accountId)
  const other = await mail.connectOtherClient()
  // Both folders get the same message, so the archive counts 1 before the change. A finished move
  // makes that 2, and a move that copies twice makes it 3.
  for (const folder of ['Archive', 'INBOX']) await other.append(folder, plainMessage('Plans'))
  await mail.pull(accountId, 'INBOX')
  const [row] = (await storage.getEmailsForFolder(accountId, 'INBOX', { limit: 1 })).emails
  // A status that cannot be read gives undefined, not 0, so it can never pass for an empty folder.
  const count = async (folder: string) => {
    const status = await other.status(folder, { messages: true })
    return status ? status.messages : undefined
  }
  return {
    ...mail,
    line,
    message: { accountId, emailId: row?.id ?? '', threadId: row?.threadId ?? '', sourceFolder: 'INBOX' },
    countBoth: async () => ({ inbox: await count('INBOX'), archive: await count('Archive') }),
  }
}

/** Kills the application when the message has been copied, and not yet deleted. */
const killAfterCopy = async (
  mail: Awaited<ReturnType<typeof openWithoutMove>>,
  opType: 'archive' | 'thread-archive',
) => {
  const { accountId, emailId, threadId, sourceFolder } = mail.message
  // The queue of this process stops first, so that the archive is carried out by the process that
  // gets killed.
  await mail.ops.stop()
  // The wait begins before that process starts, or the command could pass unnoticed. Held at UID
  // STORE, the message is already copied but not yet flagged as deleted.
  const copied = mail.line.untilHeldAt(/UID STORE/)
  const queue = runOpsProcess(
    {
      baseDir: mail.database.folder,
      user: 'user',
      origin: mail.backend.origins.default,
      sessionId: mail.auth.getSessionId(),
      changes: [
        opType === 'archive'
          ? { accountId, sourceFolder, opType, emailId, apply: {} }
          : { accountId, sourceFolder, opType, emailId: null, threadId, apply: { threadId } },
      ],
    },
    { NODE_EXTRA_CA_CERTS: inject('certificates').authority },
  )
  // The kill also runs when the wait fails, so no process outlives the test.
  await copied.finally(queue.kill)
  expect(await mail.countBoth()).toEqual({ inbox: 1, archive: 2 })
}

test.each(['archive', 'thread-archive'] as const)(
  'the next start finishes an %s that was killed after its copy',
  async opType => {
    const mail = await openWithoutMove()
    await killAfterCopy(mail, opType)
    await mail.start()
    mail.wakeAll()
    await mail.untilSettled()
    // The archive stays at 2 because the second run takes up the copy it finds. Copying again
    // would give 3.
    expect(await mail.countBoth()).toEqual({ inbox: 0, archive: 2 })
  },
)

test('no copy stays in the archive when the user deletes the message after such a kill', async () => {
  const mail = await openWithoutMove()
  await killAfterCopy(mail, 'archive')
  await mail.start()
  // The delete is queued before the wake, while the interrupted archive is still unfinished.
  await mail.ops.deleteEmail(mail.message)
  mail.wakeAll()
  // A delete that can be undone is queued with a hold, which would otherwise delay the move out of
  // the inbox.
  await mail.ops.flushHeldOps()
  await mail.untilSettled()
  // Of the 2 messages after the kill, only the user's older copy may remain.
  expect(await mail.countBoth()).toEqual({ inbox: 0, archive: 1 })
})

test.each(['archive', 'threadArchive'] as const)(
  'an %s has moved its mail when the connection broke after the deletion and the application ended before the retry',
  async change => {
    const mail = await openWithoutMove()
    const { ops, api, message, line, heard, storage } = mail
    const results: string[] = []
    ops.onOpSettled(({ result }) => results.push(result))
    // The server carries out the deletion, but the connection breaks, so the client cannot know
    // that it has succeeded.
    line.breakAt(/UID EXPUNGE/, { isCarriedOut: true })
    await ops[change](message)
    await expect.poll(() => results).toEqual(['retry'])

    await ops.stop()
    await api.discardNativeLogin(message.accountId)
    // Clearing the retry time makes the row due at once, without the wait that follows a failed
    // attempt.
    mail.query('UPDATE op_queue SET next_retry_at = NULL')
    await mail.start()
    mail.wakeAll()
    await mail.untilSettled()
    // The listener from before the restart collects both results: the broken attempt, then a retry
    // that finds the message gone from the inbox. That must not reach the user as a failure.
    expect([results, heard.failures]).toEqual([['retry', 'gone'], []])
    expect(await mail.countBoth()).toEqual({ inbox: 0, archive: 2 })
    // The old row must go: beside the message in the archive, the conversation would show it twice.
    await expect.poll(() => storage.getStoredEmails([message.emailId])).toEqual([])
  },
)
