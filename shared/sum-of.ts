/**
 * Adds up the numbers in order; an empty list gives 0.
 */
export const sumOf = (numbers: readonly number[]): number => numbers.reduce((sum, number) => sum + number, 0)
