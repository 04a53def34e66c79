// The notices that the desktop shows outside the application's windows. Only a Linux desktop offers a way to show
// them; everywhere else they count as unsupported.

import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import { Variant } from '@jellybrick/dbus-next'
import type { Log } from '#shared/types/log.ts'
import { ICON_FILE } from './process/app-facts.ts'
import type { MessageBus } from './system/message-bus.ts'

export type Notice = Readonly<{
  title: string
  body: string
  /** What Windows shows in place of both. */
  toastXml?: string
  /** Also later, from the desktop's list of earlier notices where that allows it. */
  clicked(): void
  /** It was never shown, or the desktop has forgotten it. No click can follow. */
  failed(): void
}>

export type Notifications = Readonly<{
  /** False until the desktop has answered, which it is asked at the start. */
  isSupported(): boolean
  /** Answers how to withdraw the notice, at any moment. */
  show(notice: Notice): () => void
  /** Settles when the desktop has got whatever was shown or withdrawn until now, or takes too long. */
  settle(): Promise<void>
  close(): void
}>

export type NotificationsOptions = Readonly<{
  sessionBus: MessageBus
  applicationName: string
  /** The name of the application's desktop file, without its ending. */
  desktopEntry: string
  /** Some desktops show it on a button. */
  readClickLabel(): string
  log: Log
}>

const SERVICE = {
  destination: 'org.freedesktop.Notifications',
  path: '/org/freedesktop/Notifications',
  interface: 'org.freedesktop.Notifications',
  // While the user logs in, or when it starts only now, it is slow. What it shows in the end can still be clicked.
  timeoutMs: 60_000,
}
/** A quit waits for it. */
const SETTLE_LIMIT_MS = 2000
const THE_BUS = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}
const UNTIL_THE_DESKTOP_TAKES_IT_AWAY = -1
/** No theme of icons knows the application by name. */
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

  /** Some services end when they have nothing to show, and the bus starts them again for the next notice. */
  const noteEnd = async (): Promise<void> => {
    const forgotten = [...shown.values()]
    shown.clear()
    for (const notice of forgotten) notice.failed()
    const [names] = await sessionBus.call({ ...THE_BUS, member: 'ListActivatableNames' })
    if (!Array.isArray(names) || !names.includes(SERVICE.destination)) capabilities = undefined
  }

  const noteOwner = (name: unknown, _before: unknown, owner: unknown): void => {
    if (name !== SERVICE.destination) return
    const change = owner === '' ? noteEnd() : readCapabilities()
    change.catch(noteMissing)
  }
  const noteMissing = (error: unknown): void => {
    capabilities = undefined
    log.info('[Notifications] The desktop shows none', { reason: error })
  }

  // The service tells every program of every click. In one go with the answer that brings our id, the click would be
  // heard first.
  const noteClick = (id: unknown): void => void setImmediate(() => shown.get(Number(id))?.clicked())

  const start = async (): Promise<void> => {
    const ownerChange = { interface: THE_BUS.interface, member: 'NameOwnerChanged' }
    await sessionBus.onSignal(ownerChange, noteOwner, closed.signal)
    const click = { interface: SERVICE.interface, member: 'ActionInvoked' }
    await sessionBus.onSignal(click, noteClick, closed.signal)
    await readCapabilities()
  }
  start().catch(noteMissing)

  const follow = (work: Promise<unknown>): void => {
    const ended = work.catch(() => undefined).finally(() => underWay.delete(ended))
    underWay.add(ended)
  }

  const allAnswered = async (): Promise<void> => {
    // A notice that is withdrawn before its id is known is closed only after the first answer.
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
      body: [
        applicationName,
        0,
        ICON,
        ...words,
        ['default', readClickLabel()],
        hints,
        UNTIL_THE_DESKTOP_TAKES_IT_AWAY,
      ],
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

/** The bus ends the connection of whoever sends a zero in a text. */
const withoutControls = (text: string): string => text.replace(/[^\P{Cc}\t\n]/gu, '')

const escapeMarkup = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
