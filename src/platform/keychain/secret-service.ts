// Stores the key in the keychain of a Linux desktop, such as GNOME Keyring or KWallet. All of them offer the Secret
// Service on the message bus. The form of an entry must never change, or users would have to sign in again.

import { randomBytes } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { DBusError, Variant } from '@jellybrick/dbus-next'
import type { BusCall, MessageBus } from '../system/message-bus.ts'
import { type SecretCipher, startKeyExchange } from './key-exchange.ts'

/** The attributes by which the key is found. */
export type KeyOwner = Readonly<{ service: string; username: string }>

type BusAccess = Readonly<{ bus: MessageBus; until: AbortSignal }>
type Session = SecretCipher & Readonly<{ path: string }>
type Secret = readonly [session: string, parameters: Uint8Array, value: Uint8Array, contentType: string]

const DESTINATION = 'org.freedesktop.secrets'
const SERVICE = { path: '/org/freedesktop/secrets', interface: 'org.freedesktop.Secret.Service' }
const NO_OBJECT = '/'
const KEY_BYTES = 32
const PATIENCE_MS = 120_000
const PAUSE_MS = 500
const PLAIN: SecretCipher = {
  encrypt: secret => [Buffer.alloc(0), Buffer.from(secret)],
  decrypt: (_parameters, value) => Buffer.from(value).toString(),
}

/** Reads the key, and creates it if there is none. Rejects when the keychain is missing, refuses or does not answer. */
export const readStoredKey = async (
  bus: MessageBus,
  owner: KeyOwner,
  until: AbortSignal,
): Promise<string> => {
  const start = performance.now()
  for (;;) {
    try {
      return await readKey({ bus, until }, owner)
    } catch (error) {
      // A keychain that has just been started may need longer.
      if (!isOfType(error, 'NoReply') || performance.now() - start > PATIENCE_MS) throw error
      await pause(PAUSE_MS, undefined, { signal: until })
    }
  }
}

const readKey = async (access: BusAccess, owner: KeyOwner): Promise<string> => {
  const session = await openSession(access)
  try {
    const path = (await findItem(access, owner)) ?? (await createItem(access, owner, session))
    const item = { path, interface: 'org.freedesktop.Secret.Item' }
    const [secret] = await call<[Secret]>(access, {
      ...item,
      member: 'GetSecret',
      signature: 'o',
      body: [session.path],
    })
    return session.decrypt(secret[1], secret[2])
  } finally {
    const ended = { path: session.path, interface: 'org.freedesktop.Secret.Session' }
    call(access, { ...ended, member: 'Close' }).catch(() => undefined)
  }
}

const openSession = async (access: BusAccess): Promise<Session> => {
  const open = { ...SERVICE, member: 'OpenSession', signature: 'sv' }
  const { publicKey, finish } = startKeyExchange()
  const algorithm = ['dh-ietf1024-sha256-aes128-cbc-pkcs7', new Variant('ay', publicKey)]
  try {
    const [theirPublicKey, path] = await call<[Uint8Array, string]>(access, { ...open, body: algorithm })
    return { path, ...finish(theirPublicKey) }
  } catch (error) {
    if (!isOfType(error, 'NotSupported')) throw error
    const [, path] = await call<[string, string]>(access, { ...open, body: ['plain', new Variant('s', '')] })
    return { path, ...PLAIN }
  }
}

const findItem = async (access: BusAccess, owner: KeyOwner): Promise<string | undefined> => {
  const search = { ...SERVICE, member: 'SearchItems', signature: 'a{ss}', body: [owner] }
  const [unlocked, locked] = await call<[string[], string[]]>(access, search)
  if (locked.length > 0) await unlock(access, locked)
  const [item, ...others] = [...unlocked, ...locked]
  if (others.length > 0) throw new Error('The keychain holds several keys for this folder')
  return item
}

const createItem = async (access: BusAccess, owner: KeyOwner, session: Session): Promise<string> => {
  const [collection] = await call<[string]>(access, {
    ...SERVICE,
    member: 'ReadAlias',
    signature: 's',
    body: ['default'],
  })
  if (collection === NO_OBJECT) throw new Error('The keychain has no default keyring')
  await unlock(access, [collection])
  // Some keychains find nothing while they are locked, and a new key would replace the stored one.
  const found = await findItem(access, owner)
  if (found) return found

  const properties = {
    'org.freedesktop.Secret.Item.Label': new Variant('s', `keyring:${owner.username}@${owner.service}`),
    'org.freedesktop.Secret.Item.Attributes': new Variant('a{ss}', owner),
  }
  const key = session.encrypt(randomBytes(KEY_BYTES).toString('base64'))
  const [, prompt] = await call<[string, string]>(access, {
    path: collection,
    interface: 'org.freedesktop.Secret.Collection',
    member: 'CreateItem',
    signature: 'a{sv}(oayays)b',
    body: [properties, [session.path, ...key, 'application/octet-stream'], true],
  })
  if (prompt !== NO_OBJECT) await showPrompt(access, prompt)
  const created = await findItem(access, owner)
  if (!created) throw new Error('The keychain has not kept the new key')
  return created
}

const unlock = async (access: BusAccess, objects: readonly string[]): Promise<void> => {
  const [, prompt] = await call<[string[], string]>(access, {
    ...SERVICE,
    member: 'Unlock',
    signature: 'ao',
    body: [objects],
  })
  if (prompt !== NO_OBJECT) await showPrompt(access, prompt)
}

/** Waits until the user has answered the question, however long that takes. */
const showPrompt = async (access: BusAccess, path: string): Promise<void> => {
  const prompt = { path, interface: 'org.freedesktop.Secret.Prompt' }
  const { promise: isDismissed, resolve: complete } = Promise.withResolvers<unknown>()
  const listening = new AbortController()
  access.until.addEventListener('abort', () => complete(true), { signal: listening.signal })
  try {
    await access.bus.onSignal({ ...prompt, member: 'Completed' }, complete, listening.signal)
    access.until.throwIfAborted()
    // Asked only once: a second question would cover the first, in which the user is typing.
    const ask = { ...prompt, member: 'Prompt', signature: 's', body: [''], timeoutMs: PATIENCE_MS }
    await call(access, ask)
    if (await isDismissed) throw new Error('The question for the password was closed')
  } finally {
    listening.abort()
  }
}

const call = async <Answer extends readonly unknown[]>(
  { bus }: BusAccess,
  words: Omit<BusCall, 'destination'>,
): Promise<Answer> => (await bus.call({ destination: DESTINATION, ...words })) as Answer

const isOfType = (error: unknown, name: string): boolean =>
  error instanceof DBusError && error.type === `org.freedesktop.DBus.Error.${name}`
