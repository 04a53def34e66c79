/** What a new message is written in. As `font-family` takes it, in a `style` attribute too. */
export const DEFAULT_FONT_STACK = "Aptos, Calibri, -apple-system, BlinkMacSystemFont, 'Segoe UI', sans-serif"
