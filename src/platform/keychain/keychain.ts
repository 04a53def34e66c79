// Encrypts what the application stores with a key that only the system's keychain holds.

import { spawn } from 'node:child_process'
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { messageOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'
import { variablesWithCompileCache } from '../process/compile-cache.ts'
import type { MessageBus } from '../system/message-bus.ts'
import { readStoredKey } from './secret-service.ts'

export type KeychainBackend = 'secret_service' | 'keychain' | 'credential_manager' | 'none'

export type Keychain = Readonly<{
  /** Resolves when the key is there, or when it is clear that none will come. Until then nothing can be encrypted. */
  ready: Promise<void>
  /** Resolves when the key comes only after `ready`, and otherwise never. */
  late: Promise<void>
  isAvailable(): boolean
  backend(): KeychainBackend
  /** Throws if no encryption is available. */
  encrypt(plainText: string): Uint8Array
  /** Throws also for bytes that are damaged or come from another key. */
  decrypt(bytes: Uint8Array): string
  close(): void
}>

export type KeychainOptions = Readonly<{
  /** Each folder has a key of its own, so that two applications that start at once never replace each other's. */
  userDataFolder: string
  sessionBus: MessageBus
  log: Log
  /** How long to wait for a keychain that does not answer and is not waiting for the user. */
  patienceMs?: number
}>

type KeyAnswer = Readonly<{ printed: string; reason: string }>

const SERVICE = 'Vedovud'
const PATIENCE_MS = 15_000
/** How many such waits a working keychain gets that has no key for us yet: the machine may still be starting. */
const MAXIMUM_WAITS = 4
const LOOK_LIMIT_MS = 3000
const NO_KEYCHAIN_ADVICE =
  'No keychain (such as GNOME Keyring or KWallet) can be used, so you will have to sign in again at every start.'
const CIPHER = 'aes-256-gcm'
const VERSION = 1
const KEY_BYTES = 32
const NONCE_BYTES = 12
const TAG_BYTES = 16
const BACKENDS: Partial<Record<NodeJS.Platform, KeychainBackend>> = {
  linux: 'secret_service',
  darwin: 'keychain',
  win32: 'credential_manager',
}

/** Opens the keychain and reads the key in the background. Once that is there, all functions answer at once. */
export const openKeychain = (options: KeychainOptions): Keychain => {
  const { userDataFolder, sessionBus, log, patienceMs = PATIENCE_MS } = options
  const end = new AbortController()
  const answer =
    process.platform === 'linux'
      ? askSecretService(sessionBus, userDataFolder, end.signal)
      : askOtherProcess(userDataFolder, end.signal)
  const lateKey = Promise.withResolvers<void>()
  let key: Buffer | undefined

  const start = performance.now()
  const applyAnswer = ({ printed, reason }: KeyAnswer): void => {
    const received = Buffer.from(printed, 'base64')
    if (received.length === KEY_BYTES) key = received
    const elapsed = { elapsedMs: Math.round(performance.now() - start) }
    if (key) log.info('[Keychain] Ready', elapsed)
    else log.warn('[Keychain] No encryption available, secrets stay in memory', { ...elapsed, reason })
    if (!key && !end.signal.aborted) log.warn(NO_KEYCHAIN_ADVICE)
  }
  const readKey = async (): Promise<void> => {
    if (await answersInTime(answer, sessionBus, patienceMs)) return applyAnswer(await answer)
    applyAnswer({ printed: '', reason: 'no answer' })
    // On a slow machine the keychain may still be starting. What is stored from then on outlives this process.
    void answer.then(late => {
      if (late.printed) applyAnswer(late)
      if (key) lateKey.resolve()
    })
  }

  const keyOrThrow = (): Buffer => {
    if (!key) throw new Error('No encryption is available')
    return key
  }

  return {
    ready: readKey(),
    late: lateKey.promise,
    isAvailable: () => key !== undefined,
    backend: () => (key && BACKENDS[process.platform]) ?? 'none',
    encrypt: plainText => encryptWith(keyOrThrow(), plainText),
    decrypt: bytes => decryptWith(keyOrThrow(), bytes),
    close: () => end.abort(),
  }
}

const askSecretService = async (
  sessionBus: MessageBus,
  username: string,
  until: AbortSignal,
): Promise<KeyAnswer> => {
  const closed = new Promise<string>(done => until.addEventListener('abort', () => done('')))
  try {
    const key = readStoredKey(sessionBus, { service: SERVICE, username }, until)
    return { printed: await Promise.race([key, closed]), reason: 'no key' }
  } catch (error) {
    return { printed: '', reason: messageOf(error) }
  }
}

const askOtherProcess = async (account: string, until: AbortSignal): Promise<KeyAnswer> => {
  const program = join(import.meta.dirname, 'keychain-key.ts')
  const reader = spawn(process.execPath, [program, SERVICE, account], {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: variablesWithCompileCache(),
  })
  until.addEventListener('abort', () => reader.kill())
  const failure = new Promise<readonly string[]>(done =>
    reader.once('error', error => done(['', error.message])),
  )
  const output = Promise.all([text(reader.stdout), text(reader.stderr)])
  const [printed = '', reason] = await Promise.race([output, failure])
  return { printed, reason: reason || 'no key' }
}

const answersInTime = async (
  answer: Promise<KeyAnswer>,
  sessionBus: MessageBus,
  patienceMs: number,
): Promise<boolean> => {
  const arrival = answer.then(() => true)
  for (let waits = 1; ; waits++) {
    if (await Promise.race([arrival, pause(patienceMs, false, { ref: false })])) return true
    const isLocked = await askWhetherLocked(sessionBus)
    // A locked keychain asks the user for a password, and that may take its time.
    if (isLocked === undefined || (!isLocked && waits >= MAXIMUM_WAITS)) return false
  }
}

/** Asks the keychain whether it is locked. Undefined when it does not answer. */
export const askWhetherLocked = async (sessionBus: MessageBus): Promise<boolean | undefined> => {
  const collection = {
    destination: 'org.freedesktop.secrets',
    path: '/org/freedesktop/secrets/aliases/default',
    interface: 'org.freedesktop.Secret.Collection',
    timeoutMs: LOOK_LIMIT_MS,
  }
  try {
    return (await sessionBus.getProperty(collection, 'Locked')) === true
  } catch {
    return undefined
  }
}

/** Returns version, nonce, tag and cipher text, in this order. */
const encryptWith = (key: Buffer, plainText: string): Uint8Array => {
  const header = Buffer.from([VERSION])
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(header)
  const body = [cipher.update(plainText, 'utf8'), cipher.final()]
  return Buffer.concat([header, nonce, cipher.getAuthTag(), ...body])
}

const decryptWith = (key: Buffer, bytes: Uint8Array): string => {
  const bodyStart = 1 + NONCE_BYTES + TAG_BYTES
  if (bytes.length < bodyStart || bytes[0] !== VERSION) throw new Error('This was not encrypted here')
  const decipher = createDecipheriv(CIPHER, key, bytes.subarray(1, 1 + NONCE_BYTES), {
    authTagLength: TAG_BYTES,
  })
  decipher.setAAD(bytes.subarray(0, 1)).setAuthTag(bytes.subarray(1 + NONCE_BYTES, bodyStart))
  return decipher.update(bytes.subarray(bodyStart), undefined, 'utf8') + decipher.final('utf8')
}
