import { expect, test, vi } from 'vitest'
import { refusal } from '#local-backend/answers.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { clearAuthFailures, isAccountAuthBlocked, registerAuthFailure } from './auth-failure-gate.ts'
import type { DirectRuntime } from './direct-route.ts'
import type { NativeImap, NativeListParams } from './native-imap.ts'
import { MailPoolError, NativeMailError } from './native-mail-error.ts'
import type { NativeMailStart } from './runtime/mail-runtime.ts'

/** These codes are sufficient for callers. */
const PLAIN_CODES = [
  'closed',
  'provider_throttled',
  'provider_unavailable',
  'attachment_too_large',
  'thread_too_large',
  'message_too_large',
  'unsupported',
  'credential_unavailable',
  'watch_unavailable',
  'calendar_unavailable',
] as const

/** Runs every operation on the account that the test provides. */
const openWithRuntime = async () => {
  const device: {
    imap: Partial<Record<keyof NativeImap, unknown>> | undefined
    start: NativeMailStart | undefined
  } = {
    imap: undefined,
    start: undefined,
  }
  const runtime: DirectRuntime = {
    run: async (_, operation) => (device.imap ? { value: await operation(device.imap as NativeImap) } : null),
    noteNetworkReturn: vi.fn(),
    abandonSends: vi.fn(),
    suspend: vi.fn(),
    leaveToBackend: vi.fn(),
    forget: vi.fn(async () => undefined),
    revive: vi.fn(() => true),
    reconnect: async () => undefined,
    captureRemoval: () => async () => undefined,
    deleteUnfiledCopies: async () => undefined,
    hasUnfiledCopy: () => false,
    moveUnfiledCopiesToTrash: async () => undefined,
    activeAccountIds: () => [world.mail.of('imap').accountId],
    close: vi.fn(),
    logout: vi.fn(async () => undefined),
  }
  const createRuntime = (start: NativeMailStart) => {
    device.start = start
    return runtime
  }
  const world = await openMailApi({ createRuntime })
  world.api.startNativeMail('user', '/data')
  return { ...world, runtime, device }
}

test('an account that the device serves never uses the backend, and its pages look the same', async () => {
  const { api, mail, backend, device } = await openWithRuntime()
  const { accountId } = mail.of('imap')
  const [served] = (await api.listEmails({ accountId, folderId: 'INBOX', limit: 1 })).emails
  if (!served) throw new Error('The backend serves what the device does not')
  const email = { ...served, snippet: 'Seen in the body', attachments: [], hasAttachments: true }
  const page = {
    emails: [{ ...email, textBody: 'Seen in the body' }],
    total: 1,
    hasMore: true,
    syncToken: 'next',
    pageToken: null,
    deleted: ['gone'],
    uidvalidity: 4,
  }
  const list = vi.fn(async ({ includeBody }: NativeListParams) =>
    includeBody === false ? { ...page, emails: [email] } : page,
  )
  device.imap = {
    credentials: { profile: 'icloud' },
    list,
    absentFrom: async (_: string, ids: string[]) => ids.slice(1),
  }

  const params = { accountId, folderId: 'INBOX', limit: 20 }
  expect(await api.listEmails(params)).toEqual(page)
  expect(list).toHaveBeenLastCalledWith(params)
  const [header] = (await api.listEmails({ ...params, includeBody: false })).emails
  for (const field of ['snippet', 'attachments', 'htmlBody']) expect(header).not.toHaveProperty(field)
  expect(header?.hasAttachments).toBe(true)

  const changes = await api.fetchChanges({
    accountId,
    historyId: 'old',
    pageToken: 'later',
    folderId: 'Sent',
  })
  expect(changes).toMatchObject({ deleted: ['gone'], newHistoryId: 'next', pageToken: 'next', updated: [] })
  expect(list.mock.lastCall).toMatchObject([
    { folderId: 'Sent', syncToken: 'later', includeBody: false, priority: 'background' },
  ])
  expect(await api.confirmAbsentFromFolder(accountId, 'INBOX', ['a', 'b'])).toEqual(['b'])
  expect(backend.requests.all).toHaveLength(1)
  await api.listEmails({ accountId: mail.of('gmail').accountId })
  expect(backend.requests.all).toHaveLength(2)
})

