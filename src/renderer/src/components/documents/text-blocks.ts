/** The limit in characters, some 200 lines. */
const LONGEST_BLOCK = 20_000

/**
 * Cuts a long text into blocks that a browser lays out quickly. Each ends after a line; a line that is longer than a
 * block is cut after a blank, or where nothing else helps anywhere.
 */
export const splitIntoBlocks = (text: string): readonly string[] => {
  const blocks: string[] = []
  let start = 0
  while (text.length - start > LONGEST_BLOCK) {
    const candidate = text.slice(start, start + LONGEST_BLOCK)
    const end =
      candidate.lastIndexOf('\n') + 1 || candidate.lastIndexOf(' ') + 1 || endOfCharacters(candidate)
    blocks.push(candidate.slice(0, end))
    start += end
  }
  return [...blocks, text.slice(start)]
}

/** Returns where to cut a text: before the last character if only one half of it would remain. */
const endOfCharacters = (text: string): number =>
  /[\uD800-\uDBFF]$/.test(text) ? text.length - 1 : text.length
