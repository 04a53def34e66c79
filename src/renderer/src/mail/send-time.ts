import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'

/** The date and time of a scheduled send, for the user. Empty for a time that cannot be read. */
export const formatSendTime = (iso: string, locale: string): string => {
  const time = new Date(iso)
  if (Number.isNaN(time.getTime())) return ''
  return getDateTimeFormat(locale, {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  }).format(time)
}
