import type { EmailRow } from '#shared/types/email.ts'

/** `unsubscribe` is present when the sender offers a way off its list. */
export type OpenEmail = EmailRow & Readonly<{ unsubscribe?: unknown }>

export type FolderChip = Readonly<{ folderId: string; label: string }>

export type RecipientFieldName = 'to' | 'cc' | 'bcc'

/** Each is also the name of the panel's event. */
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
