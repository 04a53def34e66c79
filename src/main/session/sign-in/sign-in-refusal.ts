import type { LoginStatusEvent } from '#shared/types/session.ts'

/** Why a sign-in ends without a page in the browser. */
export type SignInRefusal = Readonly<{
  status: LoginStatusEvent
  /** For the caller of the sign-in. */
  error?: string
  /** For the usage reports. */
  report?: Readonly<Record<string, string>>
}>
