import { firstOf, recordOf, wireList, wireText } from '#shared/read-fields.ts'

/**
 * Returns the names of the files that are missing from a sent message. Each server lists them differently.
 */
export const readMissingFiles = (files: unknown): readonly string[] =>
  wireList(files).map(file => wireText(file) || wireText(firstOf(recordOf(file), 'filename', 'name')))
