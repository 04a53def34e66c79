/** Who is signed in to the backend, as the UI may know it. */
export type PublicSession = Readonly<{
  /** The backend's id of the user; may be empty. */
  dorovId: string
  email: string
  userName: string
  /** Milliseconds since the epoch. */
  loginAt: number
  gkVedovudSignatureInject: boolean
  gkAiInboxScheduleSend: boolean
  gkLiveRoom: boolean
}>

/** "azure" is the backend's own page with further options, "web_select" its page to pick from, "sso" that of a company. */
export const SIGN_IN_PROVIDERS = ['azure', 'google', 'apple', 'web_select', 'sso'] as const
export type SignInProvider = (typeof SIGN_IN_PROVIDERS)[number]

export type LoginRequest = Readonly<{ provider?: SignInProvider; email?: string }>
export type LoginResult = Readonly<{ success: boolean; error?: string; cancelled?: true }>

/** "select" offers the backend's page to pick from, "legacy" a button for each provider, "sso" that of a company only. */
export type LoginEntryMode = 'select' | 'sso' | 'legacy'

/** A backend to sign in to, as the user reads it. */
export type LoginEndpointDescription = Readonly<{
  id: string
  name: string
  nameKey?: string
  nameKeyWin?: string
  isDefault: boolean
}>
export type LoginEndpointSwitch = Readonly<
  { success: true } | { success: false; error: 'already_logged_in' | 'unknown_endpoint' }
>

/** One step of a sign-in: a message key, or `LOGIN_SUCCESS`. */
export type LoginStatusEvent = Readonly<{
  key: string
  params?: Readonly<Record<string, string>>
  /** Shown when the key has no text. */
  fallback?: string
}>
export const LOGIN_SUCCESS = '__LOGIN_SUCCESS__'

export type LogoutReason = 'user_initiated' | 'session_invalid'

export type MembershipTier = 'Plus' | 'Pro' | 'Team' | 'Enterprise'

/** Features that the backend switches on for each user. Off until it has said so. */
export type FeatureGate =
  | 'isDogfood'
  | 'referralEnabled'
  | 'attendeeFreeBusyEnabled'
  | 'calendarCollabViewEnabled'
  | 'calendarCollabShareEnabled'
  | 'schedulingCohostV2Enabled'
  | 'snoozeGkEnabled'
  | 'calendarP1Enabled'
  | 'calendarForwardInPlaceEnabled'
  | 'sendByDraftRevisionEnabled'

/** The signed-in user with plans and features. */
export type UserCenterInfo = Pick<PublicSession, 'email' | 'userName' | 'dorovId'> &
  Readonly<Record<FeatureGate, boolean>> &
  Readonly<{
    /** The user's own plan comes before that of the organisation. Empty for a free user. */
    membershipTiers: readonly MembershipTier[]
    isPaidMember: boolean
    /** Seconds since the epoch; only for a paid plan of the user's own. */
    subscriptionEndTime?: number
  }>

/** What the user can spend, in whole credits. */
export type CreditSummary = Readonly<{
  /** "shared_pool" draws on what the whole organisation has; with "unavailable" there is nothing to spend. */
  displayState: 'amount' | 'shared_pool' | 'unavailable'
  displayAmount: number
  accountCreditBalance: number
  hasOrgQuota: boolean
  orgAssignedAvailable: number
  orgAssignedQuota: number
  orgPoolAvailable: boolean
  orgPoolExhausted: boolean
}>

/** The language in which the assistant writes. */
export type AgentLanguageState = Readonly<{
  agentLanguage: string
  /** "default" when the user never chose one. */
  source?: string
  storedAgentLanguage?: string
}>
