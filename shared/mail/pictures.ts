import type { EmailAttachment } from '../types/email.ts'

/** Some programs and servers give no type to the pictures of a text. A browser knows these by their bytes. */
export const isPicture = ({ mimeType, filename }: Pick<EmailAttachment, 'mimeType' | 'filename'>): boolean =>
  /^image\//i.test(mimeType) ||
  (/^application\/octet-stream\b/i.test(mimeType) && /\.(?:avif|bmp|gif|jpe?g|png|webp)$/i.test(filename))
