import type { InboxAction } from '#shared/types/window-start.ts'
import { event, operation } from './table.ts'

/** Actions that the main process wants the mail screen to take. */
export const inboxTable = {
  /** Tells that the screen is listening. Actions that came before follow at once. */
  ready: operation<[], true>(),
  onAction: event<InboxAction>(),
} as const
