// The last line of what a prompt says about an e-mail or an event. By its ids the agent finds that again.

/** Ends the text before it with a blank line. Values stand as they are, because the agent copies them. */
export const anchorsLine = (anchors: readonly (readonly [name: string, value: string])[]): string =>
  `\n[anchors: ${anchors.map(([name, value]) => `${name}=${value}`).join(' ')}]`

/** Senders and calendars write these texts. A line break in one would let it pass for a line of ours. */
export const onOneLine = (text: string): string =>
  text.replace(/\s+/g, space => (/[\r\n\u2028\u2029]/.test(space) ? ' ' : space))
