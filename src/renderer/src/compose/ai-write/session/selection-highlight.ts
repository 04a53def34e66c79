// Keeps the user's selection visible while the focus is in the assistant's panel. `::highlight()` in the style sheets
// paints it.

const AI_SELECTION_HIGHLIGHT = 'ai-write-selection'

/** Marks a range. It is live, so the highlight follows changes of the text. */
export const showSelectionHighlight = (range: Range | null): void => {
  if (!range || range.collapsed) return
  // Another composer of this window may have a highlight too.
  const highlight = CSS.highlights.get(AI_SELECTION_HIGHLIGHT) ?? new Highlight()
  CSS.highlights.set(AI_SELECTION_HIGHLIGHT, highlight.add(range))
}

export const clearSelectionHighlight = (range: Range | null): void => {
  const highlight = CSS.highlights.get(AI_SELECTION_HIGHLIGHT)
  if (range) highlight?.delete(range)
  if (highlight?.size === 0) CSS.highlights.delete(AI_SELECTION_HIGHLIGHT)
}
