import { expect, test } from 'vitest'
import { openBadges } from '#tests/support/mailbox/open-badges.ts'
import { _buildUnreadCorrectionHooks } from './commit-hooks.ts'
import { listFolderUnreadOverrides } from './overrides.ts'

/** Opens a conversation of two unread messages in Outlook's archive, which has a timed count. */
const openHooks = async () => {
  const opened = await openBadges()
  const server = opened.mail.of('outlook')
  const [{ accountId }, folderId] = [server, server.folderId('archive')]
  const first = server.deliver({ folderIds: [folderId] })
  server.deliver({ folderIds: [folderId], previous: first })
  await opened.pull(accountId, folderId)
  const later = Date.now() + 1000
  const { storage } = opened.stores()
  return {
    ...opened,
    accountId,
    folderId,
    trashId: server.folderId('trash'),
    hooks: _buildUnreadCorrectionHooks(opened.mailbox),
    target: { accountId, emailIds: [], threadId: first.threadId },
    timing: { providerRequestStartedAt: later, acceptedAt: later },
    readFirst: async () => void (await storage.patchEmailMeta(first.id, { unread: false })),
  }
}

test('a commit books what it has changed, also when it then fails, and nothing a second time', async () => {
  const { hooks, target, timing, readFirst, badgeOf, accountId, folderId } = await openHooks()
  const outcomes: unknown[] = []
  const track = (commit: () => Promise<void>) =>
    hooks.trackCommit({ opId: 'op', target, timing, commit, onCommitted: outcome => outcomes.push(outcome) })

  const failing = track(() => readFirst().then(() => Promise.reject(new Error('disk full'))))
  const repeated = track(readFirst)
  await expect(failing).rejects.toThrow('disk full')
  await repeated
  expect(outcomes).toEqual([
    { rawChanged: true, booked: 1 },
    { rawChanged: false, booked: 0 },
  ])
  expect(await badgeOf(accountId, folderId)).toBe(1)
})

test('an undone removal books a pair in each folder, which goes when its outcome has no time', async () => {
  const { hooks, target, mailbox, folderId, trashId } = await openHooks()
  const reverses = [{ opId: 'back', target }]
  await hooks.recordRetiredRemoval({
    removalOpId: 'op',
    sourceFolderId: folderId,
    targetFolderIds: [trashId],
    reverses,
  })
  expect(mailbox.unreadCorrections.debtCount()).toBe(4)
  hooks.settleRetiredRemoval('op', 'gone')
  expect(mailbox.unreadCorrections.debtCount()).toBe(0)
})

test('a read of the badges that a commit overtakes is done again', async () => {
  const { hooks, target, timing, readFirst, mailbox, accountId, folderId } = await openHooks()
  const { revision } = await listFolderUnreadOverrides(mailbox)
  const overtaken = listFolderUnreadOverrides(mailbox)
  // The database answers in order, so the read has begun by now and cannot have ended.
  await mailbox.storage?.countUnreadInFolder(accountId, folderId)
  await hooks.trackCommit({ opId: 'op', target, timing, commit: readFirst })
  const answer = await overtaken
  expect(answer.overrides).toEqual([{ accountId, folderId, unread: 1 }])
  expect(answer.revision).toBe(revision + 2)
})

test('commits from before a sign-out book nothing, and those that have not begun do not write', async () => {
  const { hooks, target, timing, readFirst, service, open, mailbox } = await openHooks()
  const [begun, release] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  const calls: string[] = []
  const track = (opId: string, commit: () => Promise<void>) =>
    hooks.trackCommit({ opId, target, timing, commit, onCommitted: () => calls.push(`booked ${opId}`) })
  const running = track('running', () =>
    readFirst()
      .then(begun.resolve)
      .then(() => release.promise),
  )
  const waiting = track('waiting', async () => void calls.push('written'))
  await begun.promise

  await service.close()
  await open()
  expect(await hooks.fenceRawWrite(async () => 'not held up')).toBe('not held up')
  release.resolve()
  await running
  await expect(waiting).rejects.toThrow('Account cache lease expired')
  expect([calls, mailbox.unreadCorrections.debtCount()]).toEqual([[], 0])
})
