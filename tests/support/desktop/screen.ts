import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import type { Readable } from 'node:stream'
import { promisify } from 'node:util'
import { afterUse } from '../after-use.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'

export type TestScreen = Readonly<{
  /** The value for `DISPLAY`. */
  display: string
  /** Runs a program there, such as `xdotool` or `xprop`, and returns what it printed. */
  run(program: string, ...words: string[]): Promise<string>
}>

/** An X server of 1600 x 1000 pixels with a window manager. */
export const startScreen = async (): Promise<TestScreen> => {
  // It ends with this process, also when that is killed. What shows on it ends with the screen.
  const command = ['Xvfb', '-displayfd', '3', '-noreset', '-screen', '0', '1600x1000x24']
  const server = spawn('setpriv', ['--pdeathsig', 'TERM', ...command], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  })
  afterUse(() => server.kill())
  const [number] = await once(server.stdio[3] as Readable, 'data')
  const display = `:${String(number).trim()}`
  const env = { PATH: process.env.PATH, HOME: temporaryFolder(), DISPLAY: display }
  const run: TestScreen['run'] = async (program, ...words) =>
    (await promisify(execFile)(program, words, { env })).stdout.trim()

  const manager = spawn('openbox', { env, stdio: 'ignore' })
  afterUse(() => manager.kill())
  await waitFor('the window manager', async () => (await run('xprop', '-root')).includes('_NET_CLIENT_LIST'))
  return { display, run }
}
