// Intents, with which mail and calendar ask each other for something without knowing each other.

import { type InjectionKey, inject } from 'vue'
import { getLogger } from '../logger.ts'

type IntentTarget = 'mail' | 'calendar'

export type ShellIntent = Readonly<{
  /** A dotted name that begins with the target, such as "mail.composeTo". */
  kind: string
  target: IntentTarget
  /** The data of the intent. Its fields depend on the kind. */
  payload: Readonly<Record<string, unknown>>
}>

type Consumer = (intent: ShellIntent) => void

export type ShellIntentBus = Readonly<{
  /** Hands the intent to the consumer of its target, as soon as there is one. */
  post(intent: ShellIntent): void
  /** Registers a consumer in place of the one before. Returns how to stop. */
  register(target: IntentTarget, consumer: Consumer): () => void
}>

const log = getLogger('ShellIntents')

export const SHELL_INTENT_BUS_KEY: InjectionKey<ShellIntentBus> = Symbol('shellIntentBus')

export const createShellIntentBus = (): ShellIntentBus => {
  const consumers = new Map<IntentTarget, Consumer>()
  let waiting: readonly ShellIntent[] = []
  return {
    post(intent) {
      const consumer = consumers.get(intent.target)
      if (consumer) return consumer(intent)
      log.info(`[ShellIntents] Intent buffered kind:${intent.kind} target:${intent.target}`)
      waiting = [...waiting, intent]
    },
    register(target, consumer) {
      consumers.set(target, consumer)
      const isForTarget = (intent: ShellIntent) => intent.target === target
      const kept = waiting.filter(isForTarget)
      waiting = waiting.filter(intent => !isForTarget(intent))
      for (const intent of kept) consumer(intent)
      return () => {
        if (consumers.get(target) === consumer) consumers.delete(target)
      }
    },
  }
}

/** Used in windows without mail and calendar, where nobody will ever take an intent. */
const NO_BUS: ShellIntentBus = {
  post: ({ kind }) => log.info(`[ShellIntents] Intent dropped, nobody takes it in this window kind:${kind}`),
  register: () => () => {},
}

export const useShellIntents = (): ShellIntentBus => inject(SHELL_INTENT_BUS_KEY, NO_BUS)
