import type { Answer } from '../answers.ts'

type Stream<Item> = Iterable<Item> | AsyncIterable<Item>

export type NamedEvent = Readonly<{ event: string; data: object }>

/** Answers with server-sent events, one for each object as soon as it is there. */
export const eventStream = (objects: Stream<object>): Answer =>
  answerWith(writeFrames(objects, data => frameOf(data)))

/** Answers with server-sent events that have names. */
export const namedEventStream = (events: Stream<NamedEvent>): Answer =>
  answerWith(writeFrames(events, ({ event, data }) => `event: ${event}\n${frameOf(data)}`))

const answerWith = (body: AsyncIterable<string>): Answer => ({
  status: 200,
  headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store' },
  body,
})

const frameOf = (data: object): string => `data: ${JSON.stringify(data)}\n\n`

async function* writeFrames<Item>(
  items: Stream<Item>,
  write: (item: Item) => string,
): AsyncGenerator<string> {
  for await (const item of items) yield write(item)
}
