// Opens a window's stores in Node, connected to the real handlers of a mailbox service. For files named
// `*.store.test.ts`.

import { createPinia, disposePinia, type Pinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import { mailHandlers } from '#main/app/bridge/mail/mail-handlers.ts'
import type { HandlersOf } from '#main/app/bridge/registrar.ts'
import { dismissAllToasts, dismissToast, useAppToast } from '#renderer/core/toasts.ts'
import type { aiTable } from '#shared/bridge/ai.ts'
import type { calendarTable } from '#shared/bridge/calendar.ts'
import type { emailBrainTable } from '#shared/bridge/email-brain.ts'
import type { mailTable } from '#shared/bridge/mail.ts'
import type { nativeAgentTable } from '#shared/bridge/native-agent.ts'
import {
  channelOf,
  type EventName,
  type NamespaceTable,
  type OperationName,
  type PayloadOf,
} from '#shared/bridge/table.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { LogoutReason } from '#shared/types/session.ts'
import type { InboxAction } from '#shared/types/window-start.ts'
import { afterUse } from '../after-use.ts'
import { createTestWindow } from '../app/test-window.ts'
import { type createMailbox, USER } from '../mailbox/open-mailbox.ts'
import { createSharedPageHost } from '../memory-host.ts'
import { createMemoryStorage } from '../memory-storage.ts'

type World = Pick<Awaited<ReturnType<typeof createMailbox>>, 'api' | 'service' | 'pushListeners'> &
  Readonly<{
    agentHandlers?: Partial<HandlersOf<'nativeAgent'>>
    calendarHandlers?: Partial<HandlersOf<'calendar'>>
    brainHandlers?: Partial<HandlersOf<'emailBrain'>>
  }>

/** Replaces a call. `answer` calls the real handler. */
type Interceptor = (answer: () => Promise<unknown>, ...args: unknown[]) => unknown

/**
 * Opens the stores: `openStores(await openQuietMailbox())`, then `useEmailStore()`. Calls and events are copied, as
 * between two processes.
 */
export const openStores = ({
  api,
  service,
  pushListeners,
  agentHandlers = {},
  calendarHandlers = {},
  brainHandlers = {},
}: World) => {
  service.markSessionRestoreComplete()
  const { window } = createTestWindow()
  let userId: string | null = USER
  let hasNewMail = false
  const handlers = new Map<string, (...args: never[]) => unknown>([
    ['authGetSession', () => userId && { dorovId: userId }],
    ['configGetHasNewMail', () => hasNewMail],
    [
      'configSetHasNewMail',
      (value: boolean) => {
        hasNewMail = value
        return true
      },
    ],
  ])
  const offer = (namespace: string, offered: object): void => {
    for (const [name, handler] of Object.entries(offered))
      handlers.set(channelOf(namespace, name), (...args) =>
        Reflect.apply(handler, undefined, [window, ...args]),
      )
  }
  offer('mail', mailHandlers({ emailApi: api, mailService: service }))
  offer('nativeAgent', agentHandlers)
  offer('calendar', calendarHandlers)
  offer('emailBrain', brainHandlers)

  const calls: Readonly<{ channel: string; args: readonly unknown[] }>[] = []
  const interceptors = new Map<string, Interceptor>()
  let runningHandlers = 0
  const { host, push, wouldQuitLoseWords } = createSharedPageHost(async (channel, args) => {
    calls.push({ channel, args })
    const answer = async () => {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`No handler for ${channel}`)
      runningHandlers++
      try {
        return await handler(...(args as never[]))
      } finally {
        runningHandlers--
      }
    }
    const interceptor = interceptors.get(channel)
    return interceptor ? interceptor(answer, ...args) : answer()
  })
  pushListeners.add((name, payload) => push(channelOf('mail', name), payload))

  vi.stubGlobal(BRIDGE_GLOBAL, createPageApi(host))
  vi.stubGlobal('localStorage', createMemoryStorage())
  keepToasts()
  const pinias: Pinia[] = []
  const createStores = () => {
    const pinia = createPinia()
    pinias.push(pinia)
    setActivePinia(pinia)
  }
  createStores()
  afterUse(() => {
    pinias.forEach(disposePinia)
    dismissAllToasts()
    vi.unstubAllGlobals()
  })

  const operationsOf = <Table extends NamespaceTable>(namespace: string) => {
    /** Intercepts the window's calls of one handler, until the returned function is called. */
    const intercept = (operation: OperationName<Table>, interceptor: Interceptor): (() => void) => {
      const channel = channelOf(namespace, String(operation))
      interceptors.set(channel, interceptor)
      return () => void interceptors.delete(channel)
    }
    return {
      intercept,

      /**
       * Holds the answer to the next call back until `release`. The call itself runs at once, and then `answered`
       * resolves.
       */
      holdNext(operation: OperationName<Table>) {
        const [answered, released] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
        const stop = intercept(operation, async answer => {
          stop()
          const result = await answer()
          answered.resolve()
          await released.promise
          return result
        })
        return { answered: answered.promise, release: () => released.resolve() }
      },

      /** Returns the first argument of each call so far. */
      callsOf: (operation: OperationName<Table>): readonly unknown[] =>
        calls
          .filter(({ channel }) => channel === channelOf(namespace, String(operation)))
          .map(({ args }) => args[0]),

      /** Pushes an event, beside those of the service itself. */
      push: <Name extends EventName<Table>>(name: Name, payload: PayloadOf<Table[Name]>) =>
        push(channelOf(namespace, String(name)), payload),
    }
  }

  return {
    ...operationsOf<typeof mailTable>('mail'),
    agent: operationsOf<typeof nativeAgentTable>('nativeAgent'),
    ai: operationsOf<typeof aiTable>('ai'),
    calendar: operationsOf<typeof calendarTable>('calendar'),
    brain: operationsOf<typeof emailBrainTable>('emailBrain'),

    /** Tells whether all calls of the window have ended. A held answer counts as ended. */
    isIdle: () => runningHandlers === 0,

    wouldQuitLoseWords,

    pushInboxAction: (action: InboxAction) => push(channelOf('inbox', 'onAction'), action),

    /** Returns the name and properties of each usage event so far. */
    usageEvents: () =>
      calls.filter(({ channel }) => channel === channelOf('tracking', 'event')).map(({ args }) => args),

    toastTexts: (): readonly string[] => useAppToast().toasts.value.map(({ text }) => text),

    /** Creates new stores, which keep only what is stored on the device. */
    restartWindow: createStores,

    /** Signs out in the window only, as `signIn` signs in. The mailbox stays open. */
    signOut(reason: LogoutReason = 'user_initiated'): void {
      userId = null
      push(channelOf('auth', 'onLoggedOut'), { reason })
    },
    signIn(nextUserId: string): void {
      userId = nextUserId
    },
  }
}

/** Keeps toasts open until they are closed. Otherwise they could close before a slow machine has checked them. */
const keepToasts = (): void => {
  const startTimer = globalThis.setTimeout
  vi.stubGlobal('setTimeout', (...timer: Parameters<typeof setTimeout>) =>
    timer[0] === dismissToast ? undefined : startTimer(...timer),
  )
}
