// The code that runs in the embedded page. The functions are sent there as source text, so they use nothing from
// outside.

import type { PageCaller } from '#shared/bridge/page-caller.ts'

type Frame = Readonly<{ top: unknown; parent: unknown }>

type PageGlobal = Frame &
  EventTarget &
  Readonly<{
    location: Readonly<{ pathname: string }>
    document: Readonly<{ createElement(name: string): EventTarget }>
    FocusEvent: new (type: string, options: Readonly<{ relatedTarget: EventTarget }>) => Event
  }>

/** Whether this frame is the embedded page itself, not a frame inside it. */
export const isEmbeddedPage = (frame: Frame): boolean => frame !== frame.top && frame.parent === frame.top

/**
 * Keeps the page from leaving its origins, and reports where it wanted to go. Forbidden requests are refused anyway,
 * but some addresses the browser refuses first, and puts its own error page into the frame. So the navigation must not
 * even begin.
 */
export const stayOnOrigins = (isPage: (frame: Frame) => boolean, origins: readonly string[]): void => {
  type Departure = Event & Readonly<{ destination: Readonly<{ url: string }> }>
  type Click = Event & Readonly<{ button: number } & Record<'ctrlKey' | 'metaKey' | 'shiftKey', boolean>>
  type Element = Readonly<{ localName?: string; href?: unknown }>
  const page = globalThis as unknown as Frame &
    EventTarget &
    Readonly<{
      navigation: EventTarget
      reportDeparture(address: string): void
      reportNewWindow(address: string): void
    }>
  if (!isPage(page)) return

  // For such a click the browser opens a window itself, whatever the page may do, and that window is closed at once.
  const openOutside = (event: Event): void => {
    const { button, ctrlKey, metaKey, shiftKey, defaultPrevented } = event as Click
    // The right button opens a menu.
    if (defaultPrevented || button === 2 || !(button === 1 || ctrlKey || metaKey || shiftKey)) return
    const link = (event.composedPath() as Element[]).find(({ localName }) => localName === 'a')
    if (!link?.href || typeof link.href !== 'string') return
    event.preventDefault()
    page.reportNewWindow(link.href)
  }
  page.addEventListener('click', openOutside)
  page.addEventListener('auxclick', openOutside)
  page.navigation.addEventListener('navigate', event => {
    const { url } = (event as Departure).destination
    if (url.startsWith('http') && origins.includes(new URL(url).origin)) return
    event.preventDefault()
    page.reportDeparture(url)
  })
}

/** Gives the page its bridge. Runs in the page's own world; `relayMessages` is the other end of the line. */
export const connectEmbeddedPage = (
  isPage: (frame: Frame) => boolean,
  isOfferedTo: (path: string) => boolean,
  runBridgeScript: (caller: PageCaller) => void,
): void => {
  const page = globalThis as unknown as PageGlobal
  if (!isPage(page) || !isOfferedTo(page.location.pathname)) return

  const line = page.document.createElement('i')
  const calls = new Map<number, PromiseWithResolvers<unknown>>()
  let lastCall = 0

  line.addEventListener('in', event => {
    // Tells the other side that the message has arrived.
    event.preventDefault()
    const { id, answer, failure } = JSON.parse((event as CustomEvent<string>).detail)
    const call = calls.get(id)
    calls.delete(id)
    if (failure === undefined) call?.resolve(answer)
    else call?.reject(new Error(failure))
  })
  page.dispatchEvent(new page.FocusEvent('page-line', { relatedTarget: line }))

  runBridgeScript({
    call(channel, argument) {
      const id = ++lastCall
      const call = Promise.withResolvers<unknown>()
      calls.set(id, call)
      const detail = JSON.stringify({ id, channel, argument })
      line.dispatchEvent(new CustomEvent('out', { detail }))
      return call.promise
    },
  })
}
