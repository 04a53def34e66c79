import type { EmailRow } from '#shared/types/email.ts'

/** The message that the reading view shows. */
export type OpenEmail = EmailRow

export type RecipientFieldName = 'to' | 'cc' | 'bcc'

/** The actions of the reading view. Each is also the name of the panel's event. */
export type DetailAction =
  | 'reply'
  | 'reply-all'
  | 'forward'
  | 'forward-to-dezarud'
  | 'summarize'
  | 'attach-to-agent'
  | 'open-window'
  | 'print'
  | 'unsubscribe'

/** An action without a handler is not offered. */
export type DetailActionHandlers = Readonly<Partial<Record<DetailAction, (() => unknown) | undefined>>>
