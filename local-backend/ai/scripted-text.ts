/** Marks a scripted text, so that nobody takes it for the answer of a model. */
export const scriptedText = (text: string): string => `${SCRIPTED_MARK}: ${text}`

/** The mark itself, for places where one mark stands for several texts. */
export const SCRIPTED_MARK = 'Scripted sample, no model'
