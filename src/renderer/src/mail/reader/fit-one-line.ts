// Computes how many chips of known widths fit on one line. All values are pixels.

export const RECIPIENT_ROW_GAP_PX = 4
export const RECIPIENT_CHIP_GAP_PX = 4
export const STRIP_GAP_PX = 8
const RECIPIENT_OVERFLOW_RESERVE_PX = 40
const CC_LABEL_SIDE_PX = 8
const OVERFLOW_BTN_RESERVE_PX = 64

export type RecipientRowWidths = Readonly<{
  row: number
  label: number
  folderChips: number
  ccLabel: number
  /** The widths of the recipients in To, then of those in Cc. */
  chips: readonly number[]
  toCount: number
}>

export type RecipientFit = Readonly<{ visibleRecipientCount: number; showInlineCcLabel: boolean }>

/** Computes the number of recipients to show. At least one, however narrow the row is. */
export const fitRecipients = (widths: RecipientRowWidths): RecipientFit => {
  const { chips, toCount } = widths
  const hasCc = chips.length > toCount
  const folderRoom = widths.folderChips > 0 ? widths.folderChips + RECIPIENT_ROW_GAP_PX : 0
  const available = widths.row - widths.label - RECIPIENT_ROW_GAP_PX - folderRoom
  const budget = available - (hasCc ? widths.ccLabel + 2 * CC_LABEL_SIDE_PX : 0)
  if (countWithin(chips, RECIPIENT_CHIP_GAP_PX, budget) === chips.length)
    return { visibleRecipientCount: chips.length, showInlineCcLabel: hasCc }

  const count = countBesideOverflow(chips, budget)
  if (!hasCc || count > toCount) return { visibleRecipientCount: count, showInlineCcLabel: hasCc }
  // No recipient of Cc fits, so the room for its label is used for those of To.
  const countWithoutLabel = countBesideOverflow(chips, available)
  return { visibleRecipientCount: Math.min(countWithoutLabel, toCount), showInlineCcLabel: false }
}

/** Computes the number of files to show. It may be 0, and then only the button for all files is shown. */
export const fitAttachments = (chips: readonly number[], strip: number): number => {
  const besideOverflow = countWithin(chips, STRIP_GAP_PX, strip - OVERFLOW_BTN_RESERVE_PX)
  // The last chip needs no button after it.
  return besideOverflow === chips.length - 1 ? countWithin(chips, STRIP_GAP_PX, strip) : besideOverflow
}

const countBesideOverflow = (chips: readonly number[], room: number): number =>
  Math.max(
    1,
    countWithin(chips, RECIPIENT_CHIP_GAP_PX, room - RECIPIENT_ROW_GAP_PX - RECIPIENT_OVERFLOW_RESERVE_PX),
  )

const countWithin = (chips: readonly number[], gap: number, room: number): number => {
  let used = -gap
  for (const [index, width] of chips.entries()) {
    used += gap + width
    if (used > room) return index
  }
  return chips.length
}
