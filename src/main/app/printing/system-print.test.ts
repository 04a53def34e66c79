/*
 * Runs `printPreparedEmail` on a described machine, with a store of prepared prints and a fake
 * runner of programs, and compares the result and what is left behind. `printOn` prepares one
 * print, hands over its id, and collects the started programs and the files that existed while
 * they ran.
 */
import { existsSync, readFileSync, statSync } from 'node:fs'
import { basename } from 'node:path'
import { expect, test } from 'vitest'
import type { PrintOutcome } from '#platform/printing/print-window.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { PreparedPrints } from './prepared-prints.ts'
import { printPreparedEmail } from './system-print.ts'

type Machine = Readonly<{
  platform: NodeJS.Platform
  /** The output of the system's program, or the reason for its failure. */
  printed?: string | Error
  outcome?: PrintOutcome | Error
}>

/**
 * A table row can describe a failure as a plain value: since the function is async, an Error
 * becomes a rejection and anything else the resolved result.
 */
const unlessError = async <Value>(value: Value | Error): Promise<Value> => {
  if (value instanceof Error) throw value
  return value
}

const printOn = async ({ platform, printed = '', outcome = 'canceled' }: Machine) => {
  const prints = new PreparedPrints(async () => Buffer.from('The PDF'))
  const request = { html: '<p>', title: 'Invoice', pageSize: 'A4' }
  const { artifactId } = await prints.prepareEmailPrint(createTestWindow().window, request)
  const ran: (readonly string[])[] = []
  const files: { path: string; mode: number; text: string }[] = []
  const needs = {
    prints,
    platform,
    // Not used on macOS, where the result comes from `printed`, the output of the program.
    print: () => unlessError(outcome),
    programs: {
      run: (program: string, words: readonly string[]) => {
        ran.push([program, ...words])
        // The file is removed before `printPreparedEmail` returns, so it has to be read while the
        // program runs. For `lpstat` the last word is `-e`, which is no file, and nothing is
        // recorded.
        const path = words.at(-1) ?? ''
        if (existsSync(path))
          files.push({ path, mode: statSync(path).mode & 0o777, text: readFileSync(path, 'utf8') })
        return unlessError(printed)
      },
    },
  }
  const result = await printPreparedEmail(needs, artifactId, () => undefined)
  return { result, isKept: prints.find(artifactId) !== undefined, ran, files }
}

test('every way to end a print has its own result, and only a missing printer keeps the mail to be saved', async () => {
  const failure = new Error('spawn lpstat ENOENT')
  const [linux, printer] = ['linux', 'office\n'] as const
  // Output of ' \n' is trimmed to nothing and counts as no printer, just like a failing `lpstat`.
  // With a printer, `outcome` decides on Linux, and it is "canceled" unless the row says
  // otherwise.
  const cases: [machine: Machine, result: object, isKept: boolean][] = [
    [{ platform: linux, printed: ' \n' }, { printed: false, canceled: false, reason: 'no-printers' }, true],
    [{ platform: linux, printed: failure }, { printed: false, canceled: false, reason: 'no-printers' }, true],
    [{ platform: linux, printed: printer, outcome: 'printed' }, { printed: true, canceled: false }, false],
    [{ platform: linux, printed: printer }, { printed: false, canceled: true }, false],
    [
      { platform: 'win32', outcome: failure },
      { printed: false, canceled: false, reason: 'print-failed' },
      false,
    ],
    [{ platform: 'darwin', printed: 'printed\n' }, { printed: true, canceled: false }, false],
    [{ platform: 'darwin', printed: ' canceled\n' }, { printed: false, canceled: true }, false],
    [
      { platform: 'darwin', printed: failure },
      { printed: false, canceled: false, reason: 'print-failed' },
      false,
    ],
  ]
  for (const [machine, result, isKept] of cases) {
    // The message tells which row failed. An Error appears in it as `{}`.
    expect(await printOn(machine), JSON.stringify(machine)).toMatchObject({ result, isKept })
  }
})

test('macOS prints the prepared PDF itself, from a temporary file that only its user can read', async () => {
  const { ran, files } = await printOn({ platform: 'darwin' })
  // The fifth word is the whole script, so the comparison stops before it.
  expect(ran[0]?.slice(0, 4)).toEqual(['/usr/bin/osascript', '-l', 'JavaScript', '-e'])
  expect(files).toMatchObject([{ mode: 0o600, text: 'The PDF' }])
  expect(basename(files[0]?.path ?? '')).toBe('Invoice.pdf')
  // The checks above prove that a file was recorded, so the empty fallback cannot make this pass.
  expect(existsSync(files[0]?.path ?? '')).toBe(false)
})
