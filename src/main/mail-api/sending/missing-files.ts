import { firstOf, recordOf, wireList, wireText } from '#shared/read-fields.ts'

/** The names of the files without which the server has sent a message. Each server lists them in its own way. */
export const readMissingFiles = (files: unknown): readonly string[] =>
  wireList(files).map(file => wireText(file) || wireText(firstOf(recordOf(file), 'filename', 'name')))
