// Shows notifications outside the application's windows. Only a Linux desktop offers a way to do this; everywhere else
// they count as unsupported.

import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { Variant } from '@jellybrick/dbus-next'
import type { Log } from '#shared/types/log.ts'
import { ICON_FILE } from './process/app-facts.ts'
import type { MessageBus } from './system/message-bus.ts'

export type Notice = Readonly<{
  title: string
  body: string
  /** What Windows shows instead of title and body. */
  toastXml?: string
  /** Called at a click, also later in the desktop's list of earlier notifications if it has one. */
  clicked(): void
  /** Called when the notification was never shown, or the desktop has forgotten it. No click can follow. */
  failed(): void
}>

export type Notifications = Readonly<{
  /** False until the desktop has answered the question that is asked at the start. */
  isSupported(): boolean
  /** Shows a notification. Returns how to withdraw it at any time. */
  show(notice: Notice): () => void
  /** Resolves when the desktop has received everything that was shown or withdrawn until now, or takes too long. */
  settle(): Promise<void>
  close(): void
}>

export type NotificationsOptions = Readonly<{
  sessionBus: MessageBus
  applicationName: string
  /** The name of the application's desktop file, without its ending. */
  desktopEntry: string
  /** The label of the click action, which some desktops show on a button. */
  readClickLabel(): string
  log: Log
}>

const SERVICE = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
  // The service is slow while the user logs in, or when it has to be started. What it shows in the end can still be
  // clicked.
  timeoutMs: 60_000,
}
/** How long `settle` may take, for which a quit waits. */
const SETTLE_LIMIT_MS = 2000
const THE_BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}
const DEFAULT_EXPIRY = -1
/** A file, because no icon theme knows the application by name. */
const ICON = pathToFileURL(ICON_FILE).href

export const openNotifications = (options: NotificationsOptions): Notifications => {
  const { sessionBus, applicationName, desktopEntry, readClickLabel, log } = options
  const closed = new AbortController()
  const shown = new Map<number, Notice>()
  const underWay = new Set<Promise<unknown>>()
  let capabilities: readonly unknown[] | undefined

  const readCapabilities = async (): Promise<void> => {
    const [answer] = await sessionBus.call({ ...SERVICE, member: 'GetCapabilities' })
    capabilities = Array.isArray(answer) ? answer : []
  }

  /**
   * Handles the end of the service. Some end when they have nothing to show, and the bus starts them again for the next
   * notification.
   */
  const handleServiceEnd = async (): Promise<void> => {
    const forgotten = [...shown.values()]
    shown.clear()
    for (const notice of forgotten) notice.failed()
    const [names] = await sessionBus.call({ ...THE_BUS, member: 'ListActivatableNames' })
    if (!Array.isArray(names) || !names.includes(SERVICE.destination)) capabilities = undefined
  }

  const handleOwnerChange = (name: unknown, _before: unknown, owner: unknown): void => {
    if (name !== SERVICE.destination) return
    const change = owner === '' ? handleServiceEnd() : readCapabilities()
    change.catch(reportUnavailable)
  }
  const reportUnavailable = (error: unknown): void => {
    capabilities = undefined
    log.info('[Notifications] The desktop shows none', { reason: error })
  }

  // The service reports every click to every program. Handled later, because a click that arrives together with the
  // answer with our id would be processed first.
  const handleClick = (id: unknown): void => void setImmediate(() => shown.get(Number(id))?.clicked())

  const start = async (): Promise<void> => {
    const ownerChange = { interface: THE_BUS.interface, member: 'NameOwnerChanged' }
    await sessionBus.onSignal(ownerChange, handleOwnerChange, closed.signal)
    const click = { interface: SERVICE.interface, member: 'ActionInvoked' }
    await sessionBus.onSignal(click, handleClick, closed.signal)
    await readCapabilities()
  }
  start().catch(reportUnavailable)

  const follow = (work: Promise<unknown>): void => {
    const ended = work.catch(() => undefined).finally(() => underWay.delete(ended))
    underWay.add(ended)
  }

  const allAnswered = async (): Promise<void> => {
    // A notification that is withdrawn before its id is known is closed only after the first answer.
    while (underWay.size > 0) await Promise.all(underWay)
  }

  const send = async ({ title, body }: Notice): Promise<number> => {
    const hints = {
      'desktop-entry': new Variant('s', desktopEntry),
      'sound-name': new Variant('s', 'message-new-instant'),
    }
    const hasMarkup = capabilities?.includes('body-markup')
    const words = [
      withoutControls(title),
      hasMarkup ? escapeMarkup(withoutControls(body)) : withoutControls(body),
    ]
    const [id] = await sessionBus.call({
      ...SERVICE,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [applicationName, 0, ICON, ...words, ['default', readClickLabel()], hints, DEFAULT_EXPIRY],
    })
    return Number(id)
  }

  const withdraw = (id: number): void => {
    shown.delete(id)
    follow(sessionBus.call({ ...SERVICE, member: 'CloseNotification', signature: 'u', body: [id] }))
  }

  return {
    isSupported: () => capabilities !== undefined,
    show(notice) {
      let knownId: number | undefined
      let isWithdrawn = false
      const sending = send(notice).then(
        id => {
          knownId = id
          if (isWithdrawn) withdraw(id)
          else shown.set(id, notice)
        },
        error => {
          log.warn('[Notifications] A notice was not shown', { reason: error })
          notice.failed()
        },
      )
      follow(sending)
      return () => {
        isWithdrawn = true
        if (knownId !== undefined) withdraw(knownId)
      }
    },
    settle: () => Promise.race([allAnswered(), pause(SETTLE_LIMIT_MS, undefined, { ref: false })]),
    close: () => closed.abort(),
  }
}

/** Removes control characters. The bus closes the connection of a program that sends a zero byte in a text. */
const withoutControls = (text: string): string => text.replace(/[^\P{Cc}\t\n]/gu, '')

const escapeMarkup = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
