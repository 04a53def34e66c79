import type { ImapFlow } from 'imapflow'
import { recordOf, textOf } from '#shared/outside-values.ts'
import { NativeMailError } from '../native-mail-error.ts'

/** The server is busy, and carries out the same command later. */
const PASSING_CODES = ['INUSE', 'LIMIT', 'THROTTLED', 'UNAVAILABLE']

/**
 * The failure of a command to which the client answered `false`. It also answers so when the connection broke, and
 * that is no refusal: callers give a refused change up for good.
 */
export const refusalOf = (client: ImapFlow, message: string): Error =>
  client.usable
    ? new NativeMailError('provider_rejected', message)
    : Object.assign(new Error(`${message}: the connection was lost`), { code: 'NoConnection' })

/** Runs a command that the client answers with `false` when it fails. Only an event tells why the server has refused it. */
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

/** The same command may succeed later. */
export const isPassing = (error: unknown): boolean =>
  PASSING_CODES.includes(textOf(recordOf(error).serverResponseCode))

/** Of a command that was carried out: the server has answered, and a simpler one may succeed. */
export const isRefusal = (error: unknown): boolean =>
  (error instanceof NativeMailError && error.code === 'provider_rejected') || isPassing(error)
