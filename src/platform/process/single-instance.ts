// Allows one running application for each user data folder. The first start holds a lock that the system releases when
// the process ends, for whatever reason; every later start hands over its arguments and ends.

import { once } from 'node:events'
import { existsSync, mkdirSync, openSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { digestOf } from '#shared/digest.ts'

export type InstanceOptions = Readonly<{
  userDataFolder: string
  arguments: readonly string[]
  /** Receives the arguments of each later start. */
  onLaterStart: (words: readonly string[]) => void
}>

export type RunningInstance = Readonly<{
  /** Makes each new start wait for the end of this process, and then run itself. Called at the beginning of a quit. */
  refuseStarts(): void
}>

/** Thrown when a start could neither become the running application nor hand over to it. */
export class InstanceError extends Error {
  readonly reason: 'folderNotWritable' | 'noAnswer'

  constructor(reason: InstanceError['reason'], cause?: unknown) {
    super(reason, { cause })
    this.reason = reason
  }
}

const LOCKED = 5
const RETRY_MS = 50
/** The limit for handing over, longer than a quit takes. */
const TIMEOUT_MS = 30_000
const MAXIMUM_LENGTH = 4 * 1024 * 1024
const TAKEN = 'taken'

/** Claims the folder. Returns undefined when the application was already running and has taken the arguments. */
export const claimInstance = async (options: InstanceOptions): Promise<RunningInstance | undefined> => {
  try {
    return await claim(options)
  } catch (error) {
    throw error instanceof InstanceError ? error : new InstanceError('folderNotWritable', error)
  }
}

const claim = async (options: InstanceOptions): Promise<RunningInstance | undefined> => {
  mkdirSync(options.userDataFolder, { recursive: true, mode: 0o700 })
  const address = channelAddress(options.userDataFolder)
  const deadline = performance.now() + TIMEOUT_MS
  while (performance.now() < deadline) {
    const lock = takeLock(join(options.userDataFolder, 'instance.lock'))
    if (lock) return await listen(address, lock, options.onLaterStart)
    if (await handOver(address, options.arguments)) return undefined
    // The other process is just starting or just ending.
    await pause(RETRY_MS)
  }
  throw new InstanceError('noAnswer')
}

/** Hands the arguments to a running application, if there is one, and returns whether it has taken them. */
export const handOverToRunning = async (
  options: Pick<InstanceOptions, 'userDataFolder' | 'arguments'>,
): Promise<boolean> =>
  existsSync(options.userDataFolder) && handOver(channelAddress(options.userDataFolder), options.arguments)

/**
 * Takes the lock, or returns undefined. An empty database serves as the lock, because the runtime offers no other that
 * every system releases by itself.
 */
const takeLock = (file: string): DatabaseSync | undefined => {
  const lock = new DatabaseSync(file, { timeout: 0 })
  try {
    // A journal file would need room, which a full disk does not have.
    lock.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE')
    return lock
  } catch (error) {
    lock.close()
    if (error instanceof Error && 'errcode' in error && error.errcode === LOCKED) return undefined
    throw error
  }
}

/** Keeps the locks referenced, or they would be garbage-collected and so released. */
const heldLocks: DatabaseSync[] = []

const listen = async (
  address: string,
  lock: DatabaseSync,
  onLaterStart: InstanceOptions['onLaterStart'],
): Promise<RunningInstance> => {
  heldLocks.push(lock)
  const server = createServer({ allowHalfOpen: true }, socket => {
    // Reading the socket as an iterator would close it before the answer.
    let message = ''
    socket.setEncoding('utf8').on('data', chunk => {
      message += chunk
      if (message.length > MAXIMUM_LENGTH) socket.destroy()
    })
    socket.on('end', () => {
      const words = parseWords(message)
      if (!words) return void socket.destroy()
      socket.end(TAKEN)
      onLaterStart(words)
    })
    socket.on('error', () => socket.destroy())
  })
  const listening = once(server, 'listening')
  if (process.platform === 'win32') server.listen(address)
  else listenForOwnUser(server, address)
  await listening
  server.unref()
  return { refuseStarts: () => void server.close() }
}

const listenForOwnUser = (server: Server, address: string): void => {
  // Left behind by an application that was killed.
  rmSync(address, { force: true })
  const usualMask = process.umask(0o177)
  server.listen(address)
  process.umask(usualMask)
}

const parseWords = (message: string): readonly string[] | undefined => {
  try {
    const words: unknown = JSON.parse(message)
    return Array.isArray(words) && words.every(word => typeof word === 'string') ? words : undefined
  } catch {
    return undefined
  }
}

const handOver = async (address: string, words: readonly string[]): Promise<boolean> => {
  const socket = connect({ path: address, allowHalfOpen: true })
  // No earlier: a slow application would get the arguments twice.
  socket.setTimeout(TIMEOUT_MS, () => socket.destroy())
  try {
    socket.end(JSON.stringify(words))
    return (await text(socket)) === TAKEN
  } catch {
    return false
  }
}

const channelAddress = (folder: string): string => {
  if (process.platform === 'win32') {
    const name = Buffer.from(digestOf(folder.toLowerCase())).toString('hex')
    return `\\\\.\\pipe\\vedovud-${name}`
  }
  const path = join(folder, 'instance.sock')
  // The system accepts about a hundred bytes; this form allows any folder on Linux.
  const isTooLong = process.platform === 'linux' && Buffer.byteLength(path) > 100
  return isTooLong ? `/proc/self/fd/${openSync(folder, 'r')}/instance.sock` : path
}
