/*
 * Starts this same module as a child process that queues changes without end, and kills it after a
 * given number of reported lines. The child writes a line only after the database has confirmed a
 * step, so a test can check that everything reported outlasts the kill. The reverse does not hold:
 * the last step may be stored but not reported.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { createOpQueueStorageProxy, createSqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import { DbWorkerClient } from '#main/mail/database/worker-client.ts'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import { composeData } from '../compose-data.ts'

const thisFile = fileURLToPath(import.meta.url)

export type ReportedOp = Readonly<{ opId: string; opType: 'send' | 'star'; claimed: boolean }>

/**
 * Lets another process queue changes and start every second one, until it is killed. Returns the changes that were
 * reported to it as stored.
 */
export const queueUntilKilled = async (
  baseDir: string,
  linesBeforeKill: number,
): Promise<readonly ReportedOp[]> => {
  const child = spawn(process.execPath, [thisFile, baseDir], { stdio: ['ignore', 'pipe', 'inherit'] })
  // A claimed change is reported twice under one id. The second report replaces the first, so the
  // number of changes can be smaller than the number of lines.
  const reported = new Map<string, ReportedOp>()
  let count = 0
  const lines = createInterface({ input: child.stdout })
  lines.on('line', line => {
    const op: ReportedOp = JSON.parse(line)
    reported.set(op.opId, op)
    // Lines that were already in the pipe still arrive after the kill and are kept.
    if (++count === linesBeforeKill) child.kill('SIGKILL')
  })
  // The exit can come before the last output is read, so both ends are awaited.
  const [[code, signal]] = await Promise.all([once(child, 'exit'), once(lines, 'close')])
  if (signal !== 'SIGKILL') throw new Error(`The process ended by itself, with ${code ?? signal}`)
  return [...reported.values()]
}

const queueForever = async (baseDir: string): Promise<void> => {
  const quiet = () => {}
  const logger = { debug: quiet, info: quiet, warn: quiet, error: quiet }
  const client = new DbWorkerClient({ baseDir, logsDir: `${baseDir}/logs`, logger })
  await createSqliteStorageProxy(client).open('ada')
  const queue = createOpQueueStorageProxy(client)
  const report = (op: ReportedOp) => process.stdout.write(`${JSON.stringify(op)}\n`)
  for (let n = 0; ; n++) {
    // The kinds alternate in pairs and even numbers are claimed: 0 is a claimed send, 1 an
    // unclaimed send, 2 a claimed star, 3 an unclaimed star.
    const input: EnqueueInput =
      n % 4 < 2
        ? {
            accountId: 'a',
            emailId: null,
            opType: 'send',
            apply: { composeData: composeData({ subject: `${n}` }) },
          }
        : { accountId: 'a', emailId: `${process.pid} ${n}`, opType: 'star', apply: { isStarred: true } }
    const { opId } = await queue.enqueue(input)
    const op = { opId, opType: input.opType }
    report({ ...op, claimed: false })
    if (n % 2 === 0 && (await queue.markRunning(opId))) report({ ...op, claimed: true })
  }
}

if (process.argv[1] === thisFile) await queueForever(process.argv[2] ?? '')
