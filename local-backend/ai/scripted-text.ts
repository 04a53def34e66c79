/** Nobody shall take what a script says for the answer of a model. */
export const scriptedText = (text: string): string => `${SCRIPTED_MARK}: ${text}`

/** Alone where it stands beside several texts. */
export const SCRIPTED_MARK = 'Scripted sample, no model'
