/*
 * Checks the log files on a real disk: writers that append at the same time, rotation, deletion by
 * age, escaping, lost lines and the flush at exit. Lines wait in memory until a timer, `flush`,
 * `close` or the exit writes them, and only a write looks at the file's age and the folder. So the
 * tests write first, then force the lines out, and then read the whole folder.
 */
import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'
import { formatLogLine, openLogFile } from './log-files.ts'

const MODULE = new URL('./log-files.ts', import.meta.url).href

/**
 * Every line ends with a line break, so the split leaves an empty last piece, which is cut off.
 */
const linesIn = (folder: string): string[] =>
  readdirSync(folder).flatMap(name => readFileSync(join(folder, name), 'utf8').split('\n').slice(0, -1))

test('two threads write 100,000 lines across rotations, and none is lost or torn', async () => {
  const folder = temporaryFolder()
  const path = join(folder, 'app.log')
  // Neither writer closes its file, so the last waiting lines depend on the flush at exit. The
  // texts contain no spaces, which lets the test take them as the last word of a line.
  const writeFrom = (thread: string, rotates: boolean) => `
    const { openLogFile } = await import(${JSON.stringify(MODULE)})
    const file = openLogFile({ path: ${JSON.stringify(path)}, rotates: ${rotates}, maximumBytes: 1_000_000 })
    for (let line = 0; line < 50_000; line++) {
      file.write({ level: 'info', channel: 'main', text: '${thread}-' + line + '-' + 'x'.repeat(line % 90) + '.' })
      if (line % 700 === 0) await new Promise(done => setTimeout(done, line % 3))
    }`
  const worker = new Worker(`(async () => {${writeFrom('worker', false)}})()`, { eval: true })
  const finished = new Promise((done, fail) => worker.on('exit', done).on('error', fail))
  // Blocks this thread until the child process ends, while the worker goes on appending. Only the
  // child rotates; the worker has to notice that the file at the path is another one.
  execFileSync(process.execPath, ['--input-type=module', '-e', writeFrom('main', true)])
  await finished

  const texts = linesIn(folder).map(line => line.split(' ').at(-1) ?? '')
  expect(readdirSync(folder).length).toBeGreaterThan(3)
  expect(texts.filter(text => !/^(main|worker)-\d+-x*\.$/.test(text))).toEqual([])
  // The set finds lost lines and the length finds doubled ones; one lost and one doubled line
  // would pass a check of the length alone.
  expect(new Set(texts).size).toBe(100_000)
  expect(texts).toHaveLength(100_000)
})

test('files that ended more than 72 hours ago disappear, others stay', async () => {
  const folder = temporaryFolder()
  // The limit is 72 hours, so 73 goes and 71 stays. The third is just as old, but its name does
  // not begin with `app.log.`.
  const hoursOld = { 'app.log.old': 73, 'app.log.recent': 71, 'renderer.log.old': 73 }
  for (const [name, hours] of Object.entries(hoursOld)) {
    writeFileSync(join(folder, name), 'a line\n')
    utimesSync(join(folder, name), new Date(), new Date(Date.now() - hours * 3_600_000))
  }
  const file = openLogFile({ path: join(folder, 'app.log'), rotates: true })
  file.write({ level: 'info', channel: 'main', text: 'started' })
  await file.close()
  expect(readdirSync(folder).sort()).toEqual(['app.log', 'app.log.recent', 'renderer.log.old'])
})

test('a file whose first line is a day old is rotated once', async () => {
  const folder = temporaryFolder()
  const path = join(folder, 'app.log')
  const entry = { level: 'info', channel: 'main', text: 'a line' } as const
  // The file itself is new on the disk; only the time in its first line makes it 25 hours old,
  // beyond the limit of 24.
  writeFileSync(path, formatLogLine({ ...entry, at: new Date(Date.now() - 25 * 3_600_000) }))
  const file = openLogFile({ path, rotates: true })
  for (let line = 0; line < 3; line++) {
    file.write(entry)
    // Each flush checks again whether a rotation is due. The first renames the old file, and the
    // next two find a first line written just now.
    file.flush()
  }
  await file.close()
  expect([readdirSync(folder).length, readFileSync(path, 'utf8').split('\n').length - 1]).toEqual([2, 3])
})

test('a text with line breaks becomes a single line', () => {
  const at = new Date(2026, 0, 2, 3, 4, 5, 6)
  // The tab stays, as it cannot begin a new line.
  expect(formatLogLine({ level: 'warn', channel: 'main', text: 'one\n2026 forged\r\u2028\ttwo', at })).toBe(
    '2026-01-02 03:04:05.006 warn main one\\n2026 forged\\u000d\\u2028\ttwo\n',
  )
})

test('continues after the folder was deleted, and reports how many lines a failing disk has lost', async () => {
  const folder = join(temporaryFolder(), 'logs')
  const path = join(folder, 'app.log')
  const file = openLogFile({ path, rotates: true })
  const writeNow = (text: string) => {
    file.write({ level: 'info', channel: 'main', text })
    file.flush()
  }
  writeNow('before')
  rmSync(folder, { recursive: true })
  writeNow('again')
  expect(readFileSync(path, 'utf8')).toMatch(/^\S+ \S+ info main again\n$/)

  rmSync(folder, { recursive: true })
  // A file in this place makes creating the folder fail, so each of the next two flushes loses its
  // line.
  writeFileSync(folder, 'a file stands where the folder was')
  writeNow('lost')
  writeNow('lost as well')
  rmSync(folder)
  writeNow('back')
  writeNow('and on')
  // The first three words are date, time and level. The count comes once, before the first line
  // that gets through, and is then back at zero.
  expect(linesIn(folder).map(line => line.split(' ').slice(3).join(' '))).toEqual([
    'log [LogFile] lines lost count:2',
    'main back',
    'main and on',
  ])
  await file.close()
})

test('the last lines before a process ends are in the file', () => {
  const folder = temporaryFolder()
  const path = join(folder, 'app.log')
  const program = `
    const { openLogFile } = await import(${JSON.stringify(MODULE)})
    const file = openLogFile({ path: ${JSON.stringify(path)}, rotates: true })
    file.write({ level: 'info', channel: 'main', text: 'in the background' })
    setTimeout(() => {
      file.write({ level: 'info', channel: 'main', text: 'at the end' })
      process.exit(0)
    }, 100)`
  execFileSync(process.execPath, ['--input-type=module', '-e', program])
  // The flush at exit may overtake the write that is still running in the background, so the order
  // is left open.
  expect(
    linesIn(folder)
      .map(line => line.split(' ').at(-1))
      .sort(),
  ).toEqual(['background', 'end'])
})
