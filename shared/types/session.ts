/** Who is signed in to the platform, as the interface may know it. */
export type PublicSession = Readonly<{
  /** The platform's id of the user; may be empty. */
  dorovId: string
  email: string
  userName: string
  /** Milliseconds since the epoch. */
  loginAt: number
  gkVedovudSignatureInject: boolean
  gkAiInboxScheduleSend: boolean
  gkLiveRoom: boolean
}>

/** "azure" is the platform's own page with further options, "web_select" its page to pick from, "sso" that of a company. */
export const SIGN_IN_PROVIDERS = ['azure', 'google', 'apple', 'web_select', 'sso'] as const
export type SignInProvider = (typeof SIGN_IN_PROVIDERS)[number]

export type LoginRequest = Readonly<{ provider?: SignInProvider; email?: string }>
export type LoginResult = Readonly<{ success: boolean; error?: string; cancelled?: true }>

/** One step of a sign-in: a key of the interface's texts, or `LOGIN_SUCCESS`. */
export type LoginStatusEvent = Readonly<{
  key: string
  params?: Readonly<Record<string, string>>
  /** Shown when the key has no text. */
  fallback?: string
}>
export const LOGIN_SUCCESS = '__LOGIN_SUCCESS__'

export type LogoutReason = 'user_initiated' | 'session_invalid'
