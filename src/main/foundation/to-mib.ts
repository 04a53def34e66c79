/**
 * Divides by 1,048,576 and rounds to the nearest integer, so 1,572,864 gives 2.
 */
export const toMib = (bytes: number): number => Math.round(bytes / 2 ** 20)
