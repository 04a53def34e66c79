import type { MessageStructureObject } from 'imapflow'
import type { FetchedRow } from './decoded-email.ts'

/** Where the text of a message ends, and its invitation. They mostly stand in front of the files. */
type TextEnd = Readonly<{
  bytes: number
  /** How many parts have begun by then: whoever reads so far has the first bytes of the next one as well. */
  partCount: number
}>

/** More than the headers of a part take, whose size no server tells. */
const PART_HEADER_BYTES = 8 * 1024
/** Some servers only estimate how large a part is. */
const ESTIMATE_MARGIN = 1.1

export const findTextEnd = ({ bodyStructure, headers }: FetchedRow): TextEnd => {
  let position = headers?.length ?? 0
  let partCount = 0
  let textEnd = { bytes: bodyStructure ? position : Infinity, partCount }
  const walk = (node: MessageStructureObject): void => {
    position += PART_HEADER_BYTES
    if (node.type.startsWith('multipart/')) {
      node.childNodes?.forEach(walk)
      return
    }
    position += ESTIMATE_MARGIN * (node.size ?? Infinity)
    partCount += 1
    if (isShown(node)) textEnd = { bytes: Math.ceil(position), partCount: partCount + 1 }
  }
  if (bodyStructure) walk(bodyStructure)
  return textEnd
}

const isShown = ({ type, disposition, parameters, dispositionParameters }: MessageStructureObject): boolean =>
  // A forwarded message is a file to the parser, unless it is marked as text.
  (type === 'message/rfc822'
    ? disposition === 'inline'
    : /^(text|message)\//.test(type) && disposition !== 'attachment') ||
  type === 'text/calendar' ||
  /\.ics$/i.test(dispositionParameters?.filename ?? parameters?.name ?? '')
