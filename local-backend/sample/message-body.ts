// Writes the text and the HTML of sample messages, with quotes and pictures.

import { escapeHtml } from '#shared/mail/plain-html.ts'
import type { SampleMessage } from './records.ts'

const QUOTED_LETTERS = 3

const quoteLine = ({ language, date, from }: Pick<SampleMessage, 'language' | 'date' | 'from'>): string => {
  const words: Record<string, string> = {
    date: new Date(date).toLocaleString(language.locale, {
      dateStyle: 'medium',
      timeStyle: 'short',
      timeZone: 'UTC',
    }),
    name: from.name || from.address,
  }
  return language.quoteLine.replace(/\{(\w+)\}/g, (whole, word: string) => words[word] ?? whole)
}

const picturesHtml = ({ attachments }: SampleMessage): string =>
  attachments
    .flatMap(({ contentId, filename }) =>
      contentId
        ? `<div><br><img src="cid:${escapeHtml(contentId)}" alt="${escapeHtml(filename)}"></div>`
        : [],
    )
    .join('')

const paragraphsHtml = (paragraphs: readonly string[]): string =>
  paragraphs.map(text => `<div>${escapeHtml(text)}</div>`).join('<div><br></div>')

const letterHtml = (message: SampleMessage, quotes = QUOTED_LETTERS): string => {
  const lines = paragraphsHtml(message.paragraphs)
  // The pictures of a quoted message are not part of the answer, so they are left out.
  const own = quotes === QUOTED_LETTERS ? lines + picturesHtml(message) : lines
  const { previous } = message
  if (!previous || quotes === 0) return `<div dir="auto">${own}</div>`
  const quote = `${escapeHtml(quoteLine(previous))}<br><blockquote>${letterHtml(previous, quotes - 1)}</blockquote>`
  return `<div dir="auto">${own}</div><br><div class="gmail_quote">${quote}</div>`
}

const siteOf = ({ from }: SampleMessage): string => `https://www.${from.address.split('@')[1]}`

export const unsubscribeUrl = (message: SampleMessage): string =>
  `${siteOf(message)}/unsubscribe?id=${message.id}`

/**
 * Writes the HTML of a newsletter or notice, with tables, remote pictures, a tracking pixel and an
 * unsubscribe link.
 */
const bulkHtml = (message: SampleMessage): string => {
  const { from, subject, paragraphs, id } = message
  const site = siteOf(message)
  const rows = paragraphs
    .map(text => `<tr><td style="padding:12px 24px">${escapeHtml(text)}</td></tr>`)
    .join('')
  return `<html><head><style>h1{color:#35506b}@media(max-width:600px){h1{font-size:20px}}</style></head>
<body dir="auto" style="background:#f3f1ec;font-family:Georgia,serif"><table width="600" align="center" bgcolor="#ffffff">
<tr><td><a href="${site}"><img src="${site}/head.png" width="600" height="160" alt="${escapeHtml(from.name)}"></a></td></tr>
<tr><td style="padding:24px"><h1>${escapeHtml(subject)}</h1></td></tr>${rows}
<tr><td style="font-size:11px;color:#888"><a href="${unsubscribeUrl(message)}">Unsubscribe</a></td></tr>
</table><img src="${site}/open.gif?id=${id}" width="1" height="1"></body></html>`
}

const letterText = (message: SampleMessage, quotes = QUOTED_LETTERS): string => {
  const own = message.paragraphs.join('\n\n')
  const { previous } = message
  if (!previous || quotes === 0) return own
  const quoted = letterText(previous, quotes - 1).replace(/^/gm, '> ')
  return `${own}\n\n${quoteLine(previous)}\n${quoted}`
}

/** Writes the body of an answer, with the whole answered message quoted below it. */
export const answerBodyOf = (
  paragraphs: readonly string[],
  quoted: Required<Pick<SampleMessage, 'language' | 'date' | 'from' | 'written'>>,
): NonNullable<SampleMessage['written']> => {
  const line = quoteLine(quoted)
  const { html, text } = quoted.written
  const quotedHtml = html ?? escapeHtml(text).replaceAll('\n', '<br>')
  const quote = `${escapeHtml(line)}<br><blockquote type="cite">${quotedHtml}</blockquote>`
  return {
    html: `<div dir="auto">${paragraphsHtml(paragraphs)}</div><br><div class="gmail_quote">${quote}</div>`,
    text: `${paragraphs.join('\n\n')}\n\n${line}\n${text.replace(/^/gm, '> ')}`,
  }
}

/**
 * Returns the body of a message. Generated only when the message is opened, because most of the sample mail
 * never is.
 */
export const bodyOf = (message: SampleMessage): NonNullable<SampleMessage['written']> =>
  message.written ?? {
    html: message.isBulk ? bulkHtml(message) : letterHtml(message),
    text: letterText(message),
  }
