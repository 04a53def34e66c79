/** Scrolls to an element with a movement that the eye can follow, unless the user wants no movement on the screen. */
export const scrollSmoothlyTo = (element: Element | null | undefined, block: ScrollLogicalPosition): void => {
  const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
  element?.scrollIntoView({ block, behavior: isCalm ? 'instant' : 'smooth' })
}
