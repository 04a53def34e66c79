// The client of the language model that the user has chosen by environment variables. It takes and returns
// text. Any failure is an error: no script takes the model's place.

import { EventStreamReader } from '#main/ai/event-stream.ts'
import { isLoopbackAddress } from '#platform/network/online-state.ts'
import { isRecord, messageOf, recordOf } from '#shared/outside-values.ts'
import { textOrNull, wireList } from '#shared/read-fields.ts'
import type { Subject } from '../store/user-store.ts'

export type ChosenModel = Readonly<{
  /** The address of the chat completions. */
  address: string
  host: string
  name: string
  key: string | undefined
  /** How long the model may be silent before its answer, and between two pieces of it. */
  silenceMs: number
}>

/** The model that writes and translates for a user, if one has been chosen. */
export const textModel: Subject<{ chosen?: ChosenModel | undefined }> = () => ({})

/** The environment variables are wrong. The message is for the person who has set them. */
export class UnusableModel extends Error {
  override readonly name = 'UnusableModel'
}

/** The model has answered, but not with what it was asked for. Another attempt may succeed. */
export class UselessAnswer extends Error {
  override readonly name = 'UselessAnswer'
}

const SILENCE_MS = 60_000

export const readChosenModel = (variables: NodeJS.ProcessEnv): ChosenModel | undefined => {
  const { VEDOVUD_MODEL_URL: base, VEDOVUD_MODEL_NAME: name, VEDOVUD_MODEL_KEY: key } = variables
  if (!base && !name) return undefined
  if (!base || !name) throw new UnusableModel('A model needs both VEDOVUD_MODEL_URL and VEDOVUD_MODEL_NAME.')
  const url = URL.parse(base)
  const isPrivate = url?.protocol === 'https:' || (url?.protocol === 'http:' && isLoopbackAddress(base))
  if (!url || !isPrivate)
    throw new UnusableModel('VEDOVUD_MODEL_URL has to begin with https, or with http on this computer.')
  if (url.username || url.password || url.search || url.hash)
    throw new UnusableModel(
      'VEDOVUD_MODEL_URL holds more than an address. A key belongs into VEDOVUD_MODEL_KEY.',
    )
  const address = `${url.href.replace(/\/+$/, '')}/chat/completions`
  return { address, host: url.host, name, key: key || undefined, silenceMs: SILENCE_MS }
}

/** Says at the start where the user's mail will be sent. */
export const describeModelUse = ({ host }: ChosenModel): string =>
  `Mail that you have translated or answered goes to the model at ${host}.`

/** Yields the model's answer piece by piece. `signal` ends the request. */
export async function* askModel(
  { address, name, key, silenceMs }: ChosenModel,
  { instructions, text }: Readonly<{ instructions: string; text: string }>,
  signal: AbortSignal,
): AsyncGenerator<string> {
  const silence = new AbortController()
  const timer = setTimeout(() => silence.abort(new Error('The model has fallen silent')), silenceMs)
  try {
    const response = await fetch(address, {
      method: 'POST',
      headers: {
        'content-type': 'application/json',
        accept: 'text/event-stream',
        ...(key && { authorization: `Bearer ${key}` }),
      },
      body: JSON.stringify({
        model: name,
        stream: true,
        messages: [
          { role: 'system', content: instructions },
          { role: 'user', content: text },
        ],
      }),
      // Mail may only go to the host that the user was told.
      redirect: 'error',
      signal: AbortSignal.any([signal, silence.signal]),
    })
    if (!response.ok || !response.body)
      throw new Error(`The model has answered with status ${response.status}`)
    const reader = new EventStreamReader()
    for await (const bytes of response.body) {
      timer.refresh()
      for (const { data } of reader.feed(bytes)) {
        if (data === '[DONE]') return
        if (data) yield readPiece(data)
      }
    }
    if (reader.takeRest().data !== '[DONE]') throw new Error('The answer of the model breaks off')
  } finally {
    clearTimeout(timer)
    silence.abort()
  }
}

const readPiece = (data: string): string => {
  const piece = parsePiece(data)
  if (!isRecord(piece) || piece.error) throw new Error('The model has reported an error')
  const { delta, finish_reason: reason } = recordOf(wireList(piece.choices)[0])
  if (reason === 'length' || reason === 'content_filter')
    throw new UselessAnswer(`The model has cut its answer off: ${reason}`)
  return textOrNull(recordOf(delta).content) ?? ''
}

const parsePiece = (data: string): unknown => {
  try {
    return JSON.parse(data)
  } catch {
    // The parser's message quotes the mail.
    throw new Error('The model sends pieces that are no JSON')
  }
}

/** Parses the JSON in a model's answer. Models often put a sentence or a code fence around it. */
export const parseModelJson = (answer: string): unknown => {
  try {
    return JSON.parse(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))
  } catch {
    // The parser's message quotes the mail.
    throw new UselessAnswer('The model has not answered with the JSON that it was asked for')
  }
}

/** Describes an error by its cause, because `fetch` itself only says "fetch failed". */
export const reasonOf = (error: unknown): string => {
  const cause = error instanceof Error ? error.cause : undefined
  return messageOf(cause instanceof Error && cause.message ? cause : error)
}
