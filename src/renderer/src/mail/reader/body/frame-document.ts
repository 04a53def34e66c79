// The whole document of the reading frame, as text.

import { applyDarkModeRewrite, showWrittenStyles } from '#renderer/core/html/dark-mode.ts'
import { disarmMarkup } from '#renderer/core/html/disarm-markup.ts'
import {
  getDocumentPart,
  getInlineStyle,
  listAttributes,
  removeElement,
  selectAll,
  setAttribute,
} from '#renderer/core/html/dom-access.ts'
import { limitDrawings } from '#renderer/core/html/drawings.ts'
import { type EmailThemeColors, getEmailThemeColors } from '#renderer/core/html/email-colors.ts'
import { OWN_MENTION_ATTRIBUTE } from '#renderer/core/html/mentions.ts'
import { readTextDirection } from '#renderer/core/html/text-direction.ts'
import { HELD_ADDRESS, replaceWebAddresses } from '#renderer/core/html/web-addresses.ts'
import { replaceSpans } from '#shared/mail/html-tags.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { buildEmailBodyContent, buildEmailBodyCsp, type EmailBodyOptions } from './body-content.ts'
import { fitPictures } from './fit-pictures.ts'

/** The id of the `body`. A mail could close any other element early, and its own ids all come later. */
export const BODY_ROOT_ID = 'vdv-body-root'

/** The cascade layer of the frame's own styles. */
export const FRAME_LAYER = 'vdv-frame'

/** On the root while the text is a translation. Tells from which side that is read. */
export const TRANSLATED_ATTRIBUTE = 'data-vdv-translated'

/** For the selector of pictures, such as logos, whose width follows from the height that the mail gives. */
export const ONLY_HEIGHT = '[height]:not([width], [style*="width"])'

export type FrameLook = Readonly<{
  theme: 'light' | 'dark'
  colors: EmailThemeColors
  /** A value for the `font` shorthand. */
  font: string
  /** A frame that fills a pane keeps the pane's margins inside, so that its scrollbar stands at the edge. */
  layout?: 'bare' | 'pane'
}>

export type FrameDocument = Readonly<{ html: string; blocked: boolean }>

export const buildFrameDocument = (options: EmailBodyOptions, look: FrameLook): FrameDocument => {
  const { bodyContent, blocked } = buildEmailBodyContent(options)
  const themed =
    look.theme === 'dark'
      ? buildBodyTag(bodyContent) + applyDarkModeRewrite(bodyContent, look.colors)
      : bodyContent
  const content = decideThemeQueries(disarmMarkup(themed), look.theme)
  const html = [
    // With an id of its own the root takes none from an `html` tag of the mail.
    `<!doctype html><html id="vdv-frame-root" data-theme="${look.theme}"><head>`,
    buildPolicyTags(options.loadRemoteImages),
    `<style>@layer ${FRAME_LAYER} {${buildBaseStyles(look)}}</style>`,
    // No closing tags follow: they would complete a tag that the mail left open.
    `</head><body id="${BODY_ROOT_ID}">${content}`,
  ].join('')
  return { html, blocked }
}

/** What a frame holds before its message. The policy stays in force when that takes its place. */
export const buildEmptyPage = (loadRemoteImages: boolean, theme: FrameLook['theme']): string =>
  // The browser lays a white ground under a page of the other theme.
  `<!doctype html>${buildPolicyTags(loadRemoteImages)}<meta name="color-scheme" content="${theme}">`

/**
 * Many newsletters have colours for both themes. They ask for that of the desktop, but lie on the ground of the window;
 * and the browser that makes the pages for the printer knows neither.
 */
const decideThemeQueries = (html: string, theme: FrameLook['theme']): string => {
  if (!/prefers-color-scheme/i.test(html)) return html
  const decide = (markup: string): string =>
    markup.replace(/prefers-color-scheme\s*:\s*(light|dark)/gi, (_, asked: string) =>
      asked.toLowerCase() === theme ? 'min-width: 0' : 'max-width: 0',
    )
  return replaceSpans(replaceSpans(html, /<style[\s/>]/gi, /<\/style/gi, decide), /<source\s/gi, />/g, decide)
}

