/**
 * Adds the prefix unless the trimmed subject has it in any letter case, so prefixes must be passed
 * in capitals.
 */
const withPrefix = (prefix: string, subject: string | null | undefined): string => {
  const text = subject?.trim() ?? ''
  return text.toUpperCase().startsWith(prefix) ? text : `${prefix} ${text}`
}

export const buildReplySubject = (subject: string | null | undefined): string => withPrefix('RE:', subject)

export const buildForwardSubject = (subject: string | null | undefined): string => withPrefix('FW:', subject)
