import { dropTooDeepStyles } from '#shared/mail/deep-styles.ts'

/** As it enters the application. Null for an HTML part without content: it would hide the text beside it. */
export const readHtmlBody = (html: string, text: string | null | undefined): string | null =>
  html.trim() === '' && text?.trim() ? null : dropTooDeepStyles(html)
