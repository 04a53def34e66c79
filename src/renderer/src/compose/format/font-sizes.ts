/** The steps that the composer offers, as the browser's command counts them. Each by the key of its name. */
export const FONT_SIZES = { small: '2', normal: '3', large: '5', huge: '6' } as const
