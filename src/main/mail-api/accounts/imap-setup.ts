// Connects an account over IMAP and SMTP. The backend checks both logins and stores the password.

import { getLogger } from '#main/foundation/logger.ts'
import { errorNameOf } from '#shared/outside-values.ts'
import { wireText } from '#shared/read-fields.ts'
import type { Account } from '#shared/types/account.ts'
import type {
  ImapSmtpCatalog,
  ImapSmtpDiscovery,
  ImapSmtpLogin,
  ImapSmtpPreset,
} from '#shared/types/imap-setup.ts'
import { clearAuthFailures } from '../direct/auth-failure-gate.ts'
import type { MailApi } from '../mail-api.ts'
import { MailApiError } from '../mail-api-error.ts'
import { _unwrapImapSmtp } from '../transport/envelope.ts'
import { parseImapAccount } from '../wire/imap-account.ts'
import { parseImapSmtpCatalog, parseImapSmtpDiscovery } from '../wire/imap-setup.ts'
import { IMAP_SMTP_PATH } from './paths.ts'

// Long time limits, since the backend contacts the provider's servers meanwhile.
const DISCOVERY_TIMEOUT_MS = 25_000
const CONNECT_TIMEOUT_MS = 45_000
const HANDOFF_TIMEOUT_MS = 20_000

const log = getLogger('main')

export const imapSetup = ({ transport, direct }: MailApi) => {
  const post = async (action: string, path: string, body: object, timeout: number) =>
    _unwrapImapSmtp(await transport.post(action, `${IMAP_SMTP_PATH}/${path}`, body, { timeout }), action)

  const listImapSmtpCatalog = async (): Promise<ImapSmtpCatalog> => {
    const action = 'listImapSmtpPresets'
    const client = await transport.get(action, `${IMAP_SMTP_PATH}/presets`)
    return parseImapSmtpCatalog(_unwrapImapSmtp(client, action))
  }

  return {
    listImapSmtpCatalog,
    listImapSmtpPresets: async (): Promise<readonly ImapSmtpPreset[]> =>
      (await listImapSmtpCatalog()).presets,

    async discoverImapSmtpSettings(email: string): Promise<ImapSmtpDiscovery> {
      const action = 'discoverImapSmtpSettings'
      const answer = await post(action, 'discover', { email }, DISCOVERY_TIMEOUT_MS)
      const discovery = parseImapSmtpDiscovery(answer.discovery)
      const { kind, imap, smtp } = discovery
      log.info(`[MailApi] ${action}`, { kind, imapSource: imap?.source, smtpSource: smtp?.source })
      return discovery
    },

    async connectImapSmtpAccount(login: ImapSmtpLogin): Promise<Account> {
      const action = 'connectImapSmtpAccount'
      const { profile, email, username, password, custom } = login
      const body = { profile, email, username, password, ...(profile === 'custom' && { custom }) }
      const runtime = direct.runtime()
      const account = parseImapAccount((await post(action, 'accounts', body, CONNECT_TIMEOUT_MS)).account)
      if (!account) throw new MailApiError({ message: `${action}: invalid account response` })
      log.info(`[MailApi] ${action} succeeded`, { profile })
      // Another user has signed in meanwhile. The login and its block now belong to them.
      if (direct.runtime() !== runtime) return account
      // The account is connected even if its former login, which is no longer used, cannot be deleted from
      // the disk.
      await runtime
        ?.reconnect(account.id)
        .catch(error =>
          log.warn(`[MailApi] ${action} local_cleanup_deferred`, { reason: errorNameOf(error) }),
        )
      clearAuthFailures(account.id)
      return account
    },

    /**
     * Starts a chat with the agent. The backend submits the prompt itself: sending it again into the opened
     * chat would start a second turn.
     */
    async startImapAgentHandoff(
      request: Readonly<{ email: string; prompt: string }>,
    ): Promise<Readonly<{ projectId: string }>> {
      const action = 'startImapAgentHandoff'
      const body = { agent: 'vedovud', email: request.email, prompt: request.prompt }
      const answer = await post(action, 'agent-handoff', body, HANDOFF_TIMEOUT_MS)
      const projectId = wireText(answer.project_id).trim()
      if (!projectId) throw new MailApiError({ message: `${action}: invalid response` })
      log.info(`[MailApi] ${action} opened`, { projectId })
      return { projectId }
    },
  }
}
