/*
 * Checks how an answer becomes plain data or a thrown `MailIpcError`, and which errors yield a
 * reconnect message.
 */
import { expect, test } from 'vitest'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { MailIpcError, reconnectFailureKey, unwrap } from './mail-error.ts'

test('null and false count as data, and absent data is a failure', () => {
  for (const data of [null, false, 0]) expect(unwrap({ success: true, data }, 'send')).toBe(data)
  for (const answer of [{ success: true }, { success: false }, undefined])
    expect(() => unwrap(answer as IpcResult<unknown>, 'send')).toThrow(
      new MailIpcError({ message: 'send failed' }),
    )
})

test('an error keeps the fields that screens act on', () => {
  // `false` and `0` are falsy on purpose: a truthiness check in the constructor would drop both.
  const error = {
    message: 'No',
    code: 'reconnect-unsupported',
    status: 400,
    loginAttempted: false,
    retryAfterMs: 0,
    server: 'smtp',
  }
  expect(() => unwrap({ success: false, error }, 'addAccount')).toThrow(
    expect.objectContaining({ ...error, name: 'MailIpcError' }),
  )
  // The plain `Error` has the same code yet gives null, because the class is checked before the
  // code.
  expect([new MailIpcError(error), Object.assign(new Error(), error)].map(reconnectFailureKey)).toEqual([
    'auth.bind.reasonReconnectUnavailable',
    null,
  ])
})
