// Opens addresses and files with other programs of the machine. No argument ever goes through a command interpreter.

import { type SpawnOptions, spawn } from 'node:child_process'
import { dirname, isAbsolute } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { Log } from '#shared/types/log.ts'
import { type AskProgram, askProgram } from './ask-program.ts'
import type { MessageBus } from './message-bus.ts'

/** Each function resolves when the other program has taken over, and rejects when it cannot. */
export type Shell = Readonly<{
  /** Opens an address in the user's browser, or in the program for mail or meetings that the address names. */
  openAddress(address: string): Promise<void>
  /** Opens a file with the program that the system has for it. */
  openFile(path: string): Promise<void>
  showInFolder(path: string): Promise<void>
}>

export type ShellOptions = Readonly<{
  sessionBus: MessageBus
  log: Log
  platform?: NodeJS.Platform
  ask?: AskProgram
}>

type Command = readonly [program: string, words: readonly string[], options?: SpawnOptions]

const SAFE_PROTOCOLS = ['http:', 'https:', 'mailto:', 'msteams:']
/** The limit for an address. No system accepts a longer command line. */
const MAX_ADDRESS_LENGTH = 32_000
/**
 * Matches characters that are refused: the parser would drop line breaks, and what opens would not be what the user has
 * read.
 */
const CONTROL_CHARACTER = /\p{Cc}/u
/** How long to wait for a failure. Some systems answer only when the other program ends. */
const HAND_OVER_MS = 2000

export const createShell = ({
  sessionBus,
  log,
  platform = process.platform,
  ask = askProgram,
}: ShellOptions): Shell => {
  const open = (target: string) => handOver(openCommand(target, platform))
  return {
    openAddress: async address => {
      const isOneWord = address.length <= MAX_ADDRESS_LENGTH && !CONTROL_CHARACTER.test(address)
      const url = isOneWord ? URL.parse(address) : null
      if (!url || !SAFE_PROTOCOLS.includes(url.protocol)) {
        log.warn('[Shell] Refused to open an address', { protocol: url?.protocol, length: address.length })
        throw new Error('This kind of address is not opened')
      }
      const isMeeting = url.protocol === 'msteams:'
      // Windows would offer to look for a program in its store, and call that a success.
      if (platform === 'win32' && isMeeting && !(await ask('reg', 'query', 'HKCR\\msteams')))
        throw new Error('No program opens this address')
      await open(url.href)
    },
    openFile: async path => open(absolute(path)),
    showInFolder: async path => {
      if (platform === 'darwin') return handOver(['open', ['-R', absolute(path)]])
      if (platform === 'win32') return handOver(selectCommand(absolute(path)))
      if (!(await selectInFileManager(sessionBus, absolute(path)))) await open(dirname(path))
    },
  }
}

const openCommand = (target: string, platform: NodeJS.Platform): Command => {
  if (platform === 'darwin') return ['open', [target]]
  if (platform === 'win32') return ['rundll32', ['url.dll,FileProtocolHandler', target]]
  return ['xdg-open', [target]]
}

/**
 * Returns the command that selects a file in the file manager of Windows, which needs the quotes inside the argument. A
 * path there cannot contain any itself.
 */
const selectCommand = (path: string): Command => {
  const word = `/select,"${path}"`
  return ['explorer', [word], { windowsVerbatimArguments: true }]
}

const selectInFileManager = async (sessionBus: MessageBus, path: string): Promise<boolean> => {
  const fileManager = {
    destination: 'org.freedesktop.FileManager1',
    path: '/org/freedesktop/FileManager1',
    interface: 'org.freedesktop.FileManager1',
  }
  try {
    const body = [[pathToFileURL(path).href], '']
    await sessionBus.call({ ...fileManager, member: 'ShowItems', signature: 'ass', body })
    return true
  } catch {
    return false
  }
}

/** Requires a full path: a relative one could be taken for an option. */
const absolute = (path: string): string => {
  if (!isAbsolute(path)) throw new Error('Only a full path is opened')
  return path
}

const handOver = async ([program, words, options]: Command): Promise<void> => {
  const child = spawn(program, words, { ...options, detached: true, stdio: 'ignore' })
  child.unref()
  const end = new Promise<number | null>((ended, fail) => child.once('exit', ended).once('error', fail))
  const exitCode = await Promise.race([end, pause(HAND_OVER_MS, 0, { ref: false })])
  // The file manager of Windows always reports a failure.
  if (exitCode !== 0 && program !== 'explorer') throw new Error(`${program} failed with code ${exitCode}`)
}
