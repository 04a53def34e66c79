// Finds the pictures that are pasted from a word processor. Its HTML names files that no page may read and that end
// with the document, but their bytes come along in another form of the same text: RTF.

import { getAttribute, removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import { HELD_ADDRESS } from '#renderer/core/html/web-addresses.ts'
import { AGENT_FILE_SCHEME } from '#shared/bridge/own-schemes.ts'
import { decodePercent } from '#shared/mail/attachment-url.ts'
import { filenameFromDescription } from '../../pictures/inline-images.ts'

const LOCAL_PICTURE = /(<img\b[^>]*?\ssrc=")file:[^"]*/gi
const RTF_TOKEN = /\\([a-z]+)(?:-?\d+)? ?|\\[^a-z]|[{}]/g
/** Groups that hold a picture once more, in an older form, or are no part of the text. */
const REPEATED = new Set(['nonshppict', 'shprslt', 'listpicture'])
const PICTURE_TYPES = new Map([
  ['pngblip', 'image/png'],
  ['jpegblip', 'image/jpeg'],
])

/** Puts the pictures into the pasted HTML, if it is clear which is which. */
export const embedLocalPictures = (html: string, rtf: string): string => {
  const count = html.match(LOCAL_PICTURE)?.length ?? 0
  const pictures = count > 0 ? picturesInRtf(rtf) : []
  if (pictures.length !== count) return html
  let next = 0
  return html.replace(LOCAL_PICTURE, (image, beforeSource: string) => {
    const picture = pictures[next++]
    return picture ? beforeSource + picture : image
  })
}

/**
 * Removes pictures that no recipient would see: those left without their bytes, those that the reader held back, and
 * files of the agent, which only this device can load. Returns the names of the files that the user could see.
 */
export const removeLostPictures = (content: HTMLElement): readonly string[] =>
  selectAll(content, 'img').flatMap(image => {
    const address = URL.parse(getAttribute(image, 'src') ?? '')
    const isLocal = address?.protocol === 'file:'
    const isAgentFile = address?.protocol === `${AGENT_FILE_SCHEME}:`
    if (isLocal || isAgentFile || address?.href === HELD_ADDRESS) removeElement(image)
    if (isAgentFile) return [filenameFromDescription(getAttribute(image, 'alt') ?? '')]
    if (!isLocal) return []
    const name = address.pathname.split('/').at(-1) ?? ''
    return decodePercent(name) ?? name
  })

/** Lists the pictures as data URLs, in the order of the text. Null stands for a form that no mail program shows. */
const picturesInRtf = (rtf: string): readonly (string | null)[] => {
  const pictures: (string | null)[] = []
  let depth = 0
  let repeatedFrom = Number.POSITIVE_INFINITY
  let open: { depth: number; type: string | undefined } | null = null
  let bytesFrom = 0
  for (const { 0: token, 1: word = '', index } of rtf.matchAll(RTF_TOKEN)) {
    if (token === '{') depth++
    else if (token === '}') {
      if (open?.depth === depth) {
        pictures.push(open.type ? toDataUrl(open.type, rtf.slice(bytesFrom, index)) : null)
        open = null
      }
      if (depth === repeatedFrom) repeatedFrom = Number.POSITIVE_INFINITY
      depth--
    } else if (depth < repeatedFrom) {
      if (REPEATED.has(word)) repeatedFrom = depth
      else if (word === 'pict') open = { depth, type: undefined }
      else if (open) open.type ??= PICTURE_TYPES.get(word)
    }
    bytesFrom = index + token.length
  }
  return pictures
}

const toDataUrl = (type: string, hex: string): string | null => {
  try {
    return `data:${type};base64,${Uint8Array.fromHex(hex.replace(/\s+/g, '')).toBase64()}`
  } catch {
    return null
  }
}
