import type { HandlersOf } from '../registrar.ts'
import { accountHandlers } from './accounts/account-handlers.ts'
import { connectHandlers } from './accounts/connect-handlers.ts'
import { notificationHandlers } from './accounts/notification-handlers.ts'
import { nudgeHandlers } from './accounts/nudge-handlers.ts'
import { batchHandlers } from './changes/batch-handlers.ts'
import { changeHandlers } from './changes/change-handlers.ts'
import { snoozeHandlers } from './changes/snooze-handlers.ts'
import { listHandlers } from './lists/list-handlers.ts'
import { menuHandlers } from './lists/menu-handlers.ts'
import { searchHandlers } from './lists/search-handlers.ts'
import { unreadHandlers } from './lists/unread-handlers.ts'
import type { MailServices } from './mail-calls.ts'
import { invitationHandlers } from './reading/invitation-handlers.ts'
import { readingHandlers } from './reading/reading-handlers.ts'
import { contactHandlers } from './sending/contact-handlers.ts'
import { draftHandlers } from './sending/draft-handlers.ts'
import { outboxHandlers } from './sending/outbox-handlers.ts'
import { sendHandlers } from './sending/send-handlers.ts'
import { signatureHandlers } from './sending/signature-handlers.ts'
import { templateHandlers } from './sending/template-handlers.ts'

/** The handlers that need only the mailbox. `register-handlers.ts` adds the others. */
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
