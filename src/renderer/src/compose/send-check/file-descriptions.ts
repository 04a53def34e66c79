import type { ComposeAttachmentRef } from '#shared/types/compose.ts'

type Files = readonly ComposeAttachmentRef[]

/**
 * Describes each file as it was at first. A save brings the server's own size, type and order, which would look like a
 * change of the message.
 */
export const createFileDescriptions = (): ((files: Files) => Files) => {
  const places = new Map<string, Readonly<{ place: number; first: ComposeAttachmentRef }>>()
  return files => {
    const described = files.map(file => {
      const key = file.clientId ?? file.filename
      const known = places.get(key) ?? { place: places.size, first: file }
      places.set(key, known)
      const { filename, mimeType, size, isInline } = known.first
      return { place: known.place, file: { ...file, filename, mimeType, size, isInline } }
    })
    return described.sort((one, other) => one.place - other.place).map(({ file }) => file)
  }
}
