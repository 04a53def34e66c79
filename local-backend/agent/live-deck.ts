/*
 * Records a deck as named fields and mirrors each change to the conversation once the deck is
 * shown. Writing updates the map in either case, while #emit stays quiet until show has sent the
 * fields collected so far.
 */
import { SLIDE_SIZE, slidePath } from '../sample/slides.ts'
import type { AgentWireEvent } from './event-log.ts'
import type { SceneDeck } from './scene.ts'

type Canvas = Readonly<{
  emit(event: AgentWireEvent): void
  /** Writes the text piece by piece, as slowly as an agent does. */
  stream(text: string, write: (piece: string) => void): Promise<void>
}>

/**
 * A slide deck that is being written, sent as live fields of the conversation. What was written before `show`
 * is sent then.
 */
export class LiveDeck implements SceneDeck {
  readonly name: string
  readonly #canvas: Canvas
  readonly #fields = new Map<string, unknown>()
  #isShown = false

  constructor(name: string, canvas: Canvas) {
    this.name = name
    this.#canvas = canvas
  }

  show(): void {
    if (this.#isShown) return
    // Set before the loop, because #emit sends nothing while it is false.
    this.#isShown = true
    for (const [field, value] of this.#fields) this.#emit('project_field', field, { field_value: value })
  }

  /**
   * Slide 2 fills session_state.file_contents[2], with its text under ".content". If the deck is
   * shown midway, the text so far goes out whole and later pieces follow as deltas.
   */
  async writeSlide(index: number, html: string): Promise<void> {
    const slide = `session_state.file_contents[${index}]`
    this.#set('session_state.meta_data', {
      current_deck: this.name,
      title: this.name,
      ...SLIDE_SIZE,
      show_index: index,
    })
    this.#set(slide, { phase: 'writing', file_path: slidePath(this.name, index) })
    await this.#canvas.stream(html, piece => this.#append(`${slide}.content`, piece))
    this.#set(`${slide}.phase`, 'ready')
    this.#set(`${slide}.is_finished`, true)
  }

  #set(field: string, value: unknown): void {
    this.#fields.set(field, value)
    this.#emit('project_field', field, { field_value: value })
  }

  #append(field: string, delta: string): void {
    this.#fields.set(field, `${this.#fields.get(field) ?? ''}${delta}`)
    this.#emit('project_field_delta', field, { delta })
  }

  #emit(type: string, field: string, value: object): void {
    if (this.#isShown) this.#canvas.emit({ type, field_name: field, ...value })
  }
}
