// Each store of the database thread as an ordinary object whose operations answer a promise. The types follow from
// the stores: an operation that is renamed there fails the type check at every caller.

import type { DbStores } from '#db-worker/db-stores.ts'
import type { DbWorkerClient } from './worker-client.ts'

type AnyOperation = (...args: never[]) => unknown

export type RemoteStore<Store> = {
  readonly [Name in keyof Store as Store[Name] extends AnyOperation ? Name : never]: Store[Name] extends (
    ...args: infer Arguments
  ) => infer Result
    ? (...args: Arguments) => Promise<Awaited<Result>>
    : never
}

type StoreNamed<Name extends string> = DbStores extends Readonly<Record<Name, infer Store>> ? Store : object

/** Members of the mail store's proxy that are not forwarded to the store on the thread. */
type LocalMembers = Readonly<{
  __proxyMarker: 'SqliteStorageProxy'
  /** Always undefined, because the connection lives on the thread. */
  handle: undefined
  isOpen: boolean
  open(userId?: string): Promise<void>
  close(): Promise<void>
  deleteDatabase(): Promise<void>
  /** Does nothing here, like `setFolderResolver`: the thread wires both itself. */
  setOpQueueOverlay(): void
  setFolderResolver(): void
  setOnEmailsWritten(callback: (() => void) | undefined): void
}>

export type RemoteFileStore<Store> = Omit<RemoteStore<Store>, keyof LocalMembers> & LocalMembers

export type SqliteStorageProxy = RemoteFileStore<StoreNamed<'sqlite'>>
export type OpQueueStorageProxy = RemoteStore<StoreNamed<'opqueue'>>
export type SegmentStoreProxy = RemoteStore<StoreNamed<'segment'>>
export type CalendarStorageProxy = RemoteStore<StoreNamed<'calendar'>>

export const createOpQueueStorageProxy = (client: DbWorkerClient): OpQueueStorageProxy =>
  createForwardingProxy({}, (name, args) => client.call('opqueue', name, args))

export const createSegmentStoreProxy = (client: DbWorkerClient): SegmentStoreProxy =>
  createForwardingProxy({}, (name, args) => client.call('segment', name, args))

export const createCalendarStorageProxy = (client: DbWorkerClient): CalendarStorageProxy =>
  createForwardingProxy({}, (name, args) => client.call('calendar', name, args))

export const createSqliteStorageProxy = (client: DbWorkerClient): SqliteStorageProxy => {
  const local = mailStoreMembers(client)
  return createForwardingProxy(local, (name, args) =>
    local.isOpen
      ? client.call('sqlite', name, args)
      : Promise.reject(new Error(`[SqliteStorage] storage not open method:${name}`)),
  )
}

const mailStoreMembers = (client: DbWorkerClient): LocalMembers => {
  let opened = false
  let removeListener: (() => void) | undefined
  const setOnEmailsWritten = (callback: (() => void) | undefined): void => {
    removeListener?.()
    removeListener = callback && client.onEmailsWritten(callback)
  }
  return {
    __proxyMarker: 'SqliteStorageProxy',
    handle: undefined,
    get isOpen() {
      return opened && !client.isTerminated
    },
    async open(userId = 'default') {
      await client.init(userId)
      opened = true
    },
    async close() {
      await client.closeDb()
      opened = false
      setOnEmailsWritten(undefined)
    },
    async deleteDatabase() {
      await client.deleteDb()
      opened = false
    },
    setOpQueueOverlay() {},
    setFolderResolver() {},
    setOnEmailsWritten,
  }
}

/** Names that never become calls. They are read when a proxy is awaited, printed or made into JSON. */
const NEVER_FORWARDED: ReadonlySet<string> = new Set(['then', 'catch', 'finally', 'constructor', 'toJSON'])

type Forward = (name: string, args: readonly unknown[]) => Promise<unknown>

const createForwardingProxy = <Proxied extends object>(local: object, forward: Forward): Proxied =>
  new Proxy(local, {
    get: (target, name) => {
      if (Object.hasOwn(target, name)) return Reflect.get(target, name)
      if (typeof name === 'symbol' || NEVER_FORWARDED.has(name)) return undefined
      return (...args: readonly unknown[]) => forward(name, args)
    },
  }) as Proxied
