/** The signed-in user, as far as the UI may know. */
export type PublicSession = Readonly<{
  /** The backend's id of the user. Can be empty. */
  dorovId: string
  email: string
  userName: string
  /** Epoch milliseconds. */
  loginAt: number
  gkVedovudSignatureInject: boolean
  gkAiInboxScheduleSend: boolean
  gkLiveRoom: boolean
}>

/**
 * "azure" is the backend's own page with further options, "web_select" its page with a choice of providers,
 * "sso" the page of a company.
 */
export const SIGN_IN_PROVIDERS = ['azure', 'google', 'apple', 'web_select', 'sso'] as const
export type SignInProvider = (typeof SIGN_IN_PROVIDERS)[number]

export type LoginRequest = Readonly<{ provider?: SignInProvider; email?: string }>
export type LoginResult = Readonly<{ success: boolean; error?: string; cancelled?: true }>

/**
 * "select" opens the backend's page with a choice of providers, "legacy" shows a button for each provider,
 * "sso" offers only that of a company.
 */
export type LoginEntryMode = 'select' | 'sso' | 'legacy'

/** A backend to which the user can sign in. */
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

/** A step of a sign-in. `key` is a message key, or `LOGIN_SUCCESS`. */
export type LoginStatusEvent = Readonly<{
  key: string
  params?: Readonly<Record<string, string>>
  /** Shown when the key has no text. */
  fallback?: string
}>
export const LOGIN_SUCCESS = '__LOGIN_SUCCESS__'

export type LogoutReason = 'user_initiated' | 'session_invalid'

export type MembershipTier = 'Plus' | 'Pro' | 'Team' | 'Enterprise'

/** Features that the backend switches on for each user. Each is off until the backend has answered. */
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
    /** Seconds since the epoch. Only for a paid plan of the user's own. */
    subscriptionEndTime?: number
  }>

/** The user's credits, in whole numbers. */
export type CreditSummary = Readonly<{
  /** With "shared_pool" the whole organisation's credits are used. With "unavailable" there are none. */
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
