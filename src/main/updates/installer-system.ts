// The machine as the installation of an update sees it: a few commands and files, all of them synchronous, because the
// process is about to end.

import { execFileSync, spawn } from 'node:child_process'
import { accessSync, constants, existsSync, rmSync, statSync } from 'node:fs'
import { homedir } from 'node:os'

export type InstallerSystem = Readonly<{
  platform: NodeJS.Platform
  executablePath: string
  homeFolder: string
  userId(): number | undefined
  /** What the program prints. Throws when it fails or takes too long. */
  run(program: string, words: readonly string[], timeoutMs: number): string
  /** It outlives this process. Nothing when it did not start. */
  startDetached(program: string, words: readonly string[]): number | undefined
  endProcess(processId: number): void
  exists(path: string): boolean
  isWritable(path: string): boolean
  /** Nothing when it cannot be read. */
  ownerOf(path: string): number | undefined
  deleteFile(path: string): void
  /** In milliseconds, from any moment on. */
  now(): number
  /** Holds up everything else as well. */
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

/** On macOS an application is a folder, and the program lies in its depth. */
export const appBundleOf = ({ executablePath }: InstallerSystem): string =>
  executablePath.split('/Contents/MacOS/', 1)[0] ?? executablePath
