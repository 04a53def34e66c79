const MODES = [
  'all',
  'primary',
  'primary_only',
  'high_priority_only',
  'focused_only',
  'vedovud_needs_you',
  'vedovud_important',
  'none',
] as const

/** Which new mail raises a notification. */
export type MailNotificationMode = (typeof MODES)[number]

export const isMailNotificationMode = (value: unknown): value is MailNotificationMode =>
  MODES.some(mode => mode === value)

/** The assistant has to classify each arrival before these modes can decide. */
export const isCategoryNotificationMode = (
  value: unknown,
): value is 'vedovud_needs_you' | 'vedovud_important' =>
  value === 'vedovud_needs_you' || value === 'vedovud_important'
