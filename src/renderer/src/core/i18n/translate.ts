/** The part of `t` that a function needs to build a sentence. */
export type Translate = (key: string, values: Record<string, unknown>, plural?: number) => string
