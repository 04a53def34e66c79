// The scheduler and the queue learn the state of the network from the outcome of every request.

import { type NetworkSignal, setVURaziNetObserver } from '#main/foundation/http/observers.ts'
import type { OpsService } from '../ops/ops-service.ts'
import type { PollResult } from '../sync/live/long-poll.ts'
import type { MailboxContext } from './mailbox-context.ts'

export const observeNetwork = (mailbox: MailboxContext): void =>
  setVURaziNetObserver((signal, authenticated) => {
    mailbox.scheduler?.reportNetworkSignal({ ...signal, authenticated })
    _reportOpsNetworkSignal(mailbox.opsService, signal)
  })

export const stopObservingNetwork = (): void => setVURaziNetObserver(null)

/** The queue has heard of a failed request from the HTTP client, which cannot tell how a stream ends. */
export const reportPollResult = ({ scheduler, opsService }: MailboxContext, result: PollResult): void => {
  scheduler?.reportNetworkSignal(result)
  if (result.kind === 'ok' || result.kind === 'read_failed')
    opsService?.reportNetSignal({ kind: result.kind })
}

/** An outage of the mail provider proves that the backend answers, so it must not slow the queue down. */
export const _reportOpsNetworkSignal = (
  queue: Pick<OpsService, 'reportNetSignal'> | null,
  { kind, status, providerAttributed, responseComplete }: NetworkSignal,
): void => {
  if (kind === 'ok') queue?.reportNetSignal({ kind, responseComplete })
  else if (kind === 'http4xx') queue?.reportNetSignal({ kind, status: status ?? 400 })
  else if (kind === 'http5xx' && providerAttributed)
    queue?.reportNetSignal({ kind: 'provider5xx', status: status ?? 503 })
  else queue?.reportNetSignal({ kind })
}
