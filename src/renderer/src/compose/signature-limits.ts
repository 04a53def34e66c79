/** Of the text that can be seen. */
export const SIGNATURE_MAX_CHARS = 2000
