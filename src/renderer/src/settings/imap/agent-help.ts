// Lets the agent help with an account that could not be connected: in the chat that has asked for the account, or in a
// new one that the backend offers for free.

import { ref } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { mailTelemetry } from '#renderer/core/telemetry/mail-telemetry.ts'
import { dismissToast } from '#renderer/core/toasts.ts'
import type { UserScope } from '#renderer/core/user-scope.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { imapAgentHelpFacts } from '../../agent/imap-failure-facts.ts'
import type { ImapConnectFailure, ImapConnectSnapshot } from './connect-flow-types.ts'
import type { PresetCatalogue } from './preset-catalogue.ts'

type Wizard = Readonly<{
  user: UserScope
  catalogue: PresetCatalogue
  snapshot: () => ImapConnectSnapshot
  /** Changes whenever the wizard moves on. */
  position: () => string
  hasAccounts: () => boolean
  /** The agent has asked for this account, and waits. */
  isForCard: () => boolean
  /** Ends the wizard, and lets the agent continue with these facts. */
  returnToCard: (facts: string) => void
  /** Ends the wizard and opens this chat. */
  openChat: (projectId: string) => void
}>

const KEYS = 'settings.accounts.imapConnect'

const log = getLogger('Settings')

const describeFailure = (failure: ImapConnectFailure, shown: string): string => {
  const { attempt, code, reason, server, providerMessage } = failure
  return imapAgentHelpFacts({
    ...attempt,
    code: code ?? '',
    reason: reason ?? '',
    server: server ?? '',
    providerMessage: providerMessage ?? '',
    shown,
  })
}

export const useAgentHelp = (wizard: Wizard) => {
  const { user, catalogue } = wizard
  const isStarting = ref(false)
  let lastRequest = 0

  const findFailure = (): ImapConnectFailure | null => {
    const { step, lastFailure } = wizard.snapshot()
    const isOffered = catalogue.offersAgent.value && (wizard.isForCard() || catalogue.hasFreeAgentChat.value)
    return isOffered && step !== 'checking' ? lastFailure : null
  }

  let failureToast = ''
  const showError = (key: 'agentHelpLimit' | 'agentHelpFailed'): void => {
    const logKey = `${KEYS}.${key}`
    failureToast = user.showToast({ tone: 'error', text: i18n.global.t(logKey), logKey })
  }

  return {
    isStarting,
    canAsk: (): boolean => findFailure() !== null,

    /** Ignores an answer that is still on its way. */
    cancel(): void {
      lastRequest++
      isStarting.value = false
    },

    async ask(shown: string): Promise<void> {
      const failure = findFailure()
      if (!failure || isStarting.value) return
      const { attempt, code, reason, server } = failure
      const facts = describeFailure(failure, shown)
      const otherSurface = wizard.hasAccounts() ? 'settings' : 'onboarding'
      const surface = wizard.isForCard() ? 'agent_card' : otherSurface
      const report = (outcome: string) =>
        mailTelemetry.imapAgentHelpRequested({
          profile: attempt.profile,
          surface,
          error_code: code ?? 'unknown',
          reason,
          server,
          outcome,
        })
      if (wizard.isForCard()) {
        report('returned_to_card')
        wizard.returnToCard(facts)
        return
      }

      const request = ++lastRequest
      const position = wizard.position()
      dismissToast(failureToast)
      isStarting.value = true
      try {
        const { email } = attempt
        const prompt = i18n.global.t(`${KEYS}.agentHelpPrompt`, { email, facts })
        // The backend sends the first question itself, so it must not be sent again.
        const { projectId } = await useMail().startImapAgentHandoff({ email, prompt })
        if (request === lastRequest && position === wizard.position()) {
          report('opened')
          wizard.openChat(projectId)
        } else log.info('[Settings] startImapAgentHandoff settled after its wizard moved on')
      } catch (error) {
        const errorCode = error instanceof MailIpcError ? error.code : undefined
        if (errorCode === 'agent_handoff_limit') catalogue.hasFreeAgentChat.value = false
        if (errorCode === 'http_404') catalogue.offersAgent.value = false
        if (request !== lastRequest) return
        if (errorCode === 'agent_handoff_limit') {
          report('limit')
          showError('agentHelpLimit')
        } else {
          log.warn(`[Settings] startImapAgentHandoff failed code:${errorCode ?? '-'}`)
          report(errorCode === 'http_404' ? 'not_found' : 'failed')
          showError('agentHelpFailed')
        }
      } finally {
        if (request === lastRequest) isStarting.value = false
      }
    },
  }
}
