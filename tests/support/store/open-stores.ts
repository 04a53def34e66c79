// The stores of a window in Node, joined to the real handlers of a mailbox service. For files named `*.store.test.ts`.

import { createPinia, disposePinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import { createPageApi } from '#bridge/page-api.ts'
import { mailHandlers } from '#main/app/bridge/mail/mail-handlers.ts'
import { dismissAllToasts, useAppToast } from '#renderer/core/toasts.ts'
import type { mailTable } from '#shared/bridge/mail.ts'
import { channelOf, type EventName, type OperationName, type PayloadOf } from '#shared/bridge/table.ts'
import { BRIDGE_GLOBAL } from '#shared/bridge/vedovud-bridge.ts'
import type { InboxAction } from '#shared/types/window-start.ts'
import { afterUse } from '../after-use.ts'
import { createTestWindow } from '../app/test-window.ts'
import { type createMailbox, USER } from '../mailbox/open-mailbox.ts'
import { createMemoryHost } from '../memory-host.ts'

type World = Pick<Awaited<ReturnType<typeof createMailbox>>, 'api' | 'service' | 'pushListeners'>
type MailTable = typeof mailTable
type MailOperation = OperationName<MailTable>

/** `answer` asks the real handler. */
type Interceptor = (answer: () => Promise<unknown>, ...args: unknown[]) => unknown

/** `openStores(await openQuietMailbox())`, then `useEmailStore()`. Calls and pushes cross as copies. */
export const openStores = ({ api, service, pushListeners }: World) => {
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
  for (const [name, handler] of Object.entries(mailHandlers({ emailApi: api, mailService: service })))
    handlers.set(channelOf('mail', name), (...args) => Reflect.apply(handler, undefined, [window, ...args]))

  const calls: Readonly<{ channel: string; args: readonly unknown[] }>[] = []
  const interceptors = new Map<string, Interceptor>()
  const { host, push } = createMemoryHost(async (channel, args) => {
    calls.push({ channel, args })
    const answer = async () => {
      const handler = handlers.get(channel)
      if (!handler) throw new Error(`No handler for ${channel}`)
      return handler(...(args as never[]))
    }
    const interceptor = interceptors.get(channel)
    return interceptor ? interceptor(answer, ...args) : answer()
  })
  pushListeners.add((name, payload) => push(channelOf('mail', name), payload))

  vi.stubGlobal(BRIDGE_GLOBAL, createPageApi(host))
  vi.stubGlobal('localStorage', createStorage())
  const pinia = createPinia()
  setActivePinia(pinia)
  afterUse(() => {
    disposePinia(pinia)
    dismissAllToasts()
    vi.unstubAllGlobals()
  })

  /** Stands between the window and one handler, until the function that it answers is called. */
  const intercept = (operation: MailOperation, interceptor: Interceptor): (() => void) => {
    interceptors.set(channelOf('mail', operation), interceptor)
    return () => void interceptors.delete(channelOf('mail', operation))
  }

  return {
    intercept,

    /** The next call runs at once, which settles `answered`. The window gets its answer after `release`. */
    holdNext(operation: MailOperation) {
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

    /** The first argument of each call so far. */
    callsOf: (operation: MailOperation): readonly unknown[] =>
      calls.filter(({ channel }) => channel === channelOf('mail', operation)).map(({ args }) => args[0]),

    /** Beside those that the service pushes by itself. */
    push: <Name extends EventName<MailTable>>(name: Name, payload: PayloadOf<MailTable[Name]>) =>
      push(channelOf('mail', name), payload),

    pushInboxAction: (action: InboxAction) => push(channelOf('inbox', 'onAction'), action),

    /** Name and properties of each usage event so far. */
    usageEvents: () =>
      calls.filter(({ channel }) => channel === channelOf('tracking', 'event')).map(({ args }) => args),

    toastTexts: (): readonly string[] => useAppToast().toasts.value.map(({ text }) => text),

    /** These two tell the window only: the mailbox stays open. */
    signOut(): void {
      userId = null
      push(channelOf('auth', 'onLoggedOut'), { reason: 'user_initiated' })
    },
    signIn(nextUserId: string): void {
      userId = nextUserId
    },
  }
}

const createStorage = (): Pick<Storage, 'getItem' | 'setItem' | 'removeItem'> => {
  const values = new Map<string, string>()
  return {
    getItem: key => values.get(key) ?? null,
    setItem: (key, value) => void values.set(key, value),
    removeItem: key => void values.delete(key),
  }
}
