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
 * Vitest does this after each file; a script that uses the same support does it at its end. A script that was ended by a
 * signal comes there too, and waits until all is closed.
 */
export const closeAll = (): Promise<void> => {
  closing = closing.catch(() => undefined).then(closeOpen)
  return closing
}

const interruption = new AbortController()
/** Whoever ends a script knows why it fails. */
export const interrupted = interruption.signal

if (process.env.VITEST) afterAll(closeAll)
else
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => {
      interruption.abort()
      void closeAll().finally(() => process.exit(1))
    })

/** Closes something after the test that opened it, or at the end when a hook opened it. Newest first. */
export const afterUse = (close: Closing): void => {
  if (TestRunner.getCurrentTest()) onTestFinished(async () => void (await close()))
  else openSinceStart.push(close)
}
