import type { HandlersOf } from '../registrar.ts'
import { accountHandlers } from './account-handlers.ts'
import type { MailServices } from './mail-calls.ts'

export const mailHandlers = (services: MailServices) =>
  ({
    ...accountHandlers(services),
  }) satisfies HandlersOf<'mail'>
