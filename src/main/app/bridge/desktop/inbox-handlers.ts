/*
 * Passes a window's ready signal to the given callback and answers in the envelope.
 */
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type InboxServices = Readonly<{ onInboxReady: () => void }>

export const inboxHandlers = ({ onInboxReady }: InboxServices) =>
  ({ ready: () => answer(onInboxReady) }) satisfies HandlersOf<'inbox'>
