import type { HandlersOf } from '../registrar.ts'
import { accountHandlers } from './account-handlers.ts'
import { batchHandlers } from './batch-handlers.ts'
import { changeHandlers } from './change-handlers.ts'
import { connectHandlers } from './connect-handlers.ts'
import { contactHandlers } from './contact-handlers.ts'
import { draftHandlers } from './draft-handlers.ts'
import { invitationHandlers } from './invitation-handlers.ts'
import { listHandlers } from './list-handlers.ts'
import type { MailServices } from './mail-calls.ts'
import { menuHandlers } from './menu-handlers.ts'
import { notificationHandlers } from './notification-handlers.ts'
import { nudgeHandlers } from './nudge-handlers.ts'
import { outboxHandlers } from './outbox-handlers.ts'
import { readingHandlers } from './reading-handlers.ts'
import { searchHandlers } from './search-handlers.ts'
import { sendHandlers } from './send-handlers.ts'
import { signatureHandlers } from './signature-handlers.ts'
import { snoozeHandlers } from './snooze-handlers.ts'
import { templateHandlers } from './template-handlers.ts'
import { unreadHandlers } from './unread-handlers.ts'

/** Those that need no more than the mailbox. The others join them in `register-handlers.ts`. */
export const mailHandlers = (services: MailServices) =>
  ({
    ...accountHandlers(services),
    ...batchHandlers(services),
    ...changeHandlers(services),
    ...connectHandlers(services),
    ...contactHandlers(services),
    ...draftHandlers(services),
    ...invitationHandlers(services),
    ...listHandlers(services),
    ...notificationHandlers(services),
    ...nudgeHandlers(services),
    ...outboxHandlers(services),
    ...menuHandlers,
    ...readingHandlers(services),
    ...searchHandlers(services),
    ...sendHandlers(services),
    ...signatureHandlers(services),
    ...snoozeHandlers(services),
    ...templateHandlers(services),
    ...unreadHandlers(services),
  }) satisfies Partial<HandlersOf<'mail'>>
