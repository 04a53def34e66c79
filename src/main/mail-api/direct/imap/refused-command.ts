import type { ImapFlow } from 'imapflow'
import { NativeMailError } from '../native-mail-error.ts'

/**
 * The failure of a command to which the client answered `false`. It also answers so when the connection broke, and
 * that is no refusal: callers give a refused change up for good.
 */
export const refusalOf = (client: ImapFlow, message: string): Error =>
  client.usable
    ? new NativeMailError('provider_rejected', message)
    : Object.assign(new Error(`${message}: the connection was lost`), { code: 'NoConnection' })
