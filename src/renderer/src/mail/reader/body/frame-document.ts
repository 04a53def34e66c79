// Builds the whole document of the reading frame.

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

/** The id of the `body`, the only element that a mail cannot close early. All ids in the mail come later. */
export const BODY_ROOT_ID = 'vdv-body-root'

/** The cascade layer of the frame's own styles. */
export const FRAME_LAYER = 'vdv-frame'

/** The attribute of the root while the text is a translation. Its value is the translation's direction. */
export const TRANSLATED_ATTRIBUTE = 'data-vdv-translated'

/** Selects pictures, such as logos, for which the mail sets only the height. */
export const ONLY_HEIGHT = '[height]:not([width], [style*="width"])'

export type FrameLook = Readonly<{
  theme: 'light' | 'dark'
  colors: EmailThemeColors
  /** A value for the `font` shorthand. */
  font: string
  /** A frame that fills a pane keeps the pane's margins inside, so that its scrollbar is at the edge. */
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
    // The root has an id, so that it does not take one from an `html` tag of the mail.
    `<!doctype html><html id="vdv-frame-root" data-theme="${look.theme}"><head>`,
    buildPolicyTags(options.loadRemoteImages),
    `<style>@layer ${FRAME_LAYER} {${buildBaseStyles(look)}}</style>`,
    // No closing tags follow: they would complete a tag that the mail left open.
    `</head><body id="${BODY_ROOT_ID}">${content}`,
  ].join('')
  return { html, blocked }
}

/** The page that a frame holds before its message. Its content policy stays in force for the message. */
export const buildEmptyPage = (loadRemoteImages: boolean, theme: FrameLook['theme']): string =>
  // Without the theme the browser would draw a white background.
  `<!doctype html>${buildPolicyTags(loadRemoteImages)}<meta name="color-scheme" content="${theme}">`

/**
 * Decides the style queries for the theme. Newsletters with colours for both themes would get those for the desktop's
 * theme, but they are shown in the theme of the window, or printed.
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
    // Many servers refuse pictures to other web sites.
    '<meta name="referrer" content="no-referrer">',
  ].join('')

/** Moves the message into the frame. Nothing of it loads before, so that the frame's content policy applies. */
export const fillEmptyPage = (emptyPage: Document, html: string, loadRemoteImages: boolean): void => {
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  const body = getDocumentPart(parsed, 'body')
  // The title of a newsletter is invisible, but its letters would decide the text's direction.
  for (const title of selectAll(body, 'title:not(svg *)')) removeElement(title)
  limitDrawings(getDocumentPart(parsed, 'documentElement'))
  setAttribute(body, 'dir', readTextDirection(body))
  // The policy ends outside the frame: copied or dragged into a message, the pictures would load.
  if (!loadRemoteImages) replaceWebAddresses(getDocumentPart(parsed, 'documentElement'), () => HELD_ADDRESS)
  emptyPage.replaceChild(getDocumentPart(parsed, 'documentElement'), emptyPage.documentElement)
  fitPictures(body)
}

/**
 * Shows a dark frame in the light theme. Returns a function that makes it dark again. This changes no style sheet,
 * with which the browser would lay out a long newsletter again.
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
 * Rebuilds the mail's `body` tag, which the rewrite for the dark theme drops, and with it the font and the classes of
 * the whole text. The browser adds these attributes to the frame's `body`.
 */
const buildBodyTag = (html: string): string => {
  if (!/<body[\s/]/i.test(html)) return ''
  // Parsed, because newsletters have another `body` tag for word processors in a comment.
  const parsed = new DOMParser().parseFromString(html, 'text/html')
  const attributes = listAttributes(getDocumentPart(parsed, 'body')).map(
    ({ name, value }) => ` ${name}="${escapeHtml(value)}"`,
  )
  // An important white background would override the frame's own.
  return `<body${attributes.join('').replace(/!\s*important/gi, '')}>`
}

/** The width of most newsletters. In a window of the initial size the reading pane is just as wide, without margins. */
const NEWSLETTER_WIDTH = 600
/** Selects newsletters. The style is written with or without a space, and the rewrite for the dark theme adds one. */
const NEWSLETTER = `table:is([width="${NEWSLETTER_WIDTH}"], [style*="width:${NEWSLETTER_WIDTH}px"], [style*="width: ${NEWSLETTER_WIDTH}px"])`

/**
 * The styles of a frame that fills a pane. Lines of text are limited to a readable length; a mail with a table layout
 * gets the whole width. The scrollbar looks like that of the other panes.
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

/** The elements of a translated text. The header of a printed message is not translated. */
const TEXT_BLOCKS =
  ':is(body, p, div, table, td, th, ul, ol, li, pre, blockquote, h1, h2, h3, h4, h5, h6):not([class^="vdv-print-"])'

const listColorTokens = (colors: EmailThemeColors): readonly (readonly [name: string, color: string])[] => [
  ['--vdv-text', colors.text],
  ['--vdv-link', colors.link],
  ['--vdv-border', colors.secondaryContainer],
  ['--vdv-box', colors.surfaceContainer],
]

/**
 * The frame's own styles. They are in the first layer, so that those of the mail override all but the important ones.
 */
const buildBaseStyles = ({ colors, font, layout }: FrameLook): string => `
  html {
    ${listColorTokens(colors)
      .map(([name, color]) => `${name}: ${color};`)
      .join(' ')}
    color-scheme: light !important; scrollbar-width: thin;
  }
  /* Web pages that are sent as a mail often forbid scrolling, and the rest of them could not be read. */
  html, body { overflow: visible !important; }
  body { display: flow-root; margin: 0; color: var(--vdv-text); font: ${font}; overflow-wrap: break-word; }
  :any-link { color: var(--vdv-link); }
  a[${OWN_MENTION_ATTRIBUTE}] {
    padding: 1px 3px; border-radius: 4px; background: color-mix(in srgb, var(--vdv-link) 14%, transparent);
    font-weight: 600; text-decoration: none;
  }
  /* Wide tables in right-to-left text extend to the left, where a left-to-right document does not scroll. */
  body:dir(ltr) div[dir="rtl" i]:has(table) { height: auto !important; overflow: auto hidden; }
  /* Many mails set the direction of their language, but that of the translation may be the other one. */
  html[${TRANSLATED_ATTRIBUTE}="ltr"] :is(${TEXT_BLOCKS}, [dir="rtl" i]) { direction: ltr !important; }
  html[${TRANSLATED_ATTRIBUTE}="rtl"] ${TEXT_BLOCKS} { direction: rtl !important; }
  img { max-width: 100%; object-fit: contain; }
  /* Pictures that are narrowed to fit the pane become lower, too. Lines and spacers keep their height. */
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
