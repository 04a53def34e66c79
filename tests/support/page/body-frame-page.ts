// A page with only the reading frame. `body-frame-window.ts` builds and operates it.

import '#renderer/styles/all.css'
import { createApp, h, shallowRef } from 'vue'
import { getEmailThemeColors } from '#renderer/core/html/email-colors.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import EmailBodyFrame from '#renderer/mail/email-body-frame.vue'
import { buildFrameDocument } from '#renderer/mail/reader/body/frame-document.ts'
import { buildInlineAttachmentMaps } from '#renderer/mail/useEmailBodyInteractions.ts'
import type { EmailRow } from '#shared/types/email.ts'

type ShownMail = Pick<EmailRow, 'id' | 'accountId' | 'htmlBody' | 'textBody' | 'attachments'> &
  Readonly<{ loadRemoteImages?: boolean }>

/**
 * Stays undefined until the first `show`, and until then `renderFrame` draws nothing. A new object
 * is assigned for each mail, which makes Vue draw again, since a shallow ref does not notice
 * changes inside its value.
 */
const shown = shallowRef<Readonly<{ mail: ShownMail; onLoaded(): void }>>()
/**
 * Filled by the frame's handlers and the key listener in order of arrival. `takeEvents` empties it
 * in place.
 */
const events: unknown[][] = []
let loadedTheme: string | null | undefined

/**
 * Builds a handler that stores the event's name, and its payload unless that is undefined:
 * `record('link-click')` called with `x` adds `['link-click', x]`.
 */
const record = (name: string) => (payload?: unknown) =>
  void events.push(payload === undefined ? [name] : [name, payload])

const renderFrame = () => {
  if (!shown.value) return null
  const { mail, onLoaded } = shown.value
  const { images, downloads } = buildInlineAttachmentMaps(mail)
  return h(EmailBodyFrame, {
    htmlBody: mail.htmlBody,
    textBody: mail.textBody,
    loadRemoteImages: mail.loadRemoteImages,
    inlineImages: images,
    inlineDownloads: downloads,
    onRemoteImagesBlocked: record('remote-images-blocked'),
    onLinkClick: record('link-click'),
    onAttachmentDownload: record('attachment-download'),
    onImageClick: record('image-click'),
    onThreadFileClick: record('thread-file-click'),
    // The theme is read before `onLoaded` settles the promise of `show`, so a caller that has
    // awaited `show` can rely on `hasLoadedTheme`.
    onFrameLoaded: () => {
      events.push(['frame-loaded'])
      loadedTheme = findInFrame('html')?.getAttribute('data-theme')
      onLoaded()
    },
  })
}

// Handles a key as a shortcut of the application would.
addEventListener('keydown', event => {
  // `code` names the physical key, so the check does not depend on the keyboard layout or on
  // Shift. The recorded `key` does depend on them.
  if (event.code !== 'KeyJ') return
  events.push(['key', event.key, event.shiftKey])
  event.preventDefault()
})

/**
 * Returns null if nothing matches, but throws if there is no frame. The method is taken from the
 * prototype because an element of the mail with a name such as `querySelector` can hide the
 * document's own method.
 */
const findInFrame = (selector: string): Element | null => {
  const frameDocument = document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument
  return Document.prototype.querySelector.call(frameDocument, selector)
}

/**
 * Computes the relative luminance of an sRGB colour whose channels run from 0 to 255. A fourth
 * number, the alpha value, is ignored. For `rgb(128, 128, 128)` each channel is 0.502, which
 * becomes about 0.216 when linear, and so does the sum, because the three weights add up to 1.
 */
const readLuminance = (color: string): number => {
  const channels = (color.match(/[\d.]+/g) ?? []).map(channel => Number(channel) / 255)
  const [r = 0, g = 0, b = 0] = channels.map(c => (c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4))
  return 0.2126 * r + 0.7152 * g + 0.0722 * b
}

/**
 * Climbs from the element to the first ancestor whose background is not fully transparent. Above
 * the root of the mail there is no parent, so the colour of the pane behind the frame counts.
 */
const findBackground = (element: Element | null): string => {
  const { backgroundColor } = getComputedStyle(element ?? pane)
  return element && backgroundColor === 'rgba(0, 0, 0, 0)'
    ? findBackground(element.parentElement)
    : backgroundColor
}

/**
 * Puts the lighter colour on top, so the order of text and background does not matter. Black on
 * white gives (1 + 0.05) / (0 + 0.05) = 21, equal colours give 1.
 */
const measureContrast = (element: Element): number => {
  const luminances = [getComputedStyle(element).color, findBackground(element)].map(readLuminance)
  return (Math.max(...luminances) + 0.05) / (Math.min(...luminances) + 0.05)
}

/**
 * Considers elements that begin with text of their own. If the first child is an element, its
 * `nodeValue` is null and the parent is left out, so wrappers are not reported for the text inside
 * them.
 */
const listTextsBelowContrast = (least: number) =>
  [...(findInFrame('body')?.querySelectorAll(':not(style)') ?? [])]
    .filter(element => element.firstChild?.nodeValue?.trim() && measureContrast(element) < least)
    .map(element => element.textContent)

/** Returns the milliseconds from a stored body to the text of the dark frame. */
const measurePipeline = (htmlBody: string): number => {
  // The clock starts before the attachment maps are built, so their cost is part of the result.
  const start = performance.now()
  const { images, downloads } = buildInlineAttachmentMaps({ id: 'mail', accountId: 'account', htmlBody })
  buildFrameDocument(
    {
      htmlBody,
      inlineImages: images,
      inlineDownloads: downloads,
      imagePlaceholder: '',
      locale: 'en-US',
      loadRemoteImages: false,
    },
    { theme: 'dark', colors: getEmailThemeColors(true), font: '' },
  )
  return performance.now() - start
}

Object.assign(window, {
  measurePipeline,
  findInFrame,
  listTextsBelowContrast,
  // Settles when the frame reports that it has loaded. Later loads of the same mail call the
  // resolver again, which has no effect on a settled promise.
  show: (mail: ShownMail) =>
    new Promise<void>(onLoaded => {
      shown.value = { mail, onLoaded }
    }),
  // Also true while no mail is shown, as there is no frame to wait for.
  hasLoadedTheme: (theme: string) => !shown.value || loadedTheme === theme,
  takeEvents: () => events.splice(0),
  /** Returns the position in the window of the middle of an element in the mail. */
  locate(selector: string) {
    const element = findInFrame(selector)
    // Scrolling comes before measuring, because it changes the rectangle. With `nearest`, an
    // element that is already in view does not move.
    Element.prototype.scrollIntoView.call(element, { block: 'nearest' })
    const { x, y, width, height } = Element.prototype.getBoundingClientRect.call(element)
    return [x + width / 2, y + height / 2]
  },
})

/**
 * The pane must exist before the app is mounted, and `findBackground` falls back to its colour.
 */
const pane = document.body.appendChild(document.createElement('div'))
pane.style.cssText = 'position: fixed; inset: 0; background: var(--color-bg-page)'
createApp(renderFrame).use(i18n).mount(pane)
