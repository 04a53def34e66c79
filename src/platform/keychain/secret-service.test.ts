/*
 * Checks `readStoredKey` against two kinds of keychain, each on a bus of its own. The first test
 * uses a working service and lets `keychain-key.ts` and our own reader exchange keys through it.
 * The others use a scripted keychain that records calls in a list, so that they can check the
 * order of the steps and that no key was created.
 */
import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { DBusError, Variant } from '@jellybrick/dbus-next'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { offerService, startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { startSecretService } from '#tests/support/desktop/secret-service.ts'
import { openMessageBus } from '../system/message-bus.ts'
import { readStoredKey } from './secret-service.ts'

const KEY = Buffer.alloc(32, 7).toString('base64')
const [COLLECTION, ITEM, PROMPT, SESSION] = ['/collection', '/item', '/prompt', '/session']

const openWorld = async () => {
  const { address } = await startPrivateBus()
  const bus = openMessageBus({ busAddress: address })
  afterUse(() => bus.close())
  const end = new AbortController()
  const read = (username: string) => readStoredKey(bus, { service: 'Vedovud', username }, end.signal)
  return { address, bus, end, read }
}

/** Offers a keychain that asks the user for everything, finds nothing while it is locked, and cannot encrypt. */
const offerLockedKeychain = async (busAddress: string, answerPrompt: () => boolean | undefined) => {
  // Holds the algorithm of each attempt to open a session, then `create` and `close` as they
  // happen.
  const calls: string[] = []
  let isLocked = true
  const refuse = (type: string) => {
    throw new DBusError(`org.freedesktop.DBus.Error.${type}`, type)
  }
  const service = await offerService(busAddress, 'org.freedesktop.secrets', {
    OpenSession(algorithm: string) {
      calls.push(algorithm)
      // The first attempt fails as if the service had not replied, whatever the algorithm. A
      // reader has to repeat it with the same algorithm, and may fall back to `plain` only after
      // `NotSupported`.
      if (calls.length === 1) refuse('NoReply')
      if (algorithm !== 'plain') refuse('NotSupported')
      return ['vo', new Variant('s', ''), SESSION]
    },
    // Both lists are empty while it is locked, so the search does not reveal that a key exists. A
    // reader that created one at this point would replace it.
    SearchItems: () => ['aoao', isLocked ? [] : [ITEM], []],
    ReadAlias: () => ['o', COLLECTION],
    Unlock: () => ['aoo', [], PROMPT],
    // The answer false means that the user has unlocked the keychain, true that the prompt was
    // dismissed. With undefined no `Completed` signal follows, and the reader is left waiting.
    Prompt() {
      const isDismissed = answerPrompt()
      isLocked = isDismissed !== false
      const result = new Variant('ao', [])
      if (isDismissed !== undefined)
        service.signal(PROMPT, 'org.freedesktop.Secret.Prompt', 'Completed', ['bv', isDismissed, result])
      return ['']
    },
    // The secret is the base64 text itself, not the 32 bytes it encodes.
    GetSecret: () => ['(oayays)', [SESSION, Buffer.alloc(0), Buffer.from(KEY), 'text/plain']],
    CreateItem() {
      calls.push('create')
      return ['oo', ITEM, '/']
    },
    Close() {
      calls.push('close')
      return ['']
    },
  })
  return calls
}

test('keys can be exchanged with the library that stored them before, in both directions', async () => {
  const { address, bus, read } = await openWorld()
  await startSecretService(address)
  const readWithLibrary = async (username: string) => {
    const program = [join(import.meta.dirname, 'keychain-key.ts'), 'Vedovud', username]
    const env = { ...process.env, DBUS_SESSION_BUS_ADDRESS: address }
    return (await promisify(execFile)(process.execPath, program, { env })).stdout
  }
  // The program creates a key when it finds none, so `/old` starts with the library and `/new`
  // with our reader.
  const old = await readWithLibrary('/old')
  expect(Buffer.from(old, 'base64')).toHaveLength(32)
  expect(await read('/old')).toBe(old)
  const created = await read('/new')
  expect(created).not.toBe(old)
  expect(await readWithLibrary('/new')).toBe(created)

  const collection = '/org/freedesktop/secrets/collection/login'
  const look = (path: string, type: string, name: string) =>
    bus.getProperty(
      { destination: 'org.freedesktop.secrets', path, interface: `org.freedesktop.Secret.${type}` },
      name,
    )
  const items = (await look(collection, 'Collection', 'Items')) as string[]
  const labels = await Promise.all(items.map(path => look(path, 'Item', 'Label')))
  // Exactly two items show that each side found the other's key instead of adding a second one
  // under the same name.
  expect(labels.toSorted()).toEqual(['keyring:/new@Vedovud', 'keyring:/old@Vedovud'])
})

test('a key that can be read only after the user has unlocked the keychain is never replaced', async () => {
  const { address, read } = await openWorld()
  const calls = await offerLockedKeychain(address, () => false)
  expect(await read('/data')).toBe(KEY)
  const secure = 'dh-ietf1024-sha256-aes128-cbc-pkcs7'
  await expect.poll(() => calls).toEqual([secure, secure, 'plain', 'close'])
})

test('without the password there is no key, whether the user cancels or the application ends', async () => {
  const declined = await openWorld()
  const calls = await offerLockedKeychain(declined.address, () => true)
  await expect(declined.read('/data')).rejects.toThrow('was closed')

  const ended = await openWorld()
  // `void` makes the answer undefined, so only the abort can end this read.
  const otherCalls = await offerLockedKeychain(ended.address, () => void ended.end.abort())
  await expect(ended.read('/data')).rejects.toThrow()
  for (const list of [calls, otherCalls]) {
    // Closing the session comes last, so once it is recorded, a `create` before it would be in the
    // list too.
    await expect.poll(() => list).toContain('close')
    expect(list).not.toContain('create')
  }
})
