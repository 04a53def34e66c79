// Hides the blocks of JSON in which the agent proposes something: a card shows what they say.

/** Matches the line that ends such a block. JSON never contains it, since its texts have no line breaks. */
export const CLOSING_FENCE = /\n {0,3}```[ \t]*\r?(?=\n|$)/

/**
 * Removes these blocks from a text, also one that is still being written. A partly written opening line is removed as well,
 * or it would show for a moment.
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
