// The processes that the browser runs for the application's windows: what they use, and how they ended.

import { execFile } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { promisify } from 'node:util'
import { listProcessIds } from '../process/process-ids.ts'

type ProcessType = 'renderer' | 'gpu' | 'utility'

export type ChildProcessEnd = Readonly<{
  type: ProcessType
  name?: string
  serviceName?: string
  reason: 'clean-exit' | 'killed' | 'crashed'
  /** The number of the signal that has ended the process, or -1 when the browser does not tell. */
  exitCode: number
}>

export type ProcessUse = Readonly<{
  type: 'main' | ProcessType
  memoryBytes: number
  /**
   * The percentage of one core since the last reading. macOS counts whole seconds, which is enough for readings a
   * minute apart.
   */
  processorPercent: number
}>

type ProcessRow = Readonly<{
  pid: number
  parent: number
  memoryBytes: number
  processorMs: number
  command: string
}>

const KILLING_SIGNALS = [2, 9, 15]

/** Reads how a helper process has ended. The browser tells this only in the text that it prints. */
export const readProcessEnd = (browserLine: string): ChildProcessEnd | undefined => {
  const gpuExit = browserLine.match(/GPU process exited unexpectedly: exit_code=(-?\d+)/)?.[1]
  if (gpuExit !== undefined)
    return { type: 'gpu', reason: reasonOf(Number(gpuExit)), exitCode: Number(gpuExit) }
  if (browserLine.includes('Network service crashed'))
    return { type: 'utility', serviceName: 'network.mojom.NetworkService', reason: 'crashed', exitCode: -1 }
  return undefined
}

const reasonOf = (exitCode: number): ChildProcessEnd['reason'] => {
  if (exitCode === 0) return 'clean-exit'
  return KILLING_SIGNALS.includes(exitCode) ? 'killed' : 'crashed'
}

/**
 * Returns a function that tells what this process and all processes below it use. It answers at once, with what the
 * call before has started to read; that is empty at first, and always on a system without a process list.
 */
export const openProcessMeter = (): (() => readonly ProcessUse[]) => {
  let latest: readonly ProcessUse[] = []
  let processorMs = new Map<number, number>()
  // The first reading counts from the start of this process, as the system does.
  let readAt = 0

  const read = async () => {
    const rows = await listOwnProcesses()
    const passedMs = performance.now() - readAt
    readAt += passedMs
    latest = rows.map(row => ({
      type: typeOf(row),
      memoryBytes: row.memoryBytes,
      processorPercent: (100 * (row.processorMs - (processorMs.get(row.pid) ?? 0))) / passedMs,
    }))
    processorMs = new Map(rows.map(row => [row.pid, row.processorMs]))
  }

  let isReading = false
  return () => {
    if (isReading) return latest
    isReading = true
    void read().finally(() => {
      isReading = false
    })
    return latest
  }
}

const listOwnProcesses = async (): Promise<readonly ProcessRow[]> => {
  try {
    return process.platform === 'linux' ? readOwnProcesses() : await askForOwnProcesses()
  } catch {
    return []
  }
}

/** Reads the list from `/proc`. Starting `ps` costs a process of this size more than reading the same files. */
const readOwnProcesses = (): readonly ProcessRow[] => {
  return selectProcessTree(process.pid, listProcessIds().flatMap(readTimes)).flatMap(row => {
    const status = readProcessFile(row.pid, 'status')
    const kilobytes = Number(status.match(/^VmRSS:\s*(\d+)/m)?.[1] ?? 0)
    return { ...row, memoryBytes: kilobytes * 1024, command: readProcessFile(row.pid, 'cmdline') }
  })
}

const TICK_MS = 10

const readTimes = (pid: string): readonly Pick<ProcessRow, 'pid' | 'parent' | 'processorMs'>[] => {
  const stat = readProcessFile(pid, 'stat')
  // The name before these fields can contain anything, also brackets.
  const fields = stat.slice(stat.lastIndexOf(')') + 2).split(' ')
  const [parent, user, system] = [fields[1], fields[11], fields[12]].map(Number)
  if (parent === undefined || user === undefined || system === undefined || Number.isNaN(system)) return []
  return [{ pid: Number(pid), parent, processorMs: (user + system) * TICK_MS }]
}

/** Reads a file of a process, or an empty text when the process has ended. */
const readProcessFile = (pid: string | number, name: string): string => {
  try {
    return readFileSync(`/proc/${pid}/${name}`, 'utf8')
  } catch {
    return ''
  }
}

const askForOwnProcesses = async (): Promise<readonly ProcessRow[]> => {
  const columns = ['-Aww', '-o', 'pid=,ppid=,rss=,time=,args=']
  const { stdout } = await promisify(execFile)('ps', columns, { maxBuffer: 64 * 1024 * 1024 })
  return selectProcessTree(process.pid, stdout.split('\n').flatMap(parseRow))
}

const parseRow = (line: string): readonly ProcessRow[] => {
  const [, pid, parent, kilobytes, time = '', command = ''] =
    line.match(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s+(.*)$/) ?? []
  if (!pid) return []
  // "1-02:03:04" with days, or "2:03.45".
  const [days, clock] = time.includes('-') ? time.split('-') : ['0', time]
  const seconds = (clock ?? '').split(':').reduce((sum, part) => sum * 60 + Number(part), 0)
  return [
    {
      pid: Number(pid),
      parent: Number(parent),
      memoryBytes: Number(kilobytes) * 1024,
      processorMs: (Number(days) * 86_400 + seconds) * 1000,
      command,
    },
  ]
}

const selectProcessTree = <Row extends Pick<ProcessRow, 'pid' | 'parent'>>(
  pid: number,
  rows: readonly Row[],
): readonly Row[] => {
  const children = Map.groupBy(rows, row => row.parent)
  const withChildren = (row: Row): readonly Row[] => [
    row,
    ...(children.get(row.pid) ?? []).flatMap(withChildren),
  ]
  return rows.filter(row => row.pid === pid).flatMap(withChildren)
}

const typeOf = ({ pid, command }: ProcessRow): ProcessUse['type'] => {
  if (pid === process.pid) return 'main'
  if (command.includes('--type=renderer')) return 'renderer'
  return command.includes('--type=gpu-process') ? 'gpu' : 'utility'
}
