import { afterAll, onTestFinished, TestRunner } from 'vitest'

type Closing = () => unknown

const atEndOfFile: Closing[] = []

afterAll(async () => {
  for (const close of atEndOfFile.reverse()) await close()
})

/** Closes something after the test that opened it, or after the file's last test when a hook opened it. Newest first. */
export const afterUse = (close: Closing): void => {
  if (TestRunner.getCurrentTest()) onTestFinished(async () => void (await close()))
  else atEndOfFile.push(close)
}
