// Two quick clicks on an event. The first opens its details, whose layer covers the event, so the second one arrives
// there; and when a click there closes the details, the next one arrives at the event again.

const DOUBLE_CLICK_MS = 400

type Click = Readonly<{ eventKey: string; at: number }>

export type ClickPairs = ReturnType<typeof pairClicks>

export const pairClicks = (now: () => number = () => performance.now()) => {
  let opening: Click | null = null
  let closing: Click | null = null
  const isFirstOfTwo = (click: Click | null, eventKey: string): boolean =>
    click?.eventKey === eventKey && now() - click.at <= DOUBLE_CLICK_MS

  return {
    /** Answers whether it is the second one. */
    clickEvent(eventKey: string): boolean {
      const isSecond = isFirstOfTwo(closing, eventKey)
      closing = null
      opening = isSecond ? null : { eventKey, at: now() }
      return isSecond
    },
    /** On the layer, where the event is. Answers the same. */
    clickCoveredEvent(eventKey: string): boolean {
      const isSecond = isFirstOfTwo(opening, eventKey)
      opening = null
      closing = isSecond ? null : { eventKey, at: now() }
      return isSecond
    },
  }
}
