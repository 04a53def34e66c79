import { isRTL } from '#renderer/core/i18n/i18n.ts'

const GAP_PX = 4

export type MenuPlace = Readonly<{ x: number; y: number; anchor: 'start' | 'end' }>

/** The place of a `ContextMenu` that opens below a button and ends where the button ends. */
export const placeMenuBelow = ({ left, right, bottom }: DOMRectReadOnly): MenuPlace =>
  isRTL() ? { x: left, y: bottom + GAP_PX, anchor: 'start' } : { x: right, y: bottom + GAP_PX, anchor: 'end' }
