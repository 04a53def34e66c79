// Moves the application into the folder where macOS keeps applications. One that runs from elsewhere may be unable to
// replace itself.

import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, renameSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { basename, dirname, join } from 'node:path'

export type MoveConflict = 'exists' | 'existsAndRunning'

export type ApplicationsFolder = Readonly<{
  /** The place of this application now. */
  bundlePath: string
  containsApplication(): boolean
  /**
   * Copies the application there and starts the copy. False if the user keeps the application that is there already.
   */
  moveApplication(replaces: (conflict: MoveConflict) => Promise<boolean>): Promise<boolean>
}>

const FOLDER = '/Applications'

const bundleOf = (program: string): string => {
  const end = program.indexOf('.app/')
  return end < 0 ? dirname(program) : program.slice(0, end + '.app'.length)
}

const isRunning = (bundle: string): boolean => {
  try {
    execFileSync('pgrep', ['-f', `${bundle}/`], { stdio: 'ignore' })
    return true
  } catch {
    return false
  }
}

/** Returns the folder for applications. Undefined on systems that have none. */
export const applicationsFolder = (): ApplicationsFolder | undefined => {
  if (process.platform !== 'darwin') return undefined
  const bundlePath = bundleOf(process.execPath)
  const target = join(FOLDER, basename(bundlePath))
  return {
    bundlePath,
    containsApplication: () =>
      dirname(bundlePath) === FOLDER || dirname(bundlePath) === join(homedir(), FOLDER),
    async moveApplication(replaces) {
      if (existsSync(target) && !(await replaces(isRunning(target) ? 'existsAndRunning' : 'exists')))
        return false
      // Copied beside its place first: if the copy fails, as on a full disk, the user must not lose the application
      // that is there.
      const copy = join(FOLDER, `.${basename(target)}`)
      try {
        rmSync(copy, { recursive: true, force: true })
        cpSync(bundlePath, copy, { recursive: true, verbatimSymlinks: true })
        // The user may have closed it since the question.
        if (isRunning(target)) execFileSync('pkill', ['-f', `${target}/`])
        if (existsSync(target))
          renameSync(target, join(homedir(), '.Trash', `${basename(target, '.app')} ${Date.now()}.app`))
        renameSync(copy, target)
      } finally {
        rmSync(copy, { recursive: true, force: true })
      }
      execFileSync('open', ['-n', target])
      return true
    },
  }
}
