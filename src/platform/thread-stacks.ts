// Lets one thread notice that another has stopped answering, and see what that one is doing. The check-ins are in
// memory that all threads share, so reading them needs no answer.

import { Session } from 'node:inspector/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { getEnvironmentData, setEnvironmentData, threadId } from 'node:worker_threads'

/** One call on a stack. Lists begin with the innermost. */
export type StackFrame = Readonly<{
  /** Empty for a function without a name. */
  function: string
  /** Missing for functions of the language itself. `node:…` is a file of the runtime. */
  filename?: string
  lineno: number
}>

export type ThreadStacks = Readonly<Record<string, readonly StackFrame[]>>

const CHECK_INS = 'thread-check-ins'
const PLACES = 64
/**
 * The limit for the answers. A thread answers only between two calls into native code, such as a long query of the
 * database.
 */
const WORKER_LIMIT_MS = 500

/** When each thread last checked in, on a clock that all share. A thread inherits this when it starts. */
const checkIns = ((): BigInt64Array => {
  const inherited = getEnvironmentData(CHECK_INS)
  if (inherited instanceof BigInt64Array) return inherited
  const created = new BigInt64Array(new SharedArrayBuffer(PLACES * BigInt64Array.BYTES_PER_ELEMENT))
  setEnvironmentData(CHECK_INS, created)
  return created
})()

/**
 * Returns the place of a thread. Their numbers grow without limit. The main thread has the number and the place 0,
 * which no other gets.
 */
const placeOf = (id: number): number => id && 1 + (id % (PLACES - 1))

export const threadCheckIns = {
  /** Checks in; to be called at intervals. `readThreadStacks` reports only threads that have done so. */
  tick(): void {
    Atomics.store(checkIns, placeOf(threadId), process.hrtime.bigint())
  },
}

/** Returns how long ago the main thread last checked in, or undefined if it never has. */
export const msSinceMainCheckIn = (): number | undefined => {
  const seenAt = Atomics.load(checkIns, placeOf(0))
  return seenAt ? Number(process.hrtime.bigint() - seenAt) / 1e6 : undefined
}

/**
 * Reads the stacks, for a thread that watches the main one. That one is called "main" here; the others have the names
 * with which they were started. Native code cannot be interrupted: this waits for the next function call after it.
 * Usually that shows who has called the native code, but not if the caller returns without a further call.
 */
export const readThreadStacks = async (): Promise<ThreadStacks> => {
  const session = new Session()
  session.connectToMainThread()
  try {
    const main = await session.post('Runtime.evaluate', READ_OWN_STACK)
    return { main: toStack(main), ...(await readWorkerStacks(session)) }
  } finally {
    session.disconnect()
  }
}

/**
 * Reads the stack of the thread that evaluates it. A running script is interrupted for this, so it finds itself on top
 * of that script's stack. A pause would show the same, but a thread whose debugger disconnects at the wrong moment
 * stays paused for ever.
 */
const READ_OWN_STACK = {
  returnByValue: true,
  expression: `(() => {
    const { prepareStackTrace, stackTraceLimit } = Error
    const toFrame = site => ({
      function: site.getFunctionName() ?? '',
      filename: site.getFileName() || undefined,
      lineno: site.getLineNumber() ?? 0,
    })
    Error.stackTraceLimit = 200
    Error.prepareStackTrace = (_, [thisFunction, thisScript, ...interrupted]) => interrupted.map(toFrame)
    try {
      return new Error().stack
    } finally {
      Object.assign(Error, { prepareStackTrace, stackTraceLimit })
    }
  })()`,
}

/** Converts the result of `READ_OWN_STACK`, which is empty when a recursion has left no room for it. */
const toStack = (answer: unknown): readonly StackFrame[] => {
  const { value = [] } = (answer as Readonly<{ result: { value?: readonly StackFrame[] } }>).result
  return value.map(frame =>
    frame.filename?.startsWith('file:') ? { ...frame, filename: fileURLToPath(frame.filename) } : frame,
  )
}

const readWorkerStacks = async (session: Session): Promise<ThreadStacks> => {
  const waiting = new Map<string, string>()
  const stacks: Record<string, readonly StackFrame[]> = {}
  const allRead = Promise.withResolvers<void>()
  session.on('NodeWorker.attachedToWorker', ({ params: { sessionId, workerInfo } }) => {
    const [, id, name] = workerInfo.title.match(/^\[worker (\d+)\] (.+)$/) ?? []
    if (name && Atomics.load(checkIns, placeOf(Number(id)))) waiting.set(sessionId, name)
  })
  session.on('NodeWorker.receivedMessageFromWorker', ({ params: { sessionId, message } }) => {
    const name = waiting.get(sessionId)
    const answer = JSON.parse(message) as Readonly<{ result?: unknown }>
    if (name && answer.result) stacks[name] = toStack(answer.result)
    waiting.delete(sessionId)
    if (waiting.size === 0) allRead.resolve()
  })
  await session.post('NodeWorker.enable', { waitForDebuggerOnStart: false })
  if (waiting.size === 0) return stacks
  const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params: READ_OWN_STACK })
  for (const sessionId of waiting.keys())
    session.post('NodeWorker.sendMessageToWorker', { sessionId, message }).catch(() => allRead.resolve())
  await Promise.race([allRead.promise, delay(WORKER_LIMIT_MS)])
  return stacks
}
