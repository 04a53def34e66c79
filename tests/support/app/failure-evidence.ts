import { cpSync, existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

type Pictured = Readonly<{ screenshot(file: { path: string; timeout: number }): Promise<unknown> }>
type FailedApp = Readonly<{
  process(): Readonly<{ output(): string; windows(): readonly Pictured[] }>
  userDataFolder: string
}>

/** The folder with the evidence of failed tests. It is emptied at the start of each run. */
export const FAILURES_FOLDER = join(import.meta.dirname, '../../../build/failures')

/** Saves pictures of the windows, the output and the logs in a folder with the name of the test. */
export const keepEvidence = async (
  testName: string,
  { process, userDataFolder }: FailedApp,
  parent = FAILURES_FOLDER,
): Promise<void> => {
  const folder = join(parent, testName.replace(/[^\p{L}\p{N}]+/gu, '-').slice(0, 100))
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'output.txt'), process().output())
  const logs = join(userDataFolder, 'logs')
  if (existsSync(logs)) cpSync(logs, join(folder, 'logs'), { recursive: true })
  const pictures = process()
    .windows()
    .map(async (page, index) => {
      const path = join(folder, `window-${index + 1}.png`)
      // A crashed or hanging page has no picture; the logs say why.
      await page.screenshot({ path, timeout: 5000 }).catch(() => undefined)
    })
  await Promise.all(pictures)
  console.error(`Pictures and logs: ${folder}`)
}
