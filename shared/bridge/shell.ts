import { operation } from './table.ts'

export const shellTable = {
  /** Opens web pages in the browser and `mailto:` in the mail program, and nothing else. */
  openExternal: operation<[address: string], true>(),
} as const
