/** Sorts ascending by character codes, which puts ISO times in their order. */
export const compareTexts = (one: string, other: string): number => Number(one > other) - Number(one < other)
