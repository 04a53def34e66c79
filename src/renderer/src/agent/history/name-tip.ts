// Shows the full text of a name that is cut off in the list.

import { inlineDirFactor } from '#renderer/core/i18n/i18n.ts'

const GAP_PX = 8
const EDGE_PX = 8

export type NameTip = Readonly<{ text: string; style: Readonly<Record<string, string>> }>

/** `side` is "before" for a list at the end of the window, which has its free space there. */
export const placeNameTip = (text: string, name: Element, side: 'before' | 'after'): NameTip => {
  const { left, right, top, height } = name.getBoundingClientRect()
  const isLeft = (side === 'before') === (inlineDirFactor() === 1)
  const offsetPx = (isLeft ? innerWidth - left : right) + GAP_PX
  return {
    text,
    style: {
      top: `${top + height / 2}px`,
      [isLeft ? 'right' : 'left']: `${offsetPx}px`,
      maxWidth: `min(320px, ${innerWidth - offsetPx - EDGE_PX}px)`,
    },
  }
}
