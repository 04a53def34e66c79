// Answers the requests of the agent's embedded page. The answers have their own form, not the UI's envelope.

import type { HtmlScrubber } from '#main/agent/page-bridge/html-scrubber.ts'
import {
  type BridgeMailbox,
  type BridgeResult,
  readBridgeParams,
  runOpenEmailBridge,
  runPreviewEmailBridge,
  runReadEmailBridge,
} from '#main/agent/page-bridge/mail-requests.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import { channelOf } from '#shared/bridge/table.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import type { Account } from '#shared/types/account.ts'
import { withTiming } from '../bridge/registrar.ts'

/**
 * The two window callbacks are gathered by the rest parameter below and reach `runOpenEmailBridge`
 * as they are. A field added here would go there too, unless it is taken out by name.
 */
type MailHandlerServices = Readonly<{
  mailService: Pick<MailService, 'listKnownAccounts' | 'emailCache'>
  scrubber: Pick<HtmlScrubber, 'scrub'>
  restoreMainWindow: () => void
  openEmailReaderModal: (emailId: string, accountId: string) => void
}>

type Request = 'getEmailPreview' | 'openEmail' | 'readEmail'

const log = taggedLog('[Bridge]')

/** The outcomes of a failed preview. The other two requests use the codes of their failures. */
const PREVIEW_OUTCOMES: Readonly<Record<string, string>> = {
  'mail cache unavailable': 'cache_unavailable',
  'failed to read cache': 'cache_error',
  'email not present in local cache': 'not_found',
}

/**
 * The page's parameters are unchecked, hence `unknown`.
 */
type Handler = (params: unknown) => Promise<BridgeResult<unknown>>

/** Returns the handlers by their channels. */
export const agentPageHandlers = ({
  mailService,
  scrubber,
  ...window
}: MailHandlerServices): ReadonlyMap<string, Handler> => {
  const findAccount = (isWanted: (account: Account) => boolean) =>
    mailService.listKnownAccounts().find(isWanted)

  // Builds the channel and handler for one request. `run` does the work, and the mailbox callbacks
  // it gets also note details for the log line written at the end.
  const answer = (
    request: Request,
    run: (params: unknown, mailbox: BridgeMailbox) => Promise<BridgeResult<unknown>>,
  ): [channel: string, handler: Handler] => {
    const event = `strovaneBridge.${request}`
    const handle: Handler = async params => {
      const startMs = performance.now()
      // Belongs to a single call, so requests that overlap cannot mix their details. The callback
      // that ran last decides its content.
      let details = ''
      // If this rejects, the summary line below is not written.
      const result = await run(params, {
        findAccountByEmail: address => findAccount(({ email }) => sameEmail(email, address)),
        findAccountById: accountId => findAccount(({ id }) => id === accountId),
        async readEmail(emailId) {
          if (!mailService.emailCache) throw new Error('No mailbox is open')
          const email = await mailService.emailCache.getEmail(emailId)
          // Notes the account of the row that was found, as it can differ from the account that
          // was asked for. A missing mail gives '<empty>'.
          details = ` row_account:${email?.accountId || '<empty>'}`
          return email
        },
        onReadFailed(error) {
          details = ` reason:${safeMessageOf(error)}`
        },
        onAliasResolved: (requested, resolved, emailId) =>
          log.info(`${event} cross_account_resolved`, {
            requestedAccountId: requested.id,
            resolvedAccountId: resolved.id,
            emailId,
          }),
      })
      const outcome = outcomeOf(request, result)
      // A mail that is not there is an ordinary answer, so it is logged as info like a success.
      // Other failures become warnings, and only those include `details`.
      const isExpected = result.ok || outcome === 'not_found'
      // Read once more for the log alone, as `run` receives the raw parameters.
      const { address, emailId } = readBridgeParams(params)
      // The mail address appears only as a short hash. A duration of 12.6 ms is logged as
      // `duration_ms:13`.
      log[isExpected ? 'info' : 'warn'](
        `${event} ${outcome} account:${shortHash(address) ?? '<empty>'} email_id:${emailId || '<empty>'} duration_ms:${Math.round(performance.now() - startMs)}${isExpected ? '' : details}`,
      )
      return result
    }
    const channel = channelOf('strovaneBridge', request)
    return [channel, withTiming(channel, handle)]
  }

  // Looks at the service on each call, because the cache may be opened or closed after these
  // handlers are built.
  const isCacheOpen = () => mailService.emailCache !== null
  return new Map([
    answer('getEmailPreview', (params, mailbox) =>
      runPreviewEmailBridge(params, { ...mailbox, isCacheOpen }),
    ),
    answer('openEmail', (params, mailbox) => runOpenEmailBridge(params, mailbox, window)),
    answer('readEmail', (params, mailbox) => runReadEmailBridge(params, mailbox, scrubber)),
  ])
}

/**
 * Names the result for the log. The message 'failed to read cache' gives 'cache_error' for a
 * preview, but the plain error code for the other requests.
 */
const outcomeOf = (request: Request, result: BridgeResult<unknown>): string => {
  if (result.ok) return 'ok'
  const { code, message } = result.error
  // Messages are matched by their exact text, so one that is reworded elsewhere falls back to its
  // code.
  return (request === 'getEmailPreview' && PREVIEW_OUTCOMES[message]) || code
}
