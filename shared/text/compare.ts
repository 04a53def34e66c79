/** Ascending, by character codes: ISO times stand in their order. */
export const compareTexts = (one: string, other: string): number => Number(one > other) - Number(one < other)
