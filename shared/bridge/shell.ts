import { operation } from './table.ts'

export const shellTable = {
  /** Web pages in the browser, `mailto:` in the mail program. Nothing else opens. */
  openExternal: operation<[address: string], true>(),
} as const
