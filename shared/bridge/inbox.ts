import type { InboxAction } from '#shared/types/window-start.ts'
import { event, operation } from './table.ts'

/** What the main process wants the mail screen to do. */
export const inboxTable = {
  /** The screen listens from now on. Actions that came before follow at once. */
  ready: operation<[], true>(),
  onAction: event<InboxAction>(),
} as const
