// Recognises two quick clicks on an event. The first click opens the event's details, whose layer covers the event, so
// the second click arrives at that layer. Likewise, after a click on the layer has closed the details, the next click
// arrives at the event.

const DOUBLE_CLICK_MS = 400

type Click = Readonly<{ eventKey: string; at: number }>

/**
 * `at` is the time when the user clicked. A busy page handles the second click late, but the two still count as quick.
 */
export const detectDoubleClicks = () => {
  let opening: Click | null = null
  let closing: Click | null = null
  const isFirstOfTwo = (click: Click | null, { eventKey, at }: Click): boolean =>
    click?.eventKey === eventKey && at - click.at <= DOUBLE_CLICK_MS

  return {
    /** Handles a click on the event itself. Returns whether it is the second of two. */
    clickEvent(click: Click): boolean {
      const isSecond = isFirstOfTwo(closing, click)
      closing = null
      opening = isSecond ? null : click
      return isSecond
    },
    /** Handles a click on the layer, at the place of the event. Returns whether it is the second of two. */
    clickCoveredEvent(click: Click): boolean {
      const isSecond = isFirstOfTwo(opening, click)
      opening = null
      closing = isSecond ? null : click
      return isSecond
    },
  }
}
