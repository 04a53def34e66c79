/*
 * Checks the claim on a user data folder with real processes, since the lock and the channel work
 * between processes. Each start prints `runs` or `handed over` as its first line, and the running
 * one adds a `taken` line for each later start. The tests wait for these lines before they go on.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, statSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { afterUse } from '#tests/support/after-use.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * The server does not keep the process alive, so the interval does. After SIGTERM the process
 * still holds the lock for 300 ms, as during a quit that takes time.
 */
const APPLICATION = `
  const { claimInstance } = await import(${JSON.stringify(import.meta.resolve('./single-instance.ts'))})
  const [userDataFolder, ...words] = process.argv.slice(1)
  const onLaterStart = words => console.log('taken ' + words.join(' '))
  const instance = await claimInstance({ userDataFolder, arguments: words, onLaterStart })
  if (instance) setInterval(() => {}, 1000)
  process.on('SIGTERM', () => {
    instance.refuseStarts()
    console.log('ends')
    setTimeout(() => process.exit(0), 300)
  })
  console.log(instance ? 'runs' : 'handed over')`

type Start = Readonly<{ lines: string[]; process: ChildProcess; ended: Promise<unknown> }>

const start = (userDataFolder: string, ...words: string[]): Start => {
  const child = spawn(
    process.execPath,
    ['--input-type=module', '-e', APPLICATION, userDataFolder, ...words],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  )
  afterUse(() => child.kill('SIGKILL'))
  const lines: string[] = []
  createInterface(child.stdout).on('line', line => lines.push(line))
  return { lines, process: child, ended: once(child, 'close') }
}

const isRunning = ({ lines }: Start) => lines[0] === 'runs'

test('twenty starts at the same moment give one application, which gets the arguments of the others', async () => {
  // The repeated name alone has 136 characters, so on Linux the channel takes the short form for
  // paths of more than 100 bytes.
  const folder = join(temporaryFolder(), 'long folder name '.repeat(8), 'data')
  const names = Array.from({ length: 20 }, (_, index) => `vedovud://notif?number=${index}`)
  const starts = names.map(name => start(folder, name))
  const first = await waitFor('the one that runs', () => starts.find(isRunning))
  await Promise.all(starts.filter(other => other !== first).map(other => other.ended))

  expect(starts.filter(isRunning)).toEqual([first])
  // A start gets its answer before the application handles the arguments, so it can end before its
  // line appears. One `runs` and 19 `taken` lines make 20.
  await waitFor('their arguments', () => first.lines.length === starts.length)
  const expected = names.filter((_, index) => starts[index] !== first).map(name => `taken ${name}`)
  expect(first.lines.slice(1).sort()).toEqual(expected.sort())
})

test('starts after an application that was killed, and waits for one that is ending', async () => {
  const folder = temporaryFolder()
  const killed = start(folder)
  await waitFor('the first start', () => isRunning(killed))
  // The kill leaves the socket file behind, which the next start has to remove before it can
  // listen.
  killed.process.kill('SIGKILL')
  await killed.ended

  const second = start(folder)
  await waitFor('the start after the kill', () => isRunning(second))
  second.process.kill('SIGTERM')
  await waitFor('the begin of its quit', () => second.lines.includes('ends'))
  const third = start(folder, 'link')
  await waitFor('the start after the quit', () => isRunning(third))
  expect(await second.ended).toEqual([0, null])
  // No `taken link` here: the third start was refused and tried again until the lock was free.
  expect(second.lines).toEqual(['runs', 'ends'])
})

test('other users cannot reach the channel, and invalid messages on it have no effect', async () => {
  const folder = join(temporaryFolder(), 'data')
  // Created with the usual rights, so that the check below concerns the socket itself and not a
  // closed folder.
  mkdirSync(folder)
  const application = start(folder)
  await waitFor('the start', () => isRunning(application))
  const channel = join(folder, 'instance.sock')
  expect(statSync(channel).mode & 0o077).toBe(0)

  // The first two are not JSON, the next two are not lists of strings, and the last exceeds the
  // limit of 4,194,304 characters.
  for (const message of ['', '{', '{"a":1}', '[1]', `["${'x'.repeat(5_000_000)}"]`]) {
    // The application may cut the connection during the write, and an error without a listener
    // would end the test run.
    const socket = connect({ path: channel }).on('error', () => undefined)
    socket.resume().end(message)
    await new Promise(done => socket.once('close', done))
  }
  const later = start(folder, 'two words', 'line\nbreak')
  await later.ended
  expect(later.lines).toEqual(['handed over'])
  // The line break in the argument arrives intact and splits the printed text, hence three lines
  // for one start.
  await waitFor('the arguments', () => application.lines.length === 3)
  expect(application.lines).toEqual(['runs', 'taken two words line', 'break'])
})
