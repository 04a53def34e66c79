// Two quick clicks on an event. The first opens its details, whose layer covers the event, so the second one arrives
// there; and when a click there closes the details, the next one arrives at the event again.

const DOUBLE_CLICK_MS = 400

type Click = Readonly<{ eventKey: string; at: number }>

/** `at` is when the user has clicked. A busy page learns of the second click later, and it is quick all the same. */
export const pairClicks = () => {
  let opening: Click | null = null
  let closing: Click | null = null
  const isFirstOfTwo = (click: Click | null, { eventKey, at }: Click): boolean =>
    click?.eventKey === eventKey && at - click.at <= DOUBLE_CLICK_MS

  return {
    /** Answers whether it is the second one. */
    clickEvent(click: Click): boolean {
      const isSecond = isFirstOfTwo(closing, click)
      closing = null
      opening = isSecond ? null : click
      return isSecond
    },
    /** On the layer, where the event is. Answers the same. */
    clickCoveredEvent(click: Click): boolean {
      const isSecond = isFirstOfTwo(opening, click)
      opening = null
      closing = isSecond ? null : click
      return isSecond
    },
  }
}
