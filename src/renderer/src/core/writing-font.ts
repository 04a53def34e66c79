/** The fonts of a new message, in a form that also fits into a `style` attribute. */
export const DEFAULT_FONT_STACK = "Aptos, Calibri, -apple-system, BlinkMacSystemFont, 'Segoe UI', sans-serif"
