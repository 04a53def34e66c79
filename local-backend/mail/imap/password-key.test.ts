/*
 * Runs `openPasswordKey` against a real secret service on a private message bus, through three
 * states in turn: no service, an unlocked keychain and a locked one. The order matters, since the
 * text encrypted with the unlocked keychain is what the last key must decrypt.
 */
import { Variant } from '@jellybrick/dbus-next'
import { expect, test, vi } from 'vitest'
import { type MessageBus, openMessageBus } from '#platform/system/message-bus.ts'
import { afterUse } from '#tests/support/after-use.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { startSecretService } from '#tests/support/desktop/secret-service.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { openPasswordKey } from './password-key.ts'

const COLLECTION = '/org/freedesktop/secrets/collection/login'
const SECRETS = {
  destination: 'org.freedesktop.secrets',
  path: '/org/freedesktop/secrets',
  interface: 'org.freedesktop.Secret.Service',
}

/**
 * Matches the end of a password prompt. It is only sent to the program that has asked, so the test has to
 * eavesdrop.
 */
const PROMPT_CLOSED = { interface: 'org.freedesktop.Secret.Prompt', member: 'Completed', eavesdrop: 'true' }

/** Unlocks the keychain with the user's password, as another program would. */
const unlock = async (bus: MessageBus): Promise<void> => {
  // With "plain" the session does not encrypt secrets, so the password below is sent as it is,
  // with empty parameters.
  const algorithm = ['plain', new Variant('s', '')]
  const [, session] = await bus.call({
    ...SECRETS,
    member: 'OpenSession',
    signature: 'sv',
    body: algorithm,
  })
  await bus.call({
    ...SECRETS,
    interface: 'org.gnome.keyring.InternalUnsupportedGuiltRiddenInterface',
    member: 'UnlockWithMasterPassword',
    signature: 'o(oayays)',
    body: [COLLECTION, [session, Buffer.alloc(0), Buffer.from('password'), 'text/plain']],
  })
}

test('the backend waits for a locked keychain, but not for a missing one', async () => {
  const { address } = await startPrivateBus()
  // Must come before the first key, which connects to the session bus.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', address)
  afterUse(() => vi.unstubAllEnvs())
  const open = () => {
    const key = openPasswordKey('/data')
    afterUse(key.close)
    return key
  }
  const missing = open()
  await missing.ready
  // No keychain was found to be locked, so `ready` has settled and nothing more is awaited.
  expect([missing.isAvailable(), missing.isAwaited()]).toEqual([false, false])

  await startSecretService(address)
  const first = open()
  await first.ready
  const encrypted = first.encrypt('hunter2')

  const bus = openMessageBus({ busAddress: address })
  afterUse(() => bus.close())
  await bus.call({ ...SECRETS, member: 'Lock', signature: 'ao', body: [[COLLECTION]] })
  // Listens before the key is opened, because a signal that was sent earlier is not repeated.
  const promptClosed = new Promise<void>(done => void bus.onSignal(PROMPT_CLOSED, () => done()))
  const locked = open()
  await promptClosed
  // Closing the prompt does not end the wait: the key keeps asking whether the keychain is still
  // locked.
  expect([locked.isAvailable(), locked.isAwaited()]).toEqual([false, true])
  await unlock(bus)
  // It asks every 5000 ms, so the unlocking may be noticed only some seconds later.
  await waitFor('the key', () => locked.isAvailable())
  expect(locked.decrypt(encrypted)).toBe('hunter2')
})
