// Connects accounts: Gmail and Outlook through the browser, and all others with their password.

import { getLogger } from '#main/foundation/logger.ts'
import { addAccount } from '#main/mail/mailbox/accounts/adding/add-account.ts'
import { connectImapSmtpAccount } from '#main/mail/mailbox/accounts/adding/connect-imap.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { checkedCode } from '#shared/telemetry/values.ts'
import { fail } from '../../envelope.ts'
import type { HandlersOf } from '../../registrar.ts'
import { answerMail, answerMailCalls, type MailServices, requireText } from '../mail-calls.ts'
import { isImapSmtpLogin, readAddAccountOptions } from './connect-arguments.ts'

const log = getLogger('main')

/**
 * The lookups share one table in answerMailCalls. The two calls that connect an account are
 * wrapped singly with answerMail, because each hands it details of its own for the call.
 */
export const connectHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  return {
    ...answerMailCalls(mailService, {
      discoverImapSmtp: (_window, email) => emailApi.discoverImapSmtpSettings(requireText(email)),
      listImapSmtpCatalog: () => emailApi.listImapSmtpCatalog(),
      listImapSmtpPresets: () => emailApi.listImapSmtpPresets(),
      startImapAgentHandoff: (_window, request) =>
        emailApi.startImapAgentHandoff({
          email: requireText(request?.email),
          prompt: requireText(request?.prompt),
        }),
    }),

    addAccount(_window, provider, options) {
      // The window can send anything as the provider, so the log gets only what checkedCode
      // accepts, and "unknown" otherwise.
      const details = `provider:${checkedCode(provider) ?? 'unknown'}`
      log.info(`[Bridge] ${channelOf('mail', 'addAccount')} ${details}`)
      // The checks run inside start, so that answerMail turns a wrong provider or bad options into
      // an error answer. The options are read before addAccount is called, so nothing is begun
      // with bad ones.
      const start = async () => {
        // Leaves just the two names that addAccount is called with; "imap", for example, is
        // refused here, since such accounts come in through connectImapSmtp.
        if (provider !== 'google' && provider !== 'outlook')
          throw new Error(`Unsupported provider: ${String(provider)}`)
        await addAccount(mailbox, provider, readAddAccountOptions(options))
      }
      return answerMail(mailService, 'addAccount', start, details)
    },

    async connectImapSmtp(_window, login) {
      // Not logged, because a misplaced value may be the password.
      if (!isImapSmtpLogin(login)) return fail(new Error('Invalid IMAP/SMTP preset credentials'))
      // The profile has passed the check by now and is the only part of the login that is put into
      // the details.
      const details = `profile:${login.profile}`
      log.info(`[Bridge] ${channelOf('mail', 'connectImapSmtp')} ${details}`)
      return answerMail(mailService, 'connectImapSmtp', () => connectImapSmtpAccount(mailbox, login), details)
    },
  } satisfies Partial<HandlersOf<'mail'>>
}
