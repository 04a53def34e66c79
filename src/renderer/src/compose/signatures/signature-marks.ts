// The marks of what is added below the user's words. Stored drafts and sent mail hold these names.

export const SIGNATURE_ID = 'vedovud-signature'
/** Its value is "1" on the promotional line. */
export const PROMO_LINE_ATTRIBUTE = 'data-vdv-sig'
export const PROMO_LINE_TEXT = 'Sent with Vedovud'

/**
 * Whether a marked element still holds just the promotional line. What the user types in the line, or below it, also
 * lands in this element, which is then their own text.
 */
export const isPromoLineText = (text: string): boolean =>
  text.replace(/\s+/g, '') === PROMO_LINE_TEXT.replaceAll(' ', '')
