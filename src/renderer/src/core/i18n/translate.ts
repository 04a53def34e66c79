/** What a function that puts a sentence together needs of `t`. */
export type Translate = (key: string, values: Record<string, unknown>, plural?: number) => string
