import { event, operation, readyValue } from './table.ts'

/** The language of the whole application. */
export const localeTable = {
  /** The language that the user has chosen, else that of the main process. */
  get: readyValue<string | null>(),
  /** A language tag with the region whose formats the system uses. */
  getSystemRegion: readyValue<string | null>(),
  /** Switches the main process to this language, with `persist` also for the next start. */
  change: operation<[locale: string, options: Readonly<{ persist: boolean }>], true>(),
  /** Sent when the user has chosen a language in another window. */
  onChosen: event<string>(),
} as const
