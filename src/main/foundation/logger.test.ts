/*
 * Runs the logger in child processes and compares what reaches its files and the standard output.
 * Each test hands over program text, which follows a shared beginning that sets `isPackaged`,
 * imports the logger and defines `log` and `logsDir`. The logger keeps its configuration in module
 * state and replaces the console methods, so a separate process gives each test a fresh start and
 * leaves the test runner's console alone.
 */
import { spawnSync } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

/** Returns what a process prints and writes to its log files, without the times. */
const logsOf = (program: string, isPackaged: boolean) => {
  const logsDir = temporaryFolder()
  const start = `
    const { appFacts } = await import('#platform/process/app-facts.ts')
    Object.assign(appFacts, { isPackaged: ${isPackaged} })
    const { getLogger, initLogger } = await import('#main/foundation/logger.ts')
    const logsDir = ${JSON.stringify(logsDir)}, log = getLogger('main')`
  const { stdout, stderr, status } = spawnSync(
    process.execPath,
    ['--input-type=module', '-e', `${start}\n${program}`],
    { encoding: 'utf8' },
  )
  // Drops the first two words of each line, which hold the time, and replaces the random folder,
  // so that lines can be compared exactly.
  const read = (name: string) =>
    readFileSync(join(logsDir, name), 'utf8')
      .trimEnd()
      .split('\n')
      .map(line => line.replace(/^\S+ \S+ /, '').replaceAll(logsDir, 'LOGS'))
  return { stdout, stderr, status, read }
}

test('a packaged application writes its log to files from the first line on, and prints nothing', () => {
  const { stdout, stderr, read } = logsOf(
    `log.warn('[Start] before the folder is known')
     initLogger({ logsDir, appInfo: { name: 'Vedovud', version: '1.2.3', platform: 'Linux' } })
     console.log('printed %d times', 2)
     console.error(Object.assign(new Error('plain'), { url: 'https://host/?code=secret' }))
     getLogger('renderer').info('[Page] shown')
     log.debug('not at this level')
     log.error('[Mail] failed', new Error('outer', { cause: new Error('inner') }))`,
    true,
  )
  expect([stdout, stderr]).toEqual(['', ''])
  expect(read('renderer.log')).toEqual(['info renderer [Page] shown'])
  const lines = read('app.log')
  // The early warning comes first because `initLogger` writes the kept entries before it logs the
  // folder.
  expect(lines.slice(0, 5)).toEqual([
    'warn main [Start] before the folder is known',
    'info console [Logger] Logs dir logs_dir:LOGS level:info',
    'info main [Logger] App started name:Vedovud version:1.2.3 level:info',
    'info main [Logger] Platform platform:Linux',
    'info console printed 2 times',
  ])
  // The line breaks of a stack are stored as a backslash and an "n", so one entry stays on one
  // line.
  expect(lines[5]).toMatch(/^error console Error: plain\\n/)
  expect(lines[6]).toMatch(/^error main \[Mail\] failed Error: outer\\n.*Caused by: Error: inner\\n/)
  // Five lines and two errors: the debug line is below the level "info".
  expect(lines).toHaveLength(7)
  expect(lines.join()).not.toContain('secret')
})

test('the same folder and level are set up once, and a run from source also prints', () => {
  const { stdout, read } = logsOf(
    `initLogger({ logsDir })
     initLogger({ logsDir, level: 'nonsense' })
     initLogger({ logsDir, appInfo: {} })
     initLogger({ logsDir, level: 'warn' })
     log.info('hidden')
     initLogger({ logsDir, level: 'debug' })
     log.debug('shown')`,
    false,
  )
  // "nonsense" counts as "info", so the second call changes nothing, and the third logs only the
  // start. At "warn", even the logger's own info lines are dropped.
  expect(read('app.log')).toEqual([
    'info console [Logger] Logs dir logs_dir:LOGS level:info',
    'info main [Logger] App started level:info',
    'info main [Logger] App started name:Vedovud version:0.0.0',
    'info console [Logger] Logs dir logs_dir:LOGS level:debug',
    'info main [Logger] App started level:debug',
    'debug main shown',
  ])
  expect(stdout.trimEnd().split('\n')).toHaveLength(6)
})
