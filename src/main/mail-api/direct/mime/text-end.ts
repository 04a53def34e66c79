import type { MessageStructureObject } from 'imapflow'
import type { FetchedRow } from './decoded-email.ts'

/** More than the headers of a part take, whose size no server tells. */
const PART_HEADER_BYTES = 8 * 1024
/** Some servers only estimate how large a part is. */
const ESTIMATE_MARGIN = 1.1

/** Up to where a message has to be read for its text and its invitation. They mostly stand in front of the files. */
export const measureTextEnd = ({ bodyStructure, headers }: FetchedRow): number => {
  if (!bodyStructure) return Infinity
  let position = headers?.length ?? 0
  let textEnd = position
  const walk = (node: MessageStructureObject): void => {
    position += PART_HEADER_BYTES
    if (node.type.startsWith('multipart/')) {
      node.childNodes?.forEach(walk)
      return
    }
    position += ESTIMATE_MARGIN * (node.size ?? Infinity)
    if (isShown(node)) textEnd = position
  }
  walk(bodyStructure)
  return Math.ceil(textEnd)
}

const isShown = ({ type, disposition, parameters, dispositionParameters }: MessageStructureObject): boolean =>
  (/^(text|message)\//.test(type) && disposition !== 'attachment') ||
  type === 'text/calendar' ||
  /\.ics$/i.test(dispositionParameters?.filename ?? parameters?.name ?? '')
