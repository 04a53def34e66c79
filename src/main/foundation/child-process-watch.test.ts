/*
 * Runs the watch against an ordinary event emitter and a log that collects its lines as text.
 * Events go in through the emitter, and the collected lines show both the level and the exact
 * wording.
 */
import { EventEmitter } from 'node:events'
import { expect, test } from 'vitest'
import type { ChildProcessEnd } from '#platform/browser/child-processes.ts'
import { toLogLine } from '#shared/log-line.ts'
import type { Log, LogWriter } from '#shared/types/log.ts'
import { installChildProcessWatch } from './child-process-watch.ts'

test('a failed process is logged as a warning, and a finished one is not', () => {
  const lines: string[] = []
  // Puts the level before each line, so one comparison covers level and text.
  const writer =
    (level: string) =>
    (...words: Parameters<LogWriter>) =>
      void lines.push(`${level} ${toLogLine(...words)}`)
  const log: Log = {
    debug: writer('debug'),
    info: writer('info'),
    warn: writer('warn'),
    error: writer('error'),
  }
  const events = new EventEmitter()
  const stop = installChildProcessWatch(
    {
      on: (name, listener) => {
        events.on(name, listener)
        // The watch hands this function back as its own `stop`.
        return () => void events.off(name, listener)
      },
    },
    log,
  )
  const end = (details: Partial<ChildProcessEnd>) =>
    events.emit('childProcessEnded', { type: 'utility', reason: 'clean-exit', exitCode: 0, ...details })
  end({ name: 'Network', serviceName: 'network.Service' })
  end({ type: 'renderer', reason: 'killed', exitCode: 9 })
  stop()
  // Sent after the stop, so it must add no third line below.
  end({})
  expect(lines).toEqual([
    'info [ChildProcess] child_process_gone type:utility name:Network service_name:network.Service reason:clean-exit exit_code:0',
    'warn [ChildProcess] child_process_gone type:renderer name:- service_name:- reason:killed exit_code:9',
  ])
})
