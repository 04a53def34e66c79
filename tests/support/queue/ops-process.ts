/*
 * Serves as the helper that a test calls and as the program of the process it starts, which runs
 * this same module with the setup as a JSON argument. The child opens the database, starts the
 * mail API and the queue, stores the changes and then wakes their workers. The end of its input
 * tells it to release held changes, stop and exit. A kill skips these steps and leaves the
 * database as it is at that moment.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import { createOpQueueStorageProxy, createSqliteStorageProxy } from '#main/mail/database/store-proxies.ts'
import { DbWorkerClient } from '#main/mail/database/worker-client.ts'
import { createOpsService } from '#main/mail/ops/ops-service.ts'
import { NativeMailRuntime } from '#main/mail-api/direct/runtime/mail-runtime.ts'
import { createEmailApiService } from '#main/mail-api/email-api-service.ts'
import { accountEmailFromAccountId } from '#shared/mail/account-ids.ts'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import { testKeychain } from '../test-keychain.ts'

/**
 * Travels as JSON, so it can hold plain data only.
 */
type Setup = Readonly<{
  baseDir: string
  user: string
  origin: string
  sessionId: string
  changes: readonly EnqueueInput[]
}>

const thisFile = fileURLToPath(import.meta.url)

/** Runs the queue in a separate process, which queues the changes and sends them until it quits or is killed. */
export const runOpsProcess = (setup: Setup, environment: NodeJS.ProcessEnv = {}) => {
  const child = spawn(process.execPath, [thisFile, JSON.stringify(setup)], {
    stdio: ['pipe', 'ignore', 'inherit'],
    env: { ...process.env, ...environment },
  })
  // Listens from the beginning, so an exit before `quit` or `kill` is called is not missed.
  const ended = once(child, 'exit')
  return {
    async quit(): Promise<unknown> {
      child.stdin.end()
      return (await ended)[0]
    },
    async kill(): Promise<void> {
      child.kill('SIGKILL')
      await ended
    },
  }
}

const serve = async ({ baseDir, user, origin, sessionId, changes }: Setup): Promise<void> => {
  const client = new DbWorkerClient({ baseDir, logsDir: `${baseDir}/logs` })
  await createSqliteStorageProxy(client).open(user)
  const opQueueStorage = createOpQueueStorageProxy(client)
  const api = createEmailApiService({
    keychain: testKeychain,
    auth: { getSessionId: () => sessionId },
    environment: { getURL: (path: string) => origin + path },
    createRuntime: start => new NativeMailRuntime(start),
  })
  api.startNativeMail(user, baseDir)
  const ops = createOpsService()
  await ops.start({ opQueueStorage, api })
  ops.reportNetSignal({ kind: 'ok' })
  for (const change of changes) await opQueueStorage.enqueue(change)
  for (const { accountId } of changes) ops.ensureFiberFor(accountId, accountEmailFromAccountId(accountId))
  // Input has to flow for its end to be noticed, hence `resume`. The workers go on sending during
  // this wait.
  await once(process.stdin.resume(), 'end')
  await ops.flushHeldOps()
  await ops.stop()
  process.exit(0)
}

// True only in the child. A test that imports the module has another script path.
if (process.argv[1] === thisFile) await serve(JSON.parse(process.argv[2] ?? ''))
