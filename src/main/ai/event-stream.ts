// Splits a server-sent event stream into its frames, however the network has divided the bytes.

export type EventStreamFrame = Readonly<{
  /** Null when the frame does not name an event. */
  event: string | null
  /** The data lines, joined by line breaks. Empty when there are none. */
  data: string
}>

const BLANK_LINE = /\r?\n\r?\n/
const SEAM_LENGTH = '\r\n\r\n'.length - 1

export class EventStreamReader {
  readonly #decoder = new TextDecoder()
  /** The beginning of an incomplete frame, without its last characters. */
  #begun = ''
  /** The last characters of that frame. They can be the beginning of a blank line, so only they are searched again. */
  #seam = ''

  /** Returns the frames that these bytes complete. */
  feed(bytes: Uint8Array): readonly EventStreamFrame[] {
    const text = this.#seam + this.#decoder.decode(bytes, { stream: true })
    const blocks = text.split(BLANK_LINE)
    const rest = blocks.pop() ?? ''
    if (blocks.length > 0) {
      blocks[0] = this.#begun + blocks[0]
      this.#begun = ''
    }
    this.#begun += rest.slice(0, -SEAM_LENGTH)
    this.#seam = rest.slice(-SEAM_LENGTH)
    return blocks.map(parseFrame)
  }

  /** The length of the incomplete frame. */
  get pendingLength(): number {
    return this.#begun.length + this.#seam.length
  }

  /** Returns the last frame, for streams that may end without a blank line. To be called once, after the last bytes. */
  takeRest(): EventStreamFrame {
    return parseFrame(this.#begun + this.#seam + this.#decoder.decode())
  }
}

const parseFrame = (block: string): EventStreamFrame => {
  const lines = block.split(/\r?\n/)
  const valuesOf = (field: string): string[] =>
    lines.filter(line => line.startsWith(field)).map(line => line.slice(field.length))
  return {
    event: valuesOf('event:').at(-1)?.trim() ?? null,
    data: valuesOf('data:')
      .map(value => value.replace(/^ /, ''))
      .join('\n'),
  }
}
