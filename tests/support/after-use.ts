import { afterAll, onTestFinished, TestRunner } from 'vitest'

type Closing = () => unknown

const openSinceStart: Closing[] = []

const closeOpen = async (): Promise<void> => {
  const failures: unknown[] = []
  for (const close of openSinceStart.splice(0).reverse())
    try {
      await close()
    } catch (error) {
      failures.push(error)
    }
  if (failures.length === 1) throw failures[0]
  if (failures.length > 1) throw new AggregateError(failures, failures.join('\n'))
}

let closing = Promise.resolve()

/**
 * Closes everything that is open. Vitest calls this after each file. A script that uses the same helpers calls it at
 * its end, also after a signal, and waits until everything is closed.
 */
export const closeAll = (): Promise<void> => {
  closing = closing.catch(() => undefined).then(closeOpen)
  return closing
}

const interruption = new AbortController()
/** Aborted when a signal ends the script, which then needs no error message. */
export const interrupted = interruption.signal

if (process.env.VITEST) afterAll(closeAll)
else
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => {
      interruption.abort()
      void closeAll().finally(() => process.exit(1))
    })

/**
 * Closes something after the test that opened it, or after the whole file if a hook opened it. The newest is closed
 * first.
 */
export const afterUse = (close: Closing): void => {
  if (TestRunner.getCurrentTest()) onTestFinished(async () => void (await close()))
  else openSinceStart.push(close)
}
