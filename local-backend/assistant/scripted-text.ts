/** Nobody shall take what a script says for the answer of a model. */
export const scriptedText = (text: string): string => `Scripted sample, no model: ${text}`
