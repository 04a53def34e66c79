// What the reading view shows of other features. A window's root provides them; without one its control is hidden.

import { type Component, type InjectionKey, inject } from 'vue'

type EmailAnchor = Readonly<{
  messageId: string
  messageIdAliases: readonly string[]
  threadId: string | null
  accountEmail: string
}>

/** A to-do of the assistant that proposes a meeting, with what the calendar's form starts from. */
export type ScheduleSuggestion = Readonly<{
  todo: Readonly<{ id: string; kind?: string | null }>
  scheduleCalendar: object
}>

/** What the dialog of a quick action exposes once it is loaded. */
export type QuickActionForm = Readonly<{ hasWritten?: () => boolean }>

export type MailTodoPort = Readonly<{
  /** Finds the to-do of a message that proposes a meeting, and passes over all others. Reads reactive state. */
  findScheduleSuggestion(anchor: EmailAnchor): ScheduleSuggestion | null
  /** Loads the cached to-dos, unless there are some already. */
  ensureTodosLoaded(): void
  /**
   * The dialog of a quick action, loaded on first use. It takes `action`, `todo` and `scheduleCalendar`, and emits
   * `busy`, `success` and `close`.
   */
  quickActionModal: Component
}>

export const MAIL_TODO_PORT_KEY: InjectionKey<MailTodoPort> = Symbol('mailTodoPort')

export const useMailTodoPort = (): MailTodoPort | null => inject(MAIL_TODO_PORT_KEY, null)
