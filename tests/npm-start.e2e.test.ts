/*
 * Runs the real `npm start` as a child process in an empty home folder and judges it by its
 * output, its exit code and the files it leaves. The first test lets it run to its end. The second
 * keeps it running, starts it again beside the first, and uses the announced debugging port to
 * reach the window. Both go through one helper, which collects the output and makes sure that the
 * processes end with the test.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withMainWindow } from '../dev/sample/application.ts'
import { findRows } from '../dev/sample/sign-in.ts'
import { afterUse } from './support/after-use.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

const START_LIMIT_MS = 120_000

/**
 * Runs `npm start` as on a new machine: without a display, a message bus or a default browser, and in German. Dovecot's
 * user must be able to read the temporary folder.
 */
const npmStart = (home: string, ...args: string[]) => {
  const child = spawn('npm', ['start', '--silent', '--', ...args], {
    cwd: join(import.meta.dirname, '..'),
    env: { PATH: process.env.PATH, HOME: home, LANG: 'de_DE.UTF-8', npm_config_update_notifier: 'false' },
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: true,
  })
  let output = ''
  for (const stream of [child.stdout, child.stderr])
    stream.setEncoding('utf8').on('data', text => {
      output += text
    })
  // "close" comes after both streams have ended, unlike "exit", so the output is complete when
  // this resolves.
  const ended = once(child, 'close').then(([exitCode]) => ({ exitCode, output }))
  const pressCtrlC = () => {
    // The child leads its own process group because it is detached, and the negative number
    // signals the whole group, as a terminal does. An ended child is skipped, since the signal
    // would find no process and throw.
    if (child.exitCode === null && child.signalCode === null) process.kill(-(child.pid as number), 'SIGINT')
    return ended
  }
  afterUse(pressCtrlC)
  const waitForOutput = (pattern: RegExp) => {
    // The rejection carries all output so far, which tells what the command said in place of the
    // expected text.
    const find = () => pattern.exec(output) ?? Promise.reject(new Error(`It has said: ${output}`))
    return waitFor(`npm start to say ${pattern}`, find, START_LIMIT_MS)
  }
  return { ended, pressCtrlC, waitForOutput }
}

test('without a display, npm start syncs four mailboxes into an empty home, saves pictures and ends', async () => {
  const home = temporaryFolder()
  // Tells the pictures of this run from older ones: a path counts only if its file has changed
  // since.
  const startMs = Date.now()
  const { exitCode, output } = await npmStart(home).ended

  // The pattern asks for at least two digits, so fewer than 10 messages would fail.
  expect(output).toMatch(/synced [1-9]\d+ messages of 4 sample mailboxes/)
  expect(exitCode).toBe(0)
  const pictures = output.match(/\/.+\.png$/gm) ?? []
  expect(pictures.filter(path => statSync(path).mtimeMs > startMs)).toHaveLength(6)
  expect(existsSync(/The log is in (.+)/.exec(output)?.[1] ?? '')).toBe(true)
  expect(output).not.toContain('[Boot]')
  // The sample's folder must be the only one, so nothing was written under another name.
  expect(readdirSync(join(home, '.config'))).toEqual(['Vedovud-sample'])
})

test('with --keep, npm start shows a new inbox, survives a second start, gets new mail, can sign out, and ends with Ctrl+C', async () => {
  const home = temporaryFolder()
  const profile = join(home, '.config/Vedovud-sample/inbox/run/profile')
  mkdirSync(profile, { recursive: true })
  // Stands for the remains of an earlier run. It must be gone once the port is announced, which
  // shows that the profile was cleared.
  writeFileSync(join(profile, 'left-over'), '')
  const first = npmStart(home, '--keep')
  const [, port] = await first.waitForOutput(/debugging port is .+:(\d+)\n/)
  expect(readdirSync(profile)).not.toContain('left-over')

  // Uses the same home folder while the first is still running, and must end by itself without an
  // error.
  const second = await npmStart(home).ended
  expect(second).toEqual({ exitCode: 0, output: expect.stringContaining('already running') })

  await withMainWindow(Number(port), async page => {
    await findRows(page).filter({ hasText: 'Invitation: Design review' }).waitFor()
    await findRows(page)
      .filter({ hasText: 'The larch samples are here' })
      .waitFor({ timeout: START_LIMIT_MS })
    // The order matters: the first button opens the menu that holds the second.
    for (const name of ['Mara Ellison', 'Sign out'])
      await page.getByRole('button', { name, exact: true }).first().click()
    await page.getByRole('button', { name: 'Sign in', exact: true }).waitFor()
  })

  const { output } = await first.pressCtrlC()
  // The pattern is tied to the end of the output, so nothing may be printed after this line, not
  // even on Ctrl+C.
  expect(output).toMatch(/Ctrl\+C ends it\.\n$/)
  // A refused connection shows that the application has ended too, and not just npm.
  await expect(fetch(`http://127.0.0.1:${port}`)).rejects.toThrow()
})
