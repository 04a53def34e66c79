const NARROWEST = 48
const WIDEST = 320
/** Padding and border, and what a title needs because it is bold. */
const MORE = 36
/** These letters fill the widest column. */
const MOST_LETTERS = 500

/** In pixels: as wide as the longest text of the column, within limits. */
export const measureColumns = (rows: readonly (readonly string[])[]): readonly number[] => {
  const longest: string[] = []
  for (const row of rows)
    row.forEach((text, column) => {
      if (text.length >= (longest[column]?.length ?? 0)) longest[column] = text
    })

  const context = document.createElement('canvas').getContext('2d')
  if (context) context.font = getComputedStyle(document.body).font
  return longest.map(text => {
    const width = (context?.measureText(text.slice(0, MOST_LETTERS)).width ?? WIDEST) + MORE
    return Math.ceil(Math.min(Math.max(width, NARROWEST), WIDEST))
  })
}
