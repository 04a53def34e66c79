/*
 * Reads message content of unknown shape into text, image addresses and file references, and
 * merges several messages into that same form. Parsing narrows step by step: a JSON string becomes
 * a list, the list loses hidden parts and unknown types, and each remaining kind is read by its
 * own checks. A picture or file without a usable address drops out, while the rest of the message
 * stays.
 */
import { isRecord, parseJson, recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, wireNumber } from '#shared/read-fields.ts'
import type { PrivateFileRef, SendSnapshot, UserParts } from './types.ts'

const PART_TYPES: readonly unknown[] = ['text', 'image_url', 'private_file']

/**
 * Splits the content of a message into text, pictures and files. The content can be a list of parts, or its JSON. Returns
 * null for plain text.
 */
export const parseUserParts = (content: unknown): UserParts | null => {
  const parts = typeof content === 'string' ? parseList(content.trim()) : content
  if (!Array.isArray(parts)) return null
  const shown = parts
    .filter(isRecord)
    .filter(part => part.hide_in_ui !== true && PART_TYPES.includes(part.type))
  // A typed `[1, 2]` is valid JSON but holds no known part, so null lets it count as plain text. A
  // list with only hidden parts ends the same way.
  if (shown.length === 0) return null

  // A text part carries its text directly. The other kinds nest their fields under a key equal to
  // their type, as in `{ type: 'image_url', image_url: { url } }`.
  const fieldsOf = (type: string) =>
    shown.filter(part => part.type === type).map(part => (type === 'text' ? part : recordOf(part[type])))
  return {
    text: fieldsOf('text')
      .flatMap(({ text }) => (typeof text === 'string' ? [text] : []))
      .join('\n')
      .trim(),
    images: fieldsOf('image_url').flatMap(({ url }) => filledText(url) ?? []),
    files: fieldsOf('private_file').flatMap(file => toFile(file) ?? []),
  }
}

/** Combines several messages into one, in their order. */
export const joinMessages = (messages: readonly Omit<SendSnapshot, 'extras'>[]): UserParts => ({
  text: messages
    .map(({ prompt }) => prompt)
    .filter(Boolean)
    .join('\n\n'),
  images: messages.flatMap(({ images }) => images),
  files: messages.flatMap(({ files }) => files),
})

const parseList = (text: string): unknown => (text.startsWith('[') ? parseJson(text) : null)

const toFile = (file: Readonly<Record<string, unknown>>): PrivateFileRef | null => {
  const privateStorageUrl = textOf(file.private_storage_url)
  if (!privateStorageUrl) return null
  return {
    privateStorageUrl,
    name: textOf(file.name),
    ext: textOf(file.ext),
    size: wireNumber(file.size),
  }
}
