import { afterAll, onTestFinished, TestRunner } from 'vitest'

type Closing = () => unknown

const openSinceStart: Closing[] = []

/** Vitest does this after each file; a script that uses the same support does it at its end. */
export const closeAll = async (): Promise<void> => {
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

if (process.env.VITEST) afterAll(closeAll)

/** Closes something after the test that opened it, or at the end when a hook opened it. Newest first. */
export const afterUse = (close: Closing): void => {
  if (TestRunner.getCurrentTest()) onTestFinished(async () => void (await close()))
  else openSinceStart.push(close)
}
