import type { Answer } from '../answers.ts'

/** Each object goes out as soon as it is there. */
export const eventStream = (objects: Iterable<object> | AsyncIterable<object>): Answer => ({
  status: 200,
  headers: { 'content-type': 'text/event-stream', 'cache-control': 'no-store' },
  body: writeFrames(objects),
})

async function* writeFrames(objects: Iterable<object> | AsyncIterable<object>): AsyncGenerator<string> {
  for await (const object of objects) yield `data: ${JSON.stringify(object)}\n\n`
}
