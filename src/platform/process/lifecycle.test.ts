/*
 * Checks a quit by signal in a real process, then the measuring of processes and the reading of
 * how the browser's helpers ended. The quit needs a child process, because it ends the process it
 * runs in. Test and child take turns: a line the child prints triggers the next signal, and the
 * end of its input lets its saving step finish.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { openProcessMeter, readProcessEnd } from '../browser/child-processes.ts'

/**
 * The steps run in the reverse of this order: saving, which waits for the end of the input, then
 * the failing one, then the windows. The interval keeps the process alive until a signal comes.
 */
const APPLICATION = `
  const { openLifecycle } = await import(${JSON.stringify(import.meta.resolve('./lifecycle.ts'))})
  const { toLogLine } = await import(${JSON.stringify(import.meta.resolve('#shared/log-line.ts'))})
  const log = { info: (...words) => console.log(toLogLine(...words)), error: line => console.log(line) }
  const lifecycle = openLifecycle(log)
  lifecycle.on('sessionEnding', () => console.log('session ends'))
  lifecycle.beforeQuit(() => console.log('windows closed'))
  lifecycle.beforeQuit(async () => { throw new Error('disk full') })
  lifecycle.beforeQuit(async () => {
    console.log('saving')
    await new Promise(done => process.stdin.resume().once('end', done))
    console.log('saved')
  })
  setInterval(() => {}, 1000)
  console.log('works')`

test.each([
  ['SIGTERM', []],
  ['SIGINT', []],
  ['SIGHUP', ['session ends']],
] as const)(
  '%s during work runs the quit steps once, newest first, and then ends the process',
  async (signal, first) => {
    const application = spawn(process.execPath, ['--input-type=module', '-e', APPLICATION])
    afterUse(() => application.kill('SIGKILL'))
    const ended = once(application, 'close')
    const requested = `[Lifecycle] Quit requested signal:${signal}`
    const lines: string[] = []
    for await (const line of createInterface(application.stdout)) {
      lines.push(line)
      // The signal sent at `saving` arrives while the first quit still waits, so it has to join
      // that quit and not start the steps again.
      if (line === 'works' || line === 'saving') application.kill(signal)
      // The application goes on saving until the second request has arrived.
      if (line === requested && lines.includes('saving')) application.stdin.end()
    }
    expect(await ended).toEqual([0, null])
    // The handler runs for both signals, so the request and `session ends` appear twice, but each
    // step leaves its line once.
    expect(lines).toEqual([
      ...['works', requested, ...first, 'saving', requested, ...first, 'saved'],
      ...['[Lifecycle] A step of the quit failed, the next one follows', 'windows closed'],
    ])
  },
)

test('measures this process and what runs below it, by kind', async () => {
  // After `--`, Node passes `--type=renderer` on to the script and does not reject it as an
  // unknown option of its own.
  const page = spawn(process.execPath, ['-e', 'for (;;);', '--', '--type=renderer'])
  afterUse(() => page.kill('SIGKILL'))
  const readUse = openProcessMeter()
  // A process that is starting is still small.
  await waitFor('the busy page', () =>
    readUse().some(
      use => use.type === 'renderer' && use.processorPercent > 0 && use.memoryBytes > 10_000_000,
    ),
  )
  expect(readUse().filter(use => use.type === 'main')).toHaveLength(1)
})

test('reads from the browser’s output how its helper processes ended', () => {
  const place = '[3932:3932:1226/050749.247738:ERROR:content/browser/gpu/gpu_process_host.cc:1044]'
  const endAfter = (text: string) => readProcessEnd(`${place} ${text}`)
  expect(endAfter('GPU process exited unexpectedly: exit_code=9')).toMatchObject({
    type: 'gpu',
    reason: 'killed',
    exitCode: 9,
  })
  expect(endAfter('GPU process exited unexpectedly: exit_code=139')).toMatchObject({
    reason: 'crashed',
    exitCode: 139,
  })
  expect(endAfter('Network service crashed or was terminated, restarting service.')).toMatchObject({
    type: 'utility',
  })
  // The same place in front of an unrelated error must not count as the end of a process.
  expect(endAfter('Failed to connect to the bus')).toBeUndefined()
})
