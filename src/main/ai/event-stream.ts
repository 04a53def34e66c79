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
  #pieces: string[] = []
  /** Its last characters, which can be the begin of a blank line: only they are searched again. */
  #seam = ''

  /** Gives the frames that these bytes complete. */
  feed(bytes: Uint8Array): readonly EventStreamFrame[] {
    const [first = '', ...others] = (this.#seam + this.#decoder.decode(bytes, { stream: true })).split(
      BLANK_LINE,
    )
    const begun = others.pop()
    if (begun === undefined) {
      this.#keep(first)
      return []
    }
    const blocks = [this.#pieces.join('') + first, ...others]
    this.#pieces = []
    this.#keep(begun)
    return blocks.map(parseFrame)
  }

  /** How much of a frame has come without the blank line that ends it. */
  get pendingLength(): number {
    return this.#pieces.reduce((length, piece) => length + piece.length, this.#seam.length)
  }

  /** For streams whose last frame may lack its blank line. Call it once, after the last bytes. */
  takeRest(): EventStreamFrame {
    return parseFrame([...this.#pieces, this.#seam, this.#decoder.decode()].join(''))
  }

  #keep(text: string): void {
    this.#pieces.push(text.slice(0, -SEAM_LENGTH))
    this.#seam = text.slice(-SEAM_LENGTH)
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