const buildPolicyTags = (loadRemoteImages: boolean): string =>
  [
    // First, because a policy holds only for what follows it.
    `<meta http-equiv="Content-Security-Policy" content="${buildEmailBodyCsp(loadRemoteImages)}">`,
    // Many servers refuse their pictures to every web site but their own.
    '<meta name="referrer" content="no-referrer">',
  ].join('')

/** Nothing of the message loads before it is in its frame, under the policy of that. */
export const fillEmptyPage = (emptyPage: Document, html: string, loadRemoteImages: boolean): void => {
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  const body = getDocumentPart(parsed, 'body')
  // Nobody sees the title of a newsletter, but its letters would be the first.
  for (const title of selectAll(body, 'title:not(svg *)')) removeElement(title)
  limitDrawings(getDocumentPart(parsed, 'documentElement'))
  setAttribute(body, 'dir', readTextDirection(body))
  // No policy goes along with what is copied or dragged out of the frame: pasted into a message, it would load.
  if (!loadRemoteImages) replaceWebAddresses(getDocumentPart(parsed, 'documentElement'), () => HELD_ADDRESS)
  emptyPage.replaceChild(getDocumentPart(parsed, 'documentElement'), emptyPage.documentElement)
  fitPictures(body)
}

/**
 * For a frame that is dark. Returns how it becomes so again. With another style sheet the browser would lay out all of a
 * long newsletter anew.
 */
export const showLightFrame = (frameDocument: Document): (() => void) => {
  const root = getDocumentPart(frameDocument, 'documentElement')
  const light = listColorTokens(getEmailThemeColors(false))
  setAttribute(root, 'data-theme', 'light')
  for (const [name, color] of light) getInlineStyle(root).setProperty(name, color)
  const showRewrittenStyles = showWrittenStyles(root)
  return () => {
    showRewrittenStyles()
    for (const [name] of light) getInlineStyle(root).removeProperty(name)
    setAttribute(root, 'data-theme', 'dark')
  }
}

/**
 * The rewrite for the dark theme drops the mail's own `body` tag, and with it the font and the classes of the whole text.
 * The browser adds what stands in this one to the frame's.
 */
const buildBodyTag = (html: string): string => {
  if (!/<body[\s/]/i.test(html)) return ''
  // Parsed, because newsletters write another one for word processors into a comment.
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  const attributes = listAttributes(getDocumentPart(parsed, 'body')).map(
    ({ name, value }) => ` ${name}="${escapeHtml(value)}"`,
  )
  // An important white background would win over the frame's own.
  return `<body${attributes.join('').replace(/!\s*important/gi, '')}>`
}

/** Most newsletters are as wide. Beside the list, a window of the first size has just that room, without the margins. */
const NEWSLETTER_WIDTH = 600
/** Mails write the style with or without a space, and the rewrite for the dark theme puts one in. */
const NEWSLETTER = `table:is([width="${NEWSLETTER_WIDTH}"], [style*="width:${NEWSLETTER_WIDTH}px"], [style*="width: ${NEWSLETTER_WIDTH}px"])`

/**
 * Running text keeps lines that the eye can follow; a mail laid out in tables has the whole width. The
 * scrollbar is that of the other panes.
 */
const PANE_STYLES = `@media screen {
  html { box-sizing: border-box !important; padding: 4px 24px 8px !important; scrollbar-width: auto; }
  ::-webkit-scrollbar { width: 8px; height: 8px; }
  ::-webkit-scrollbar-corner { background: none; }
  ::-webkit-scrollbar-thumb { border: 2px solid transparent; border-radius: 4px; background: #85838c99 content-box; }
  html:has(${NEWSLETTER}) {
    padding-inline: clamp(0px, (100vw - ${NEWSLETTER_WIDTH + 8}px) / 2, 24px) !important;
  }
  ${NEWSLETTER} .blocked-img { max-width: ${NEWSLETTER_WIDTH - 12}px; }
  body:not(:has(table, > :dir(rtl))) { max-inline-size: 640px; }
  body > :first-child, body > div:first-of-type > p:first-child { margin-block-start: 0; }
  body > :last-child { margin-block-end: 0; }
}`

