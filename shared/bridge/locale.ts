import { event, operation, readyValue } from './table.ts'

/** The language of the whole application. */
export const localeTable = {
  /** What the user has chosen, else the language of the main process. */
  get: readyValue<string | null>(),
  /** A tag with the region whose formats the system uses. */
  getSystemRegion: readyValue<string | null>(),
  /** The main process goes on in this language, and keeps it for the next start with `persist`. */
  change: operation<[locale: string, options: Readonly<{ persist: boolean }>], true>(),
  /** The user has chosen it in another window. */
  onChosen: event<string>(),
} as const
