// Tells whether a draft is still the one that the assistant was asked about.

type RevisionInput = Readonly<{
  bodyHtml: string
  subject: string
  to: readonly string[]
  cc: readonly string[]
  bcc: readonly string[]
  selectionText?: string
  /** Given together or not at all. */
  selectionStart?: number
  selectionEnd?: number
  cursorOffset?: number | null
  attachmentKeys?: readonly string[]
}>

const FNV_OFFSET_BASIS = 2_166_136_261
const FNV_PRIME = 16_777_619

/** A short text that stays the same as long as draft, selection, caret and files do. */
export const computeEditorRevision = (input: RevisionInput): string => {
  const { selectionText = '', selectionStart, selectionEnd, cursorOffset, attachmentKeys = [] } = input
  const hasPosition = selectionStart !== undefined || selectionEnd !== undefined
  const text = [
    input.bodyHtml,
    input.subject,
    ...[input.to, input.cc, input.bcc].map(String),
    selectionText,
    cursorOffset ?? '',
    ...attachmentKeys,
    ...(hasPosition ? [selectionStart, selectionEnd] : []),
  ].join('\0')
  // A second hash that starts from the prime makes equal values by chance unlikely.
  return `rev1:${hashText(text, FNV_OFFSET_BASIS)}${hashText(text, FNV_PRIME)}`
}

/** 32-bit FNV-1a over UTF-16 code units. */
const hashText = (text: string, start: number): string => {
  let hash = start
  for (let index = 0; index < text.length; index += 1)
    hash = Math.imul(hash ^ text.charCodeAt(index), FNV_PRIME)
  return (hash >>> 0).toString(16).padStart(8, '0')
}
