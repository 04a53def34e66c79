// The processes that the browser runs for the application's windows: what they use, and how they ended.

import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

type ProcessType = 'renderer' | 'gpu' | 'utility'

export type ChildProcessEnd = Readonly<{
  type: ProcessType
  name?: string
  serviceName?: string
  reason: 'clean-exit' | 'killed' | 'crashed'
  /** The signal's number where a signal ended the process, -1 where the browser does not tell. */
  exitCode: number
}>

export type ProcessUse = Readonly<{
  type: 'main' | ProcessType
  memoryBytes: number
  /** Of one core, since the reading before. The system counts whole seconds: good for readings a minute apart. */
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

/** The browser tells the end of its helpers only in the text that it prints. */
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
 * Tells what this process and all that run below it use. The answer is at once there, because it is what the call
 * before has started to read; it is empty at first, and always where the system has no list.
 */
export const openProcessMeter = (): (() => readonly ProcessUse[]) => {
  let latest: readonly ProcessUse[] = []
  let processorMs = new Map<number, number>()
  // The first reading counts from the start of this process, as the system does.
  let readAt = 0

  const read = async () => {
    const rows = selectProcessTree(process.pid, await listProcesses())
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

const listProcesses = async (): Promise<readonly ProcessRow[]> => {
  try {
    const columns = ['-Aww', '-o', 'pid=,ppid=,rss=,time=,args=']
    const { stdout } = await promisify(execFile)('ps', columns, { maxBuffer: 64 * 1024 * 1024 })
    return stdout.split('\n').flatMap(parseRow)
  } catch {
    return []
  }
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

const selectProcessTree = (pid: number, rows: readonly ProcessRow[]): readonly ProcessRow[] => {
  const children = Map.groupBy(rows, row => row.parent)
  const withChildren = (row: ProcessRow): readonly ProcessRow[] => [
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
