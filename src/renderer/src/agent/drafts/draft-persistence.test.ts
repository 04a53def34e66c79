/*
 * Runs the save queue against an in-memory mailbox that logs its steps, so that the tests can
 * compare the order of uploads, file writes and removals. A test steers it by holding back uploads
 * or by giving a step an error to throw. The queue keeps its identity between calls, so later
 * expectations depend on the ids given out earlier.
 */
import { expect, test } from 'vitest'
import type { VedovudDraftBinding } from './draft-binding.ts'
import { createVedovudDraftPersistence } from './draft-persistence.ts'

type Draft = Readonly<{
  accountId: string
  body: string
  draftId?: string | null
  emailId?: string | null
  autoSave?: boolean
}>

/** Opens an account whose saves the test can delay and refuse. */
const openPlace = () => {
  const log: string[] = []
  // A message set here makes that step throw it until the test clears it.
  const trouble = { upsert: '', remove: '', write: '' }
  let hold: Promise<void> | undefined
  let drafts = 0
  const fail = (message: string): void => {
    if (message) throw new Error(message)
  }
  const persistence = createVedovudDraftPersistence<Draft>({
    async upsert({ accountId, body, draftId, autoSave }) {
      // Logged before the upload can wait or fail, so refused attempts show up too. Removals and
      // file writes are logged only once they succeed.
      log.push(`save ${accountId} ${body}${draftId ? ` as ${draftId}` : ''}${autoSave ? ' by itself' : ''}`)
      await hold
      fail(trouble.upsert)
      // An update answers without a draft id, so the queue has to keep the one it knows: d1/1
      // becomes d1/2, and the draft stays d1.
      return draftId ? { messageId: `${draftId}/2` } : { draftId: `d${++drafts}`, messageId: `d${drafts}/1` }
    },
    async remove({ draftId }: VedovudDraftBinding) {
      fail(trouble.remove)
      log.push(`remove ${draftId}`)
    },
    async write({ body }, { draftId }) {
      fail(trouble.write)
      log.push(`write ${body} of ${draftId}`)
    },
    platform: accountId => accountId.split('-')[0] ?? '',
  })
  return {
    ...persistence,
    log,
    trouble,
    write: (body: string, accountId = 'gmail-1') => persistence.save({ accountId, body }),
    holdSaves() {
      const { promise, resolve } = Promise.withResolvers<void>()
      hold = promise
      return resolve
    },
  }
}

test('changes during a save are saved once, with the latest text', async () => {
  const place = openPlace()
  const release = place.holdSaves()
  // The first call takes 'a' out of the queue at once. Meanwhile 'b', 'c' and 'd' replace one
  // another as the waiting draft but keep their callers, so these three resolve with 'd'.
  const saves = ['a', 'b', 'c', 'd'].map(body => place.write(body))
  release()
  expect((await Promise.all(saves)).map(({ body }) => body)).toEqual(['a', 'd', 'd', 'd'])
  expect(place.log).toEqual(['save gmail-1 a', 'write a of d1', 'save gmail-1 d as d1', 'write d of d1'])
  expect(place.identity()).toMatchObject({ platform: 'gmail', draftId: 'd1', messageId: 'd1/2' })
})

test('another account gets its own draft, and the old one is removed', async () => {
  const place = openPlace()
  await place.write('a')
  await place.write('a', 'outlook-1')
  expect(place.log.slice(2)).toEqual(['remove d1', 'save outlook-1 a', 'write a of d2'])
  expect(place.withIdentity({ accountId: 'gmail-1', body: 'a' })).toMatchObject({
    draftId: null,
    emailId: null,
  })
})

test('a failed save is reported, and the next one saves everything', async () => {
  const place = openPlace()
  place.trouble.upsert = 'offline'
  await expect(place.write('a')).rejects.toThrow('offline')
  await expect(place.flush()).rejects.toThrow('offline')
  // The mailbox is still behind after the failed save, so this saves again before it hands out
  // ids, and fails again.
  await expect(place.prepareTransport({ accountId: 'gmail-1', body: 'b' })).rejects.toThrow('offline')
  place.trouble.upsert = ''
  const ready = await place.prepareTransport({ accountId: 'gmail-1', body: 'b' })
  expect(ready).toEqual({ accountId: 'gmail-1', body: 'b', draftId: 'd1', emailId: 'd1/1' })
  expect(place.log.at(-2)).toBe('save gmail-1 b by itself')
  await place.flush()
})

test('a draft whose file cannot be written is still sent, with its ids', async () => {
  const place = openPlace()
  place.trouble.write = 'refused'
  await expect(place.write('a')).rejects.toThrow('refused')
  // The upload itself had worked, so the mailbox is current and no second one follows.
  expect(await place.prepareTransport({ accountId: 'gmail-1', body: 'a' })).toMatchObject({ draftId: 'd1' })
  expect(place.log).toEqual(['save gmail-1 a'])
})

test('discarding also removes the draft of a first save whose answer was lost', async () => {
  const place = openPlace()
  place.trouble.upsert = 'no answer'
  await expect(place.write('a')).rejects.toThrow('no answer')
  place.trouble.upsert = ''
  await place.discard()
  // The second save is discard's own: it has no id to remove until the repeated upload returns d1.
  expect(place.log).toEqual(['save gmail-1 a', 'save gmail-1 a', 'remove d1'])
})

test('nothing is saved after a draft was discarded, unless the deletion has failed', async () => {
  const place = openPlace()
  const release = place.holdSaves()
  const running = place.write('a')
  // The expectation is attached before discard rejects the waiting 'b', so that the rejection does
  // not go unhandled.
  const refused = expect(place.write('b')).rejects.toThrow('Draft was discarded')
  place.trouble.remove = 'locked'
  const discarded = expect(place.discard()).rejects.toThrow('locked')
  release()
  await Promise.all([running, refused, discarded])

  // The failed removal has lifted the ban on saves.
  await place.write('c')
  place.trouble.remove = ''
  await place.discard()
  expect([place.log.at(-1), place.identity()]).toEqual(['remove d1', null])
  await expect(place.write('d')).rejects.toThrow('Draft was discarded')
})
