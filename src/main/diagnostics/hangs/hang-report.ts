// Writes one file for each hang. A diagnostic bundle contains the newest ones.

import { mkdir, readdir, rm, writeFile } from 'node:fs/promises'
import { freemem, totalmem } from 'node:os'
import { join } from 'node:path'
import { envProvider } from '#main/foundation/env-provider.ts'
import { toMib } from '#main/foundation/to-mib.ts'
import type { StackFrame, ThreadStacks } from '#platform/thread-stacks.ts'
import { ANR_REPORT_KEEP, ANR_REPORT_PREFIX, capFrames, getDiagnosticsDir } from '../watch-rules.ts'

type Facts = Readonly<Record<string, unknown>>

export type AnrReportInput = Readonly<{
  ctx: 'main' | 'renderer'
  /** -1 while a window still hangs. */
  durationMs: number
  /** True when the hang had not ended yet. */
  ongoing?: boolean
  /** The stack of the main thread. */
  frames?: readonly StackFrame[]
  /** The stacks of all threads, by their names. */
  threads?: ThreadStacks
  /** The stack of a window's page. */
  stackText?: string
  /** How long a page was silent: in real time, and as its user experienced it. */
  waitedMs?: number
  waitedActiveMs?: number
  power?: Facts
  pressure?: Facts
}>

/** Returns the name of the new file. */
export const writeAnrReport = async (input: AnrReportInput): Promise<string> => {
  const folder = getDiagnosticsDir()
  await mkdir(folder, { recursive: true })
  const timestamp = new Date().toISOString()
  const name = `${ANR_REPORT_PREFIX}${timestamp.replace(/[:.]/g, '-')}-${input.ctx}.json`
  await writeFile(join(folder, name), JSON.stringify(describeHang(input, timestamp), undefined, 2))
  await removeOldReports(folder)
  return name
}

const describeHang = (input: AnrReportInput, timestamp: string) => {
  const { ctx, durationMs, ongoing = false, frames, threads, stackText = null } = input
  const main = frames && capFrames(frames)
  const { heapUsed, rss } = process.memoryUsage()
  return {
    timestamp,
    app: {
      version: envProvider.appVersion,
      environment: envProvider.environmentName,
      channel: envProvider.channelName,
    },
    anr: {
      ctx,
      durationMs: Math.round(durationMs),
      ongoing,
      frames: main?.frames ?? null,
      framesTruncated: main?.cut ?? 0,
      threads: threads ? describeThreads(threads) : null,
      stackText,
      waitedMs: toWholeMs(input.waitedMs),
      waitedActiveMs: toWholeMs(input.waitedActiveMs),
    },
    power: input.power ?? null,
    pressure: input.pressure ?? null,
    envelope: {
      heapUsedMb: toMib(heapUsed),
      rssMb: toMib(rss),
      sysFreeMb: toMib(freemem()),
      totalMemMb: toMib(totalmem()),
      uptimeS: Math.floor(process.uptime()),
    },
  }
}

const describeThreads = (threads: ThreadStacks) =>
  Object.fromEntries(
    Object.entries(threads).map(([name, all]) => {
      const { frames, cut: truncated } = capFrames(all)
      return [name, { frames, truncated }]
    }),
  )

/** Keeps the newest reports. Their names sort by time. */
const removeOldReports = async (folder: string): Promise<void> => {
  const reports = (await readdir(folder))
    .filter(name => name.startsWith(ANR_REPORT_PREFIX) && name.endsWith('.json'))
    .toSorted()
  // A file that cannot be deleted now is tried again after the next hang.
  await Promise.allSettled(reports.slice(0, -ANR_REPORT_KEEP).map(name => rm(join(folder, name))))
}

const toWholeMs = (ms: number | undefined): number | null => (ms === undefined ? null : Math.round(ms))
