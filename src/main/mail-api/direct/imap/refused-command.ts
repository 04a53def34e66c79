import type { ImapFlow } from 'imapflow'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { NativeMailError } from '../native-mail-error.ts'

/** The server is busy and can carry out the same command later. */
const PASSING_CODES = ['INUSE', 'LIMIT', 'THROTTLED', 'UNAVAILABLE']

/**
 * Returns the error of a command for which the client returned `false`. The client does the same when the
 * connection broke, which is no refusal: callers give up a refused change for good.
 */
export const refusalOf = (client: ImapFlow, message: string): Error =>
  client.usable
    ? new NativeMailError('provider_rejected', message)
    : Object.assign(new Error(`${message}: the connection was lost`), { code: 'NoConnection' })

/**
 * Runs a command for which the client returns `false` when it fails. Only an event tells why the server has
 * refused it.
 */
export const carryOut = async <Answer>(
  client: ImapFlow,
  message: string,
  command: () => Promise<Answer | false | undefined>,
): Promise<Answer> => {
  let serverResponseCode = ''
  const noteCode = ({ code = '' }: Readonly<{ code?: string | undefined }>) => {
    serverResponseCode = code.toUpperCase()
  }
  client.on('response', noteCode)
  const answer = await command().finally(() => client.off('response', noteCode))
  if (answer) return answer
  if (client.usable && PASSING_CODES.includes(serverResponseCode))
    throw Object.assign(new Error(`${message}: not at the moment`), { serverResponseCode })
  throw refusalOf(client, message)
}

/** Whether the same command may succeed later. */
export const isPassing = (error: unknown): boolean =>
  PASSING_CODES.includes(textOf(recordOf(error).serverResponseCode))

/** Whether the server has refused a command of `carryOut`. A simpler one may then succeed. */
export const isRefusal = (error: unknown): boolean =>
  (error instanceof NativeMailError && error.code === 'provider_rejected') || isPassing(error)
