// Finds the header fields and bodies of a raw message by their offsets. Copies and decodes nothing, and
// never throws, whatever the input.

/** Offsets into the message. The end is exclusive. */
export type Span = Readonly<{ start: number; end: number }>

export type HeaderField = Readonly<{
  /** In lower case. */
  name: string
  /** Includes the continuation lines and the last line ending. */
  span: Span
}>

export type LeafPart = Readonly<{
  /** The type of the multipart itself when its parts cannot be separated. */
  mediaType: string
  /** Undefined for a message that has no parts. */
  parentType: string | undefined
  declaredCharset: string | undefined
  transferEncoding: string
  contentType: HeaderField | undefined
  otherFields: readonly HeaderField[]
  /** Where another field can be inserted. */
  headerEnd: number
  body: Span
}>

export const MAX_PART_DEPTH = 100

// The parser refuses a message beyond either limit, so going on would be useless.
const MAX_PARTS = 1000
const MAX_HEADER_BYTES = 1024 * 1024

const LF = 0x0a

export const isTextMedia = (mediaType: string): boolean => mediaType.startsWith('text/')

export const isMultipart = (mediaType: string): boolean => mediaType.startsWith('multipart/')

/** One character per byte, so that nothing is lost. */
export const latin1Of = (raw: Buffer, { start, end }: Span): string => raw.toString('latin1', start, end)

/** Each line includes its line ending. */
export const splitLines = function* (raw: Buffer, span: Span): Generator<Span> {
  for (let start = span.start; start < span.end; ) {
    const end = endOfLine(raw, start, span.end)
    yield { start, end }
    start = end
  }
}

export const readHeader = (
  raw: Buffer,
  entity: Span = { start: 0, end: raw.length },
): Readonly<{ fields: readonly HeaderField[]; body: Span }> => {
  const fields: { name: string; span: { start: number; end: number } }[] = []
  const limit = Math.min(entity.end, entity.start + MAX_HEADER_BYTES)
  for (const line of splitLines(raw, { start: entity.start, end: limit })) {
    if (isBlankLine(raw, line)) return { fields, body: { start: line.end, end: entity.end } }
    const isContinuation = raw[line.start] === 0x20 || raw[line.start] === 0x09
    const previous = fields.at(-1)
    if (!isContinuation) fields.push({ name: headerName(latin1Of(raw, line)), span: { ...line } })
    else if (previous) previous.span.end = line.end
  }
  return { fields, body: { start: entity.end, end: entity.end } }
}

/** Returns the value unfolded and without surrounding blanks, still one character per byte. */
export const fieldValue = (raw: Buffer, field: HeaderField | undefined): string => {
  if (!field) return ''
  const text = latin1Of(raw, field.span)
  // Does not use `trim`, which would also remove 0xA0. Here this byte may be half a character.
  return text
    .slice(text.indexOf(':') + 1)
    .replace(/[\r\n]+[ \t]*/g, ' ')
    .replace(/^[ \t]+|(?<![ \t])[ \t]+$/g, '')
}

/** Returns the entities that have no parts, in document order. */
export const collectParts = (raw: Buffer): readonly LeafPart[] => {
  const leaves: LeafPart[] = []
  let entityCount = 0
  const walk = (entity: Span, depth: number, parentType?: string): void => {
    const { fields, body } = readHeader(raw, entity)
    const contentType = fields.find(field => field.name === 'content-type')
    const typeValue = fieldValue(raw, contentType)
    const mediaType = parseMediaType(typeValue)
    const boundary = isMultipart(mediaType) && parseParameter(typeValue, 'boundary')
    if (!boundary || findDelimiter(raw, body, boundary) < 0) {
      const encodingField = fields.find(field => field.name === 'content-transfer-encoding')
      leaves.push({
        mediaType,
        parentType,
        declaredCharset: parseParameter(typeValue, 'charset'),
        transferEncoding: /[\w-]+/.exec(fieldValue(raw, encodingField))?.[0].toLowerCase() ?? '7bit',
        contentType,
        otherFields: fields.filter(field => field.name !== 'content-type'),
        headerEnd: fields.at(-1)?.span.end ?? entity.start,
        body,
      })
      return
    }
    if (depth >= MAX_PART_DEPTH) return
    for (const child of splitMultipart(raw, body, boundary)) {
      if (++entityCount > MAX_PARTS) return
      walk(child, depth + 1, mediaType)
    }
  }
  walk({ start: 0, end: raw.length }, 0)
  return leaves
}

export const declaredCharsets = (parts: readonly LeafPart[]): string[] =>
  parts.flatMap(part => (isTextMedia(part.mediaType) && part.declaredCharset) || [])

/** Without a closing delimiter the last part extends to the end. */
const splitMultipart = function* (raw: Buffer, body: Span, boundary: string): Generator<Span> {
  let partStart: number | undefined
  for (let at = findDelimiter(raw, body, boundary); at >= 0; ) {
    const lineEnd = endOfLine(raw, at, body.end)
    const kind = boundaryKind(latin1Of(raw, { start: at + 2 + boundary.length, end: lineEnd }))
    if (kind && partStart !== undefined) yield { start: partStart, end: at }
    if (kind === 'closing') return
    if (kind === 'opening') partStart = lineEnd
    at = findDelimiter(raw, { start: lineEnd, end: body.end }, boundary)
  }
  if (partStart !== undefined) yield { start: partStart, end: body.end }
}

/**
 * Returns the start of the first line that begins like a delimiter, or a negative number if there is none.
 */
const findDelimiter = (raw: Buffer, { start, end }: Span, boundary: string): number => {
  // A body follows a line ending, so its first line is found like any other.
  const lineFeed = raw.subarray(0, end).indexOf(`\n--${boundary}`, start - 1, 'latin1')
  return lineFeed < 0 ? -1 : lineFeed + 1
}

const boundaryKind = (restOfLine: string): 'opening' | 'closing' | null => {
  const delimiter = /^(--)?[ \t]*[\r\n]*$/.exec(restOfLine)
  if (!delimiter) return null
  return delimiter[1] ? 'closing' : 'opening'
}

const endOfLine = (raw: Buffer, start: number, limit: number): number => {
  const lineFeed = raw.indexOf(LF, start)
  return lineFeed < 0 ? limit : Math.min(lineFeed + 1, limit)
}

const isBlankLine = (raw: Buffer, { start }: Span): boolean =>
  raw[start] === LF || (raw[start] === 0x0d && raw[start + 1] === LF)

const headerName = (line: string): string =>
  line
    .slice(0, Math.max(line.indexOf(':'), 0))
    .trim()
    .toLowerCase()

const parseMediaType = (value: string): string =>
  /^[\w.+-]+\/[\w.+-]+/.exec(value)?.[0].toLowerCase() ?? 'text/plain'

const PARAMETER = /;\s*([^\s;=]+)\s*=\s*(?:"((?:[^"\\]|\\.)*)"|([^\s;]*))/g

const parseParameter = (value: string, name: string): string | undefined => {
  for (const [, key, quoted, token] of value.matchAll(PARAMETER)) {
    if (key?.toLowerCase() === name) return quoted?.replace(/\\(.)/g, '$1') ?? token
  }
  return undefined
}
