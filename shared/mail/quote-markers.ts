// Marks by which this and other mail clients set off the quoted part of a body. Stored drafts and sent mail
// hold these names.

export const OWN_QUOTE_ID = 'vedovud-reference-message-container'

/** Ids of our own quote's container, as written today and earlier. */
export const OWN_ANCHOR_IDS: readonly string[] = [OWN_QUOTE_ID, 'mail-editor-reference-message-container']

/** Ids of elements after which everything is quoted. */
export const FOREIGN_SEPARATOR_IDS: readonly string[] = ['divRplyFwdMsg', 'appendonsend']

const byId = (id: string): string => `#${id}`

export const OWN_CONTAINER_SELECTOR = OWN_ANCHOR_IDS.map(byId).join(', ')

/** The start of a quote that has no container: everything after it is quoted. */
export const OWN_SEPARATOR_SELECTOR = 'hr.gmail_quote_separator'

/** Finds the start of our own quote. */
export const OWN_ANCHOR_SELECTOR = `${OWN_CONTAINER_SELECTOR}, ${OWN_SEPARATOR_SELECTOR}`

export const FOREIGN_SEPARATOR_SELECTOR = [
  ...FOREIGN_SEPARATOR_IDS.map(byId),
  'hr[data-marker="__DIVIDER__"]',
].join(', ')

/** Classes of elements that enclose the quote: only what is inside is quoted. */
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
