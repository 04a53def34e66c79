// Blocks of JSON in which the agent proposes something. A card shows what they say, so the text does not.

/** Ends such a block. No JSON holds such a line: its texts have no line breaks. */
export const CLOSING_FENCE = /\n {0,3}```[ \t]*\r?(?=\n|$)/

/**
 * The text without these blocks, also without one that is still being written. The beginning of its first line is gone
 * too, or it would show for a moment.
 */
export const hideBlocks = (content: string, openingFence: string): string => {
  const [text = '', ...blocks] = content.split(openingFence)
  const shown = [text, ...blocks.map(textAfterBlock)].join('')
  const lastLine = shown.slice(shown.lastIndexOf('\n') + 1)
  return lastLine && openingFence.startsWith(lastLine) ? shown.slice(0, -lastLine.length) : shown
}

const textAfterBlock = (block: string): string => {
  const closing = CLOSING_FENCE.exec(block)
  return closing ? block.slice(closing.index + closing[0].length) : ''
}
