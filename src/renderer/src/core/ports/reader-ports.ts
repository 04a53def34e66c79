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

/** What the modal of a quick action tells of itself once it is loaded. */
export type QuickActionForm = Readonly<{ hasWritten?: () => boolean }>

export type MailTodoPort = Readonly<{
  /** Reads reactive state. Passes over to-dos of the message that propose no meeting. */
  findScheduleSuggestion(anchor: EmailAnchor): ScheduleSuggestion | null
  /** Loads the cached to-dos, unless there are some already. */
  ensureTodosLoaded(): void
  /** Loaded on first use. Takes `action`, `todo` and `scheduleCalendar`; raises `busy`, `success` and `close`. */
  quickActionModal: Component
}>

export const MAIL_TODO_PORT_KEY: InjectionKey<MailTodoPort> = Symbol('mailTodoPort')

export const useMailTodoPort = (): MailTodoPort | null => inject(MAIL_TODO_PORT_KEY, null)
