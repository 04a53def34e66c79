// Reads what the backend says about the signed-in user: paid plans, features, credits, and the language of the
// assistant. Only plans and features are kept, in memory, for callers that must not wait for the network.

import { getLogger } from '#main/foundation/logger.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { AgentLanguageState, CreditSummary, UserCenterInfo } from '#shared/types/session.ts'
import type { AuthCollaborators, Session } from '../auth-context.ts'
import type { AuthService } from '../auth-service.ts'
import { askBackend } from '../backend-request.ts'
import { extractJsonBody } from '../json-answer.ts'
import { outlineOfAnswer, outlineOfFailure } from '../sign-in/log-outlines.ts'
import { readAgentLanguage, storeAgentLanguage } from './agent-language.ts'
import { readCreditSummary } from './credits.ts'
import { type Membership, readMembership } from './membership.ts'

type UserInfoCollaborators = Pick<AuthCollaborators, 'environment' | 'launch'> &
  Readonly<{
    auth: Pick<AuthService, 'getSession' | 'getSessionId'>
    /** Called when the first answer about this user has arrived. */
    onFirstAnswer?: () => void
  }>

/** Belongs to one session, so that another user never sees it. */
type Snapshot = Readonly<{ session: Session; membership: Membership; fetchedAt: number }>

const CACHE_DURATION_MS = 5 * 60_000
const log = getLogger('main')

export class UserInfoService {
  readonly #collaborators: UserInfoCollaborators
  #snapshot: Snapshot | undefined
  #lastFetch: Promise<void> | undefined
  #timer: NodeJS.Timeout | undefined

  constructor(collaborators: UserInfoCollaborators) {
    this.#collaborators = collaborators
  }

  /** Called after every sign-in. Returns at once. */
  initialize(): void {
    log.info('[UserInfo] Initializing')
    clearInterval(this.#timer)
    void this.#fetch()
    this.#timer = setInterval(() => void this.#fetch(), CACHE_DURATION_MS).unref()
  }
  /** Called after every sign-out. */
  destroy(): void {
    clearInterval(this.#timer)
    this.#snapshot = undefined
  }

  async getUserCenterInfo(): Promise<UserCenterInfo | null> {
    if (!this.#collaborators.auth.getSession()) return null
    const { fetchedAt = 0 } = this.#current ?? {}
    if (Date.now() - fetchedAt > CACHE_DURATION_MS) await this.#fetch()
    const snapshot = this.#current
    if (!snapshot) return null
    const { email, userName, dorovId } = snapshot.session
    return { email, userName, dorovId, ...snapshot.membership.profile }
  }
  refresh(): Promise<UserCenterInfo | null> {
    this.#snapshot = undefined
    return this.getUserCenterInfo()
  }

  /** Called while the user presses Send, so it never waits. */
  isSendByDraftRevisionEnabled(): boolean {
    return this.#profile?.sendByDraftRevisionEnabled ?? false
  }
  /** Checked again when a confirmed change is sent, because it may have been switched off since. Never waits. */
  isCalendarForwardInPlaceEnabled(): boolean {
    return this.#profile?.calendarForwardInPlaceEnabled ?? false
  }
  /** Returns "unknown" until the backend has answered for this user. Never waits. */
  getSendCheckGate(): 'enabled' | 'disabled' | 'unknown' {
    if (!this.#collaborators.auth.getSession()) return 'disabled'
    if (!this.#profile) return 'unknown'
    return this.#profile.isDogfood ? 'enabled' : 'disabled'
  }
  /**
   * Throws while the answer is unknown, because "no" would put every snoozed conversation back into the inbox. Called
   * for every archived conversation, so it waits for a running request but never starts one.
   */
  async isSnoozeEligible(): Promise<boolean> {
    if (!this.#profile) await this.#lastFetch
    if (!this.#profile) throw new Error('The backend has not told yet whether this user has snooze')
    return this.#profile.snoozeGkEnabled
  }

  async getCreditSummary(): Promise<CreditSummary | null> {
    const { auth } = this.#collaborators
    const session = auth.getSession()
    if (!session) return null
    if (!this.#current) await this.#fetch()
    const summary = await readCreditSummary(this.#collaborators, this.#current?.membership)
    return auth.getSession() === session ? summary : null
  }

  getAgentLanguage(): Promise<AgentLanguageState> {
    return readAgentLanguage(this.#collaborators)
  }
  setAgentLanguage(language: string): Promise<AgentLanguageState> {
    return storeAgentLanguage(this.#collaborators, language)
  }

  get #current(): Snapshot | undefined {
    return this.#snapshot?.session === this.#collaborators.auth.getSession() ? this.#snapshot : undefined
  }
  get #profile(): Membership['profile'] | undefined {
    return this.#current?.membership.profile
  }

  /** After a failure the old answer stays. */
  #fetch(): Promise<void> {
    const fetch = this.#fetchSnapshot().catch((error: unknown) => {
      log.error('[UserInfo] fetchBenefits error', outlineOfFailure(error))
    })
    this.#lastFetch = fetch
    return fetch
  }

  async #fetchSnapshot(): Promise<void> {
    const { auth, launch, onFirstAnswer } = this.#collaborators
    const session = auth.getSession()
    if (!session) return
    const client = await askBackend(this.#collaborators, '/api/user')
    if (client.status === 401) {
      log.warn('[UserInfo] Not authenticated (401)')
      return
    }
    const body = extractJsonBody(client)
    if (!client.ok || body?.status !== 0) {
      log.error('[UserInfo] The backend did not tell about the user', outlineOfAnswer(client, 200))
      return
    }
    const data = isRecord(body.data) ? body.data : {}
    const membership = readMembership(isRecord(data.dorov) ? data.dorov : data, launch)
    if (auth.getSession() !== session) {
      log.info('[UserInfo] Dropping stale membership answer from a previous session')
      return
    }
    const isFirst = !this.#current
    this.#snapshot = { session, membership, fetchedAt: Date.now() }
    log.info(`[UserInfo] Membership ${outlineOfMembership(membership)}`)
    if (isFirst) onFirstAnswer?.()
  }
}

const outlineOfMembership = ({ profile }: Membership): string =>
  [
    `tiers:${profile.membershipTiers.join('+') || 'free'}`,
    `is_dogfood:${profile.isDogfood}`,
    `referral_gk:${profile.referralEnabled}`,
    `attendee_freebusy_gk:${profile.attendeeFreeBusyEnabled}`,
    `calendar_collab_view_gk:${profile.calendarCollabViewEnabled}`,
    `calendar_collab_share_gk:${profile.calendarCollabShareEnabled}`,
    `scheduling_cohost_v2_gk:${profile.schedulingCohostV2Enabled}`,
  ].join(' ')
