// What the service remembers about attempts to add a Gmail or Outlook account, and what it needs of the application.

import type { Clock } from '#main/foundation/clock.ts'
import type { EmailApiService } from '#main/mail-api/email-api-service.ts'
import { AddAccountAttemptTracker, type BindProvider } from '#main/session/bind/add-mailbox-attempt.ts'
import { OauthBindFlowTracker } from '#main/session/bind/bind-flow.ts'
import { OauthBindStatusPoller } from '#main/session/bind/bind-status-poller.ts'
import type { TelemetryEvent } from '#shared/telemetry/build-event.ts'
import type { Log } from '#shared/types/log.ts'
import type { BindAnswer, BindOutcome } from './bind-outcome.ts'

type OpenExternal = (address: string) => Promise<void>

export type FunnelResult = Readonly<{ ok: boolean; provider: string; reason?: string }>

export type AddingSurroundings = Readonly<{
  environment: Readonly<{ deepLinkScheme: string; getURL(path: string): string }>
  openExternal: OpenExternal
  launchIncrementalOauth(
    dependencies: Readonly<{ emailApi: EmailApiService; openExternal: OpenExternal; logger: Log }>,
    request: Readonly<{
      baseUrl: string
      params: Readonly<Record<string, string>>
      logTag: string
      action: string
      logContext: Readonly<Record<string, string>>
    }>,
  ): Promise<void>
  buildAddAccountFunnelResult(result: FunnelResult & Readonly<{ knownAccountCount: number }>): TelemetryEvent
  /** The clock of the deadline and of the status poll. */
  clock?: Clock
}>

type Reactions = Readonly<{
  api: Pick<EmailApiService, 'getOauthBindStatus'>
  log: Log
  clock: Clock
  onPendingChanged(provider: BindProvider | null): void
  onTimeout(provider: BindProvider, reconnectAccountId?: string): void
  onPolled(attemptId: number, answer: BindAnswer): void
}>

const LEDGER_LENGTH = 8

/** Remembers the last few attempts to which something has happened. */
class AttemptLedger {
  #ids: readonly number[] = []

  add(attemptId: number | null): void {
    if (attemptId !== null) this.#ids = [...this.#ids, attemptId].slice(-LEDGER_LENGTH)
  }

  has(attemptId: number | undefined): boolean {
    return attemptId !== undefined && this.#ids.includes(attemptId)
  }
}

export const createAddingState = ({ api, log, clock, onPendingChanged, onTimeout, onPolled }: Reactions) => ({
  clock,
  attempt: new AddAccountAttemptTracker({ onPendingChanged, onTimeout, clock }),
  bindFlow: new OauthBindFlowTracker(clock),
  bindPoller: new OauthBindStatusPoller({
    fetchStatus: flowRef => api.getOauthBindStatus(flowRef),
    onAuthorized: (attemptId, bindCode, provider) => onPolled(attemptId, { bindCode, provider }),
    // A decline without a code must still reach the user, as a failure.
    onDeclined: (attemptId, error, provider) =>
      onPolled(attemptId, { error: error || 'bind_declined', provider }),
    log: (line, facts) => log.info(`addAccount ${line}`, facts),
    clock,
  }),
  /** Takes outcomes that the poll has brought to where those of a link go. */
  oauthBindSettle: null as ((outcome: BindOutcome) => void) | null,

  /** Attempts whose account has appeared in the list: the success is reported, and a late failure is not shown. */
  landedAttempts: new AttemptLedger(),
  /** Attempts whose funnel result was reported at the deadline. */
  funnelClosedAttempts: new AttemptLedger(),
  /** Attempts whose end a link or the poll has told. */
  returnedAttempts: new AttemptLedger(),

  lastMintedAttemptId: 0,
  /** Ids only rise, so this and all lower ones belong to sessions that have ended. */
  lastAbandonedAttemptId: 0,
})

export type AddingState = ReturnType<typeof createAddingState>

export const abandonAttempts = (adding: AddingState): void => {
  adding.lastAbandonedAttemptId = adding.lastMintedAttemptId
  adding.attempt.settle()
  adding.bindFlow.clear()
  adding.bindPoller.stop()
}

export const wasAbandoned = (adding: AddingState, attemptId: number | undefined): boolean =>
  attemptId !== undefined && attemptId <= adding.lastAbandonedAttemptId
