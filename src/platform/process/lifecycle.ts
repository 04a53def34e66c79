// Events and steps in the life of the process that the system or the user causes.

import { EventEmitter } from 'node:events'
import type { Log } from '#shared/types/log.ts'
import type { ChildProcessEnd } from '../browser/child-processes.ts'
import type { MessageBus } from '../system/message-bus.ts'

export type LifecycleEvents = {
  /** The user started the application again, or clicked its icon, while it runs. */
  activated: []
  /** The user logs out or the machine goes down. A quit request follows. */
  sessionEnding: []
  childProcessEnded: [end: ChildProcessEnd]
}

export type Lifecycle = Readonly<{
  on<Name extends keyof LifecycleEvents>(
    name: Name,
    listener: (...details: LifecycleEvents[Name]) => void,
  ): () => void
  /** Reports an event, for the parts of the runtime that notice it. */
  report<Name extends keyof LifecycleEvents>(name: Name, ...details: LifecycleEvents[Name]): void
  /**
   * Adds a step that has to be finished before the process ends. The newest comes first, so that each still finds what
   * it relies on; one that fails holds up no other.
   */
  beforeQuit(finish: () => Promise<void> | void): void
  /** Ends the process when all steps are finished, and resolves right before. Further calls change nothing. */
  quit(): Promise<void>
  isQuitting(): boolean
}>

const QUIT_SIGNALS = ['SIGTERM', 'SIGINT', 'SIGHUP'] as const

export const openLifecycle = (log: Log): Lifecycle => {
  const events = new EventEmitter<LifecycleEvents>()
  const steps: (() => Promise<void> | void)[] = []
  let quitting: Promise<void> | undefined

  const finishAll = async () => {
    for (let step = steps.pop(); step; step = steps.pop()) {
      try {
        await step()
      } catch (error) {
        log.error('[Lifecycle] A step of the quit failed, the next one follows', error)
      }
    }
    process.exit()
  }

  const lifecycle: Lifecycle = {
    on: (name, listener) => {
      events.on(name, listener as never)
      return () => void events.off(name, listener as never)
    },
    report: (name, ...details) => void events.emit(name, ...(details as never)),
    beforeQuit: finish => void steps.push(finish),
    quit: () => {
      quitting ??= finishAll()
      return quitting
    },
    isQuitting: () => quitting !== undefined,
  }

  for (const signal of QUIT_SIGNALS)
    process.on(signal, () => {
      log.info('[Lifecycle] Quit requested', { signal })
      if (signal === 'SIGHUP') lifecycle.report('sessionEnding')
      void lifecycle.quit()
    })
  return lifecycle
}

export const watchForShutdown = (systemBus: MessageBus, { report }: Lifecycle): void => {
  const shutdown = { interface: 'org.freedesktop.login1.Manager', member: 'PrepareForShutdown' }
  void systemBus.onSignal(shutdown, isStarting => {
    if (isStarting) report('sessionEnding')
  })
}
