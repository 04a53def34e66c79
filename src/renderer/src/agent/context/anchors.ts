// Writes the last line of a prompt's context. Its ids let the agent find the e-mail or event again.

/**
 * Begins with a line break, so that a blank line separates it from the text before. The agent copies the values, so they stay
 * unchanged.
 */
export const anchorsLine = (anchors: readonly (readonly [name: string, value: string])[]): string =>
  `\n[anchors: ${anchors.map(([name, value]) => `${name}=${value}`).join(' ')}]`

/** These texts come from senders and calendars. With a line break, they could imitate a line of ours. */
export const onOneLine = (text: string): string =>
  text.replace(/\s+/g, space => (/[\r\n\u2028\u2029]/.test(space) ? ' ' : space))