test('errors of the device have the fields that callers know from the backend', async () => {
  const { api, mail, device } = await openWithRuntime()
  const { accountId } = mail.of('imap')
  const cases: [thrown: unknown, fields: object][] = [
    [new NativeMailError('history_expired', 'Resync'), { message: 'Resync', httpStatus: 409 }],
    [new NativeMailError('needs_reauth', ''), { httpStatus: 401, retryable: false }],
    [new MailPoolError('mailbox_busy', ''), { httpStatus: 429, retryAfterMs: 5000, retryable: true }],
    [new MailPoolError('cancelled', ''), { code: 'cancelled', retryable: undefined }],
    ...(['send_outcome_unknown', 'provider_rejected', 'invalid_request', 'not_found'] as const).map(
      (code): [unknown, object] => [new NativeMailError(code, ''), { code, retryable: false }],
    ),
    ...PLAIN_CODES.map((code): [unknown, object] => [
      new NativeMailError(code, ''),
      { code, httpStatus: undefined, retryable: undefined, retryAfterMs: undefined },
    ]),
    [new TypeError('Odd'), { code: 'provider_unavailable', message: 'Odd' }],
    ['odd', { code: 'provider_unavailable', message: 'Native mail operation failed' }],
    [new NativeMailError('ENETDOWN', ''), { errorCode: 'NetworkOffline', code: 'ENETDOWN' }],
  ]
  for (const [thrown, fields] of cases) {
    const list = () => Promise.reject(thrown)
    device.imap = { credentials: { profile: 'icloud' }, list, absentFrom: async () => [] }
    const failure = await api.listEmails({ accountId }).catch((error: unknown) => error)
    expect(failure).toMatchObject({ ...fields, cause: thrown })
    expect(failure instanceof VURaziError).toBe('errorCode' in fields)
  }
})

test('mail that only the backend can read is looked up there, and never reported as absent if nobody can look', async () => {
  const { api, mail, backend, runtime } = await openWithRuntime()
  const mailbox = mail.of('imap')
  const { accountId } = mailbox
  const present = mailbox.deliver().id
  const gone = mailbox.deliver().id
  mailbox.remove(gone)
  const confirm = () => api.confirmAbsentFromFolder(accountId, 'INBOX', [gone, present])
  expect(await confirm()).toEqual([gone])
  const [asked] = backend.requests.to('POST /api/vu-zodar/emails/read')
  expect(asked?.json()).toMatchObject({ email: mailbox.owner.address })
  backend.faults.plan('POST /api/vu-zodar/emails/read', { answer: refusal(500, 'provider_unavailable') }, 2)
  await expect(confirm()).rejects.toMatchObject({ httpStatus: 500 })
  await api.logoutNativeMail()
  expect(runtime.logout).toHaveBeenCalledOnce()
  await expect(confirm()).rejects.toMatchObject({ code: 'provider_unavailable' })
  expect([api.usesNativeMail(accountId), api.reviveNativeAccount(accountId)]).toEqual([false, false])
})

test('a blocked account does not even reach the device, which reports its own refusals', async () => {
  const { api, mail, device } = await openWithRuntime()
  const { accountId } = mail.of('imap')
  const told = vi.fn()
  api.setNeedsReauthHandler(told)
  const list = vi.fn(() => Promise.reject(new Error('Reached')))
  device.imap = { credentials: { profile: 'icloud' }, list, absentFrom: async () => [] }
  for (let refusal = 0; refusal < 3; refusal++) registerAuthFailure(accountId)
  device.start?.onNeedsReauth(accountId)
  await expect(api.listEmails({ accountId })).rejects.toMatchObject({ code: 'needs_reauth' })
  await expect(api.fetchChanges({ accountId, historyId: '' })).rejects.toMatchObject({ code: 'needs_reauth' })
  expect(list).not.toHaveBeenCalled()
  device.start?.onAccountRemoved(accountId)
  expect(isAccountAuthBlocked(accountId)).toBe(true)
  expect(told.mock.calls.map(([, reason]) => reason)).toEqual(['needs_reauth', 'account_removed'])
})

test('an account whose server refuses this device but not the backend is left to the backend', async () => {
  const { api, mail, runtime } = await openWithRuntime()
  const { accountId } = mail.of('imap')
  afterUse(() => clearAuthFailures(accountId))
  const askWhenRefused = async () => {
    for (let refusals = 0; refusals < 3; refusals++) registerAuthFailure(accountId)
    await api.listAccounts()
    expect(isAccountAuthBlocked(accountId)).toBe(false)
  }
  await askWhenRefused()
  // The device has been able to log in meanwhile.
  clearAuthFailures(accountId)
  await askWhenRefused()
  expect(runtime.leaveToBackend).not.toHaveBeenCalled()
  await askWhenRefused()
  expect(runtime.leaveToBackend).toHaveBeenCalledExactlyOnceWith(accountId)
})
