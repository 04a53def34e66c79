// The commands and files of the machine that the installation of an update needs. All of them are synchronous, because
// the process is about to end.

import { execFileSync, spawn } from 'node:child_process'
import { accessSync, constants, existsSync, rmSync, statSync } from 'node:fs'
import { homedir } from 'node:os'

export type InstallerSystem = Readonly<{
  platform: NodeJS.Platform
  executablePath: string
  homeFolder: string
  userId(): number | undefined
  /** Returns the program's output. Throws when it fails or takes too long. */
  run(program: string, words: readonly string[], timeoutMs: number): string
  /** Starts a program that outlives this process, and returns its process id. Undefined when it did not start. */
  startDetached(program: string, words: readonly string[]): number | undefined
  endProcess(processId: number): void
  exists(path: string): boolean
  isWritable(path: string): boolean
  /** Undefined when the owner cannot be read. */
  ownerOf(path: string): number | undefined
  deleteFile(path: string): void
  /** Milliseconds from an arbitrary moment. */
  now(): number
  /** Blocks the whole process. */
  pause(durationMs: number): void
  exit(): void
}>

export const thisSystem: InstallerSystem = {
  platform: process.platform,
  executablePath: process.execPath,
  homeFolder: homedir(),
  userId: () => process.getuid?.(),
  run: (program, words, timeout) =>
    execFileSync(program, words, { timeout, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }),
  startDetached(program, words) {
    const child = spawn(program, words, { detached: true, stdio: 'ignore' })
    child.on('error', () => undefined)
    child.unref()
    return child.pid
  },
  endProcess: processId => void process.kill(processId),
  exists: existsSync,
  isWritable(path) {
    try {
      accessSync(path, constants.W_OK)
      return true
    } catch {
      return false
    }
  },
  ownerOf: path => statSync(path, { throwIfNoEntry: false })?.uid,
  deleteFile: path => rmSync(path, { force: true }),
  now: () => performance.now(),
  pause: durationMs => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, durationMs),
  exit: () => process.exit(0),
}

/** Returns the folder of the application. On macOS the program lies deep inside it. */
export const appBundleOf = ({ executablePath }: InstallerSystem): string =>
  executablePath.split('/Contents/MacOS/', 1)[0] ?? executablePath
