import type { EmailAttachment } from '../types/email.ts'

/**
 * Whether a browser can show the file as a picture. Some programs and servers give no type to the pictures
 * of a text, so names count too.
 */
export const isPicture = ({ mimeType, filename }: Pick<EmailAttachment, 'mimeType' | 'filename'>): boolean =>
  /^image\//i.test(mimeType) ||
  (/^application\/octet-stream\b/i.test(mimeType) && /\.(?:avif|bmp|gif|jpe?g|png|webp)$/i.test(filename))
