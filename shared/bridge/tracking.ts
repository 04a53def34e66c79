import { operation } from './table.ts'

type EventProperties = Readonly<Record<string, string | number | boolean | null>>

/** Usage events. Nobody waits for them. */
export const trackingTable = {
  event: operation<[name: string, properties: EventProperties], true>(),
  /** Reports that the user has clicked or typed. */
  activeInteraction: operation<[], true>(),
} as const
