/** One change of a conversation, by its wire names. */
export type AgentWireEvent = Readonly<{ type: string } & Record<string, unknown>>

export type LoggedEvent = { cursor: number; event: AgentWireEvent }

/** Which text or value an event changes: its latest state is all that a replay needs. */
const changedField = ({ type, message_id: messageId, field_name: field }: AgentWireEvent) =>
  /^(message|project)_field(_delta)?$/.test(type) ? JSON.stringify([messageId, field]) : undefined

/**
 * Numbers the events of one conversation and gives them again to whoever has missed some. A streamed text comes again
 * as a whole: an application can lose its connection between a piece and the cursor after it, and would otherwise add
 * that piece twice.
 */
export class EventLog {
  readonly #events: LoggedEvent[] = []
  readonly #fields = new Map<string, LoggedEvent>()
  #cursor = 0

  get cursor(): number {
    return this.#cursor
  }

  /** Answers the event's cursor. */
  add(event: AgentWireEvent): number {
    this.#cursor += 1
    const field = changedField(event)
    const earlier = field === undefined ? undefined : this.#fields.get(field)
    if (earlier) {
      earlier.event = joined(earlier.event, event)
      earlier.cursor = this.#cursor
      return this.#cursor
    }
    const logged = { cursor: this.#cursor, event: field === undefined ? event : joined(undefined, event) }
    this.#events.push(logged)
    if (field !== undefined) this.#fields.set(field, logged)
    return this.#cursor
  }

  after(cursor: number): readonly Readonly<LoggedEvent>[] {
    return this.#events.filter(logged => logged.cursor > cursor)
  }
}

const joined = (earlier: AgentWireEvent | undefined, { delta, ...event }: AgentWireEvent): AgentWireEvent =>
  event.type.endsWith('_delta')
    ? {
        ...event,
        type: event.type.slice(0, -'_delta'.length),
        field_value: `${earlier?.field_value ?? ''}${delta}`,
      }
    : event
