/** One change of a conversation as it is sent to applications. */
export type AgentWireEvent = Readonly<{ type: string } & Record<string, unknown>>

export type LoggedEvent = { cursor: number; event: AgentWireEvent }

/** Identifies the text or value that an event changes. A replay only needs its latest state. */
const changedField = ({ type, message_id: messageId, field_name: field }: AgentWireEvent) =>
  /^(message|project)_field(_delta)?$/.test(type) ? JSON.stringify([messageId, field]) : undefined

/**
 * Numbers the events of one conversation and replays what an application has missed. A streamed text is
 * replayed as a whole: an application can lose its connection between a piece and the cursor after it, and
 * would otherwise add that piece twice.
 */
export class EventLog {
  readonly #events: LoggedEvent[] = []
  readonly #fields = new Map<string, LoggedEvent>()
  #cursor = 0

  get cursor(): number {
    return this.#cursor
  }

  /** Adds an event and returns its cursor. */
  add(event: AgentWireEvent): number {
    this.#cursor += 1
    const field = changedField(event)
    const earlier = field === undefined ? undefined : this.#fields.get(field)
    if (earlier) {
      earlier.event = mergeEvents(earlier.event, event)
      earlier.cursor = this.#cursor
      return this.#cursor
    }
    const logged = {
      cursor: this.#cursor,
      event: field === undefined ? event : mergeEvents(undefined, event),
    }
    this.#events.push(logged)
    if (field !== undefined) this.#fields.set(field, logged)
    return this.#cursor
  }

  after(cursor: number): readonly Readonly<LoggedEvent>[] {
    return this.#events.filter(logged => logged.cursor > cursor)
  }
}

const mergeEvents = (
  earlier: AgentWireEvent | undefined,
  { delta, ...event }: AgentWireEvent,
): AgentWireEvent =>
  event.type.endsWith('_delta')
    ? {
        ...event,
        type: event.type.slice(0, -'_delta'.length),
        field_value: `${earlier?.field_value ?? ''}${delta}`,
      }
    : event
