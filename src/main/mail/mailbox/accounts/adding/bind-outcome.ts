import type { BindProvider } from '#main/session/bind/add-mailbox-attempt.ts'
import type { OauthReturn } from '#shared/types/oauth-return.ts'

/** What a link or the poll says about a consent. Anybody can forge the link. */
export type BindAnswer = Readonly<
  Partial<Record<'bindCode' | 'error' | 'provider' | 'clientRef', string | undefined>>
>

export type BoundAccounts = Readonly<{ platform: string; accounts: readonly string[] }>

export type BindSource = 'deeplink' | 'poll'

/** What only the attempt itself knows of its end. */
export type AttemptEnd = Readonly<{
  attemptId?: number
  source?: BindSource
  bound?: BoundAccounts
  /** True when the account has appeared, and its success was reported, before the attempt came back. */
  terminalAlreadyReported?: true
  funnelAlreadyClosed?: true
}>

export type BindOutcome = Omit<OauthReturn, 'provider' | 'flow'> &
  AttemptEnd &
  Readonly<{
    provider: BindProvider | null
    /** A stale outcome is neither shown nor reported. */
    stale?: boolean
  }>
