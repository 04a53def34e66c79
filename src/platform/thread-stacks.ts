// Lets one thread see that another has stopped answering, and what that one does right now. The check-ins lie in memory
// that all threads share: to read them, nobody has to answer.

import type { Debugger } from 'node:inspector'
import { Session } from 'node:inspector/promises'
import { setTimeout as delay } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { getEnvironmentData, setEnvironmentData, threadId } from 'node:worker_threads'

/** One call on a stack. A list begins with the innermost. */
export type StackFrame = Readonly<{
  /** Empty when it has no name. */
  function: string
  /** Missing for code that came from no file. `node:…` is the runtime's own. */
  filename?: string
  lineno: number
}>

export type ThreadStacks = Readonly<Record<string, readonly StackFrame[]>>

type WorkerMessage = Readonly<{ method?: string; params: unknown }>

const MAIN_THREAD_ID = 0
const CHECK_INS = 'thread-check-ins'
const PLACES = 64
/** The main thread stands still meanwhile. A thread that is busy in the database itself does not stop in time. */
const WORKER_LIMIT_MS = 500

/** When each thread was last seen, on the clock that all share. A thread inherits this when it starts. */
const checkIns = ((): BigInt64Array => {
  const inherited = getEnvironmentData(CHECK_INS)
  if (inherited instanceof BigInt64Array) return inherited
  const created = new BigInt64Array(new SharedArrayBuffer(PLACES * BigInt64Array.BYTES_PER_ELEMENT))
  setEnvironmentData(CHECK_INS, created)
  return created
})()

/** Threads are numbered without end, and nobody takes the main thread's place. */
const placeOf = (id: number): number => (id === MAIN_THREAD_ID ? 0 : 1 + (id % (PLACES - 1)))

export const threadCheckIns = {
  /** To be called at intervals. Only threads that do so are told of in `readThreadStacks`. */
  tick(): void {
    Atomics.store(checkIns, placeOf(threadId), process.hrtime.bigint())
  },
}

/** Nothing when the main thread has never checked in. */
export const msSinceMainCheckIn = (): number | undefined => {
  const seenAt = Atomics.load(checkIns, 0)
  return seenAt ? Number(process.hrtime.bigint() - seenAt) / 1e6 : undefined
}

/**
 * For a thread that watches the main one, called "main" here; the others bear the names they were started with. A thread
 * in native code stops only when that returns, so this may last as long as the hang.
 */
export const readThreadStacks = async (): Promise<ThreadStacks> => {
  const session = new Session()
  const files = new Map<string, string>()
  session.on('Debugger.scriptParsed', ({ params }) => void files.set(params.scriptId, params.url))
  const paused = new Promise<Debugger.PausedEventDataType>(resolve =>
    session.once('Debugger.paused', ({ params }) => resolve(params)),
  )
  session.connectToMainThread()
  try {
    // At once: between two questions, a thread that comes back from native code would leave the guilty function.
    const [{ callFrames }] = await Promise.all([
      paused,
      session.post('Debugger.enable'),
      session.post('Debugger.pause'),
    ])
    return { main: toStackFrames(callFrames, files), ...(await readWorkerStacks(session)) }
  } finally {
    // Lets all threads go on. Without it they would stand still for ever.
    session.disconnect()
  }
}

const readWorkerStacks = async (session: Session): Promise<ThreadStacks> => {
  const workers: Readonly<{ name: string; sessionId: string }>[] = []
  session.on('NodeWorker.attachedToWorker', ({ params: { sessionId, workerInfo } }) => {
    const [, id, name] = workerInfo.title.match(/^\[worker (\d+)\] (.+)$/) ?? []
    if (name && Atomics.load(checkIns, placeOf(Number(id)))) workers.push({ name, sessionId })
  })
  await session.post('NodeWorker.enable', { waitForDebuggerOnStart: false })
  const stacks = workers.map(async ({ name, sessionId }) => {
    const tooLate = delay(WORKER_LIMIT_MS, undefined)
    return [name, await Promise.race([readWorkerStack(session, sessionId), tooLate])] as const
  })
  return Object.fromEntries(
    (await Promise.all(stacks)).flatMap(([name, stack]) => (stack ? [[name, stack]] : [])),
  )
}

/** Empty when it does nothing. */
const readWorkerStack = (session: Session, sessionId: string): Promise<readonly StackFrame[]> => {
  const files = new Map<string, string>()
  const stack = Promise.withResolvers<readonly StackFrame[]>()
  session.on('NodeWorker.receivedMessageFromWorker', ({ params }) => {
    if (params.sessionId !== sessionId) return
    const message = JSON.parse(params.message) as WorkerMessage
    if (message.method === 'Debugger.scriptParsed') {
      const { scriptId, url } = message.params as Debugger.ScriptParsedEventDataType
      files.set(scriptId, url)
    }
    if (message.method === 'Debugger.paused') {
      const { callFrames } = message.params as Debugger.PausedEventDataType
      stack.resolve(toStackFrames(callFrames, files).filter(({ filename }) => filename))
    }
  })
  // An idle thread pauses only when it is given something to run.
  const questions = [
    { method: 'Debugger.enable' },
    { method: 'Debugger.pause' },
    { method: 'Runtime.evaluate', params: { expression: '0' } },
  ]
  for (const [id, question] of questions.entries()) {
    const message = JSON.stringify({ id, ...question })
    session.post('NodeWorker.sendMessageToWorker', { sessionId, message }).catch(stack.reject)
  }
  return stack.promise
}

const toStackFrames = (
  callFrames: readonly Debugger.CallFrame[],
  files: ReadonlyMap<string, string>,
): readonly StackFrame[] =>
  callFrames.map(({ functionName, location }) => {
    const address = files.get(location.scriptId)
    const filename = address?.startsWith('file:') ? fileURLToPath(address) : address
    return { function: functionName, ...(filename && { filename }), lineno: location.lineNumber + 1 }
  })
