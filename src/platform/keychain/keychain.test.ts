/*
 * Checks encryption end to end against a secret service on a bus that each test starts for itself.
 * `openWorld` collects the log lines, and its `open` returns a keychain once `ready` has settled.
 * Keychains opened in one world share its bus, so a second one with the same folder stands for the
 * next process and must find the same key.
 */
import { expect, test, vi } from 'vitest'
import { toLogLine } from '#shared/log-line.ts'
import type { LogWriter } from '#shared/types/log.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { startSecretService } from '#tests/support/desktop/secret-service.ts'
import { openMessageBus } from '../system/message-bus.ts'
import { openKeychain } from './keychain.ts'

const openWorld = async () => {
  const { address } = await startPrivateBus()
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
  afterUse(() => vi.unstubAllEnvs())
  const sessionBus = openMessageBus({ busAddress: address })
  afterUse(() => sessionBus.close())
  const lines: string[] = []
  const note: LogWriter = (...words) => void lines.push(toLogLine(...words))
  const log = { debug: note, info: note, warn: note, error: note }
  const open = async (userDataFolder: string, patienceMs = 60_000) => {
    const keychain = openKeychain({ userDataFolder, sessionBus, log, patienceMs })
    afterUse(() => keychain.close())
    await keychain.ready
    return keychain
  }
  return { address, lines, open }
}

test('the next process can decrypt what the last one encrypted, but nobody can without the same key', async () => {
  const { address, open } = await openWorld()
  await startSecretService(address)
  const secret = 'session id: äöü 🔑'
  const first = await open('/data')
  expect([first.isAvailable(), first.backend()]).toEqual([true, 'secret_service'])
  const bytes = first.encrypt(secret)
  expect(Buffer.from(bytes).includes('session')).toBe(false)
  expect(first.encrypt(secret)).not.toEqual(bytes)

  const next = await open('/data')
  expect(next.decrypt(bytes)).toBe(secret)
  const other = await open('/other')
  expect(() => other.decrypt(bytes)).toThrow()
  // Version, nonce and tag take 1 + 12 + 16 = 29 bytes, so 20 are too few. The second has another
  // version, and the third writes to byte 40, in the cipher text that the tag protects.
  for (const damaged of [bytes.subarray(0, 20), bytes.with(0, 2), bytes.with(40, 0), Buffer.from(secret)])
    expect(() => next.decrypt(damaged)).toThrow()
})

test('without a keychain, or until it answers, nothing is encrypted and the reason is in the log', async () => {
  const { address, lines, open } = await openWorld()
  const without = await open('/data')
  expect([without.isAvailable(), without.backend()]).toEqual([false, 'none'])
  expect(() => without.encrypt('secret')).toThrow('No encryption is available')

  const service = await startSecretService(address)
  // A stopped process stays on the bus without answering, so the read neither fails nor ends, and
  // the question about the lock gets no answer either.
  service.kill('SIGSTOP')
  const slow = await open('/data', 300)
  expect(slow.isAvailable()).toBe(false)
  expect(lines).toEqual([
    expect.stringMatching(/^\[Keychain\] No encryption available.* reason:.+/),
    expect.stringContaining('sign in again at every start'),
    expect.stringMatching(/reason:no answer$/),
    expect.stringContaining('sign in again at every start'),
  ])

  // The read from before is still pending and now delivers the key. The log is compared earlier
  // because a late key adds a line.
  service.kill('SIGCONT')
  await slow.late
  expect(slow.decrypt(slow.encrypt('secret'))).toBe('secret')
})
