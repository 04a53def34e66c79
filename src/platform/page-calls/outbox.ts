/**
 * Reserves a place in the order of messages and returns the function that fills it. A place without its text holds back
 * those behind it; an empty text releases it.
 */
export type Outbox = () => (text: string) => void

/**
 * Sends messages in order, as many at once as are ready. Each batch begins with the name of the load: messages for an
 * earlier page must not reach the next one. The page gets this function as source text, so it uses nothing from
 * outside.
 */
export const createOutbox = (load: string, send: (batch: string) => unknown): Outbox => {
  const BATCH_LENGTH = 64 * 1024
  const places: { text?: string }[] = []
  let isSending = false

  const takeBatch = (): string[] => {
    let count = 0
    for (let length = 0; length < BATCH_LENGTH && places[count]?.text !== undefined; count++) {
      length += places[count]?.text?.length ?? 0
    }
    return places.splice(0, count).flatMap(({ text }) => text || [])
  }

  const sendReady = async () => {
    while (places[0]?.text !== undefined) await send(`[${[JSON.stringify(load), ...takeBatch()]}]`)
    isSending = false
  }

  return () => {
    const place: { text?: string } = {}
    places.push(place)
    return text => {
      place.text = text
      if (isSending) return
      isSending = true
      // Not `queueMicrotask`: the browser drops its callback if the debugger holds the page at that moment.
      void Promise.resolve().then(sendReady)
    }
  }
}
