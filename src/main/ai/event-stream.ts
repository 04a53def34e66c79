// Cuts the bytes of a server-sent event stream into its frames, wherever the network has cut the bytes.

export type EventStreamFrame = Readonly<{
  /** Null when the frame names no event. */
  event: string | null
  /** Its data lines, joined by line breaks. Empty when it has none. */
  data: string
}>

const BLANK_LINE = /\r?\n\r?\n/
const SEAM_LENGTH = '\r\n\r\n'.length - 1

export class EventStreamReader {
  readonly #decoder = new TextDecoder()
  /** The begun frame, up to the seam. */
  #begun = ''
  /** Its last characters, which can be the begin of a blank line: only they are searched again. */
  #seam = ''

  /** Gives the frames that these bytes complete. */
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

  /** How much of a frame has come without the blank line that ends it. */
  get pendingLength(): number {
    return this.#begun.length + this.#seam.length
  }

  /** For streams whose last frame may lack its blank line. Call it once, after the last bytes. */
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
