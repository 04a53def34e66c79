/** The day that a key moves to. `shift` is -1 or 1 when that day lies in the previous or the next range. */
type HeaderTarget = Readonly<{ position: number; shift: -1 | 0 | 1 }>

/** `position` is the index of the current day among the `count` visible ones. Null for all other keys. */
export const weekHeaderTarget = (
  key: string,
  position: number,
  count: number,
  isRtl: boolean,
): HeaderTarget | null => {
  if (position < 0 || position >= count) return null
  switch (key) {
    case 'ArrowLeft':
      return stepTo(position + (isRtl ? 1 : -1), count)
    case 'ArrowRight':
      return stepTo(position + (isRtl ? -1 : 1), count)
    case 'ArrowUp':
      return { position, shift: -1 }
    case 'ArrowDown':
      return { position, shift: 1 }
    case 'Home':
      return { position: 0, shift: 0 }
    case 'End':
      return { position: count - 1, shift: 0 }
    default:
      return null
  }
}

const stepTo = (position: number, count: number): HeaderTarget => {
  if (position < 0) return { position: count - 1, shift: -1 }
  return position < count ? { position, shift: 0 } : { position: 0, shift: 1 }
}
