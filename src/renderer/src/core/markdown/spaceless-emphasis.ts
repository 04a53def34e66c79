import type { MarkdownIt } from 'markdown-it'

/** Scripts whose words follow each other, or their endings, without a space. */
const SPACELESS = /[\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Hangul}\p{scx=Thai}]/u

/**
 * Lets bold words end without a space. Markdown expects one after a word that ends with a dot or a bracket. In
 * Japanese, Chinese, Korean or Thai none is written there, and the asterisks would show.
 */
export const readSpacelessEmphasis = ({ inline }: MarkdownIt): void => {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const scanned = super.scanDelims(start, canSplitWord)
      const [before = ' ', after = ' '] = [this.src[start - 1], this.src[start + scanned.length]]
      if (!canSplitWord || /\s/.test(before + after)) return scanned
      return {
        ...scanned,
        can_open: scanned.can_open || SPACELESS.test(before),
        can_close: scanned.can_close || SPACELESS.test(after),
      }
    }
  }
}
