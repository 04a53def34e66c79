// How this and other mail clients mark the quoted part of a body. Stored drafts and sent mail hold these names.

/** The container of our own quote. */
export const OWN_ANCHOR_IDS: readonly string[] = [
  'vedovud-reference-message-container',
  'mail-editor-reference-message-container',
]

/** Everything after such an element is quoted. */
export const FOREIGN_SEPARATOR_IDS: readonly string[] = ['divRplyFwdMsg', 'appendonsend']

/** Only the inside of such an element is quoted. */
export const QUOTE_CONTAINER_CLASSES: readonly string[] = [
  'gmail_quote',
  'gmail_quote_container',
  'quoted-content',
  'yahoo_quoted',
  'protonmail_quote',
]

export const QUOTE_CONTAINER_SELECTOR = [
  ...QUOTE_CONTAINER_CLASSES.map(name => `.${name}`),
  'blockquote[type="cite"]',
].join(', ')
