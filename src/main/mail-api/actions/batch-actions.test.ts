// Tests batches for accounts that this device cannot change.

import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { targetOf } from '#tests/support/app/message-target.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { MailPoolError, NativeMailError } from '../direct/native-mail-error.ts'
import type { NativeMailRuntime } from '../direct/runtime/mail-runtime.ts'

/** A device whose operations all fail with this error. Without one, it leaves the account to the backend. */
const openWithDevice = async (failure?: Error) => {
  // Null is the answer with which the device declines an account, after which `changeOnDevice`
  // returns null and that group goes to the backend.
  const runtime: Pick<NativeMailRuntime, 'run'> = {
    run: () => (failure ? Promise.reject(failure) : Promise.resolve(null)),
  }
  const opened = await openMailApi({
    messagesPerMailbox: 5,
    createRuntime: () => runtime as NativeMailRuntime,
  })
  // Without a started runtime, `_batchAction` sends every item to the backend at once and the stub
  // is never asked.
  opened.api.startNativeMail('user', '/data')
  // The order matters below: `ids[0]` is the Gmail message, which goes to the backend, and
  // `ids[1]` is the IMAP message, which is offered to the device first.
  const items = [opened.mail.of('gmail'), opened.mail.of('imap')].map(box => targetOf(box, box.deliver()))
  return { ...opened, items, ids: items.map(({ emailId }) => emailId) }
}

test('an account that the device declines is changed by the backend, whose error applies to the whole batch', async () => {
  const { api, backend, items, ids } = await openWithDevice()
  expect(await api.markReadBatch(items, true)).toMatchObject({ success: ids, failed: [] })
  // Only the IMAP item is sent here. The backend is asked outside the `try` of `changeOnDevice`,
  // so its 429 rejects the call instead of becoming an entry in `failed`.
  backend.faults.plan('POST /api/vu-zodar/emails/archive-batch', { answer: json({}, 429) })
  await expect(api.archiveBatch(items.slice(1))).rejects.toMatchObject({ code: 'rate_limited' })
})

test('a busy account makes only its own messages fail, and they can be tried again', async () => {
  const { api, items, ids } = await openWithDevice(new MailPoolError('mailbox_busy', 'Busy'))
  expect(await api.archiveBatch(items)).toMatchObject({
    success: [ids[0]],
    failed: [{ emailId: ids[1], errorCode: 'mailbox_busy', retryable: true, message: 'Busy' }],
  })
})

test('being offline makes the whole batch fail, so that no message uses up an attempt', async () => {
  const { api, items } = await openWithDevice(new NativeMailError('ENETDOWN', 'Offline'))
  // The folder name sends the IMAP item through `deleteForGood`, which has its own `catch`. The
  // Gmail item still goes to the ordinary batch.
  const inTrash = items.map(item => ({ ...item, folderWellKnownName: 'trash' }))
  await expect(api.archiveBatch(items)).rejects.toMatchObject({ errorCode: 'NetworkOffline' })
  await expect(api.deleteBatch(inTrash)).rejects.toMatchObject({ errorCode: 'NetworkOffline' })
})

test('a draft that is only on this device is marked without its mail server', async () => {
  // The device would answer busy if it were asked, so success proves that no command was
  // attempted.
  const { api, items } = await openWithDevice(new MailPoolError('mailbox_busy', 'Busy'))
  const emailId = randomUUID()
  const drafts = items.slice(1).map(item => ({ ...item, emailId }))
  expect(await api.toggleStarBatch(drafts, true)).toMatchObject({ success: [emailId], failed: [] })
})