/** Without the header of a printed message, which is no part of the translation. */
const TEXT_BLOCKS =
  ':is(body, p, div, table, td, th, ul, ol, li, pre, blockquote, h1, h2, h3, h4, h5, h6):not([class^="vdv-print-"])'

const listColorTokens = (colors: EmailThemeColors): readonly (readonly [name: string, color: string])[] => [
  ['--vdv-text', colors.text],
  ['--vdv-link', colors.link],
  ['--vdv-border', colors.secondaryContainer],
  ['--vdv-box', colors.surfaceContainer],
]

/** They stand in the first layer: every rule of the mail wins over them, but none over the important ones. */
const buildBaseStyles = ({ colors, font, layout }: FrameLook): string => `
  html {
    ${listColorTokens(colors)
      .map(([name, color]) => `${name}: ${color};`)
      .join(' ')}
    color-scheme: light !important; scrollbar-width: thin;
  }
  /* Many a web page that is sent as a mail would not scroll, and the rest of it could not be read. */
  html, body { overflow: visible !important; }
  body { display: flow-root; margin: 0; color: var(--vdv-text); font: ${font}; overflow-wrap: break-word; }
  :any-link { color: var(--vdv-link); }
  a[${OWN_MENTION_ATTRIBUTE}] {
    padding: 1px 3px; border-radius: 4px; background: color-mix(in srgb, var(--vdv-link) 14%, transparent);
    font-weight: 600; text-decoration: none;
  }
  /* Its wide tables reach out to the left, where a document that is read from the left does not scroll. */
  body:dir(ltr) div[dir="rtl" i]:has(table) { height: auto !important; overflow: auto hidden; }
  /* Many mails fix the direction of their language, and a translation may be read from the other side. */
  html[${TRANSLATED_ATTRIBUTE}="ltr"] :is(${TEXT_BLOCKS}, [dir="rtl" i]) { direction: ltr !important; }
  html[${TRANSLATED_ATTRIBUTE}="rtl"] ${TEXT_BLOCKS} { direction: rtl !important; }
  img { max-width: 100%; object-fit: contain; }
  /* What the pane makes narrower becomes lower, too. Lines and spacers keep their height. */
  img[style*="aspect-ratio"] { max-height: calc-size(max-content, max(size, 40px)); }
  img[data-vdv-zoomable] { height: auto; cursor: zoom-in; }
  img[data-vdv-zoomable]${ONLY_HEIGHT} { max-height: attr(height px); }
  :any-link img[data-vdv-zoomable] { cursor: pointer; }
  pre { white-space: pre-wrap; }
  blockquote { margin-inline: 0; padding-inline-start: 12px; border-inline-start: 2px solid var(--vdv-border); }
  .blocked-img, .inline-att-chip {
    display: inline-flex; align-items: center; box-sizing: border-box; max-width: 100%; overflow: hidden;
    border-radius: 6px; background: var(--vdv-box); color: var(--vdv-text);
    font: ${font}; font-size: 12px; vertical-align: middle;
  }
  .blocked-img { justify-content: center; text-align: center; }
  .blocked-img:not(:empty) { padding-inline: 8px; border: 1px dashed var(--vdv-border); }
  .inline-att-chip { gap: 4px; padding: 2px 8px; border: 1px solid var(--vdv-border); text-decoration: none; }
  .inline-att-name { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  .inline-att-size { flex: none; }
  ${layout === 'pane' ? PANE_STYLES : ''}
  html[data-theme="dark"] { color-scheme: dark !important; }
  html[data-theme="dark"], html[data-theme="dark"] body {
    background: transparent !important; color: var(--vdv-text) !important;
  }
`
