// Reads a large message as if its files were empty. Their bytes are fetched when they are needed.

import type { MessageStructureObject } from 'imapflow'
import { latin1Of, readHeader } from './part-walk.ts'

/** Returns the parts that the message shows, and its invitation. */
export const textParts = (node: MessageStructureObject, parentType?: string): MessageStructureObject[] => {
  if (isMultipart(node)) return node.childNodes?.flatMap(child => textParts(child, node.type)) ?? []
  return isText(node, parentType) ? [node] : []
}

/**
 * Whether the part is empty. Servers describe a multipart so when its boundary is missing or never occurs.
 */
export const isEmptyPart = ({ size, childNodes }: MessageStructureObject): boolean =>
  childNodes ? childNodes.every(isEmptyPart) : size === 0

/** The sections are headers ("2.mime") and contents ("2") of parts. Parts without a section stay empty. */
export const joinParts = (
  headers: Buffer,
  structure: MessageStructureObject,
  sections: ReadonlyMap<string, Buffer>,
): Buffer => {
  if (!isMultipart(structure)) return headers
  const read = (section: string) => sections.get(section)?.toString('latin1')
  const write = (node: MessageStructureObject, parentType?: string): string => {
    const { part = 'all', type, childNodes = [] } = node
    if (isMultipart(node)) {
      const boundary = `parts-of-${part}`
      const parts = childNodes.map(child => `--${boundary}\r\n${write(child, type)}`)
      return `Content-Type: ${type}; boundary="${boundary}"\r\n\r\n${parts.join('')}--${boundary}--\r\n`
    }
    const isShown = isText(node, parentType)
    const header = endHeader(
      read(`${part}.mime`) ?? `Content-Type: ${isShown ? type : 'application/octet-stream'}`,
    )
    const content = read(part) ?? ''
    // In an empty file a line break would count as content. A message without even an empty text would count
    // as not read.
    return content || isShown ? `${header}${content}\r\n` : header
  }
  const otherFields = readHeader(headers).fields.filter(({ name }) => name !== 'content-type')
  const lines = otherFields.map(({ span }) => latin1Of(headers, span))
  return Buffer.from(lines.join('') + write(structure), 'latin1')
}

/** Not every server sends the blank line at the end. */
const endHeader = (header: string): string => {
  const lines = header.replace(/(?<![\r\n])[\r\n]+$/, '')
  return lines ? `${lines}\r\n\r\n` : '\r\n'
}

const isMultipart = ({ type }: MessageStructureObject): boolean => type.startsWith('multipart/')

const isText = (
  { type, disposition, parameters, dispositionParameters }: MessageStructureObject,
  parentType: string | undefined,
): boolean =>
  // The parser treats a forwarded message as a file, unless it is marked as text or is the only part. The
  // messages of a digest are its text.
  (type === 'message/rfc822'
    ? disposition === 'inline' || (!disposition && (!parentType || parentType === 'multipart/digest'))
    : /^(text|message)\//.test(type) && disposition !== 'attachment') ||
  type === 'text/calendar' ||
  /\.ics$/i.test(dispositionParameters?.filename ?? parameters?.name ?? '')
