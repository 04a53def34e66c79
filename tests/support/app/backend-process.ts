import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { afterUse } from '../after-use.ts'
import { freePortPair } from '../free-port.ts'

const ENTRY = join(import.meta.dirname, '../../../local-backend/main.ts')

/**
 * Runs the local backend as a process, for tests that kill it. If the start fails, it rejects with the process's
 * output.
 */
export const runBackendProcess = async (
  dataFolder: string,
  givenPort?: number,
  environment: NodeJS.ProcessEnv = {},
) => {
  const port = givenPort ?? (await freePortPair())
  // `setpriv` makes the program end with this process, also when this one is killed.
  const child = spawn('setpriv', ['--pdeathsig', 'TERM', process.execPath, ENTRY], {
    env: { ...environment, VEDOVUD_BACKEND_DATA_DIR: dataFolder, VEDOVUD_PLATFORM_PORT: String(port) },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  const ended = once(child, 'close')
  const kill = async (): Promise<void> => {
    child.kill('SIGKILL')
    await ended
  }
  afterUse(kill)
  let output = ''
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', text => {
      output += text
    })
  const endedEarly = ended.then(([code]) => {
    throw new Error(`Ended with code ${code}: ${output}`)
  })
  const [firstLine] = await Promise.race([once(child.stdout, 'data'), endedEarly])
  const [origin = '', takenPort] = /http:\/\/[\d.]+:(\d+)/.exec(String(firstLine)) ?? []
  return { origin, port: Number(takenPort), output: () => output, kill }
}
